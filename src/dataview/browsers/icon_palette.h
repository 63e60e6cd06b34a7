// The box "iconpalette": the objects as icons, in a grid under the header of each category. Its component paints only the cells
// that are in sight, so the number of objects costs nothing.
#pragma once

#include "dataview/browsers/category_browser.h"
#include "ui/widgets/scroll_bars.h"

class IconPalette : public CategoryBrowser {
public:
    // A category's header, or one of its icons.
    struct Place {
        static constexpr int header = -1;
        int category = -1;      // none
        int icon = header;
        bool operator==(const Place&) const = default;
    };

    IconPalette();
    static void set_up();
    void add_view(t_object* view);
    int32_t count() const { return count_items(SIZE_MAX); }

    const ObjectEntry* entry_at(Place place) const;      // null for a header
    void select_place(Place place);

    int32_t xsize = 68, ysize = 54;      // of a cell
    Place selection;

private:
    static inline OpenStates& open_states = *new OpenStates;

    template<int32_t IconPalette::*Side> bool set_side(kiv::Atoms atoms);
    void set_size(t_symbol*, kiv::Atoms atoms);
    void set_proportions(t_symbol*, kiv::Atoms atoms);
    void notify_creation(t_object* made) { object_notify(this, sym::dragobjectcreated, made); }
};

class IconGrids : public juce::Component {
public:
    using Place = IconPalette::Place;

    explicit IconGrids(IconPalette& box);

    void layOut(int width);
    juce::Rectangle<int> boundsOf(Place place) const;

    void paint(juce::Graphics& g) override;
    void mouseDown(const juce::MouseEvent& e) override;
    void mouseDrag(const juce::MouseEvent& e) override;
    void mouseDoubleClick(const juce::MouseEvent& e) override;
    bool keyPressed(const juce::KeyPress& key) override;

private:
    int countColumns() const { return std::max(1, getWidth() / m_box.xsize); }
    int countIcons(int category) const;      // 0 while it is closed
    int topOf(int category) const;           // also for one beyond the last
    Place placeAt(juce::Point<int> point) const;
    Place placeAbove(Place from) const;
    Place placeBelow(Place from) const;
    Place placeBeside(Place from, int step) const;
    void paintCategory(juce::Graphics& g, int category);
    void setOpen(int category, bool isOpen);

    IconPalette& m_box;
};

class IconPaletteComponent : public CategoryView {
public:
    explicit IconPaletteComponent(IconPalette& box);

    void resized() override;
    void categoriesReplaced() override;
    void layoutChanged() override;
    void scrollToCategory(ShownCategory& category) override;

private:
    IconPalette& m_box;
    IconGrids m_grids { m_box };
    juce::Viewport m_viewport;
    DynamicScrollBarManager m_scrollBars { m_viewport };
};
