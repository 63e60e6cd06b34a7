#include "dataview/inspector/single_inspector.h"

#include <kiv/atomarray.h>
#include <kiv/convenience.h>
#include <kiv/linklist.h>
#include <kiv/translation.h>

#include <algorithm>
#include <map>
#include <utility>

#include "app/services/to_inspector.h"
#include "core/atoms/atom.h"
#include "core/attributes/access.h"
#include "core/object/object_range.h"
#include "core/object/watching.h"
#include "dataview/inspector/commands.h"
#include "dataview/inspector/editing.h"
#include "dataview/inspector/to_inspector_window.h"
#include "graphics/drawing/convert.h"
#include "patcher/model/patcher.h"
#include "patcherview/view/to_view_owner.h"
#include "system/events/event_context.h"
#include "ui/panels/font_panel.h"
#include "ui/panels/to_font_panel.h"

using Single = t_singleinspector;

namespace {

// What is remembered for a class. An object carries its inspector and its window's place itself, so that they go with it.
struct ClassMemory {
    t_symbol* category = nullptr;
    t_dictionary* column_widths = nullptr;
};

ClassMemory& memory_for(t_object* x)
{
    static auto& all = *new std::map<t_symbol*, ClassMemory>;
    return all[object_classname(x)];
}

t_symbol* symbol_or(t_symbol* answer, t_symbol* fallback) { return answer ? answer : fallback; }

}

// ---- opening and closing ------------------------------------------------------------------------------------------------

Single* Single::create(t_object* x)
{
    if (!is_object(x))
        return nullptr;
    EventContext context(EVENTCONTEXT_UI, x, EVENTVARIANT_WINDOW);
    Single* single = nullptr;
    object_obex_lookup(x, sym::singleinspector, &single);
    if (single) {
        single->show();
    } else if ((single = kiv::make<Single>())) {
        object_register(sym::nobox, nullptr, single);
        single->open(x);
    }
    return is_object(single) ? single : nullptr;
}

t_rect Single::first_rect() const
{
    t_rect rect {};
    t_atomarray* kept = nullptr;
    int32_t count = 0;
    t_atom* atoms = nullptr;
    object_obex_lookup(inspectee, sym::inspector_rect, &kept);
    if (kept && atomarray_getatoms(kept, &count, &atoms) == 0 && count == 4)
        return rect_in(atoms);
    to_inspected::inspector_rect(inspectee, &rect);
    auto or_else = [](double value, double usual) { return value != 0 ? value : usual; };
    return { or_else(rect.x, 100), or_else(rect.y, 100), or_else(rect.width, 300), or_else(rect.height, 400) };
}

void Single::open(t_object* x)
{
    inspectee = x;
    object_obex_storeflags(x, sym::singleinspector, this, OBJPTR_KEEP);
    object_attach_byptr_register(this, x, sym::nobox);
    if (zgetfn(x, sym::notify))
        object_attach_byptr(x, this);
    make_patcher(first_rect(), symbol_or(to_inspected::inspector_toolbarid(inspectee), sym::empty));
    inspector_patcher = window;
    if (make_boxes({ &inspectee, 1 }, "", to_inspected::inspector_clueclass(inspectee))) {
        inspector->owner = this;
        jdataview_setautosizebottom(inspector->dataview(), 1);
        to_inspected::inspector_editor(inspectee, inspector);
        if (auto* widths = memory_for(x).column_widths)
            jdataview_restorecolumnwidths(inspector->dataview(), widths);
        choose_tab(memory_for(x).category);
    }
    if (auto* title = to_inspected::inspector_title(inspectee))
        jpatcher_set_title(window, title);
    show();
    take_font();
}

void Single::show()
{
    bool is_new = !window.view();
    window.show();
    if (is_new)
        object_attr_setlong(window.view(), sym::statusbarvisible, 1);
    lay_out();
}

void Single::show_attribute(t_symbol* name)
{
    choose_tab(VIEW_ALL);
    if (auto* row = inspector ? inspector->row_named(name) : nullptr) {
        jdataview_selectcell(inspector->dataview(), sym::value, row);
        jdataview_forcecellvisible(inspector->dataview(), sym::value, row);
    }
}

void Single::view_hidden(t_object*)
{
    if (!inspectee)
        return;
    save_column_widths(memory_for(inspectee).column_widths);
    if (auto rect = attribute_value(window.view(), sym::rect); !rect.empty())
        object_obex_store(inspectee, sym::inspector_rect, atomarray_new(int32_t(rect.size()), rect.data()));
}

void Single::closed()
{
    view_hidden(window.view());
    if (auto* x = std::exchange(inspectee, nullptr))
        object_obex_chuck(x, sym::singleinspector);
    inspector_patcher = nullptr;
    InspectorWindow::closed();
}

// ---- what is shown ------------------------------------------------------------------------------------------------------

// The inspectee may notify from any thread.
void Single::notify(t_symbol*, t_symbol* message, void* sender, void* data)
{
    auto* attribute = changed_attribute(message, data);
    if (window.was_freed(message, sender)) {
        object_free(this);
    } else if (forget_freed(message, sender, inspectee)) {
        object_free(this);
    } else if (message == sym::free) {
        forget(sender);
    } else if (sender == inspectee) {
        if (attribute && to_inspected::inspector_fontattr.is_answered_by(inspectee))
            m_take_font.set();
    } else if (sender == window.view() && attribute == sym::rect) {
        lay_out();
    } else if (inspector && sender == tabs && attribute == sym::activetab) {
        show_category(memory_for(inspectee).category = object_attr_getsym(tabs, sym::activetabname));
    } else if (inspector && sender == search && message == sym::searchtext) {
        inspector->searchtext = static_cast<t_symbol*>(data);
        show_category(m_category);
    }
}

// An inspectee that has a filter for the common tab decides by that, whatever the tab is called.
void Single::show_category(t_symbol* category)
{
    m_category = category;
    if (category == common_tab_name() && to_inspected::inspector_getcommontabfiltermethod.is_answered_by(inspectee))
        inspector->select_view(VIEW_COMMON);
    else
        inspector->select_category(category);
}

t_symbol* Single::common_tab_name() const
{
    return symbol_or(to_inspected::inspector_getcommontabname(inspectee), gensym_tr("Color"));
}

AttributeFilter Single::common_tab_filter() const
{
    if (auto own = to_inspected::inspector_getcommontabfiltermethod(inspectee))
        return own;
    return [](t_object* x, t_symbol* name) -> t_word { return jinspector_getattrstyle(object_attr_get(x, name)) == sym::rgba; };
}

// ---- the font panel edits this object's font, which stands for the inspectee's ------------------------------------------

std::array<t_symbol*, 3> Single::font_attributes() const
{
    std::array<t_symbol*, 3> names {};
    to_inspected::inspector_fontattr(inspectee, &names[0], &names[1], &names[2]);
    return names;
}

void Single::take_font()
{
    auto [name, size, face] = font_attributes();
    if (!name && !size && !face)
        return;
    fontpanel_setfont(object_attr_getlong(face ? inspectee : this, face ? face : sym::fontface),
        object_attr_getfloat(size ? inspectee : this, size ? size : sym::fontsize),
        object_attr_getsym(name ? inspectee : this, name ? name : sym::fontname), this);
}

void Single::give_font()
{
    auto [name, size, face] = font_attributes();
    auto give = [&](t_symbol* to, t_symbol* own) {
        auto value = attribute_value(this, own);
        if (to
            && !std::ranges::equal(value, attribute_value(inspectee, to), [](auto& a, auto& b) { return atom_isequal(&a, &b); }))
            object_attr_setvalueof(inspectee, to, int32_t(value.size()), value.data());
    };
    give(name, sym::fontname);
    give(object_attr_getfloat(this, sym::fontsize) != 0 ? size : nullptr, sym::fontsize);
    give(face, sym::fontface);
}

// ---- commands -----------------------------------------------------------------------------------------------------------

namespace {

using Window = InspectorWindow;

Single& single(Window& w) { return static_cast<Single&>(w); }
t_symbol* selected_name(Window& w) { return selected_row(w) ? selected_row(w)->name : nullptr; }

void add_attribute(Window& w)
{
    t_atom name = as_atom(0);
    object_method_typed(single(w).inspectee, sym::addattr, 0, nullptr, &name);
    if (name.type == ATOM_SYMBOL && w.inspector)
        w.inspector->append_row(name.s);
}

void remove_attribute(Window& w)
{
    auto* name = selected_name(w);
    t_atom is_removed = as_atom(0);
    object_method_sym(single(w).inspectee, sym::removeattr, name, &is_removed);
    if (atom_getlong(&is_removed) != 0 && w.inspector)
        w.inspector->remove_row(name);
}

void ask_inspectee(Window& w, t_symbol* command)
{
    t_atom unread;
    object_method_sym(single(w).inspectee, command, selected_name(w) ? selected_name(w) : sym::empty, &unread);
}

bool can_ask_inspectee(Window& w, t_symbol* command)
{
    return object_method_target(single(w).inspectee, command).function
        && to_inspected::command_enable(single(w).inspectee, command, selected_name(w));
}

template<CommandName Name> constexpr InspectorCommand done_by_inspectee {
    Name.text,
    [](Window& w) { ask_inspectee(w, Name.symbol()); },
    [](Window& w) { return can_ask_inspectee(w, Name.symbol()); },
};

t_object* view_with_history(Window& w)
{
    auto* x = single(w).inspectee;
    return is_patcher(x) ? jpatcher_get_firstview(static_cast<t_jpatcher*>(x)) : nullptr;
}

constexpr InspectorCommand own_commands[] = {
    forwarded<"undo", view_with_history>,
    forwarded<"redo", view_with_history>,
    { "addattr_single", add_attribute, [](Window& w) { return to_inspected::addattr_enable(single(w).inspectee); } },
    { "removeattr_single", remove_attribute,
        [](Window& w) { return selected_name(w) && to_inspected::removeattr_enable(single(w).inspectee, selected_name(w)); } },
    done_by_inspectee<"loadskin">,
    done_by_inspectee<"saveskin">,
    done_by_inspectee<"listpaths">,
    done_by_inspectee<"defaultdefaults">,
    done_by_inspectee<"showprefsfolder">,
    { "copyattribute", [](Window& w) { copy_attribute(selected_row(w)); },
        [](Window& w) { return selected_row(w) && !selected_row(w)->revertvalues.empty(); } },
    { "showattrs", [](Window& w) { w.toggle_attribute_column(); },
        [](Window& w) { return w.inspector && single(w).canshowattrs; }, [](Window& w) { return w.shows_attribute_column(); } },
};

// None when the inspectee has no font, as the preferences have none.
int32_t get_font_targets(Single* x, t_attribute*, int32_t* argc, t_atom** argv)
{
    auto target = as_atom(static_cast<t_object*>(x));
    return atoms_copyout(argc, argv, to_inspected::inspector_fontattr.is_answered_by(x->inspectee), &target);
}

Single* get_font_view(Single* x, t_atom* targets)
{
    if (targets)
        *targets = as_atom(static_cast<t_object*>(x));
    return x;
}

}

void Single::set_up()
{
    kiv::Class<Single> c("singleinspector", sym::nobox);
    c.raw<&Single::notify>("notify")
        .on<&Single::view_hidden>(to_view_owner::patcherview_invis)
        .on<&Single::show_attribute>(to_inspector::showrow)
        .on<&Single::common_tab_name>(to_inspector_window::getcommontabname)
        .on<&Single::common_tab_filter>(to_inspector_window::getcommontabfiltermethod)
        .on<&Single::give_font>(to_font_target::fontinfochanged)
        .on<get_font_view>(to_inspector_window::getfontview)
        .on<&Single::use_system_font>(to_view_owner::updatelookandfeel)
        .attribute<&Single::inspectee>("inspectee", ATTR_FLAG_USER_NOSET)
        .attribute<&Single::inspector_patcher>("inspector_patcher", ATTR_FLAG_USER_NOSET | ATTR_FLAG_NOSET)
        .attribute<&Single::canshowattrs>("canshowattrs")
        .attribute<get_font_targets>("fonttarget", ATTR_FLAG_USER_NOSET, sym::object);
    add_commands<own_commands>(c, OtherCommands::PASSED_ON);
    add_value_commands(c.get());
    fontpanel_addclientattrs(c.get());
}
