// Sound files from anywhere, told by their contents or by the name that the first byte chooses, then read and played.
#include <kiv/object.h>

#include <array>
#include <iterator>
#include <vector>

#include "support/file_tree.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    constexpr const char* names[] = { "a", "a.wav", "a.aif", "a.flac", "a.ogg", "a.raw" };
    constexpr int32_t channels = 2, frames = 5000;
    if (size == 0)
        return 0;
    static FileTree files;
    static auto folder = files.path("");
    std::string name = names[*data % std::size(names)];
    files.write(name, { reinterpret_cast<const char*>(data) + 1, size - 1 });

    void* decoder = object_new(sym::nobox, gensym("jsoundfile"));
    auto ask = [=](const char* message, auto... args) { return int32_t(object_method(decoder, gensym(message), args...)); };
    bool is_named = name != "a";
    if (ask("open", is_named ? folder : t_pathid(0), (is_named ? name : files.name + "/a").c_str(), channels, frames) == 0) {
        std::vector<float> samples(size_t(frames * channels));
        for (int32_t start : { 0, ask("getlength") / 2, ask("getlength") - 1 })
            ask("readfloats", samples.data(), start, frames, channels);
        std::array<std::vector<double>, channels> outputs { std::vector<double>(frames), std::vector<double>(frames) };
        double* rows[] = { outputs[0].data(), outputs[1].data() };
        double backward = -1.5;
        ask("start");
        ask("playsamples", channels, frames, rows);
        ask("speed", &backward);
        ask("playsamples", channels, frames, rows);
    }
    object_free(decoder);
    return 0;
}
