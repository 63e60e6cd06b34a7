// The attributes of windows. The owner keeps those of its document: they are read and set there.
#include <array>
#include <optional>
#include <vector>

#include "app/services/to_window.h"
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
template<auto Read> static std::optional<bool> get_flag(t_jwind* x)
{
    return x->window ? std::optional(Read(*x->window)) : std::nullopt;
}

template<auto Write> static bool set_flag(t_jwind* x, kiv::Atoms atoms)
{
    if (!x->window || atoms.empty())
        return false;
    Write(*x->window, atom_getlong(&atoms[0]) != 0);
    return true;
}

template<int Bit> static bool has_style(KivTopLevelWindow& w) { return w.style() & Bit; }
template<auto Feature> static bool has(KivTopLevelWindow& w) { return w.features().*Feature; }
template<auto Feature> static void set(KivTopLevelWindow& w, bool is_on) { w.setFeature(Feature, is_on); }
template<auto Feature> static void change(KivTopLevelWindow& w, bool is_on)
{
    if (w.features().*Feature != is_on)
        w.setFeature(Feature, is_on);
}

static bool has_title(KivTopLevelWindow& w) { return !(w.style() & KivTopLevelWindow::NO_TITLE); }
static void set_title(KivTopLevelWindow& w, bool is_on)
{
    juce::Component::SafePointer<juce::Component> self(&w);
    change<&Features::has_title>(w, is_on);
    if (auto* active = object_attr_getobj(sym::kiv->thing, sym::activewindow); !self || active != &w.object)
        to_window::bringtofront(active);
}

static bool is_fullscreen(KivTopLevelWindow& w) { return w.fillsScreen(); }
static void set_fullscreen(KivTopLevelWindow& w, bool is_on) { w.setFillsScreen(is_on); }
static bool is_zoomed(KivTopLevelWindow& w) { return w.isZoomed(); }
static void set_zoomed(KivTopLevelWindow& w, bool is_on) { w.setZoomed(is_on); }
static bool is_minimized(KivTopLevelWindow& w) { return w.isIconified(); }
static void set_minimized(KivTopLevelWindow& w, bool is_on) { w.setIconified(is_on); }
static bool has_menu_bar(KivTopLevelWindow& w) { return w.hasMenuBar(); }
static bool wants_menu_bar(KivTopLevelWindow& w) { return w.object.hasmenu; }
static void want_menu_bar(KivTopLevelWindow& w, bool is_on)
{
    w.object.hasmenu = is_on;
    if (is_on != w.hasMenuBar())
        w.updateMenuBar();
}

// Gets the window's width and height; with a Count of four, its place comes before them.
template<size_t Count> static std::optional<std::vector<double>> get_area(t_jwind* x)
{
    if (!x->window)
        return std::nullopt;
    auto area = x->window->area().toDouble();
    std::array values { area.getX(), area.getY(), area.getWidth(), area.getHeight() };
    return std::vector(values.end() - Count, values.end());
}

template<size_t Count> static bool set_area(t_jwind* x, kiv::Atoms atoms)
{
    if (atoms.size() < Count)
        return false;
    if (!x->window)
        return true;
    auto value = [&](size_t i) { return jgraphics_round(atom_getfloat(&atoms[i])); };
    auto area = x->window->area();
    if constexpr (Count == 4)
        area.setPosition(value(0), value(1));
    x->window->setArea(area.withSize(value(Count - 2), value(Count - 1)));
    return true;
}

template<auto Next> static std::optional<t_jwind*> get_neighbour(t_jwind* x)
{
    auto* next = x->window ? Next(x) : nullptr;
    return next ? std::optional(next) : std::nullopt;
}

void t_jwind::add_attributes(kiv::Class<t_jwind>& c)
{
    constexpr int32_t read_only = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET;
    using W = KivTopLevelWindow;
    c.attribute<&t_jwind::refcount>("refcount")
        .attribute<&t_jwind::active>("active")
        .attribute<get_from_owner, set_in_owner>("hashorizscroll", 0, sym::char_)
        .attribute<get_from_owner, set_in_owner>("hasvertscroll", 0, sym::char_)
        .attribute<get_flag<has_style<W::RESIZABLE>>, set_flag<change<&Features::is_resizable>>>("hasgrow")
        .attribute<get_flag<has_title>, set_flag<set_title>>("hastitlebar")
        .attribute<get_flag<has<&Features::has_zoom>>, set_flag<set<&Features::has_zoom>>>("haszoom")
        .attribute<get_flag<has<&Features::has_minimize>>, set_flag<set<&Features::has_minimize>>>("hasminimize")
        .attribute<get_flag<has<&Features::has_close>>, set_flag<set<&Features::has_close>>>("hasclose")
        .attribute<get_flag<has_style<W::FLOATING>>, set_flag<change<&Features::is_floating>>>("floating")
        .attribute<get_flag<is_fullscreen>, set_flag<::set_fullscreen>>("fullscreen")
        .attribute<get_flag<is_zoomed>, set_flag<set_zoomed>>("zoomed")
        .attribute<get_flag<is_minimized>, set_flag<set_minimized>>("minimized")
        .attribute<get_area<2>, set_area<2>>("size")
        .attribute<get_area<4>, set_area<4>>("rect")
        .attribute<get_from_owner, set_in_owner>("visible", 0, sym::char_)
        .attribute<get_from_owner, set_in_owner>("title", 0, sym::symbol)
        .attribute<&t_jwind::owner>("assoc", read_only)
        .attribute<&t_jwind::commandtarget>("commandtarget")
        .attribute<get_from_owner, set_in_owner>("dirty", 0, sym::char_)
        .attribute<get_neighbour<window_below>>("next")
        .attribute<get_neighbour<window_above>>("prev")
        .attribute<get_from_owner, set_in_owner>("listwindow", 0, sym::char_)
        .attribute<get_from_owner, set_in_owner>("filepath", read_only, sym::symbol)
        .attribute<get_flag<wants_menu_bar>, set_flag<want_menu_bar>>("hasmenu")
        .attribute<get_flag<has_menu_bar>>("reallyhasmenu")
        .attribute<get_flag<has_style<W::HUD>>, set_flag<set<&Features::is_hud>>>("ishud");
}
