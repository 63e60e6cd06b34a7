// A connection of the remote control that is made of bytes: what is written to it is read from it.
#pragma once

#include <kiv/box.h>
#include <kiv/memory.h>

#include <cstring>
#include <string>

#include "params/remote/to_connection.h"

class ByteConnection : public kiv::Object {
public:
    static ByteConnection* with(std::string_view bytes)      // the caller frees it
    {
        if (!kiv::class_of<ByteConnection>)
            kiv::Class<ByteConnection>("byteconnection", sym::nobox)
                .on<&ByteConnection::write>(to_connection::write)
                .on<&ByteConnection::read>(to_connection::read)
                .on<&ByteConnection::read_line>(to_connection::readline);
        auto* x = kiv::make<ByteConnection>();
        x->bytes = bytes;
        return x;
    }

    std::string bytes;

private:
    int32_t write(const char* added, int32_t count)
    {
        bytes.append(added, size_t(count));
        return count;
    }

    int32_t read(char* into, int32_t count)
    {
        size_t copied = bytes.copy(into, size_t(count), m_place);
        m_place += copied;
        return int32_t(copied);
    }

    int32_t read_line(char** text, int32_t* length)
    {
        size_t end = bytes.find('\n', m_place);
        auto line = bytes.substr(m_place, end - m_place);
        m_place = end == bytes.npos ? bytes.size() : end + 1;
        std::erase(line, '\r');
        *text = static_cast<char*>(std::memcpy(sysmem_newptr(line.size() + 1), line.c_str(), line.size() + 1));
        *length = int32_t(line.size());
        return end == bytes.npos ? -1 : 0;
    }

    size_t m_place = 0;
};
