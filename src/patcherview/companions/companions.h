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
    void modeChanged();
    void removeAll();

    // ---- at the box under the pointer: its sizing handle, and its circle menu or the button before that -------------
    void showBoxCompanions(BoxComponent& box, t_pt place);
    void removeBoxCompanions();
    void removeHoverHandle(const juce::Component& handle);
    void openCircleMenu(BoxComponent& box);
    bool hasBoxMenu() const { return m_box_menu != nullptr; }

    // ---- for the selection ------------------------------------------------------------------------------------------
    void refreshSizingHandles(BoxComponent& box);
    void requestCordHandles() { qelem_set(m_handles_request); }
    PatchlineHandleComponent* activeCordHandle() const { return m_active_handle; }      // the one under the pointer
    void setActiveCordHandle(PatchlineHandleComponent* handle);
    void toggleScalingTool();
    void placeScalingTool();
    void removeScalingTool();

    // ---- on request -------------------------------------------------------------------------------------------------
    void showPaletteTarget(t_pt place);
    void hidePaletteTarget() { m_palette_target.reset(); }
    TingeComponent* showTinge(t_rect r, bool scrolls_first, bool is_animated, bool is_persistent);
    void fadeTinge(const void* tinge);      // one that showTinge has returned; it may have gone since
    void removeTinge(TingeComponent& tinge);
    void setDisabledScreen(bool is_on);

private:
    void rebuildCordHandles();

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
