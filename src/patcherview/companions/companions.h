// Decides which handles, buttons and marks a canvas shows, and owns them. Nothing here outlives the box or cord that it is for.
#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "patcherview/companions/companion.h"

class BoxScalingComponent;
class PatchlineHandleComponent;
class TingeComponent;

class Companions {
public:
    explicit Companions(PatcherComponent& canvas);
    ~Companions();
    void forget(SelectableComponent& c);
    void mode_changed();
    void remove_all();

    // ---- at the box under the pointer: its sizing handle, and its circle menu or the button before that -------------
    void show_box_companions(BoxComponent& box, t_pt place);
    void remove_box_companions();
    void remove_hover_handle(const juce::Component& handle);
    void open_circle_menu(BoxComponent& box);
    bool has_box_menu() const { return m_box_menu != nullptr; }

    // ---- for the selection ------------------------------------------------------------------------------------------
    void refresh_sizing_handles(BoxComponent& box);
    void request_cord_handles() { qelem_set(m_handles_request); }
    PatchlineHandleComponent* active_cord_handle() const { return m_active_handle; }      // the one under the pointer
    void set_active_cord_handle(PatchlineHandleComponent* handle);
    void toggle_scaling_tool();
    void place_scaling_tool();
    void remove_scaling_tool();

    // ---- on request -------------------------------------------------------------------------------------------------
    void show_palette_target(t_pt place);
    void hide_palette_target() { m_palette_target.reset(); }
    TingeComponent* show_tinge(t_rect r, bool scrolls_first, bool is_animated, bool is_persistent);
    void fade_tinge(const void* tinge);      // one that show_tinge has returned; it may have gone since
    void remove_tinge(TingeComponent& tinge);
    void set_disabled_screen(bool is_on);

private:
    void rebuild_cord_handles();

    PatcherComponent& m_canvas;
    std::unique_ptr<BoxCompanion> m_hover_handle, m_box_menu;
    std::unordered_map<SelectableComponent*, std::vector<std::unique_ptr<BoxCompanion>>> m_sizing_handles;
    std::vector<std::unique_ptr<PatchlineHandleComponent>> m_cord_handles;
    PatchlineHandleComponent* m_active_handle = nullptr;
    t_qelem* m_handles_request;
    std::unique_ptr<BoxScalingComponent> m_scaling_tool;
    std::unique_ptr<juce::Component> m_palette_target, m_disable_screen;
    std::vector<std::unique_ptr<TingeComponent>> m_tinges;
};
