#include "ui/sound/sound_source.h"

#include <algorithm>
#include <utility>

#include "system/threads/threads.h"
#include "ui/sound/sound_stream.h"

bool SoundReader::read(juce::AudioSampleBuffer& buffer, int offset, int64_t start, int count)
{
    buffer.clear(offset, count);
    int64_t first = std::max<int64_t>(start, 0), end = std::min<int64_t>(start + count, m_length);
    if (first >= end)
        return true;
    juce::AudioSampleBuffer part(
        buffer.getArrayOfWritePointers(), buffer.getNumChannels(), offset + int(first - start), int(end - first));
    std::lock_guard guard(m_lock);
    if (!read_words(part, first)) {
        buffer.clear(offset, count);
        return false;
    }
    for (int i = 0; i < part.getNumChannels() && !m_reader->usesFloatingPointData; ++i) {
        auto* samples = part.getWritePointer(i);
        juce::FloatVectorOperations::convertFixedToFloat(
            samples, reinterpret_cast<const int*>(samples), 0x1p-31f, part.getNumSamples());
    }
    return true;
}

// JUCE answers silence for what can't be decoded, and says so to nobody. But it clears those frames in each channel that it is given,
// and leaves the others alone where the file has no such channel.
bool SoundReader::read_words(juce::AudioSampleBuffer& buffer, int64_t first)
{
    constexpr int64_t longest_gap = 1 << 20;
    int own = int(m_reader->numChannels), wanted = buffer.getNumChannels(), count = buffer.getNumSamples();
    auto* const* words = reinterpret_cast<int* const*>(buffer.getArrayOfWritePointers());
    std::vector<int*> rows(size_t(own) + 1);
    std::copy_n(words, std::min(own, wanted), rows.begin());
    std::vector<int> marks(m_is_packed ? size_t(count) : 0, 1);
    rows.back() = marks.data();

    auto& stream = static_cast<SoundStream&>(*m_reader->input);
    if (std::exchange(m_next, first + count) != first) {
        stream.beginReading();
        m_gap = 0;
    }
    if (!m_reader->readSamples(rows.data(), own + m_is_packed, 0, first, count))
        return false;
    auto is_empty = [](const int* row, int length) { return std::all_of(row, row + length, [](int word) { return word == 0; }); };
    m_gap = m_is_packed && is_empty(marks.data(), count) && is_empty(words[0], count) ? m_gap + count : 0;
    if (m_gap >= longest_gap || stream.isOverworked())
        m_length = m_next - m_gap;
    for (int i = own; i < wanted; ++i)
        buffer.copyFrom(i, 0, buffer, own - 1, 0, count);
    return true;
}

// ---- reading ahead -----------------------------------------------------------------------------------------------------

ReadAhead::ReadAhead(SoundReader& reader, int channels, int frames_ahead)
    : m_reader(reader)
    , m_block_count((reader.file().lengthInSamples + block_size - 1) / block_size)
    , m_reach(std::clamp(frames_ahead / block_size + 1, 4, 64))
    , m_spare(channels, block_size)
    , m_blocks(size_t(std::clamp<int64_t>(m_block_count, 0, 2 * m_reach + 1)))
{
    for (auto& block : m_blocks)
        block.samples.setSize(channels, block_size);
    m_thread = start_thread([this] {
        for (std::unique_lock lock(m_lock); !m_is_ending;)
            if (!load_one(lock))
                m_has_moved.wait(lock);
    });
}

ReadAhead::~ReadAhead()
{
    {
        std::lock_guard guard(m_lock);
        m_is_ending = true;
    }
    m_has_moved.notify_one();
    m_thread.join();
}

ReadAhead::Block* ReadAhead::find(int64_t number)
{
    auto found = std::ranges::find(m_blocks, number, &Block::number);
    return found == m_blocks.end() ? nullptr : &*found;
}

int64_t ReadAhead::distance_to(int64_t number) const
{
    int64_t straight = std::abs(number - m_center);
    return number < 0 ? INT64_MAX : std::min(straight, m_block_count - straight);
}

// Puts the nearest missing block in the place of the farthest one. False when none is missing.
bool ReadAhead::load_one(std::unique_lock<std::mutex>& lock)
{
    for (int64_t i = 0; i < int64_t(m_blocks.size()); ++i) {
        int64_t number = (m_center + (i % 2 ? (i + 1) / 2 : -i / 2) + m_block_count) % m_block_count;
        if (find(number))
            continue;
        lock.unlock();
        m_reader.read(m_spare, 0, number * block_size, block_size);
        lock.lock();
        auto& farthest = *std::ranges::max_element(m_blocks, {}, [this](auto& block) { return distance_to(block.number); });
        farthest.number = number;
        std::swap(farthest.samples, m_spare);
        return true;
    }
    return false;
}

void ReadAhead::read(juce::AudioSampleBuffer& buffer, int offset, int64_t start, int count)
{
    for (int done = 0, step; done < count; done += step) {
        int64_t frame = start + done, number = frame / block_size;
        step = std::min(count - done, block_size - int(frame % block_size));
        std::unique_lock lock(m_lock);
        if (std::exchange(m_center, number) != number)
            m_has_moved.notify_one();
        if (auto* block = find(number)) {
            for (int i = 0; i < buffer.getNumChannels(); ++i)
                buffer.copyFrom(i, offset + done, block->samples, i, int(frame % block_size), step);
            continue;
        }
        lock.unlock();
        m_reader.read(buffer, offset + done, frame, step);
    }
}

// ---- playing -----------------------------------------------------------------------------------------------------------

void ReversibleAudioSource::getNextAudioBlock(const juce::AudioSourceChannelInfo& block)
{
    block.clearActiveBufferRegion();
    bool is_forward = isForward;
    int64_t began_at = m_position, position = began_at;
    for (int done = 0; done < block.numSamples && isPlaying;) {
        int64_t left = is_forward ? m_length - position : position;
        if (left <= 0 && m_loops && m_length > 0) {
            position = is_forward ? 0 : m_length;
        } else if (left <= 0) {
            isPlaying = false;
            hasEnded = true;
        } else {
            auto count = int(std::min<int64_t>(left, block.numSamples - done));
            m_frames.read(*block.buffer, block.startSample + done, is_forward ? position : position - count, count);
            if (!is_forward)
                block.buffer->reverse(block.startSample + done, count);
            position += is_forward ? count : -count;
            done += count;
        }
    }
    m_position.compare_exchange_strong(began_at, position);      // unless another thread has moved it meanwhile
}
