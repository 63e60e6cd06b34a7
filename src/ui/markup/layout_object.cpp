// The nobox class "layout": it collects the arguments of markup_layout message by message.
#include <kiv/box.h>

#include "graphics/drawing/convert.h"
#include "ui/markup/markup.h"
#include "ui/markup/markup_component.h"

namespace {

class Layout : public kiv::Object {
public:
    static Layout* create() { return kiv::make<Layout>(); }
    static void set_up()
    {
        kiv::Class<Layout>("layout", sym::nobox)
            .raw<&Layout::set_component>("setcomponent")
            .raw<&Layout::set_justification>("setjustification")
            .raw<&Layout::set_initial_font>("setinitialfont")
            .raw<&Layout::set_link_style>("setlinkstyle")
            .raw<&Layout::set_background>("setbgcolor")
            .raw<&Layout::prepare>("initparsing")
            .raw<&Layout::parse>("parse");
    }
    void closed() { m_component = nullptr; }

private:
    void set_component(MarkupComponent* component) { m_component = component; }

    void set_justification(int32_t justification)
    {
        if (m_component)
            markup_setjustification(*m_component, justification);
    }

    void set_initial_font(t_symbol* face, int32_t size, const t_jrgba* color)
    {
        m_style.face = face;
        m_style.size = size;
        m_style.color = color ? *color : t_jrgba {};
    }

    void set_link_style(int32_t bold, int32_t underline, const t_jrgba* color)
    {
        m_style.link_is_bold = bold != 0;
        m_style.link_is_underlined = underline != 0;
        m_style.link_color = color ? *color : t_jrgba {};
    }

    void set_background(const t_jrgba* color)
    {
        if (m_component && color)
            m_component->setBackgroundColour(color_of(*color));
    }

    void prepare(const char* text, t_hashtab* elements)
    {
        m_text = text ? text : "";
        m_elements = elements;
        markup_layout(m_component, "", m_style, nullptr);
    }

    int32_t parse() { return m_text && !markup_layout(m_component, *m_text, m_style, m_elements); }      // 1 on success

    juce::Component::SafePointer<MarkupComponent> m_component;
    MarkupStyle m_style;
    std::optional<std::string> m_text;
    t_hashtab* m_elements = nullptr;
};

}

void layout_initclass() { Layout::set_up(); }
