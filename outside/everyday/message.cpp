// The box "message". Whatever comes in, or a click, sends its text as a message; the words that came in take the places
// of "$1" to "$9". What stands behind a ";" goes to the object that is named there.
#include <kiv/contents.h>
#include <kiv/textfield.h>
#include <kiv/uibox.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <vector>

#include "look.h"

namespace {

class Message : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_TEXTFIELD | JBOX_TEXTATOMS | JBOX_BACKGROUNDLAYER;

    static void set_up()
    {
        kiv::BoxClass<Message> c("message", JBOXCLASS_TEXT | JBOXCLASS_FIXWIDTH);
        c.on<&Message::bang>("bang")
            .on<&Message::take_int>("int")
            .on<&Message::take_float>("float")
            .on<&Message::take_list>("list")
            .on<&Message::take_words>("anything")
            .on<&Message::set>("set")
            .raw<&Message::assist>("assist")
            .raw<&Message::press>("mousedown")
            .raw<&Message::release>("mouseup")
            .raw<&Message::get_draw_params>("getdrawparams")
            .about("patching_rect", { .default_value = "0. 0. 50. 22." });
        kiv::keep_contents<&Message::words, &Message::set_words>(c);
    }

    void build(t_dictionary*)
    {
        m_out = outlet_new(this, nullptr);
        textfield_set_justification(textfield, JUSTIFY_LEFT | JUSTIFY_MIDDLE);
        textfield_edit_when_unlocked(textfield);
    }

private:
    using Places = std::array<t_atom, 9>;

    static Places places()
    {
        Places all;
        for (auto& place : all)
            atom_setlong(&place, 0);
        return all;
    }

    // The main thread may replace the text while a clock sends it.
    void send(const Places& places)
    {
        auto* text = std::atomic_ref(textatoms).load();
        atombuf_eval(text, int32_t(places.size()), places.data(), m_out);
    }

    void assist(void*, int32_t side, int32_t, char* text)
    {
        constexpr int32_t inlet = 1;
        std::strcpy(text, side == inlet ? "Sends the message; set changes it" : "What it sends");
    }

    void bang() { send(places()); }
    void press(void*)
    {
        m_is_pressed = true;
        jbox_redraw(this);
        bang();
    }
    void release(void*)
    {
        m_is_pressed = false;
        jbox_redraw(this);
    }
    void get_draw_params(void*, jbox_drawparams* p)
    {
        p->corner_radius = 12;
        p->outline_width = 0;
        p->fill_color = m_is_pressed ? look::pressed : look::button;
    }
    void take_int(int32_t value)
    {
        auto all = places();
        atom_setlong(&all[0], value);
        send(all);
    }
    void take_float(double value)
    {
        auto all = places();
        atom_setfloat(&all[0], value);
        send(all);
    }
    void take_list(t_symbol*, kiv::Atoms atoms)
    {
        auto all = places();
        std::copy_n(atoms.begin(), std::min(atoms.size(), all.size()), all.begin());
        send(all);
    }
    void take_words(t_symbol* first, kiv::Atoms others)
    {
        auto all = places();
        atom_setsym(&all[0], first);
        std::copy_n(others.begin(), std::min(others.size(), all.size() - 1), all.begin() + 1);
        send(all);
    }

    void set(t_symbol*, kiv::Atoms atoms) { set_words({ atoms.begin(), atoms.end() }); }

    // The file of an abstraction doesn't have what "set" has changed.
    std::vector<t_atom> words()
    {
        auto* now = textatoms;      // a clock may replace them
        std::vector<t_atom> all(size_t(atombuf_count(now)));
        atombuf_save(now, all.data(), int32_t(all.size()));
        return all;
    }
    void set_words(const std::vector<t_atom>& all)
    {
        atombuf_replace(&textatoms, nullptr, int32_t(all.size()), all.data());
        jbox_updatetextfield(this);
        jbox_redraw(this);
    }

    t_outlet* m_out = nullptr;
    bool m_is_pressed = false;
};

}

int kiv_main(void*)
{
    Message::set_up();
    return 0;
}
