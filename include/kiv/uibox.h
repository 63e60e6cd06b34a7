// The layer for authors of boxes with an appearance of their own, on top of box.h. A whole one, which also needs patcherview.h:
//
//     class Lamp : public kiv::Box {
//     public:
//         static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_GROWBOTH;
//         static void set_up()
//         {
//             kiv::BoxClass<Lamp> c("lamp");
//             c.on<&Lamp::set>("int").raw<&Lamp::paint>("paint").about("patching_rect", { .default_value = "0. 0. 24. 24." });
//         }
//         void build(t_dictionary*) { m_out = outlet_new(this, "int"); }
//
//     private:
//         void set(int32_t brightness)
//         {
//             m_brightness = brightness;
//             jbox_redraw(this);
//             outlet_int(m_out, brightness);
//         }
//         void paint(void* view)
//         {
//             t_rect r;
//             jbox_get_rect_for_view(this, view, &r);
//             auto* g = patcherview_get_jgraphics(view);
//             jgraphics_set_source_rgb(g, m_brightness / 127., 0, 0);
//             jgraphics_rectangle(g, 0, 0, r.width, r.height);
//             jgraphics_fill(g);
//         }
//
//         int32_t m_brightness = 0;
//         t_outlet* m_out = nullptr;
//     };
//
// A box is made in one order: the constructor, which sets fields only; the header; build(dictionary), which makes
// inlets and outlets and may refuse by answering false; the attributes in the dictionary; and when the patcher knows
// the box, ready(). Only the constructor must be there. Nothing is made without a dictionary that names the patcher.
// What box.h says of closed() holds here, too; the header is given back after it.
//
// The pointer arrives as "mousedown", "mousedrag", "mouseup", "mousemove", "mouseenter", "mouseleave" and "mousedoubleclick". All
// of them are registered with raw and have the same arguments, as in void press(void* view, t_pt place, int32_t modifiers).
// A click that changes what documents keep must call jpatcher_dirty_propagate(patcher), or the document closes without a question.
// Others that a box may answer, registered with raw as well:
//
//     bool key(void* view, int32_t code, int32_t modifiers, int32_t character)      and "keyup": whether it has used the key. Needs
//                                                                                   the keyboard: jbox_grabfocus, as in a "mousedown"
//     void mousewheel(void* view, t_pt place, int32_t modifiers, double x, double y)
//     void jsave(void* box, t_dictionary* d)                                adds to what documents keep, where build finds it again
//     void assist(void* box, int32_t kind, int32_t index, char* text)       what is shown at an inlet (kind 1) or an outlet (2)
//
// The modifiers and the codes of keys stand in screen.h. The last message serves boxes without an appearance, too.
#pragma once

#include <kiv/attrargs.h>
#include <kiv/box.h>
#include <kiv/dictionary.h>
#include <kiv/jpatcher.h>

namespace kiv {

struct Box : t_jbox {
    static constexpr int32_t box_flags = JBOX_FIRSTIN;

    Box() { }
    Box(const Box&) = delete;
    static void* operator new(size_t) = delete;
};

template<class T> class BoxClass : public Class<T> {
    static_assert(std::is_base_of_v<t_jbox, T>);

public:
    explicit BoxClass(const char* name, int32_t class_flags = 0)
        : Class<T>(class_new(name, reinterpret_cast<t_method>(create), nullptr, sizeof(T), nullptr, ATOM_GIMME, 0), sym::box)
    {
        this->get()->flags |= CLASS_FLAG_DICTIONARY;
        jbox_initclass(this->get(), class_flags);
        class_setdestructor(
            this->get(), [](void* x) { close(Class<T>::self(x)); }, Class<T>::destroy);
    }

private:
    static void* create(t_symbol*, int32_t argc, t_atom* argv)
    {
        auto* d = object_dictionaryarg(argc, argv);
        if (!d || !dictionary_hasentry(d, sym::hash_P))
            return nullptr;
        T* x = make<T>();
        if (!x)
            return nullptr;
        if (jbox_new(x, T::box_flags, argc, argv) != 0 || !(x->object = x, build(x, d))) {
            object_free(x);
            return nullptr;
        }
        attr_dictionary_process(x, d);
        jbox_ready(x);
        if constexpr (requires { x->ready(); })
            x->ready();
        return static_cast<t_object*>(x);
    }

    static bool build(T* x, t_dictionary* d)
    {
        if constexpr (requires {
                          {
                              x->build(d)
                          } -> std::same_as<bool>;
                      })
            return x->build(d);
        else if constexpr (requires { x->build(d); })
            x->build(d);
        return true;
    }

    static void close(T* x)
    {
        if constexpr (requires { x->closed(); })
            x->closed();
        jbox_free(x);
    }
};

}
