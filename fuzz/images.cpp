// Any sequence of messages to two small images, which copy from each other and from themselves.
#include <algorithm>
#include <bit>
#include <iterator>

#include "core/base/collector.h"
#include "support/sketches.h"

namespace {

constexpr const char* messages[] = { "size", "scale", "clear", "setpixel", "clearchannel", "adjustchannel", "alphachroma",
    "copypixels", "blendpixels", "copychannel", "blendchannel", "flip", "swapxy" };
constexpr size_t resizing_messages = 2;
constexpr const char* words[] = { "red", "green", "blue", "alpha", "other" };

struct Input {
    const uint8_t *at, *end;

    uint8_t byte() { return at < end ? *at++ : 0; }
    uint32_t word()
    {
        uint32_t value = 0;
        for (int i = 0; i < 4; i++)
            value = value << 8 | byte();
        return value;
    }
};

t_atom next_atom(Input& input, Driven (&images)[2], bool must_be_small)
{
    switch (must_be_small ? 0 : input.byte() % 5) {
    case 0: return as_atom(int32_t(int8_t(input.byte())) / 3);
    case 1: return as_atom(int32_t(input.word()));
    case 2: return as_atom(std::bit_cast<float>(input.word()));
    case 3: return as_atom(gensym(words[input.byte() % std::size(words)]));
    default: return as_atom(static_cast<t_object*>(static_cast<void*>(images[input.byte() % 2])));
    }
}

}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    start_core();
    object_collect();
    Driven images[2] = { { "sketch_image", "7 5" }, { "sketch_image", "4 9" } };
    for (Input input = { data, data + size }; input.at < input.end;) {
        auto& image = images[input.byte() % 2];
        size_t message = input.byte() % std::size(messages);
        std::vector<t_atom> atoms(input.byte() % 9);
        std::ranges::generate(atoms, [&] { return next_atom(input, images, message < resizing_messages); });
        object_method_typed(image, gensym(messages[message]), int32_t(atoms.size()), atoms.data(), nullptr);
    }
    for (auto& image : images)
        object_method(image, gensym("get_image_surface"));
    return 0;
}
