// The boxes that give a patcher its inlets and outlets. What enters the patcher's inlet leaves the inlet box at once,
// and what enters an outlet box leaves the patcher's outlet: nothing is copied or queued on the way.
#include <kiv/convenience.h>
#include <kiv/uibox.h>

#include <cstdio>
#include <string>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/messages/outlet.h"
#include "core/object/object_range.h"
#include "core/text/translation.h"
#include "patcher/box/box.h"
#include "patcher/box/painting.h"
#include "patcher/box/to_box.h"
#include "patcher/model/to_view.h"

namespace {

template<class End> class IoletBox : public kiv::Box {
public:
    static constexpr bool is_inlet = std::is_same_v<End, t_inlet>;
    static constexpr int32_t box_flags = JBOX_NOOUTLINE | JBOX_INLETSLAST | JBOX_GROWY;

    void build(t_dictionary*)
    {
        if constexpr (is_inlet) {
            auto* out = outlet_alloc(this, nullptr);
            iolet = inlet_alloc(nullptr, patcher, out, nullptr);
            out->relay = static_cast<t_inlet*>(iolet);
        } else {
            auto* out = outlet_alloc(patcher, nullptr);
            out->relay = inlet_alloc(nullptr, this, out, nullptr);
            iolet = out;
        }
    }
    void ready()
    {
        if (holder() && !patcher->is_building())
            patcher->iolet_moved(this);
    }

    // Frees the cords at the holding box first, while they can still be found by this inlet or outlet.
    void closed()
    {
        if (!patcher || !is_object(iolet))
            return;
        auto* outer = holder();
        if (outer && outer->patcher)
            outer->patcher->free_lines_connected_to(outer, 1, iolet);
        object_free(std::exchange(iolet, nullptr));
        if (outer)
            iolets_changed(outer);
        redraw_all();
    }

    int32_t index() const
    {
        auto* outer = holder();
        if (!outer || !outer->object)
            return 0;
        if (patcher->gathered)
            patcher->gathered->sort_iolets();
        End* end;
        if constexpr (is_inlet)
            end = outer->object->inlets;
        else
            end = outer->object->outlets;
        for (int32_t number = 1; end; end = end->next, ++number)
            if (end == iolet)
                return number;
        return 0;
    }

    // When this box's number has changed, the other inlet or outlet boxes are redrawn too.
    void paint(void* view)
    {
        int32_t now = index();
        if (std::exchange(m_shown_index, now) != now)
            redraw_all();
        paint_iolet(this, view, is_inlet, now);
    }

    void imbed(t_jbox* outer) { iolets_changed(outer); }
    void open_parent()
    {
        auto* outer = holder();
        if (!outer)
            return;
        outer->patcher->vis();
        t_atom box = as_atom(static_cast<t_object*>(outer));
        to_view::tinge(outer->patcher->first_view(), 1, &box, nullptr, 0, 0, 0);
    }
    void assist(t_object*, int32_t, int32_t, char* text)
    {
        constexpr auto* usual = is_inlet ? "Outputs Incoming Messages to Patcher" : "Sends Messages Out Patcher's Outlet";
        if (comment == sym::empty)
            std::snprintf(text, 512, "%s", str_tr(usual));
        else
            std::snprintf(text, 512, "\"%s\"", comment->name);
    }
    void double_click(t_object*, t_pt, int32_t) { open_parent(); }

    void draw_parameters(void*, jbox_drawparams* parameters)
    {
        parameters->corner_radius = 16;
        parameters->outline_width = 0;
    }
    void save(t_jbox*, t_dictionary* d) { dictionary_appendstring(d, sym::comment, comment->name); }

    // Reads position and size from a line of an old patcher file. The box's comment is on an earlier line.
    static void read_old_arguments(t_dictionary* d, t_symbol*, int32_t argc, t_atom* argv)
    {
        if (argc >= 3 && argv[0].type == ATOM_LONG && argv[1].type == ATOM_LONG && argv[2].type == ATOM_LONG) {
            auto rect = atoms_of(argv[0], argv[1], argv[2], argv[2]);
            dictionary_appendatoms(d, sym::patching_rect, 4, rect.data());
        }
        auto* text = std::exchange(sym::g_inout_binlet->thing, nullptr);
        if (!text)
            return;
        t_handle characters = sysmem_newhandle(0);
        int32_t size = 0;
        binbuf_totext(reinterpret_cast<t_binbuf*>(text), characters, &size);
        dictionary_appendstring(d, sym::comment, std::string(characters->data, size_t(std::max(size, 0))).c_str());
        sysmem_freehandle(characters);
        object_free(text);
    }

    static void set_up(const char* name)
    {
        constexpr int32_t read_only = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET | ATTR_FLAG_NODICT;
        kiv::BoxClass<IoletBox> c(name, JBOXCLASS_FIXWIDTH);
        c.template attribute<&IoletBox::iolet>(name, read_only)
            .template attribute<&IoletBox::comment>("comment")
            .template raw<&IoletBox::index>("getindex")
            .template on<&IoletBox::imbed>(to_box::imbed)
            .template raw<&IoletBox::paint>("paint")
            .template raw<&IoletBox::open_parent>("dblclick")
            .template on<&IoletBox::double_click>(to_box::mousedoubleclick)
            .template raw<&IoletBox::assist>("assist")
            .template on<&IoletBox::draw_parameters>(to_box::getdrawparams)
            .template on<&IoletBox::save>(to_box::jsave)
            .template raw<read_old_arguments>("stdargs");
        object_addattr_parse(class_getmethod_object(c.get(), sym::dblclick), "label", sym::symbol, 0, "\"Open Parent\"");
        t_atom one = as_atom(1);
        for (auto [mark, value] : { std::pair("style", sym::text_onesymbol), { "label", gensym_tr("Comment") },
                 { "category", gensym_tr("Behavior") } }) {
            t_atom text = as_atom(value);
            class_attr_addattr_atoms(c.get(), sym::comment, mark, sym::symbol, 0, 1, &text);
        }
        for (auto* mark : { "selfsave", "basic" })
            class_attr_addattr_atoms(c.get(), sym::comment, mark, sym::long_, 0, 1, &one);
        class_attr_addattr_parse(c.get(), sym::patching_rect, "default", sym::float64, 0, "0. 0. 25. 25.");
    }

    t_object* iolet = nullptr;      // the patcher's inlet or outlet
    t_symbol* comment = sym::empty;

private:
    void redraw_all()
    {
        if (!patcher->is_being_freed)
            for (auto* b : patcher->boxes())
                if (object_class(b) == object_class(this))
                    jbox_redraw(b);
    }

    t_jbox* holder() const { return patcher && is_object(patcher->box) ? static_cast<t_jbox*>(patcher->box) : nullptr; }

    int32_t m_shown_index = 0;
};

}

void jinlet_initclass() { IoletBox<t_inlet>::set_up("inlet"); }
void joutlet_initclass() { IoletBox<t_outlet>::set_up("outlet"); }
