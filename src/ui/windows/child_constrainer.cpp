#include "ui/windows/child_constrainer.h"

void ChildComponentBoundsConstrainer::checkBounds(juce::Rectangle<int>& bounds, const juce::Rectangle<int>& previous,
    const juce::Rectangle<int>&, bool is_top, bool is_left, bool is_bottom, bool is_right)
{
    if (!m_tracked)
        return;
    auto child = m_tracked->getBounds();
    // How far one side of the child may move, when the whole of the window moves that far.
    auto allowed = [](int size, int change, int least, int most) {
        return std::clamp(size + change, least, std::max(least, most)) - size;
    };
    auto width_change = [&](int change) { return allowed(child.getWidth(), change, getMinimumWidth(), getMaximumWidth()); };
    auto height_change = [&](int change) { return allowed(child.getHeight(), change, getMinimumHeight(), getMaximumHeight()); };
    if (is_left)
        bounds.setLeft(previous.getX() - width_change(previous.getX() - bounds.getX()));
    if (is_right)
        bounds.setWidth(previous.getWidth() + width_change(bounds.getWidth() - previous.getWidth()));
    if (is_top)
        bounds.setTop(previous.getY() - height_change(previous.getY() - bounds.getY()));
    if (is_bottom)
        bounds.setHeight(previous.getHeight() + height_change(bounds.getHeight() - previous.getHeight()));
}
