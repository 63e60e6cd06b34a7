// The box "details": a title with up to three links below it, or, while there is no title, a few words that say what it is for.
// Its clients hear "action" with the message of a link that is clicked.
#include <kiv/deferred.h>
#include <kiv/jgraphics.h>

#include <array>

#include "core/containers/dictionary.h"
#include "dataview/browsers/browsers.h"
#include "dataview/windows/box_components.h"
#include "graphics/drawing/convert.h"
#include "graphics/text/typeface.h"
#include "ui/input/event_scope.h"

namespace {

constexpr size_t link_count = 3;

class DetailsComponent;

struct t_details : kiv::Box {
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_GROWBOTH;
    using Color = double[4];
    using Link = t_symbol* [2];      // the label and the message

    static void set_up();
    void closed() { components.clear(); }
    void add_view(t_object* view);
    void show(t_symbol*, kiv::Atoms atoms);
    void get_name(t_symbol** name) { *name = title ? title : sym::empty; }

    t_symbol* title = nullptr;      // null until the first "show"; empty while the default texts are shown
    Link links[link_count] {};      // as they were when they were first shown
    BoxComponents<DetailsComponent> components;

    t_symbol* font_name = sym::empty;
    t_symbol *deftitle = sym::empty, *defdigest = sym::empty, *defdesc = sym::empty;
    Link button1 { sym::empty, sym::empty }, button2 { sym::empty, sym::empty }, button3 { sym::empty, sym::empty };
    Color bgcolor {}, defaultbgcolor {}, titlecolor {}, defaulttitlecolor {}, textcolor {}, linkcolor {};
};

juce::Colour colour(const t_details::Color& c) { return color_of({ c[0], c[1], c[2], c[3] }); }

class DetailsComponent : public juce::Component {
public:
    explicit DetailsComponent(t_details& box)
        : m_box(box)
    {
        for (size_t i = 0; i < link_count; ++i) {
            m_buttons[i].setFont(linkFont(), false, juce::Justification::topLeft);
            m_buttons[i].onClick = [this, i] {
                EventScope scope(EventScope::MOUSE, *this);
                object_notify(&m_box, sym::action, m_box.links[i][1]);
            };
            addChildComponent(m_buttons[i]);
        }
    }

    void resized() override
    {
        int x = margin;
        for (size_t i = 0; i < link_count; ++i) {
            auto& button = m_buttons[i];
            button.setVisible(m_box.links[i][0] && m_box.title != sym::empty);
            if (!button.isVisible())
                continue;
            button.setButtonText(text_of(m_box.links[i][0]->name));
            button.setColour(juce::HyperlinkButton::textColourId, colour(m_box.linkcolor));
            button.setBounds(x, getHeight() - 25, linkFont().getStringWidth(button.getButtonText()) + 5, 20);
            x = button.getRight() + 15;
        }
    }

    void paint(juce::Graphics& g) override
    {
        bool showsDefaults = m_box.title == sym::empty;
        g.fillAll(colour(showsDefaults ? m_box.defaultbgcolor : m_box.bgcolor));
        g.setColour(colour(m_box.textcolor));
        g.fillRect(0, 0, getWidth(), 1);
        int width = getWidth() - 2 * margin;
        if (!m_box.title || width < 1)
            return;
        juce::TextLayout layout;
        layout.createLayoutWithBalancedLineLengths(titleLine(showsDefaults), float(width));
        layout.draw(g, { margin, 10, float(width), layout.getHeight() });
        if (!showsDefaults)
            return;
        int titleHeight = int(layout.getHeight());
        juce::Rectangle<int> area(margin, titleHeight + 20, width, getHeight() - titleHeight - 45);
        g.setColour(colour(m_box.textcolor));
        g.setFont(make_font("Arial", false, false, 12));
        if (g.reduceClipRegion(area))
            g.drawFittedText(text_of(m_box.defdesc->name), area, juce::Justification::topLeft, 200, 1);
    }

private:
    static constexpr int margin = 5;

    static juce::Font linkFont()
    {
        auto font = make_font("Arial", false, false, 13);
        font.setUnderline(true);
        return font;
    }

    juce::AttributedString titleLine(bool showsDefaults) const
    {
        juce::AttributedString line;
        auto ink = colour(showsDefaults ? m_box.defaulttitlecolor : m_box.titlecolor);
        line.append(text_of((showsDefaults ? m_box.deftitle : m_box.title)->name), make_font("Arial", true, false, 14), ink);
        if (showsDefaults)
            line.append(" - " + text_of(m_box.defdigest->name), make_font("Arial", false, false, 14), ink);
        return line;
    }

    t_details& m_box;
    std::array<juce::HyperlinkButton, link_count> m_buttons;
};

void t_details::add_view(t_object* view) { components.add(this, view, std::make_unique<DetailsComponent>(*this)); }

void t_details::show(t_symbol*, kiv::Atoms atoms)
{
    title = atoms.empty() ? sym::empty : atom_getsym(&atoms[0]);
    t_symbol** wanted[link_count] { button1, button2, button3 };
    for (size_t i = 0; i < link_count; ++i)
        if (!links[i][0] && wanted[i][0] != sym::empty)
            std::copy_n(wanted[i], 2, links[i]);
    components.each([](auto& component) {
        component.resized();
        component.repaint();
    });
}

template<t_details::Link t_details::*Button> void set_button(t_details* x, kiv::Atoms atoms)
{
    for (size_t i = 0; i < 2; ++i)
        (x->*Button)[i] = atoms.size() >= 2 ? gensym(plain_text(atoms[i])) : sym::empty;
}

void t_details::set_up()
{
    using D = t_details;
    kiv::BoxClass<D> c("details");
    add_component_messages(c);
    c.on<kiv::on_main_thread<&D::show>>("show")
        .raw<&D::get_name>("getname")
        .attribute<&D::font_name>("fontname")
        .attribute<&D::deftitle>("deftitle")
        .attribute<&D::defdigest>("defdigest")
        .attribute<&D::defdesc>("defdesc")
        .attribute<&D::button1, set_button<&D::button1>>("button1")
        .attribute<&D::button2, set_button<&D::button2>>("button2")
        .attribute<&D::button3, set_button<&D::button3>>("button3");
    auto add_color = [&]<auto Member>(const char* name) {
        c.attribute<Member, jgraphics_attr_setrgba>(name).about({ .style = "rgba", .marks = "paint" });
    };
    add_color.operator()<&D::bgcolor>("bgcolor");
    add_color.operator()<&D::defaultbgcolor>("defaultbgcolor");
    add_color.operator()<&D::titlecolor>("titlecolor");
    add_color.operator()<&D::defaulttitlecolor>("defaulttitlecolor");
    add_color.operator()<&D::textcolor>("textcolor");
    add_color.operator()<&D::linkcolor>("linkcolor");
}

}

void details_initclass() { t_details::set_up(); }
