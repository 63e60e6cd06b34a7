#include "patcherview/bars/toolbar_item.h"

#include <kiv/path.h>

#include <algorithm>
#include <map>

#include "app/menus/menu_dispatch.h"
#include "app/services/to_shown.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "files/search/search_path.h"
#include "graphics/images/surface.h"
#include "graphics/images/svg.h"
#include "patcherview/bars/toolbar.h"
#include "patcherview/view/frame_messages.h"
#include "patcherview/view/typing_messages.h"
#include "patcherview/view/view.h"
#include "ui/input/event_scope.h"
#include "ui/input/text_commands.h"
#include "ui/look/look_and_feel.h"

static juce::Font text_font() { return KivLookAndFeel::systemFont(12, false); }
static bool is_given(t_symbol* word) { return word && word != sym::empty; }

static std::unique_ptr<juce::Drawable> read_picture(t_symbol* name)
{
    FoundFile file;
    std::string bytes;
    if (!locate_own_file_first(name->name, {}, file) || !read_drawing_file("toolbar", file.name.c_str(), file.path, bytes))
        return nullptr;
    auto image = read_image(bytes.data(), bytes.size());
    return image.isValid() ? std::make_unique<juce::DrawableImage>(image) : nullptr;
}

// A drawing or a picture of the search path, read once. Null for a file that is missing or damaged.
static const juce::Drawable* icon_named(t_symbol* name)
{
    static auto& pictures = *new std::map<t_symbol*, std::unique_ptr<juce::Drawable>>;
    if (!is_given(name))
        return nullptr;
    if (text_of(name->name).endsWithIgnoreCase(".svg"))
        return jsvg_getcached(name);
    auto& picture = pictures[name];
    if (!picture)
        picture = read_picture(name);
    return picture.get();
}

PatcherToolbarItemComponent::PatcherToolbarItemComponent(int id, t_jtoolbaritem* item, t_patcherview* view)
    : ToolbarItemComponent(id, text_of(item->name->name), true)
    , m_item(item)
    , m_view(view)
    , m_name(item->name)
{
    auto look_like = [this](const auto& definition) {
        m_icon = icon_named(definition.icon);
        m_toggled_icon = icon_named(definition.downicon);
        m_caption_text = is_given(definition.caption) ? definition.caption : definition.label;
        m_toggled_caption_text = definition.downcaption;
        if (is_given(definition.label))
            setButtonText(text_of(definition.label->name));
    };
    if (is_object(item->menu)) {
        look_like(*item->menu);
        m_toggles = true;
        setClickingTogglesState(true);
    } else if (auto* command = item->command; is_object(command)) {
        look_like(*command);
        m_toggles = command->flags & JCOMMAND_TOGGLES;
        m_kind = command->flags & JCOMMAND_DIAL ? DIAL : command->flags & JCOMMAND_SHOWN_DIAL ? SHOWN_DIAL : BUTTON;
    }
    constexpr int margins = 10;
    if (!m_icon && m_kind == BUTTON)
        m_width = text_font().getStringWidth(getButtonText()) + margins;
    setWantsKeyboardFocus(false);
    setMouseClickGrabsKeyboardFocus(false);
}

bool PatcherToolbarItemComponent::getToolbarItemSizes(int depth, bool, int& preferred, int& least, int& most)
{
    preferred = least = most = m_width > 0 ? m_width : depth;
    return true;
}

void PatcherToolbarItemComponent::updateState(bool may_be_enabled)
{
    SafePointer<Component> self(this);
    juce::ScopedValueSetter asking(is_toolbar_asking, true);
    auto* command = is_object(m_item) && is_object(m_item->command) ? m_item->command : nullptr;
    bool is_available = !command || jcommand_callupdatecommand(m_view->current_tab(), command) != 0;
    if (!self)
        return;
    int32_t value = command ? command->state : 0;
    setEnabled(may_be_enabled && is_available);
    if (m_kind == BUTTON)
        setToggleState(value != 0, juce::dontSendNotification);
    else if (value = std::clamp(value, 0, most_value); std::exchange(m_value, value) != value)
        repaint();
    updateCaption();
}

// ---- painting -------------------------------------------------------------------------------------------------------

void PatcherToolbarItemComponent::paintDial(juce::Graphics& g, juce::Rectangle<float> area) const
{
    constexpr float pi = juce::MathConstants<float>::pi;
    auto middle = area.getCentre();
    g.setColour(grey(59));
    g.fillEllipse(area);
    g.setColour(juce::Colours::white);
    g.drawEllipse(area.reduced(1), 2);
    g.fillEllipse(middle.x - 2, middle.y - 2, 4, 4);
    juce::Path pointer;
    pointer.addRectangle(middle.x - 1, middle.y, 2.0f, area.getHeight() / 2);
    float angle = pi / 4 + float(m_value) / most_value * 1.5f * pi;
    g.fillPath(pointer, juce::AffineTransform::rotation(angle, middle.x, middle.y));
}

// A drawing is placed by its page, not by what is drawn on it, so that all icons have one scale.
void PatcherToolbarItemComponent::paintFace(juce::Graphics& g, juce::Rectangle<float> area) const
{
    if (auto* icon = getToggleState() && m_toggled_icon ? m_toggled_icon : m_icon) {
        auto* drawing = dynamic_cast<const juce::DrawableComposite*>(icon);
        auto page = drawing ? drawing->getContentArea() : icon->getDrawableBounds();
        icon->draw(g, 1, juce::RectanglePlacement(juce::RectanglePlacement::centred).getTransformToFit(page, area));
        return;
    }
    g.setColour(juce::Colours::darkslategrey);
    g.setFont(text_font());
    g.drawText(getButtonText(), area, juce::Justification::centred, false);
}

// JUCE has taken two pixels off each side of the area.
void PatcherToolbarItemComponent::paintButtonArea(juce::Graphics& g, int width, int height, bool is_over, bool is_down)
{
    auto area = juce::Rectangle(width, height).toFloat();
    if (bool is_marked = getToggleState() && !m_toggled_icon; isEnabled() && ((is_over && is_down) || is_marked)) {
        g.setColour(juce::Colours::black.withAlpha(is_down ? 0.3f : 0.15f));
        g.fillRoundedRectangle(area, 4);
    }
    if (!isEnabled())
        g.beginTransparencyLayer(0.3f);
    if (m_kind == BUTTON)
        paintFace(g, area);
    else
        paintDial(g, area);
    if (!isEnabled())
        g.endTransparencyLayer();
}

// ---- caption and clue -----------------------------------------------------------------------------------------------

juce::String PatcherToolbarItemComponent::captionText() const
{
    auto* text = getToggleState() && is_given(m_toggled_caption_text) ? m_toggled_caption_text : m_caption_text;
    return text_of(text ? text->name : nullptr);
}

void PatcherToolbarItemComponent::updateCaption()
{
    if (m_caption)
        m_caption->show(captionText(), isEnabled());
}

void PatcherToolbarItemComponent::mouseEnter(const juce::MouseEvent& e)
{
    ToolbarItemComponent::mouseEnter(e);
    m_caption = std::make_unique<ToolbarCaptionComponent>(getScreenBounds(), m_view->statusbarvisible);
    updateCaption();
    m_clue.show([this] {
        if (is_object(m_item) && !m_item->menu && is_object(m_item->command))
            return jcommand_showclue(m_item->command, nullptr);
        const char *headline = "", *text = "";
        jclue_lookup("commands", m_name->name, &headline, &text);
        jclue_settext(headline, 0, text);
    });
}

void PatcherToolbarItemComponent::mouseExit(const juce::MouseEvent& e)
{
    ToolbarItemComponent::mouseExit(e);
    m_caption.reset();
    m_clue.hide();
}

void PatcherToolbarItemComponent::visibilityChanged()
{
    ToolbarItemComponent::visibilityChanged();
    m_caption.reset();
    m_clue.hide();
}

// ---- the mouse ------------------------------------------------------------------------------------------------------

void PatcherToolbarItemComponent::mouseDown(const juce::MouseEvent& e)
{
    if (m_kind != DIAL)
        return ToolbarItemComponent::mouseDown(e);
    m_last_drag_y = e.y;
    setMouseCursor(juce::MouseCursor::NoCursor);
}

void PatcherToolbarItemComponent::mouseDrag(const juce::MouseEvent& e)
{
    if (m_kind != DIAL)
        return ToolbarItemComponent::mouseDrag(e);
    if (!isEnabled() || !is_object(m_item) || !is_object(m_item->command))
        return;
    m_value = std::clamp(m_value + std::exchange(m_last_drag_y, e.y) - e.y, 0, most_value);
    m_item->command->state = m_value;
    repaint();
    choose({});
}

void PatcherToolbarItemComponent::mouseUp(const juce::MouseEvent& e)
{
    if (m_kind != DIAL)
        return ToolbarItemComponent::mouseUp(e);
    setMouseCursor(juce::MouseCursor::NormalCursor);
    juce::Desktop::setMousePosition(e.getMouseDownScreenPosition());
}

void PatcherToolbarItemComponent::clicked() { choose(getScreenBounds().getBottomLeft()); }

// Commands go to the window's active view, which must be the one that this toolbar belongs to, not that of the drawer.
void PatcherToolbarItemComponent::choose(juce::Point<int> menu_position)
{
    EventScope scope(EventScope::COMMAND, *this);
    SafePointer<Component> self(this);
    auto* item = m_item;
    auto* view = m_view->current_tab();
    auto* window = to_shown::getwind(view);
    if (m_toggles)
        m_caption.reset();
    if (is_object(item) && owner_of(window) != view)
        view->activate(1);
    if (!is_object(item) || !is_object(view))
        return;
    prepare_toolbar_menu(view, item);
    if (is_object(item->menu))
        jmenu_popupandprocess(item->menu, window, menu_position.x, menu_position.y);
    else if (is_object(item->command)) {
        juce::ScopedValueSetter asking(is_toolbar_asking, is_editing_command(item->command->name));
        jcommand_dispatch(item->command, item->command->id, window);
    }
    if (auto* toolbar = self ? findParentComponentOfClass<PatcherToolbarComponent>() : nullptr)
        toolbar->updateItemStates();
}
