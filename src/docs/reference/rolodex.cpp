// The box "rolodex": an index strip with a tab for each letter. Whoever is attached to it hears of its attribute "selectedtab".
#include <kiv/convenience.h>
#include <kiv/deferred.h>

#include <algorithm>
#include <memory>
#include <string_view>
#include <utility>

#include "core/atoms/atom.h"
#include "dataview/windows/box_components.h"
#include "docs/reference/reference.h"
#include "graphics/text/typeface.h"
#include "system/events/event_context.h"

namespace {

constexpr std::string_view letters = "*ABCDEFGHIJKLMNOPQRSTUVWXYZ-";
constexpr int tab_count = int(letters.size());

class RolodexComponent;

class t_rolodex : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_GROWBOTH;

    static void set_up();
    void closed() { m_views.clear(); }
    void add_view(t_object* view);
    void select(int32_t tab);

    int32_t highlighted = 0;      // setting the attribute doesn't move it

private:
    BoxComponents<RolodexComponent> m_views;
    int32_t m_selected_tab = 0;
    t_symbol* m_font_name = sym::empty;
};

class RolodexComponent : public juce::Component {
public:
    explicit RolodexComponent(t_rolodex& box)
        : m_box(box)
    {
        setRepaintsOnMouseActivity(true);
    }

    void mouseDown(const juce::MouseEvent& e) override { selectTabAt(e); }
    void mouseDrag(const juce::MouseEvent& e) override { selectTabAt(e); }
    void mouseUp(const juce::MouseEvent& e) override { selectTabAt(e); }

    void paint(juce::Graphics& g) override
    {
        g.setFont(m_font);
        for (int tab = 0; tab < tab_count; ++tab) {
            juce::Rectangle cell(2.0f, float(tab) * cellHeight(), float(getWidth() - 2), cellHeight());
            if (tab == m_box.highlighted)
                paintHighlight(g, cell);
            g.setColour(grey(tab == m_box.highlighted ? 30 : isMouseOverOrDragging() ? 255 : 180));
            g.drawText(juce::String::charToString(letters[size_t(tab)]), cell, juce::Justification::centredLeft, false);
        }
    }

private:
    static juce::Colour grey(juce::uint8 level) { return { level, level, level }; }
    float cellHeight() const { return float(getHeight()) / tab_count; }

    void paintHighlight(juce::Graphics& g, juce::Rectangle<float> cell) const
    {
        auto area = cell.withSizeKeepingCentre(cell.getWidth(), std::min(cell.getHeight(), m_font.getHeight() + 4))
                        .withLeft(cell.getX() - 10)
                        .withTrimmedRight(2);
        auto gradient = juce::ColourGradient::vertical(grey(239), grey(163), area);
        gradient.addColour(0.5, grey(163));
        g.setGradientFill(gradient);
        g.fillRoundedRectangle(area, 3);
    }

    void selectTabAt(const juce::MouseEvent& e)
    {
        EventContext context(EVENTCONTEXT_UI, &m_box);
        if (getHeight() > 0)
            m_box.select(std::clamp(int(e.position.y / cellHeight()), 0, tab_count - 1));
    }

    t_rolodex& m_box;
    juce::Font m_font = make_font("Arial", false, false, 12);
};

void t_rolodex::add_view(t_object* view) { m_views.add(this, view, std::make_unique<RolodexComponent>(*this)); }

void t_rolodex::select(int32_t tab)
{
    bool is_shown = false;
    if (tab != highlighted)
        m_views.each([&](auto& view) {
            is_shown = true;
            view.repaint();
        });
    if (!is_shown)
        return;
    highlighted = tab;
    object_attr_setlong(this, sym::selectedtab, tab);
}

void t_rolodex::set_up()
{
    kiv::BoxClass<t_rolodex> c("rolodex");
    add_component_messages(c);
    c.on<kiv::on_main_thread<&t_rolodex::select>>("int")
        .attribute<&t_rolodex::m_font_name>("fontname")
        .attribute<&t_rolodex::m_selected_tab>("selectedtab");
}

}

void rolodex_initclass() { t_rolodex::set_up(); }
