#include "dataview/browsers/icon_palette.h"

#include <kiv/deferred.h>

#include <algorithm>

#include "core/atoms/atom.h"
#include "dataview/browsers/browsers.h"
#include "dataview/browsers/icon_cell.h"
#include "patcher/box/to_drag_item.h"

namespace {

struct IconInfo : DraggedObject { };

}

IconPalette::IconPalette()
    : CategoryBrowser(open_states, kiv::make<IconInfo>())
{
}

const ObjectEntry* IconPalette::entry_at(Place place) const
{
    if (size_t(place.category) >= categories.size())
        return nullptr;
    auto& entries = categories[size_t(place.category)].entries;
    return size_t(place.icon) < entries.size() ? &entries[size_t(place.icon)] : nullptr;
}

void IconPalette::select_place(Place place)
{
    selection = place;
    views.each([](auto& view) { view.repaint(); });
    auto* entry = entry_at(place);
    select(entry ? entry->action : sym::empty);
}

void IconPalette::add_view(t_object* view) { views.add(this, view, std::make_unique<IconPaletteComponent>(*this)); }

// ---- sizes ------------------------------------------------------------------------------------------------------------------

void IconPalette::set_size(t_symbol*, kiv::Atoms atoms)
{
    constexpr int32_t largest = 4096;
    if (atoms.size() < 2)
        return;
    xsize = std::clamp(atom_getlong(&atoms[0]), 1, largest);
    ysize = std::clamp(atom_getlong(&atoms[1]), 1, largest);
    views.each([](auto& view) { view.layoutChanged(); });
}

template<int32_t IconPalette::*Side> bool IconPalette::set_side(kiv::Atoms atoms)
{
    if (atoms.empty())
        return false;
    auto size = atoms_of(xsize, ysize);
    size[Side == &IconPalette::ysize] = atoms[0];
    kiv::on_main_thread<&IconPalette::set_size>(this, sym::size, 2, size.data());
    return true;
}

void IconPalette::set_proportions(t_symbol*, kiv::Atoms atoms)
{
    auto& p = icon_proportions;
    float* parts[] { &p.picture, &p.caption, &p.unused, &p.top_margin, &p.gap, &p.caption_highlight, &p.picture_highlight };
    for (size_t i = 0; i < std::min(atoms.size(), std::size(parts)); ++i)
        if (float part = atom_getfloat(&atoms[i]); std::isfinite(part))
            *parts[i] = std::clamp(part, 0.f, 4.f);
    views.each([](auto& view) { view.layoutChanged(); });
}

void IconPalette::set_up()
{
    DraggedObject::set_up<IconInfo>("iconpalette_objectinfo");
    kiv::BoxClass<IconPalette> c("iconpalette");
    add_browser_messages(c);
    c.on<kiv::on_main_thread<&IconPalette::set_size>>("size")
        .on<kiv::on_main_thread<&IconPalette::set_proportions>>("params")
        .on<&IconPalette::notify_creation>(to_drag_item::dragobjectcreated)
        .raw<&IconPalette::notify_alt_click>("iconaltclicked")
        .attribute<&IconPalette::xsize, &IconPalette::set_side<&IconPalette::xsize>>("xsize")
        .attribute<&IconPalette::ysize, &IconPalette::set_side<&IconPalette::ysize>>("ysize");
}

void iconpalette_initclass() { IconPalette::set_up(); }

// ---- the scrolling component ------------------------------------------------------------------------------------------------

IconPaletteComponent::IconPaletteComponent(IconPalette& box)
    : m_box(box)
{
    m_viewport.setViewedComponent(&m_grids, false);
    m_viewport.setScrollBarsShown(true, false);
    addAndMakeVisible(m_viewport);
}

void IconPaletteComponent::resized()
{
    m_viewport.setBounds(getLocalBounds());
    layoutChanged();
}

// The first layout decides whether a scroll bar takes some of the width.
void IconPaletteComponent::layoutChanged()
{
    m_grids.layOut(getWidth());
    m_grids.layOut(m_viewport.getMaximumVisibleWidth());
    repaint();
}

void IconPaletteComponent::categoriesReplaced()
{
    m_box.selection = {};
    layoutChanged();
    m_viewport.setViewPosition(0, 0);
}

void IconPaletteComponent::scrollToCategory(ShownCategory& category)
{
    m_viewport.setViewPosition(0, m_grids.boundsOf({ int(&category - m_box.categories.data()) }).getY());
}
