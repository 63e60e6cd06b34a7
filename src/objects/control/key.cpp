// key and keyup: every key that is pressed, or released, over a patcher. All boxes of a kind hang on the same four outlets.
#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/keylistener.h>

#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "objects/common/assistance.h"
#include "objects/objects.h"

namespace {

enum { CHARACTER, KEY, MODIFIERS, CODE, OUTLETS };

struct Keys {
    const char* listener;
    t_outlet* outlets[OUTLETS];
};
Keys pressed { "##keylistener##", {} }, released { "##keyuplistener##", {} };

constexpr int32_t repeated = 512;      // among the modifiers, of a key that is held

// Converts modifier flags into the numbers that these boxes send.
int32_t modifier_number(int32_t modifiers)
{
    constexpr struct {
        int32_t modifier, number;
    } numbers[] {
        { 1, 256 },         // command
        { 2, 512 },         // shift
        { 256, 1024 },      // caps lock
        { 8, 2048 },        // alt
        { 4, 4096 },        // control
    };
    int32_t sum = 0;
    for (auto& n : numbers)
        if (modifiers & n.modifier)
            sum += n.number;
    return sum;
}

int32_t send_key(const Keys& keys, int32_t character, int32_t key, int32_t modifiers, int32_t code)
{
    if (auto listener = reinterpret_cast<t_keylistener>(gensym(keys.listener)->thing))
        listener(character, key, modifiers, code);
    if (!keys.outlets[CODE])
        return 0;
    if (modifiers & repeated)
        return 1;
    outlet_int(keys.outlets[CODE], code);
    outlet_int(keys.outlets[MODIFIERS], modifier_number(modifiers));
    if (key != -1)
        outlet_int(keys.outlets[KEY], key);
    if (character != 0)
        outlet_int(keys.outlets[CHARACTER], character);
    return 1;
}

template<Keys& keys> class KeyBox : public kiv::Object {
public:
    static KeyBox* create() { return kiv::make<KeyBox>(); }
    KeyBox()
    {
        for (int i = OUTLETS; i-- > 0;) {
            if (!keys.outlets[i])
                keys.outlets[i] = outlet_new(nullptr, "int");
            m_outs[i] = outlet_new(this, "int");
            outlet_add(keys.outlets[i], m_outs[i]);
        }
    }
    void closed()
    {
        for (int i = 0; i < OUTLETS; ++i)
            outlet_rm(keys.outlets[i], m_outs[i]);
    }

private:
    t_outlet* m_outs[OUTLETS];
};

constexpr Assistance pressed_texts { .outlets = { "ASCII Code of Key Pressed", "Platform-Specific Keyboard Code of Key Pressed",
                                         "Modifier Keys of Key Pressed", "Platform-Independent Keyboard Code of Key Pressed" } };
constexpr Assistance released_texts { .outlets = { "ASCII Code of Key Released",
                                          "Platform-Specific Keyboard Code of Key Released", "Modifier Keys of Key Released",
                                          "Platform-Independent Keyboard Code of Key Released" } };

template<Keys& keys, const Assistance& texts> void add_class(const char* name)
{
    auto* c = kiv::Class<KeyBox<keys>>(name).template raw<assist<texts>>("assist").template raw<method_true>("(keyboard)").get();
    object_addattr_parse(class_getmethod_object(c, gensym("(keyboard)")), "documentable", sym::long_, 0, "1");
    real(c)->has_no_first_inlet = true;
}

}

int32_t kiv_unicodekeydown(int32_t character, int32_t key, int32_t modifiers, int32_t code) noexcept
{
    return send_key(pressed, character, key, modifiers, code);
}

int32_t kiv_unicodekeyup(int32_t character, int32_t key, int32_t modifiers, int32_t code) noexcept
{
    return send_key(released, character, key, modifiers, code);
}

void key_initclass() { add_class<pressed, pressed_texts>("key"); }
void keyup_initclass() { add_class<released, released_texts>("keyup"); }
