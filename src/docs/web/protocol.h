// What KivRT and its page program (support/web/) send each other over their socket. Both include this file, so it needs nothing
// but the standard library. A packet is a kind of one byte, three numbers of four bytes with the lowest byte first (visit,
// value, length of the text), and the text.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace web {

constexpr size_t longest_text = 2 << 20;

// The schemes of links that are messages: to the kiv object, and out of the box's outlet.
constexpr std::string_view kiv_scheme = "kiv:", outlet_scheme = "kivmessage:";
inline bool is_message_link(std::string_view address)
{
    return address.starts_with(kiv_scheme) || address.starts_with(outlet_scheme);
}

enum class Kind : uint8_t {
    // ---- commands to the page program
    // text: the folder of search results, then those of trusted pages, each ended by a zero byte. Behind a "/" at its end a folder's
    // subfolders are meant, too.
    TRUST,
    SCROLLBARS,      // value: whether the next page has them
    PLACE,           // text: "x y width height" of the whole page in the program's window, in pixels of the screen
    NAVIGATE,        // text: the address
    RELOAD,
    EDIT,             // value: one EditCommand
    FIND,             // value: 1 forward, 0 backward; text: what is searched for; empty: take the marks away
    YIELD_INPUT,      // value: whether all keys and clicks are for KivRT, which has a menu open
    // ---- events from it
    WINDOW,           // value: its X window, ready to be embedded
    NEW_PAGE,         // another document has taken the place of the one shown, and is still loading
    TITLE,            // text: never empty
    LOADED,           // text: the address; value: whether the page has a title
    FAILED,           // value: the status
    CRASHED,          // the process that ran the page has ended
    LINK,             // text: the address of a message link; value: LinkFlags
    EDIT_STATES,      // value: the EditCommands that are possible
    KEY,              // a key that the page left unused. value: its X key code, KeyFlags, and the X group times KEY_GROUP
    PRESS,            // a mouse button went down in the page
    COUNT
};

enum EditCommand { CUT = 1, COPY = 2, PASTE = 4, SELECT_ALL = 8 };
enum LinkFlags { TRUSTED = 1, CLICKED = 2 };
enum KeyFlags { KEY_CODE = 0xff, SHIFT = 1 << 8, CONTROL = 1 << 9, ALT = 1 << 10, KEY_GROUP = 1 << 11 };

constexpr int32_t general_failure = -2146697211;      // the status of every failure that is no answer of a server

struct Packet {
    Kind kind;
    int32_t value = 0;
    std::string text;
    // KivRT counts the pages that it asks for, and an event has the count that the page program knew last.
    uint32_t visit = 0;
};

inline std::string bytes_of(const Packet& packet)
{
    std::string bytes(1, char(packet.kind));
    for (uint32_t number : { packet.visit, uint32_t(packet.value), uint32_t(packet.text.size()) })
        for (int shift = 0; shift < 32; shift += 8)
            bytes += char(number >> shift);
    return bytes + packet.text;
}

// Cuts a stream into packets. Whoever takes all packets after each add() never holds more than one unfinished packet.
class PacketReader {
public:
    void add(std::string_view bytes)
    {
        m_bytes.erase(0, m_taken);
        m_taken = 0;
        if (!m_is_broken)
            m_bytes += bytes;
    }

    std::optional<Packet> take()
    {
        if (m_is_broken || m_bytes.size() - m_taken < header_size)
            return {};
        auto kind = Kind(m_bytes[m_taken]);
        size_t length = number_at(9);
        m_is_broken = kind >= Kind::COUNT || length > longest_text;
        if (m_is_broken || m_bytes.size() - m_taken - header_size < length)
            return {};
        Packet packet { kind, int32_t(number_at(5)), m_bytes.substr(m_taken + header_size, length), number_at(1) };
        m_taken += header_size + length;
        return packet;
    }

    bool is_broken() const { return m_is_broken; }      // for good, by an unknown kind or too long a text

private:
    static constexpr size_t header_size = 13;

    uint32_t number_at(size_t offset) const
    {
        uint32_t number = 0;
        for (size_t i = 0; i < 4; ++i)
            number |= uint32_t(uint8_t(m_bytes[m_taken + offset + i])) << 8 * i;
        return number;
    }

    std::string m_bytes;
    size_t m_taken = 0;
    bool m_is_broken = false;
};

}
