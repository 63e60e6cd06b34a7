// An ALSA device of the type "server": a sound server that plays in real time, but only what has a long enough buffer. A shorter one it
// takes without complaint, and then not a frame of it. What has been played lies in a file as interleaved floats.
#define PIC      // or the entry point would get no version, without which ALSA refuses it
#include <alsa/asoundlib.h>
#include <alsa/pcm_external.h>
#include <fcntl.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <memory>

namespace {

using Clock = std::chrono::steady_clock;

struct Server : snd_pcm_ioplug_t {
    explicit Server(const char* path)
        : snd_pcm_ioplug_t {}
        , file(open(path, O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600))
    {
        constexpr timespec period { 0, 5'000'000 };
        constexpr itimerspec periodic { period, period };
        poll_fd = timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC);
        poll_events = POLLIN;
        timerfd_settime(poll_fd, 0, &periodic, nullptr);
    }
    ~Server()
    {
        ::close(poll_fd);
        ::close(file);
    }

    int file;
    Clock::time_point begin;
};

Server& self(snd_pcm_ioplug_t* x) { return *static_cast<Server*>(x); }

int start(snd_pcm_ioplug_t* x)
{
    self(x).begin = Clock::now();
    return 0;
}

int stop(snd_pcm_ioplug_t*) { return 0; }

snd_pcm_sframes_t pointer(snd_pcm_ioplug_t* x)
{
    constexpr snd_pcm_uframes_t least_buffer = 1024;
    if (x->buffer_size < least_buffer)
        return 0;
    std::chrono::duration<double> playing = Clock::now() - self(x).begin;
    snd_pcm_uframes_t taken = x->appl_ptr, due(playing.count() * x->rate);
    return snd_pcm_sframes_t(std::min(taken, due) % x->buffer_size);
}

snd_pcm_sframes_t transfer(
    snd_pcm_ioplug_t* x, const snd_pcm_channel_area_t* areas, snd_pcm_uframes_t first, snd_pcm_uframes_t frames)
{
    auto* samples = static_cast<const char*>(areas->addr) + (areas->first + first * areas->step) / 8;
    bool is_written = write(self(x).file, samples, frames * areas->step / 8) > 0;
    return is_written ? snd_pcm_sframes_t(frames) : -EIO;
}

int close_server(snd_pcm_ioplug_t* x)
{
    delete &self(x);
    return 0;
}

constexpr snd_pcm_ioplug_callback_t callbacks {
    .start = start, .stop = stop, .pointer = pointer, .transfer = transfer, .close = close_server
};

int limit(snd_pcm_ioplug_t* x)
{
    constexpr unsigned access = SND_PCM_ACCESS_RW_INTERLEAVED, format = SND_PCM_FORMAT_FLOAT;
    int error = snd_pcm_ioplug_set_param_list(x, SND_PCM_IOPLUG_HW_ACCESS, 1, &access);
    if (error >= 0)
        error = snd_pcm_ioplug_set_param_list(x, SND_PCM_IOPLUG_HW_FORMAT, 1, &format);
    return error < 0 ? error : snd_pcm_ioplug_set_param_minmax(x, SND_PCM_IOPLUG_HW_CHANNELS, 2, 2);
}

}

#pragma GCC visibility push(default)
extern "C" {

SND_PCM_PLUGIN_DEFINE_FUNC(server)
{
    (void)root;
    const char* path;
    snd_config_t* entry;
    if (snd_config_search(conf, "file", &entry) < 0 || snd_config_get_string(entry, &path) < 0)
        return -EINVAL;
    auto x = std::make_unique<Server>(path);
    x->version = SND_PCM_IOPLUG_VERSION;
    x->name = "server";
    x->callback = &callbacks;
    int error = snd_pcm_ioplug_create(x.get(), name, stream, mode);
    if (error < 0)
        return error;
    auto* created = x.release();      // ALSA frees it from now on
    if (error = limit(created); error < 0) {
        snd_pcm_ioplug_delete(created);
        return error;
    }
    *pcmp = created->pcm;
    return 0;
}
SND_PCM_PLUGIN_SYMBOL(server)
}
