// Sound files from anywhere, played by any sequence of messages. The first 32 bytes choose the messages; the rest is the file.
#include <algorithm>
#include <cstdlib>

#include "support/player_stage.h"

// Each "%" takes a number.
static constexpr const char* messages[] = { "open a.wav", "open a.aif", "open a.au", "openraw a.wav", "1", "%", "2 3 2 %",
    "preload 2 % % 1", "preload 3 a.aif % 0 0 1 2", "preload 2 0 0 0 % 1 % %", "speed %", "seek % %", "loop %", "sustain %",
    "srate %", "srcchans %", "offset %", "samptype int24 %", "samptype float64", "modout 1", "pos %", "clear", "fclose",
    "print" };
static constexpr const char* numbers[] = { "0", "1", "2", "3", "-1", "0.1", "0.5", "1.5", "-2.25", "11", "1000", "1e30",
    "-1e30" };

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    size_t script_size = std::min<size_t>(size, 32);
    PlayerStage stage("3 20160 2");
    for (auto* name : { "a.wav", "a.aif", "a.au" })
        stage.files.write(name, { reinterpret_cast<const char*>(data) + script_size, size - script_size });
    size_t place = 0;
    auto next = [&] { return place < script_size ? data[place++] : 0; };
    while (place < script_size) {
        int choice = next();
        std::string message = messages[size_t(choice) % std::size(messages)];
        for (size_t mark; (mark = message.find('%')) != message.npos;)
            message.replace(mark, 1, numbers[size_t(next()) % std::size(numbers)]);
        stage.send(message);
        if ((choice >= 192 || place == script_size) && stage.render(256)[0].size() != 256)
            std::abort();
    }
    return 0;
}
