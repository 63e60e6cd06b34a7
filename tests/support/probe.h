// An object that records what happens to it: its letter when it goes, and "letter=number" for each message "note".
#pragma once

#include <kiv/box.h>

#include <functional>
#include <string>

struct Probe : kiv::Object {
    static inline std::string log;
    static std::string take_log() { return std::exchange(log, {}); }

    static Probe* make(char letter, std::function<void()> last_words = {})
    {
        static bool is_class_there = false;
        if (!std::exchange(is_class_there, true))
            kiv::Class<Probe>("probe", sym::nobox).raw<&Probe::note>("note");
        return kiv::make<Probe>(letter, last_words);
    }

    Probe(char letter, std::function<void()> last_words)
        : letter(letter)
        , last_words(std::move(last_words))
    {
    }
    void closed()
    {
        log += letter;
        if (last_words)
            last_words();
    }
    void note(int32_t number) { log += letter + ('=' + std::to_string(number)); }

    char letter;
    std::function<void()> last_words;
};
