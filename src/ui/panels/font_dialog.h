// The floating window of the font panel: lists of names, styles and sizes, and a line in the chosen font. It has no buttons;
// a choice that differs from the targets' font is set at once as an attribute "fontpanel…" of `kiv`.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/symbol.h>

#include <functional>
#include <optional>

#include "ui/widgets/scroll_bars.h"

constexpr double largest_font_size = 500;

// What all targets have in common.
struct CommonFont {
    std::optional<t_symbol*> name;
    std::optional<int32_t> face;
    std::optional<double> size;
    bool wants_fixed_width = false;
};

// A titled list of texts, with a field above it that shows the chosen one and may take another.
class FontChoiceList : public juce::Component, private juce::ListBoxModel {
public:
    FontChoiceList(const char* title, bool takes_typing);

    void setItems(const juce::StringArray& items);
    void showChoice(const juce::String& text);      // an empty text for none
    std::function<void(const juce::String& text)> chosen;

    void paint(juce::Graphics& g) override;
    void resized() override;

private:
    int getNumRows() override { return m_items.size(); }
    void paintListBoxItem(int row, juce::Graphics& g, int width, int height, bool is_selected) override;
    void selectedRowsChanged(int row) override;
    void listBoxItemClicked(int row, const juce::MouseEvent&) override { selectedRowsChanged(row); }
    void commitTyping();

    juce::StringArray m_items;
    juce::String m_shown;
    bool m_is_showing_choice = false;
    juce::TextEditor m_field;
    juce::ListBox m_list { {}, this };
    DynamicScrollBarManager m_scroll_bars { *m_list.getViewport() };
};

class FontDialog : public juce::DocumentWindow {
public:
    explicit FontDialog(std::function<CommonFont()> font_of_targets);

    void show();
    void hide();
    void refresh();

    void closeButtonPressed() override { hide(); }
    bool keyPressed(const juce::KeyPress& key) override;

    FontChoiceList names { "Font", true }, styles { "Style", false }, sizes { "Size", true };

private:
    struct Content : juce::Component {
        void paint(juce::Graphics& g) override;
        void resized() override;
        juce::Font sample_font;
    };

    int getDesktopWindowStyleFlags() const override;
    void listNames(bool only_fixed_width);
    void chooseName(const juce::String& text);
    void chooseStyle(const juce::String& text);
    void chooseSize(const juce::String& text);

    std::function<CommonFont()> m_font_of_targets;
    std::optional<bool> m_lists_only_fixed_width;
    Content m_content;
};
