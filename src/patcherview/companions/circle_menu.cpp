#include "patcherview/companions/circle_menu.h"

#include <kiv/preferences.h>

#include <cmath>

#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "graphics/drawing/convert.h"
#include "graphics/text/typeface.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/companions/sector_menu.h"
#include "ui/windows/window_shape.h"

// Clockwise from twelve o'clock.
constexpr t_jrgba sector_colors[] { { 0.8353, 0.902, 0.3059, 1 }, { 0.4157, 0.8196, 1, 1 }, { 0.8353, 0.902, 0.3059, 1 },
    { 0.7255, 0.6471, 0.9725, 1 }, { 0.87, 0.87, 0.87, 1 }, { 1, 0.5725, 0.1804, 1 } };
constexpr float sector_angle = juce::MathConstants<float>::pi / 3;

namespace {

// The title of the sector under the pointer, in a window below the ring.
class SectorLabel : public juce::Component {
public:
    void show(const juce::String& title, juce::Colour colour, juce::Rectangle<int> ring)
    {
        using Peer = juce::ComponentPeer;
        m_title = title;
        m_colour = colour;
        int width = m_font.getStringWidth(title) + 8;
        setBounds(ring.getCentreX() - width / 2, ring.getBottom() + 3, width, 18);
        if (!isOnDesktop()) {
            setAlwaysOnTop(true);
            setInterceptsMouseClicks(false, false);
            addToDesktop(Peer::windowIsTemporary | Peer::windowIgnoresKeyPresses | Peer::windowIgnoresMouseClicks);
            set_window_ignores_pointer(*this, true);
        }
        cut_window_to_painting(*this);
        setVisible(true);
        repaint();
    }

private:
    void paint(juce::Graphics& g) override
    {
        g.setColour(juce::Colour::greyLevel(0.4f));
        g.fillRoundedRectangle(getLocalBounds().toFloat(), 4);
        g.setColour(m_colour);
        g.setFont(m_font);
        g.drawText(m_title, getLocalBounds().withTrimmedLeft(4), juce::Justification::centredLeft, false);
    }

    juce::Font m_font = make_font("Arial", true, false, 12.5f);
    juce::String m_title;
    juce::Colour m_colour;
};

class CircleMenuComponent : public BoxCompanion, private juce::Timer {
public:
    explicit CircleMenuComponent(BoxComponent& box)
        : BoxCompanion(box)
    {
        if (auto* bars = dictionary_in(interface_definition(), sym::menubar)) {
            auto* name = gensym(jbox_getcirclemenuquery(box.box()));
            m_bar = jmenubar_newfromdictionary(name, name, bars);
        }
    }
    ~CircleMenuComponent() override
    {
        if (m_has_popup)
            jpopupmenu_closeall();
        object_free(m_bar);
    }

    bool isBusy() const override { return m_has_popup; }

    t_rect getUnzoomedBounds() const override
    {
        t_rect r = m_box.rect();
        double side = (m_is_large ? 46 : 36) / m_transform.zoom();
        return { r.x + 4.5 - side, r.y + (r.height - side) / 2, side, side };
    }

private:
    juce::Point<float> centre() const { return getLocalBounds().toFloat().getCentre(); }

    t_jmenu* menu() const
    {
        auto* found = m_bar && m_sector >= 0 && size_t(m_sector) < m_bar->menus.size() ? m_bar->menus[size_t(m_sector)] : nullptr;
        return found && found->name != sym::emptymenu ? found : nullptr;
    }

    void paintZoomed(juce::Graphics& g, const juce::AffineTransform&) override
    {
        if (!m_is_open)
            return;
        float band = m_is_large ? 10 : 8, radius = float(getWidth()) / 2 - band / 2 - 2;
        g.setColour(juce::Colour(128, 128, 128).withAlpha(0.6f));
        g.drawEllipse(juce::Rectangle(2 * radius, 2 * radius).withCentre(centre()), band);
        if (juce::Path arc; m_sector >= 0) {
            float from = float(m_sector) * sector_angle;
            arc.addCentredArc(centre().x, centre().y, radius, radius, 0, from, from + sector_angle, true);
            g.setColour(color_of(sector_colors[m_sector]));
            g.strokePath(arc, juce::PathStrokeType(band + 2));
        }
        g.setColour(juce::Colours::white.withAlpha(0.85f));
        for (int i = 0; i < 6; ++i) {
            float half = band / 2 + (m_sector >= 0 && (i == m_sector || i == (m_sector + 1) % 6) ? 1 : 0);
            auto at = [&](float distance) { return centre().getPointOnCircumference(distance, float(i) * sector_angle); };
            g.drawLine({ at(radius - half), at(radius + half) });
        }
    }

    // ---- the pointer ------------------------------------------------------------------------------------------------

    // Answers whether another sector has become the current one. Near the centre none does.
    bool track(juce::Point<float> place)
    {
        auto way = (place - centre()).toInt();
        int sector = circlemenu_sector(way);
        if (sector == m_sector || (m_sector >= 0 && way.toFloat().getDistanceFromOrigin() <= 2))
            return false;
        m_sector = sector;
        m_is_open = true;
        repaint();
        if (menu() && getPeer() && !m_has_popup)
            m_label.show(text_of(menu()->label->name), color_of(sector_colors[sector]), getScreenBounds());
        else
            m_label.setVisible(false);
        return true;
    }

    void close()
    {
        m_label.setVisible(false);
        m_is_open = false;
        m_sector = -1;
        repaint();
    }

    void mouseEnter(const juce::MouseEvent& e) override { mouseMove(e); }
    void mouseMove(const juce::MouseEvent& e) override
    {
        if (!m_has_popup)
            track(e.position);
    }
    void mouseExit(const juce::MouseEvent&) override
    {
        if (!m_has_popup)
            close();
    }
    void mouseDown(const juce::MouseEvent& e) override
    {
        CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
        SafePointer<Component> self(this);
        track(e.position);
        m_canvas.endEditingBox();
        if (self)
            m_canvas.selectOnly(m_box);
        if (self && m_canvas.content.isShowing())
            m_canvas.content.grabKeyboardFocus();      // or its commands would be for the text field that has the keyboard
        if (self && !m_has_popup)
            runMenus();
    }
    void mouseDrag(const juce::MouseEvent& e) override
    {
        CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
        if (!m_has_popup && getLocalBounds().contains(e.getPosition()) && track(e.position))
            runMenus();
    }

    // While a menu is open the ring gets no events. Pointing at another sector opens that one's menu in its place.
    void timerCallback() override
    {
        auto place = getMouseXYRelative();
        if (getLocalBounds().contains(place) && !m_popup_area.contains(localPointToGlobal(place)) && track(place.toFloat())) {
            m_reopens = true;
            jpopupmenu_closeall();
        }
    }

    // ---- the menus --------------------------------------------------------------------------------------------------

    // Away from the ring at the middle of the sector; where the screen ends, beside the ring.
    juce::Rectangle<int> popupArea(juce::Point<int> size) const
    {
        constexpr int screen_margin = 5, halves_above[] { 2, 1, 0, 0, 1, 2 };
        auto ring = getScreenBounds();
        float angle = (float(m_sector) + 0.5f) * sector_angle;
        auto anchor = ring.getCentre().toFloat().getPointOnCircumference(float(ring.getWidth()) / 2, angle).roundToInt();
        juce::Rectangle area(
            anchor.x - (m_sector >= 3 ? size.x : 0), anchor.y - size.y * halves_above[m_sector] / 2, size.x, size.y);
        auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForPoint(anchor);
        auto screen = display ? display->userArea.reduced(screen_margin) : area;
        auto moved = area.constrainedWithin(screen);
        if (moved.getX() != area.getX())
            moved.setY(ring.getBottom() + size.y <= screen.getBottom() ? ring.getBottom() : ring.getY() - size.y);
        else if (moved.getY() != area.getY())
            moved.setX(m_sector >= 3 && ring.getX() - size.x >= screen.getX() ? ring.getX() - size.x : ring.getRight());
        return moved;
    }

    // The ring may be deleted while a menu is open, and by what is chosen from it.
    void runMenus()
    {
        SafePointer<Component> self(this);
        m_label.setVisible(false);
        for (m_reopens = true; self && std::exchange(m_reopens, false) && menu();) {
            SectorMenu popup(menu(), sector_colors[m_sector], m_canvas.view, m_box.box());
            if (!self || popup.is_empty())
                return;
            m_popup_area = popupArea(popup.size());
            m_has_popup = true;
            startTimer(50);
            int32_t id = popup.ask(m_popup_area.getPosition());
            if (!self)
                return;
            stopTimer();
            m_has_popup = false;
            if (!m_reopens)
                close();
            if (id != 0)
                popup.perform(id);
        }
    }

    const bool m_is_large = preferences_getlong("bigwheel") != 0;
    t_jmenubar* m_bar = nullptr;
    SectorLabel m_label;
    int m_sector = -1;
    bool m_is_open = false;      // drawn
    bool m_has_popup = false;
    bool m_reopens = false;
    juce::Rectangle<int> m_popup_area;
};

}

std::unique_ptr<BoxCompanion> make_circle_menu(BoxComponent& box) { return std::make_unique<CircleMenuComponent>(box); }

int circlemenu_sector(juce::Point<int> way)
{
    constexpr double pi = juce::MathConstants<double>::pi;
    return 5 - int(std::floor((std::atan2(way.x, way.y) + pi) / (pi / 3))) % 6;
}

bool circlemenu_inspot(const BoxComponent& box, t_pt place)
{
    t_rect r = box.rect();
    double x = place.x - r.x, y = place.y - r.y;
    return r.height >= 8 && x >= 0 && x < std::min(r.width * 0.2, 8.0) && y >= r.height * 0.25 && y < r.height * 0.75;
}

void circlemenu_painticon(juce::Graphics& g, bool is_highlighted)
{
    float angle = 0;
    for (int sector : { 4, 4, 4, 1, 5, 0 }) {
        juce::Path slice;
        slice.addPieSegment(0, 0, 13, 13, angle, angle + sector_angle, 0.35f);
        g.setColour(color_of(sector_colors[sector]).brighter(is_highlighted ? 0.2f : 0));
        g.fillPath(slice);
        angle += sector_angle;
    }
}
