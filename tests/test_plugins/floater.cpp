// A box that opens what only plug-ins open: a colour popup for the selected boxes, a patcher in a holder, a second view, and
// its view on the whole screen or above all windows. It is reached under the name "floater", and posts what it hears.
#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/dictionary.h>
#include <kiv/jpatcher.h>
#include <kiv/linklist.h>
#include <kiv/memory.h>
#include <kiv/plugin.h>
#include <kiv/post.h>

namespace {

class Floater : public kiv::Object {
public:
    static Floater* create()
    {
        auto* x = kiv::make<Floater>();
        gensym("floater")->thing = x;
        return x;
    }
    void closed()
    {
        gensym("floater")->thing = nullptr;
        if (m_held)
            object_free(m_held);
    }

    void recolor(t_symbol* attribute)
    {
        int32_t count = 0;
        t_atom* boxes = nullptr;
        object_attr_getvalueof(view(), gensym("selectedboxes"), &count, &boxes);
        if (count > 0)
            object_addattr_parse(boxes[0].o, "colorattrname", gensym("symbol"), 0, attribute->name);
        object_new(sym::nobox, gensym("colorpopup"), view(), count, boxes);
        sysmem_freeptr(boxes);
    }

    void hold()
    {
        if (!m_held) {
            auto* d = dictionary_fromtext("@defrect 700. 300. 240. 160. @bgcolor 0.2 0.2 0.4 1.");
            m_held = object_new_format(sym::nobox, gensym("jpatcher"), "o", d);
            object_free(d);
            newobject_sprintf(m_held, "@kivclass message @text held @patching_rect 40 40 80 20");
            m_held_view =
                object_new_format(sym::nobox, gensym("patcherview"), "osoo", m_held, gensym("jpatcherholder"), view(), this);
        }
        object_method(m_held_view, gensym("vis"));
    }

    void pop()
    {
        auto* d = dictionary_fromtext("@defrect 500. 600. 160. 120.");
        auto* held = object_new_format(sym::nobox, gensym("jpatcher"), "o", d);
        object_free(d);
        auto* options = dictionary_fromtext("@followownerview 1 @cliptopath 1");
        dictionary_appendobject_flags(options, gensym("ownerview"), view(), OBJPTR_DATA);
        object_method(
            object_new_format(sym::nobox, gensym("patcherview"), "oso", held, gensym("jpopupholder"), options), gensym("vis"));
        object_free(options);
    }

    void fill_screen(int32_t flag) { object_method(view(), gensym("fullscreen"), this, flag); }
    void stay_on_top(int32_t flag) { object_method(view(), gensym("topmost"), this, flag); }
    void add_view() { object_method(object_new_format(sym::nobox, gensym("patcherview"), "o", patcher()), gensym("vis")); }
    void set_in_view(t_symbol* attribute, int32_t value) { object_attr_setlong(view(), attribute, value); }

    void answer_with_name(t_symbol* question, kiv::Atoms, t_atom* answer) { atom_setsym(answer, question); }
    void answer_with_one(t_symbol* question, kiv::Atoms, t_atom* answer)
    {
        post("%s", question->name);
        atom_setlong(answer, 1);
    }
    void hidden() { post("invisaction"); }

private:
    t_jpatcher* patcher()
    {
        t_jpatcher* own = nullptr;
        object_obex_lookup(this, gensym("#P"), &own);
        return own;
    }
    t_object* view() { return jpatcher_get_firstview(patcher()); }

    void* m_held = nullptr;
    void* m_held_view = nullptr;
};

}

int kiv_main(void*)
{
    kiv::Class<Floater> c("floater");
    c.on<&Floater::recolor>("recolor").on<&Floater::hold>("hold").on<&Floater::pop>("pop").on<&Floater::answer_with_name>(
        "trackaction");
    c.on<&Floater::fill_screen>("fullscreen").on<&Floater::set_in_view>("view");
    c.on<&Floater::stay_on_top>("topmost").on<&Floater::add_view>("addview");
    for (auto* question : { "clickaction", "keyaction", "specialcount" })
        c.on<&Floater::answer_with_one>(question);
    c.raw<&Floater::hidden>("invisaction");
    return 0;
}
