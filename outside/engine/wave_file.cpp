// Writing the WAVE file of a render.
#include "wave_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <bit>
#include <cerrno>
#include <cstdio>
#include <filesystem>

static_assert(std::endian::native == std::endian::little, "samples are written as they lie in memory");

static constexpr uint32_t header_size = 44;

WaveFile::WaveFile(const std::string& full_name, int32_t channels, int32_t rate, int32_t frames)
    : m_channels(channels)
    , m_frames_left(frames)
{
    constexpr size_t buffered_frames = 4096;
    m_samples.reserve(buffered_frames * channels);
    bool fits = uint64_t(frames) * channels * sizeof(float) <= UINT32_MAX - header_size;
    m_error = fits ? create(full_name) : EFBIG;
    write_header(rate);
}

WaveFile::~WaveFile()
{
    if (m_file >= 0)
        close(m_file);
    if (!m_temporary_name.empty())
        unlink(m_temporary_name.c_str());
}

// A symbolic link stays a link, and only a plain file that may be written is replaced.
int WaveFile::create(const std::string& full_name)
{
    std::error_code failure;
    m_name = std::filesystem::weakly_canonical(full_name, failure);
    if (failure)
        return failure.value();
    struct stat old;
    bool has_old = stat(m_name.c_str(), &old) == 0;
    if (has_old && !S_ISREG(old.st_mode))
        return S_ISDIR(old.st_mode) ? EISDIR : EINVAL;
    if (has_old && access(m_name.c_str(), W_OK) != 0)
        return errno;
    auto beside = std::filesystem::path(m_name).parent_path() / (".render-" + std::to_string(getpid()) + '-');
    for (int number = 0; m_file < 0; ++number) {
        auto name = beside.string() + std::to_string(number);
        m_file = open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, has_old ? old.st_mode & 0777 : 0666);
        if (m_file >= 0)
            m_temporary_name = name;
        else if (errno != EEXIST)
            return errno;
    }
    return 0;
}

void WaveFile::write_header(int32_t rate)
{
    constexpr uint32_t format_size = 16, float_format = 3;
    uint32_t frame_size = m_channels * sizeof(float), data_size = frame_size * m_frames_left;
    std::string header;
    auto add = [&](uint32_t value, int size) {
        for (int i = 0; i < size; ++i)
            header += char(value >> 8 * i);
    };
    header += "RIFF";
    add(header_size - 8 + data_size, 4);
    header += "WAVEfmt ";
    add(format_size, 4);
    add(float_format, 2);
    add(m_channels, 2);
    add(rate, 4);
    add(rate * frame_size, 4);
    add(frame_size, 2);
    add(8 * sizeof(float), 2);
    header += "data";
    add(data_size, 4);
    write(header.data(), header.size());
}

void WaveFile::append(Vectors& channels)
{
    for (int32_t i = 0; i < channels.length() && wants_more(); ++i) {
        for (int32_t channel = 0; channel < m_channels; ++channel)
            m_samples.push_back(channels[channel][i]);
        if (--m_frames_left == 0 || m_samples.capacity() - m_samples.size() < size_t(m_channels))
            write_samples();
    }
}

void WaveFile::write_samples()
{
    write(m_samples.data(), m_samples.size() * sizeof(float));
    m_samples.clear();
    if (m_frames_left == 0 && m_error == 0 && fsync(m_file) != 0)
        m_error = errno;
}

void WaveFile::write(const void* bytes, size_t size)
{
    for (size_t done = 0; done < size && m_error == 0;) {
        auto written = ::write(m_file, static_cast<const char*>(bytes) + done, size - done);
        if (written >= 0)
            done += written;
        else if (errno != EINTR)
            m_error = errno;
    }
}

int WaveFile::commit()
{
    if (m_error != 0)
        return m_error;
    if (std::rename(m_temporary_name.c_str(), m_name.c_str()) != 0)
        return errno;
    m_temporary_name.clear();
    return 0;
}
