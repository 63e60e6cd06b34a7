#include "disk_ring.h"

#include <kiv/post.h>

#include <algorithm>

#include "cue_file.h"
#include "samples.h"

// This share of the ring keeps what was played last, so that a cue can turn round without waiting for the disk.
static constexpr int64_t reserve_share = 8;

DiskRing::DiskRing(t_object* owner, uint8_t* bytes, int64_t size)
    : m_owner(owner)
    , m_bytes(bytes)
    , m_size(size)
{
}

void DiskRing::use(const HeldSound& sound)
{
    if (sound.get() == m_sound.get())
        return;
    m_sound = sound;
    m_capacity = sound ? m_size / frame_size(sound->format) : 1;
    m_begin = m_end = 0;
    m_is_read_wanted = false;
}

void DiskRing::close()
{
    use({});
    wait_for_read();
    take_read();
}

int64_t DiskRing::byte_place(int64_t frame) const { return m_sound ? frame % m_capacity * frame_size(m_sound->format) : 0; }

const t_cuepart* DiskRing::part_with(int64_t frame) const
{
    for (auto& part : m_sound->parts)
        if (part.first <= frame && frame < part.first + part.count)
            return &part;
    return nullptr;
}

t_cuepart DiskRing::frames_around(int64_t frame) const
{
    if (auto* part = part_with(frame))
        return *part;
    if (frame < m_begin || frame >= m_end)
        return {};
    int64_t lap = frame - frame % m_capacity, first = std::max(m_begin, lap);
    return { first, std::min(m_end, lap + m_capacity) - first, m_bytes + (first - lap) * frame_size(m_sound->format) };
}

// While the player is in a part that the cue keeps, the window waits at the end of that part.
t_cuepart DiskRing::plan_forward(int64_t frame)
{
    int64_t limit = m_sound->limit();
    if (!touches_window(frame)) {
        auto* part = part_with(frame);
        int64_t edge = part ? part->first + part->count : frame;
        if (edge >= limit)
            return {};
        if (!touches_window(edge))
            m_begin = m_end = edge;
    }
    int64_t wanted = std::min(m_capacity / 2, limit - m_end);
    if (wanted <= 0 || m_end + wanted > frame + m_capacity - m_capacity / reserve_share)
        return {};
    int64_t count = std::min(wanted, m_capacity - m_end % m_capacity);
    m_begin = std::max(m_begin, m_end + count - m_capacity);
    return { m_end, count };
}

t_cuepart DiskRing::plan_backward(int64_t frame)
{
    int64_t lowest = m_sound->lowest(), top = std::min(frame + 2, m_sound->limit());      // interpolation reads the next frame
    if (!touches_window(top)) {
        auto* part = part_with(top - 1);
        int64_t edge = part ? part->first : top;
        if (edge <= lowest)
            return {};
        if (!touches_window(edge))
            m_begin = m_end = edge;
    }
    int64_t wanted = std::min(m_capacity / 2, m_begin - lowest);
    if (wanted <= 0 || m_begin - wanted < top - m_capacity + m_capacity / reserve_share)
        return {};
    int64_t count = std::min(wanted, (m_begin - 1) % m_capacity + 1);
    m_end = std::min(m_end, m_begin - count + m_capacity);
    return { m_begin - count, count };
}

bool DiskRing::refill(int64_t frame, bool is_forward, bool waits)
{
    if (m_state.load(std::memory_order_relaxed) != IDLE || frame < 0)
        return false;
    auto read = is_forward ? plan_forward(frame) : plan_backward(frame);
    if (read.count == 0)
        return false;
    m_read = { read.first, read.count, m_bytes + byte_place(read.first) };
    m_read_sound = m_sound;
    m_is_read_wanted = true;
    m_request = request_for(*m_sound->file, m_sound->format, m_read);
    m_request.flags = waits ? ASYNCFILE_WAIT : 0;
    m_request.user_data = this;
    m_request.callback = [](t_asyncfile_params* request) { static_cast<DiskRing*>(request->user_data)->finish_read(); };
    m_state = READING;
    if (asyncfile_read(&m_request) == 0)
        return true;
    m_state = IDLE;
    m_read_sound = {};
    return false;
}

// On the file thread, which may post.
void DiskRing::finish_read()
{
    m_read_result = result_of(m_request, m_read.count * frame_size(m_read_sound->format));
    if (m_read_result != 0)
        object_error(m_owner, "disk error %d", m_read_result);
    m_state = FINISHED;
}

bool DiskRing::take_read()
{
    if (m_state != FINISHED)
        return true;
    m_state = IDLE;
    m_read_sound = {};
    if (!m_is_read_wanted)
        return true;
    if (m_read_result != 0)
        return false;
    m_begin = std::min(m_begin, m_read.first);
    m_end = std::max(m_end, m_read.first + m_read.count);
    return true;
}

void DiskRing::wait_for_read()
{
    if (m_read_sound)
        wait_for_reader(*m_read_sound->file, [this] { return m_state != READING; });
}
