// The look of every window and component. The helpers below draw what lists, bars and headers have in common; they leave the
// colour of the graphics changed. The preferences behind the look are read at each use.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "ui/widgets/soft_shadow.h"

class KivLookAndFeel : public juce::LookAndFeel_V1 {
public:
    using Graphics = juce::Graphics;
    using Colour = juce::Colour;
    using String = juce::String;
    using Font = juce::Font;

    KivLookAndFeel();
    static KivLookAndFeel& instance();      // the usual look; made when first asked for, it lives as long as the program

    double popupMenuItemHeightFactor = 1.5;
    int popupMenuItemBorder = 0;        // space for a tick or an image; 0: the item's height
    bool toolbarMenuStyle = false;      // while the menu of a toolbar's hidden items is shown

    static Font systemFont(float size, bool is_bold);

    // Section headers and rows of lists.
    static void drawHeaderGradient(Graphics& g, int width, int height, bool is_highlighted, bool has_bottom_line);
    static void drawListSectionHeader(Graphics& g, int width, int height, bool is_highlighted, const String& title,
        bool has_triangle, bool is_open, const String& count, bool has_bottom_line, const Font& font);
    static void drawListItemRow(const juce::Image& icon, Graphics& g, int width, int height, bool is_selected, bool is_alternate,
        const String& name, const String& description, const Font& font);
    static void drawDisclosureTriangle(Graphics& g, Colour color, int height, bool is_open);
    static juce::Path disclosureTriangle(int height, bool is_open);
    // Draws a text on one line from x to the right edge, with an ellipsis when it doesn't fit.
    static void drawTextFrom(Graphics& g, const String& text, int x, int width, int height);

    // Tab bars, toolbars, bookmark and drawer bars; the bar at a window's bottom.
    static void drawBarBackground(Graphics& g, int width, int height, bool is_vertical, bool is_active);
    static void drawStatusBarBackground(Graphics& g, int width, int height, bool is_active);

    enum Corner { TOP_LEFT = 1, TOP_RIGHT = 2, BOTTOM_LEFT = 4, BOTTOM_RIGHT = 8 };
    static void addRoundedRectangleWithCorners(juce::Path& path, juce::Rectangle<float> area, float corner_size, int corners);

    static bool isInActiveWindow(const juce::Component& component);

    // ---- scroll bars: dynamic ones lie over the content and are shown while they are used
    virtual bool useDynamicScrollbars();
    virtual void drawScrollbarCorner(Graphics& g, int x, int y, int width, int height);
    void drawScrollbar(Graphics& g, juce::ScrollBar& bar, int x, int y, int width, int height, bool is_vertical, int thumb_start,
        int thumb_size, bool is_over, bool is_down) override;
    void drawScrollbarButton(Graphics&, juce::ScrollBar&, int, int, int, bool, bool, bool) override { }
    bool areScrollbarButtonsVisible() override { return false; }
    int getScrollbarButtonSize(juce::ScrollBar&) override { return 0; }
    int getDefaultScrollbarWidth() override { return useDynamicScrollbars() ? 11 : 15; }
    juce::ImageEffectFilter* getScrollbarEffect() override { return &m_shadow; }
    juce::ImageEffectFilter* getSliderEffect(juce::Slider&) override { return &m_shadow; }

    // ---- buttons, sliders, tips and windows
    juce::Typeface::Ptr getTypefaceForFont(const Font& font) override;
    void drawButtonBackground(Graphics& g, juce::Button& button, const Colour& color, bool is_over, bool is_down) override;
    Font getTextButtonFont(juce::TextButton& button, int height) override;
    juce::Label* createSliderTextBox(juce::Slider& slider) override;
    juce::Rectangle<int> getTooltipBounds(const String& text, juce::Point<int> mouse, juce::Rectangle<int> screen) override;
    void drawTooltip(Graphics& g, const String& text, int width, int height) override;
    void drawResizableWindowBorder(
        Graphics& g, int width, int height, const juce::BorderSize<int>& border, juce::ResizableWindow& window) override;

    // A list of files shows each name on one line and with its end, since that tells what kind of file it is.
    void drawFileBrowserRow(Graphics& g, int width, int height, const juce::File& file, const String& name, juce::Image* icon,
        const String& size, const String& time, bool is_folder, bool is_selected, int row,
        juce::DirectoryContentsDisplayComponent& list) override;

    juce::MouseCursor getMouseCursorFor(juce::Component& component) override;

    // ---- popup menus
    void drawPopupMenuBackground(Graphics& g, int width, int height) override;
    void drawPopupMenuItem(Graphics& g, const juce::Rectangle<int>& area, bool is_separator, bool is_active, bool is_highlighted,
        bool is_ticked, bool has_submenu, const String& text, const String& shortcut, const juce::Drawable* icon,
        const Colour* color) override;
    void preparePopupMenuWindow(juce::Component& window) override;
    Font getPopupMenuFont() override;
    void getIdealPopupMenuItemSize(const String& text, bool is_separator, int standard_height, int& width, int& height) override;
    int getMenuWindowFlags() override;
    void drawPopupMenuItemWithOptions(Graphics& g, const juce::Rectangle<int>& area, bool is_highlighted,
        const juce::PopupMenu::Item& item, const juce::PopupMenu::Options& options) override;
    void drawMenuBarBackground(Graphics& g, int width, int height, bool is_over, juce::MenuBarComponent& bar) override;
    Font getMenuBarFont(juce::MenuBarComponent& bar, int index, const String& text) override;
    static inline void (*menu_item_drawn)(const juce::PopupMenu::Item& item, bool is_highlighted) = nullptr;

    // ---- tabs, toolbars and table headers
    int getTabButtonOverlap(int) override { return 4; }
    int getTabButtonSpaceAroundImage() override { return 4; }
    int getTabButtonBestWidth(juce::TabBarButton& button, int depth) override;
    void drawTabButton(juce::TabBarButton& button, Graphics& g, bool is_over, bool is_down) override;
    void createTabButtonShape(juce::TabBarButton& button, juce::Path& path, bool is_over, bool is_down) override;
    void fillTabButtonShape(juce::TabBarButton& button, Graphics& g, const juce::Path& path, bool is_over, bool is_down) override;
    void drawTabButtonText(juce::TabBarButton& button, Graphics& g, bool is_over, bool is_down) override;
    void drawTabAreaBehindFrontButton(juce::TabbedButtonBar& bar, Graphics& g, int width, int height) override;
    juce::Button* createTabBarExtrasButton() override;
    void paintToolbarBackground(Graphics& g, int width, int height, juce::Toolbar& toolbar) override;
    void paintToolbarButtonBackground(
        Graphics& g, int width, int height, bool is_over, bool is_down, juce::ToolbarItemComponent& item) override;
    void drawTableHeaderBackground(Graphics& g, juce::TableHeaderComponent& header) override;
    void drawTableHeaderColumn(Graphics& g, juce::TableHeaderComponent& header, const String& name, int id, int width, int height,
        bool is_over, bool is_down, int flags) override;

private:
    SoftShadow m_shadow;      // of scroll bars and sliders
};

constexpr juce::uint32 grey_argb(int level) { return 0xff000000u | juce::uint32(level) * 0x010101u; }
inline juce::Colour grey(int level) { return juce::Colour(grey_argb(level)); }
