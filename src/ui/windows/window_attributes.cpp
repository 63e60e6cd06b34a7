// The attributes of windows. The owner keeps those of its document: they are read and set there.
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/object/object_range.h"
#include "ui/windows/window_object.h"

using Features = KivTopLevelWindow::Features;

static int32_t get_from_owner(t_jwind* x, t_attribute* a, int32_t* argc, t_atom** argv)
{
    return is_object(x->owner) ? object_attr_getvalueof(x->owner, a->name, argc, argv) : -1;
}

static int32_t set_in_owner(t_jwind* x, t_attribute* a, int32_t argc, t_atom* argv)
{
    return is_object(x->owner) ? object_attr_setvalueof(x->owner, a->name, argc, argv) : -1;
}

// Accessors of flags. Read and Write are functions of the native window.
template<auto Read> static int32_t get_flag(t_jwind* x, t_attribute*, int32_t* argc, t_atom** argv)
{
    if (!x->window)
        return -1;
    t_atom value = as_atom(int32_t(Read(*x->window)));
    return atoms_copyout(argc, argv, 1, &value);
}

template<auto Write> static int32_t set_flag(t_jwind* x, t_attribute*, int32_t argc, t_atom* argv)
{
    if (!x->window || argc < 1 || !argv)
        return -1;
    Write(*x->window, atom_getlong(argv) != 0);
    return 0;
}

template<int Bit> static bool has_style(KivTopLevelWindow& w) { return w.style() & Bit; }
template<auto Feature> static bool has(KivTopLevelWindow& w) { return w.features().*Feature; }
template<auto Feature> static void set(KivTopLevelWindow& w, bool is_on) { w.set_feature(Feature, is_on); }
template<auto Feature> static void change(KivTopLevelWindow& w, bool is_on)
{
    if (w.features().*Feature != is_on)
        w.set_feature(Feature, is_on);
}

static bool has_title(KivTopLevelWindow& w) { return !(w.style() & KivTopLevelWindow::NO_TITLE); }
static void set_title(KivTopLevelWindow& w, bool is_on)
{
    juce::Component::SafePointer<juce::Component> self(&w);
    change<&Features::has_title>(w, is_on);
    if (auto* active = object_attr_getobj(sym::kiv->thing, sym::activewindow);
        is_object(active) && (!self || active != &w.object))
        object_method(active, sym::bringtofront);
}

static bool is_fullscreen(KivTopLevelWindow& w) { return w.is_fullscreen(); }
static void set_fullscreen(KivTopLevelWindow& w, bool is_on) { w.set_fullscreen(is_on); }
static bool is_zoomed(KivTopLevelWindow& w) { return w.is_zoomed(); }
static void set_zoomed(KivTopLevelWindow& w, bool is_on) { w.set_zoomed(is_on); }
static bool is_minimized(KivTopLevelWindow& w) { return w.is_minimized(); }
static void set_minimized(KivTopLevelWindow& w, bool is_on) { w.set_minimized(is_on); }
static bool has_menu_bar(KivTopLevelWindow& w) { return w.has_menu_bar(); }
static bool wants_menu_bar(KivTopLevelWindow& w) { return w.object.hasmenu; }
static void want_menu_bar(KivTopLevelWindow& w, bool is_on)
{
    w.object.hasmenu = is_on;
    if (is_on != w.has_menu_bar())
        w.update_menu_bar();
}

// Gets the window's width and height; with a Count of four, its place comes before them.
template<int32_t Count> static int32_t get_area(t_jwind* x, t_attribute*, int32_t* argc, t_atom** argv)
{
    if (!x->window)
        return -1;
    auto area = x->window->area().toFloat();
    auto values = atoms_of(area.getX(), area.getY(), area.getWidth(), area.getHeight());
    return atoms_copyout(argc, argv, Count, values.end() - Count);
}

template<int32_t Count> static int32_t set_area(t_jwind* x, t_attribute*, int32_t argc, t_atom* argv)
{
    if (argc < Count || !argv)
        return -1;
    if (!x->window)
        return 0;
    auto value = [&](int32_t i) { return jgraphics_round(atom_getfloat(argv + i)); };
    auto area = x->window->area();
    if constexpr (Count == 4)
        area.setPosition(value(0), value(1));
    x->window->set_area(area.withSize(value(Count - 2), value(Count - 1)));
    return 0;
}

template<auto Next> static int32_t get_neighbour(t_jwind* x, t_attribute*, int32_t* argc, t_atom** argv)
{
    if (!x->window)
        return -1;
    auto* next = Next(x);
    t_atom value = as_atom(static_cast<t_object*>(next));
    int32_t result = atoms_copyout(argc, argv, 1, &value);
    return next ? result : -1;
}

template<class Function> static t_method method(Function function) { return reinterpret_cast<t_method>(function); }

void t_jwind::add_attributes(kiv::Class<t_jwind>& c)
{
    constexpr int32_t read_only = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET;
    auto add = [&](const char* name, t_symbol* type, int32_t flags, t_method getter, t_method setter) {
        class_addattr(c.get(), attribute_new(name, type, flags, getter, setter));
    };
    auto forward = [&](const char* name, t_symbol* type, int32_t flags = 0) {
        add(name, type, flags, method(get_from_owner), method(set_in_owner));
    };
    auto flag = [&](const char* name, auto getter, auto setter) { add(name, sym::char_, 0, method(getter), method(setter)); };
    using W = KivTopLevelWindow;

    c.attribute<&t_jwind::refcount>("refcount").attribute<&t_jwind::active>("active");
    forward("hashorizscroll", sym::char_);
    forward("hasvertscroll", sym::char_);
    flag("hasgrow", get_flag<has_style<W::RESIZABLE>>, set_flag<change<&Features::is_resizable>>);
    flag("hastitlebar", get_flag<has_title>, set_flag<set_title>);
    flag("haszoom", get_flag<has<&Features::has_zoom>>, set_flag<set<&Features::has_zoom>>);
    flag("hasminimize", get_flag<has<&Features::has_minimize>>, set_flag<set<&Features::has_minimize>>);
    flag("hasclose", get_flag<has<&Features::has_close>>, set_flag<set<&Features::has_close>>);
    flag("floating", get_flag<has_style<W::FLOATING>>, set_flag<change<&Features::is_floating>>);
    flag("fullscreen", get_flag<is_fullscreen>, set_flag<::set_fullscreen>);
    flag("zoomed", get_flag<is_zoomed>, set_flag<set_zoomed>);
    flag("minimized", get_flag<is_minimized>, set_flag<set_minimized>);
    add("size", sym::float64, 0, method(get_area<2>), method(set_area<2>));
    add("rect", sym::float64, 0, method(get_area<4>), method(set_area<4>));
    forward("visible", sym::char_);
    forward("title", sym::symbol);
    c.attribute<&t_jwind::owner>("assoc", read_only).attribute<&t_jwind::commandtarget>("commandtarget");
    forward("dirty", sym::char_);
    add("next", sym::object, read_only, method(get_neighbour<window_below>), nullptr);
    add("prev", sym::object, read_only, method(get_neighbour<window_above>), nullptr);
    forward("listwindow", sym::char_);
    forward("filepath", sym::symbol, read_only);
    flag("hasmenu", get_flag<wants_menu_bar>, set_flag<want_menu_bar>);
    add("reallyhasmenu", sym::char_, read_only, method(get_flag<has_menu_bar>), nullptr);
    flag("ishud", get_flag<has_style<W::HUD>>, set_flag<set<&Features::is_hud>>);
}
