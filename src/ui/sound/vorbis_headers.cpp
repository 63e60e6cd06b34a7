#include "ui/sound/vorbis_headers.h"

#include <ogg/ogg.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>

namespace {

// In one header. Those that encoders write have 3,000 to 20,000, which take some kilobytes.
constexpr int64_t most_codes = 1 << 18, most_codes_in_byte = 8;
constexpr size_t most_streams = 64;

// To find a sound costs the decoder up to 150 KB of reading, and this many fit into what a SoundStream allows. Songs have megabytes each.
constexpr int64_t most_short_sounds = 80, sound_size = 100000;

constexpr int header_packets = 3;

int bits_for(int64_t number)
{
    int bits = 0;
    for (; number > 0; number >>= 1)
        ++bits;
    return bits;
}

// Lowest bit first. Behind the packet's end every number is -1.
class Bits {
public:
    explicit Bits(const ogg_packet& packet) { oggpack_readinit(&m_buffer, packet.packet, int(packet.bytes)); }
    int64_t read(int count) { return oggpack_read(&m_buffer, count); }
    void pass(int64_t count)
    {
        for (; count > 0 && !has_ended(); count -= 32)
            oggpack_adv(&m_buffer, int(std::min<int64_t>(count, 32)));
    }
    bool has_ended() { return oggpack_look(&m_buffer, 1) < 0; }

private:
    oggpack_buffer m_buffer;
};

void pass_code_lengths(Bits& bits, int64_t codes)
{
    constexpr int length_bits = 5;
    if (bits.read(1) == 1) {      // in order: how many have each length
        bits.pass(length_bits);
        for (int64_t i = 0; i < codes && !bits.has_ended();)
            i += bits.read(bits_for(codes - i));
    } else if (bits.read(1) == 1) {      // some aren't used
        for (int64_t i = 0; i < codes && !bits.has_ended(); ++i)
            if (bits.read(1) == 1)
                bits.pass(length_bits);
    } else {
        bits.pass(codes * length_bits);
    }
}

// The highest number whose power is no more than the codes.
int64_t values_of_lattice(int64_t codes, int64_t dimensions)
{
    auto fits = [=](int64_t values) { return double(dimensions) * std::log(double(values)) <= std::log(double(codes)) + 1e-9; };
    int64_t values = 1;
    while (dimensions > 0 && values < codes && fits(values + 1))
        ++values;
    return dimensions > 0 ? values : 0;
}

// Adds up the codes of a setup header. What is damaged is left to the decoder, which refuses it before it does any work.
int64_t announced_codes(const ogg_packet& packet)
{
    constexpr int64_t mark = 0x564342;
    Bits bits(packet);
    bits.pass(7 * 8);
    int64_t sum = 0;
    for (int64_t books = bits.read(8); books >= 0 && bits.read(24) == mark; --books) {
        int64_t dimensions = bits.read(16), codes = bits.read(24);
        sum += std::max<int64_t>(codes, 0);
        if (codes < 0 || sum > most_codes)
            break;
        pass_code_lengths(bits, codes);
        int64_t kind = bits.read(4);
        if (kind == 0)
            continue;
        bits.pass(64);
        int64_t size = bits.read(4) + 1;
        bits.pass(1 + size * (kind == 1 ? values_of_lattice(codes, dimensions) : codes * dimensions));
    }
    return sum;
}

struct Stream {
    explicit Stream(int serial) { ogg_stream_init(&state, serial); }
    ~Stream() { ogg_stream_clear(&state); }
    Stream(const Stream&) = delete;

    ogg_stream_state state;
    int packets = 0;
};

class Pages {
public:
    explicit Pages(juce::InputStream& file)
        : m_file(file)
    {
        m_file.setPosition(0);
        ogg_sync_init(&m_sync);
    }
    ~Pages() { ogg_sync_clear(&m_sync); }
    Pages(const Pages&) = delete;

    // The decoder, too, gives up when there is no page near the beginning.
    bool next(ogg_page& page)
    {
        constexpr int block_size = 1 << 16, most_before_first = 4 * block_size;
        for (int result; (result = ogg_sync_pageout(&m_sync, &page)) != 1;) {
            if (result < 0)      // it has passed over some bytes
                continue;
            int count = m_file.read(ogg_sync_buffer(&m_sync, block_size), block_size);
            if (count <= 0 || (!m_has_page && m_file.getPosition() > most_before_first))
                return false;
            ogg_sync_wrote(&m_sync, count);
        }
        return m_has_page = true;
    }

private:
    juce::InputStream& m_file;
    ogg_sync_state m_sync;
    bool m_has_page = false;
};

}

bool asks_too_much_of_decoder(juce::InputStream& file)
{
    std::map<int, Stream> beginning;      // those whose headers aren't complete
    int64_t codes = 0, most_in_file = most_codes + most_codes_in_byte * file.getTotalLength();
    int64_t sounds = 0, most_sounds = most_short_sounds + file.getTotalLength() / sound_size;
    ogg_page page;
    for (Pages pages(file); pages.next(page);) {
        int serial = ogg_page_serialno(&page);
        if (ogg_page_bos(&page)) {
            beginning.erase(serial);
            if (beginning.size() >= most_streams)
                return true;
            beginning.try_emplace(serial, serial);
        }
        auto found = beginning.find(serial);
        if (found == beginning.end())
            continue;
        auto& [state, packets] = found->second;
        ogg_stream_pagein(&state, &page);
        ogg_packet packet;
        for (int result; packets < header_packets && (result = ogg_stream_packetout(&state, &packet)) != 0;)
            if (result == 1 && ++packets == header_packets) {
                int64_t announced = announced_codes(packet);
                codes += announced;
                if (announced > most_codes || codes > most_in_file || ++sounds > most_sounds)
                    return true;
            }
        if (packets == header_packets)
            beginning.erase(found);
    }
    return false;
}
