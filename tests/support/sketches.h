// A sketch or an image, driven by messages in text.
#pragma once

#include <kiv/atomarray.h>
#include <kiv/bitwrap.h>
#include <kiv/object.h>

#include <cstdio>
#include <cstdlib>
#include <sstream>
#include <string>
#include <vector>

#include "core/atoms/atom.h"
#include "support/support.h"

class Driven {
public:
    // Among the arguments, and in messages, the word "@" stands for the object `other`.
    Driven(const char* class_name, const std::string& arguments, void* other = nullptr)
    {
        auto atoms = parse(arguments, other);
        m_object = object_new_typed(sym::nobox, gensym(class_name), int32_t(atoms.size()), atoms.data());
    }
    ~Driven() { object_free(m_object); }
    Driven(const Driven&) = delete;
    Driven& operator=(const Driven&) = delete;

    operator void*() const { return m_object; }

    // Messages with commas between them.
    void send(const std::string& messages, void* other = nullptr) const
    {
        std::istringstream text(messages);
        for (std::string message; std::getline(text, message, ',');) {
            auto atoms = parse(message, other);
            object_method_typed(m_object, nullptr, int32_t(atoms.size()), atoms.data(), nullptr);
        }
    }

    std::vector<float> ask(const std::string& message) const
    {
        auto atoms = parse(message, nullptr);
        t_atom answer = {};
        object_method_typed(m_object, nullptr, int32_t(atoms.size()), atoms.data(), &answer);
        int32_t count = 1;
        t_atom* values = &answer;
        if (answer.type == ATOM_OBJECT)
            atomarray_getatoms(reinterpret_cast<t_atomarray*>(answer.o), &count, &values);
        std::vector<float> numbers;
        for (int32_t i = 0; i < count; i++)
            numbers.push_back(atom_getfloat(&values[i]));
        if (answer.type == ATOM_OBJECT)
            object_free(answer.o);
        return numbers;
    }

    // What "getpixel" answers, as rrggbbaa.
    std::string pixel(int x, int y) const
    {
        auto c = ask("getpixel " + std::to_string(x) + " " + std::to_string(y));
        char text[40];
        auto byte = [&](size_t i) { return int(c.at(i) * 255 + 0.5f); };
        std::snprintf(text, sizeof text, "%02x%02x%02x%02x", byte(0), byte(1), byte(2), byte(3));
        return text;
    }

    t_sketch_bitmap* native() const { return reinterpret_cast<t_sketch_bitmap*>(object_method(m_object, gensym("getnative"))); }

    std::string size() const
    {
        auto* bitmap = native();
        return bitmap ? std::to_string(bitmap->width) + "x" + std::to_string(bitmap->height) : "none";
    }

private:
    // "nan" and "inf" are numbers here.
    static std::vector<t_atom> parse(const std::string& message, void* other)
    {
        std::vector<t_atom> atoms;
        std::istringstream text(message);
        for (std::string word; text >> word;) {
            char *integer_end, *float_end;
            auto integer = std::strtoll(word.c_str(), &integer_end, 10);
            float number = std::strtof(word.c_str(), &float_end);
            if (word == "@")
                atoms.push_back(as_atom(static_cast<t_object*>(other)));
            else if (!*integer_end)
                atoms.push_back(as_atom(int32_t(integer)));
            else
                atoms.push_back(*float_end ? as_atom(gensym(word.c_str())) : as_atom(number));
        }
        return atoms;
    }

    void* m_object;
};
