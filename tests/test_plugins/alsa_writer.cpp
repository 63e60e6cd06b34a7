// An ALSA device of the type "writer": what is played on it goes to a file as interleaved floats, at the pace at which a FIFO's
// reader takes them. ALSA's own type "file" aborts when the program is stopped in the middle of such a write.
#define PIC      // or the entry point would get no version, without which ALSA refuses it
#include <alsa/asoundlib.h>
#include <alsa/pcm_external.h>
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <memory>
#include <vector>

namespace {

struct Writer : snd_pcm_extplug_t {
    explicit Writer(const char* path)
        : snd_pcm_extplug_t {}
        , file(open(path, O_WRONLY | O_CLOEXEC))
    {
    }
    ~Writer() { ::close(file); }

    int file;
    std::vector<float> samples;
};

Writer& self(snd_pcm_extplug_t* x) { return *static_cast<Writer*>(x); }

snd_pcm_sframes_t transfer(snd_pcm_extplug_t* x, const snd_pcm_channel_area_t*, snd_pcm_uframes_t,
    const snd_pcm_channel_area_t* areas, snd_pcm_uframes_t first, snd_pcm_uframes_t size)
{
    auto& samples = self(x).samples;
    samples.clear();
    for (auto frame = first; frame < first + size; ++frame)
        for (unsigned i = 0; i < x->channels; ++i)
            samples.push_back(*reinterpret_cast<const float*>(
                static_cast<const char*>(areas[i].addr) + (areas[i].first + frame * areas[i].step) / 8));
    auto* bytes = reinterpret_cast<const char*>(samples.data());
    for (size_t left = samples.size() * sizeof(float); left > 0;) {
        auto written = write(self(x).file, bytes, left);
        if (written < 0 && errno != EINTR)
            return -errno;
        if (written > 0) {
            bytes += written;
            left -= size_t(written);
        }
    }
    return snd_pcm_sframes_t(size);
}

int close_writer(snd_pcm_extplug_t* x)
{
    delete &self(x);
    return 0;
}

constexpr snd_pcm_extplug_callback_t callbacks { .transfer = transfer, .close = close_writer };

}

#pragma GCC visibility push(default)
extern "C" {

// The entries of its configuration are "file" and "slave", which sets the limits of what can be played.
SND_PCM_PLUGIN_DEFINE_FUNC(writer)
{
    const char* path;
    snd_config_t *entry, *slave;
    int error = snd_config_search(conf, "slave", &slave);
    if (error == 0)
        error = snd_config_search(conf, "file", &entry);
    if (error == 0)
        error = snd_config_get_string(entry, &path);
    if (error < 0)
        return error;
    auto x = std::make_unique<Writer>(path);
    if (x->file < 0)
        return -errno;
    x->version = SND_PCM_EXTPLUG_VERSION;
    x->name = "writer";
    x->callback = &callbacks;
    error = snd_pcm_extplug_create(x.get(), name, root, slave, stream, mode);
    if (error < 0)
        return error;
    snd_pcm_extplug_set_param(x.get(), SND_PCM_EXTPLUG_HW_FORMAT, SND_PCM_FORMAT_FLOAT);
    *pcmp = x.release()->pcm;
    return 0;
}
SND_PCM_PLUGIN_SYMBOL(writer)
}
