// The headers and grids of an icon palette: where they lie, how they are painted, and the mouse and the keys in them.
#include <kiv/translation.h>

#include <algorithm>

#include "dataview/browsers/icon_cell.h"
#include "dataview/browsers/icon_palette.h"
#include "graphics/drawing/convert.h"
#include "graphics/text/typeface.h"
#include "ui/input/event_scope.h"
#include "ui/lists/sections.h"
#include "ui/look/look_and_feel.h"

using Place = IconGrids::Place;

constexpr int header_height = 22, space_below_grid = 8;

IconGrids::IconGrids(IconPalette& box)
    : m_box(box)
{
    setWantsKeyboardFocus(true);
}

// ---- places -----------------------------------------------------------------------------------------------------------------

int IconGrids::countIcons(int category) const
{
    auto& shown = m_box.categories[size_t(category)];
    return shown.is_open ? int(shown.entries.size()) : 0;
}

int IconGrids::topOf(int category) const
{
    int top = category * header_height, columns = countColumns();
    for (int i = 0; i < category; ++i)
        if (int icons = countIcons(i))
            top += (icons + columns - 1) / columns * m_box.ysize + space_below_grid;
    return top;
}

void IconGrids::layOut(int width)
{
    setSize(width, getHeight());
    setSize(width, topOf(int(m_box.categories.size())));
}

juce::Rectangle<int> IconGrids::boundsOf(Place place) const
{
    int top = topOf(place.category), columns = countColumns();
    if (place.icon == Place::header)
        return { 0, top, getWidth(), header_height };
    return { place.icon % columns * m_box.xsize, top + header_height + place.icon / columns * m_box.ysize, m_box.xsize,
        m_box.ysize };
}

// Between the pictures and captions there is no place.
Place IconGrids::placeAt(juce::Point<int> point) const
{
    for (int category = int(m_box.categories.size()) - 1; category >= 0; --category) {
        int y = point.y - topOf(category), column = point.x / m_box.xsize;
        if (y < 0)
            continue;
        if (y < header_height)
            return { category };
        Place place { category, (y - header_height) / m_box.ysize * countColumns() + column };
        bool is_cell = point.x >= 0 && column < countColumns() && place.icon < countIcons(category);
        return is_cell && IconCell(*m_box.entry_at(place), boundsOf(place), false).contains(point.toFloat()) ? place : Place {};
    }
    return {};
}

// ---- painting ---------------------------------------------------------------------------------------------------------------

void IconGrids::paintCategory(juce::Graphics& g, int category)
{
    auto seen = g.getClipBounds(), header = boundsOf({ category });
    int columns = countColumns(), top = header.getBottom();
    int first = std::max(0, (seen.getY() - top) / m_box.ysize) * columns;
    int end = std::min(countIcons(category), ((seen.getBottom() - top) / m_box.ysize + 1) * columns);
    for (Place place { category, first }; place.icon < end; ++place.icon)
        if (place != m_box.selection)
            IconCell(*m_box.entry_at(place), boundsOf(place), false).paint(g);

    auto& shown = m_box.categories[size_t(category)];
    juce::Graphics::ScopedSaveState saved(g);
    if (!g.reduceClipRegion(header))
        return;
    g.setOrigin(header.getPosition());
    KivLookAndFeel::drawListSectionHeader(g, getWidth(), header_height, m_box.selection == Place { category },
        text_of(symbol_tr(shown.name)->name), true, shown.is_open, {}, true, make_font("Arial", true, false, 13));
}

// The selected icon comes last, since its highlight overlaps its neighbours.
void IconGrids::paint(juce::Graphics& g)
{
    g.fillAll(grey(232));
    for (int category = 0; category < int(m_box.categories.size()) && topOf(category) < g.getClipBounds().getBottom(); ++category)
        paintCategory(g, category);
    if (auto* entry = m_box.entry_at(m_box.selection); entry && countIcons(m_box.selection.category) > 0)
        IconCell(*entry, boundsOf(m_box.selection), true).paint(g);
}

// ---- the mouse --------------------------------------------------------------------------------------------------------------

void IconGrids::setOpen(int category, bool isOpen)
{
    m_box.set_open(m_box.categories[size_t(category)], isOpen);
    m_box.change_layout();
}

void IconGrids::mouseDown(const juce::MouseEvent& e)
{
    EventScope scope(EventScope::MOUSE, *this);
    auto& box = m_box;
    auto place = placeAt(e.getPosition());
    auto* entry = box.entry_at(place);
    auto* action = entry ? entry->action : nullptr;
    if (place.category >= 0 && !entry && e.x < SectionedRows::triangleEnd)
        return setOpen(place.category, countIcons(place.category) == 0);
    box.select_place(place);
    if (action && e.mods.isAltDown())
        box.notify_alt_click(action);
}

void IconGrids::mouseDoubleClick(const juce::MouseEvent& e)
{
    EventScope scope(EventScope::MOUSE, *this);
    auto place = placeAt(e.getPosition());
    if (place.category < 0 || place != m_box.selection)
        return;
    if (place.icon != Place::header)
        m_box.notify_double_click();
    else if (e.x >= SectionedRows::triangleEnd)
        setOpen(place.category, countIcons(place.category) == 0);
}

void IconGrids::mouseDrag(const juce::MouseEvent& e)
{
    auto* container = juce::DragAndDropContainer::findParentDragContainerFor(this);
    auto* entry = m_box.entry_at(placeAt(e.getMouseDownPosition()));
    if (!entry || !container || container->isDragAndDropActive() || !e.mouseWasDraggedSinceMouseDown())
        return;
    EventScope scope(EventScope::MOUSE, *this);
    juce::Image image(juce::Image::ARGB, m_box.xsize, m_box.ysize, true);
    {
        juce::Graphics g(image);
        IconCell(*entry, image.getBounds(), false).paint(g);
    }
    juce::Point offset(-10, -8);
    container->startDragging(m_box.describe_drag_of(entry->action), this, juce::ScaledImage(image), true, &offset, &e.source);
}

// ---- keys -------------------------------------------------------------------------------------------------------------------

Place IconGrids::placeAbove(Place from) const
{
    int columns = countColumns();
    if (from.icon != Place::header)
        return { from.category, std::max(from.icon - columns, Place::header) };
    int category = from.category < 0 ? int(m_box.categories.size()) - 1 : from.category - 1;
    if (category < 0)
        return from;
    int icons = countIcons(category);
    return { category, icons == 0 ? Place::header : (icons - 1) / columns * columns };
}

Place IconGrids::placeBelow(Place from) const
{
    int columns = countColumns(), icons = from.category < 0 ? 0 : countIcons(from.category);
    if (icons > 0 && from.icon == Place::header)
        return { from.category, 0 };
    if (icons > 0 && from.icon / columns < (icons - 1) / columns)
        return { from.category, std::min(from.icon + columns, icons - 1) };
    return from.category + 1 < int(m_box.categories.size()) ? Place { from.category + 1 } : from;
}

Place IconGrids::placeBeside(Place from, int step) const
{
    int column = from.icon % countColumns() + step;
    bool is_there = column >= 0 && column < countColumns() && from.icon + step < countIcons(from.category);
    return is_there ? Place { from.category, from.icon + step } : from;
}

// On a header, Left and Right close and open its category.
bool IconGrids::keyPressed(const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    EventScope scope(EventScope::KEYBOARD, *this);
    auto place = m_box.selection;
    if (key == Key::upKey)
        place = placeAbove(place);
    else if (key == Key::downKey)
        place = placeBelow(place);
    else if (key != Key::leftKey && key != Key::rightKey)
        return false;
    else if (place.icon != Place::header)
        place = placeBeside(place, key == Key::leftKey ? -1 : 1);
    else if (place.category >= 0)
        setOpen(place.category, key == Key::rightKey);
    if (place == m_box.selection)
        return true;
    if (auto* viewport = findParentComponentOfClass<juce::Viewport>()) {
        auto bounds = boundsOf(place);
        int y = std::max(viewport->getViewPositionY(), bounds.getBottom() + space_below_grid - viewport->getViewHeight());
        viewport->setViewPosition(0, std::min(y, bounds.getY()));
    }
    m_box.select_place(place);
    return true;
}
