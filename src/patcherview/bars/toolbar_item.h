// One item of a toolbar: a button or a dial for a command, or a button that opens a menu. What it does may delete it.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>

#include "app/services/clues.h"
#include "patcherview/bars/toolbar_caption.h"

struct t_jtoolbaritem;
struct t_patcherview;
struct t_symbol;

class PatcherToolbarItemComponent : public juce::ToolbarItemComponent {
public:
    PatcherToolbarItemComponent(int id, t_jtoolbaritem* item, t_patcherview* view);

    t_symbol* name() const { return m_name; }
    juce::String captionText() const;
    bool hasIcon() const { return m_icon != nullptr; }
    int32_t value() const { return m_value; }
    void updateState(bool may_be_enabled);      // from its command
    void choose(juce::Point<int> menu_position);

    bool getToolbarItemSizes(int depth, bool, int& preferred, int& least, int& most) override;
    void paintButtonArea(juce::Graphics& g, int width, int height, bool is_over, bool is_down) override;
    void contentAreaChanged(const juce::Rectangle<int>&) override { }
    void mouseEnter(const juce::MouseEvent& e) override;
    void mouseExit(const juce::MouseEvent& e) override;
    void mouseDown(const juce::MouseEvent& e) override;
    void mouseDrag(const juce::MouseEvent& e) override;
    void mouseUp(const juce::MouseEvent& e) override;
    void visibilityChanged() override;

private:
    enum Kind { BUTTON, DIAL, SHOWN_DIAL };
    static constexpr int32_t most_value = 127;

    using Button::clicked;
    void clicked() override;
    void updateCaption();
    void paintDial(juce::Graphics& g, juce::Rectangle<float> area) const;
    void paintFace(juce::Graphics& g, juce::Rectangle<float> area) const;

    t_jtoolbaritem* m_item;
    t_patcherview* m_view;
    t_symbol* m_name;
    const juce::Drawable *m_icon = nullptr, *m_toggled_icon = nullptr;      // shared by all windows
    t_symbol *m_caption_text = nullptr, *m_toggled_caption_text = nullptr;
    Kind m_kind = BUTTON;
    bool m_toggles = false;
    int m_width = 0;      // 0: as wide as it is high
    int32_t m_value = 0;
    int m_last_drag_y = 0;
    std::unique_ptr<ToolbarCaptionComponent> m_caption;
    PointerClue m_clue;
};
