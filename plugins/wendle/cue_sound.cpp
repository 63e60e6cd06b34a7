#include "cue_sound.h"

#include <kiv/dsp.h>

#include <algorithm>

#include "cue_file.h"
#include "samples.h"

static std::atomic<CueSound*> unused;
static t_qelem* collector;

std::mutex& cue_lock()
{
    static auto& lock = *new std::mutex;      // the file thread may still need it at the very end
    return lock;
}

void CueSound::set_up()
{
    if (!collector)
        collector = qelem_new(nullptr, [](void*) { free_unused(); });
}

CueSound::CueSound(t_cuefile* file)
    : t_cuesound { .file = file, .format = file->format, .end = file->format.frames, .speed = 1 }
{
    ++file->users;
}

CueSound::~CueSound()
{
    for (auto& part : parts)
        if (part.bytes)
            t_freebytes(part.bytes, size_t(part.count * frame_size(format)));
    release_cue_file(file);
}

int64_t CueSound::limit() const { return std::min(format.frames, std::max(end, sustain_mode ? sustain_end : 0) + 1); }

bool CueSound::keep(int32_t part, int64_t from, int64_t to)
{
    int64_t count = std::min(to, limit()) - from;
    if (count <= 0)
        return true;
    auto* bytes = static_cast<uint8_t*>(t_getbytes(size_t(count * frame_size(format))));
    if (bytes)
        parts[part] = { from, count, bytes };
    return bytes;
}

int32_t CueSound::load_now()
{
    for (auto& part : parts) {
        if (part.count == 0)
            continue;
        auto request = request_for(*file, format, part);
        request.flags = ASYNCFILE_WAIT;
        if (int32_t result = asyncfile_read(&request) != 0 ? -1 : result_of(request, part.count * frame_size(format)))
            return result;
    }
    return 0;
}

void CueSound::load_later(t_qelem* when_done)
{
    m_when_done = when_done;
    m_waiting_reads = CUEPART_COUNT;
    for (size_t i = 0; i < CUEPART_COUNT; ++i) {
        m_reads[i] = request_for(*file, format, parts[i]);
        m_reads[i].user_data = this;
        m_reads[i].callback = asyncfile_callback_new([](t_asyncfile_params* request) {
            auto* self = static_cast<CueSound*>(request->user_data);
            auto part = size_t(request - self->m_reads);
            self->finish_read(result_of(*request, self->parts[part].count * frame_size(self->format)));
        });
        if (parts[i].count == 0)
            finish_read(0);
        else if (asyncfile_read(&m_reads[i]) != 0)
            finish_read(-1);
    }
}

// The queue element is set under the lock: once the sound is seen loaded, its owner may go.
void CueSound::finish_read(int32_t result)
{
    std::lock_guard guard(cue_lock());
    if (result != 0)
        m_error = result;
    if (--m_waiting_reads == 0)
        qelem_set(m_when_done);
}

void CueSound::wait_until_loaded()
{
    wait_for_reader(*file, [this] {
        std::lock_guard guard(cue_lock());
        return !is_loading();
    });
}

void CueSound::release()
{
    if (m_holders.fetch_sub(1, std::memory_order_acq_rel) > 1)
        return;
    m_next_unused = unused.load();
    while (!unused.compare_exchange_weak(m_next_unused, this)) { }
    qelem_set(collector);
}

void CueSound::free_unused()
{
    for (auto* sound = unused.exchange(nullptr); sound;)
        delete std::exchange(sound, sound->m_next_unused);
}

int64_t frame_at(t_cuefile& file, double time)
{
    constexpr double beyond_any_file = 0x1p60;
    double frame = file.sample_rate * time / 1000;
    return frame > 0 && time > 0 ? int64_t(std::min(frame, beyond_any_file)) : 0;
}
