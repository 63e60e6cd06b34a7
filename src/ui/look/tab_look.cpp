// How tabs, toolbars and the headers of tables look.
#include "graphics/text/typeface.h"
#include "ui/look/look_and_feel.h"

using juce::Justification;
using juce::TabbedButtonBar;

static juce::Font tab_font() { return make_font("Lucida Sans", true, false, 13.6f); }

static bool is_upright(const TabbedButtonBar& bar) { return bar.isVertical(); }

static void line(juce::Graphics& g, int level, float x1, float x2, float y)
{
    g.setColour(grey(level));
    g.drawLine(x1, y, x2, y);
}

// ---- tabs -----------------------------------------------------------------------------------------------------------------

int KivLookAndFeel::getTabButtonBestWidth(juce::TabBarButton& button, int depth)
{
    auto text = button.getButtonText().trim();
    int width = 2 * getTabButtonOverlap(depth) + 30 + tab_font().getStringWidth(text);
    return text == "?" ? width : std::max(width, 60);
}

void KivLookAndFeel::drawTabButton(juce::TabBarButton& button, Graphics& g, bool is_over, bool is_down)
{
    juce::Path shape;
    createTabButtonShape(button, shape, is_over, is_down);
    fillTabButtonShape(button, g, shape, is_over, is_down);
    drawTabButtonText(button, g, is_over, is_down);
}

void KivLookAndFeel::createTabButtonShape(juce::TabBarButton& button, juce::Path& path, bool, bool)
{
    auto& bar = button.getTabbedButtonBar();
    float w = float(button.getWidth()), h = float(button.getHeight());
    float indent = float(getTabButtonOverlap(is_upright(bar) ? button.getWidth() : button.getHeight())) + 0.5f;
    constexpr float out = 4.5f;
    std::vector<juce::Point<float>> corners;
    switch (bar.getOrientation()) {
    case TabbedButtonBar::TabsAtTop:
        corners = { { -out, h + 0.5f }, { w + out, h + 0.5f }, { w + out, h - 1.5f }, { w - indent, h - 1.5f },
            { w - indent, 0.5f }, { indent, 0.5f }, { indent, h - 1.5f }, { -out, h - 1.5f }, { -out, h + 0.5f } };
        break;
    case TabbedButtonBar::TabsAtBottom:
        corners = { { 0, 0 }, { indent, h }, { w - indent, h }, { w, 0 }, { w + out, -out }, { -out, -out } };
        break;
    case TabbedButtonBar::TabsAtLeft:
        corners = { { w, 0 }, { 0, indent }, { 0, h - indent }, { w, h }, { w + out, h + out }, { w + out, -out } };
        break;
    default: corners = { { 0, 0 }, { w, indent }, { w, h - indent }, { 0, h }, { -out, h + out }, { -out, -out } };
    }
    path.startNewSubPath(corners[0]);
    for (auto corner = corners.begin() + 1; corner != corners.end(); ++corner)
        path.lineTo(*corner);
    path.closeSubPath();
    path = path.createPathWithRoundedCorners(5);
}

void KivLookAndFeel::fillTabButtonShape(juce::TabBarButton& button, Graphics& g, const juce::Path& path, bool, bool)
{
    bool is_front = button.isFrontTab(), is_active = isInActiveWindow(button);
    auto bounds = path.getBounds();
    float x = bounds.getX(), y = bounds.getY(), right = bounds.getRight(), bottom = bounds.getBottom();
    bool is_dark = !is_front && is_active;
    g.setGradientFill({ grey(is_dark ? 200 : 234), 0, y, grey(is_dark ? 165 : 204), 0, is_front ? bottom - 2 : bottom, false });
    g.fillPath(path);
    g.setColour(grey(is_active ? 125 : 190));
    g.strokePath(path, juce::PathStrokeType(0.5f));

    int dark = is_active ? 79 : 180;
    if (is_front) {
        line(g, 251, x + 13, right - 13, y + 1);
        line(g, 216, x + 8, right - 8, bottom - 1);
        line(g, 220, x + 4, x + 8, bottom - 1);
        line(g, 220, right - 4, right - 8, bottom - 1);
        line(g, dark, x + 1, x + 5, bottom - 2);
        line(g, dark, right - 1, right - 5, bottom - 2);
    } else {
        line(g, is_active ? 208 : 240, x + 13, right - 13, y + 1);
        line(g, dark, x + 4, right - 4, bottom - 2);
        line(g, 228, x + 8, right - 8, bottom - 1);
    }
}

void KivLookAndFeel::drawTabButtonText(juce::TabBarButton& button, Graphics& g, bool, bool)
{
    auto& bar = button.getTabbedButtonBar();
    bool is_upright = ::is_upright(bar);
    auto area = button.getLocalBounds();
    int overlap = getTabButtonOverlap(is_upright ? area.getWidth() : area.getHeight());
    area = is_upright ? area.reduced(0, overlap) : area.reduced(overlap, 0);
    float x = float(area.getX()), y = float(area.getY()), w = float(area.getWidth()), h = float(area.getHeight());
    float length = is_upright ? h : w, depth = is_upright ? w : h;

    auto font = tab_font();
    font.setUnderline(button.hasKeyboardFocus(false));
    juce::GlyphArrangement text;
    text.addFittedText(font, button.getButtonText().trim(), 0, 0, length, depth,
        Justification::horizontallyCentred | Justification::top, std::max(1, int(depth) / 12), 0.7f);

    float offset = float(juce::roundToInt(h * 0.5f - font.getHeight() * 0.5f));
    constexpr float quarter = juce::MathConstants<float>::halfPi;
    juce::AffineTransform place;
    switch (bar.getOrientation()) {
    case TabbedButtonBar::TabsAtLeft: place = place.rotated(-quarter).translated(x, y + offset + h); break;
    case TabbedButtonBar::TabsAtRight: place = place.rotated(quarter).translated(x + w, y + offset); break;
    default: place = place.translated(x, y + offset + 1);
    }
    g.setColour(grey(215));
    text.draw(g, place);
    g.setColour(isInActiveWindow(button) ? juce::Colours::black : grey(120));
    text.draw(g, place.translated(0, -1));
}

// A shadow that falls on the tabs from the side where the content begins, and a light line there.
void KivLookAndFeel::drawTabAreaBehindFrontButton(TabbedButtonBar& bar, Graphics& g, int width, int height)
{
    float w = float(width), h = float(height);
    juce::Point<float> edge, inside;
    juce::Rectangle<int> band, content_line;
    switch (bar.getOrientation()) {
    case TabbedButtonBar::TabsAtTop:
        edge = { 0, h };
        inside = { 0, 0.8f * h };
        band = { 0, int(0.8f * h), width, height - int(0.8f * h) };
        content_line = { 0, height - 1, width, 1 };
        break;
    case TabbedButtonBar::TabsAtBottom:
        edge = { 0, 0 };
        inside = { 0, 0.2f * h };
        band = { 0, 0, width, int(0.2f * h) };
        content_line = { 0, 0, width, 1 };
        break;
    case TabbedButtonBar::TabsAtLeft:
        edge = { w, 0 };
        inside = { 0.8f * w, 0 };
        band = { int(0.8f * w), 0, width - int(0.8f * w), height };
        content_line = { width - 1, 0, 1, height };
        break;
    default:
        edge = { 0, 0 };
        inside = { 0.2f * w, 0 };
        band = { 0, 0, int(0.2f * w), height };
        content_line = { 0, 0, 1, height };
    }
    g.setGradientFill({ juce::Colours::black.withAlpha(0.15f), edge, juce::Colours::transparentBlack, inside, false });
    g.fillRect(band.expanded(2));
    g.setColour(grey(228));
    g.fillRect(content_line);
}

juce::Button* KivLookAndFeel::createTabBarExtrasButton()
{
    auto image = [](juce::uint32 argb) {
        juce::Path disc, cross;
        disc.addEllipse(-10, -10, 120, 120);
        cross.addEllipse(0, 0, 100, 100);
        cross.addRectangle(22, 43, 56, 14);
        cross.addRectangle(43, 22, 14, 21);
        cross.addRectangle(43, 57, 14, 21);
        cross.setUsingNonZeroWinding(false);
        auto both = std::make_unique<juce::DrawableComposite>();
        for (auto& [path, color] : { std::pair(&disc, 0x99ffffffu), std::pair(&cross, argb) }) {
            auto* shape = new juce::DrawablePath;      // the composite deletes it
            shape->setPath(*path);
            shape->setFill(Colour(color));
            both->addAndMakeVisible(shape);
        }
        return both;
    };
    auto normal = image(0x59000000), over = image(0xcc000000);
    auto* button = new juce::DrawableButton("tabs", juce::DrawableButton::ImageFitted);
    button->setImages(normal.get(), over.get(), nullptr);
    return button;
}

// ---- toolbars and table headers -------------------------------------------------------------------------------------------

void KivLookAndFeel::paintToolbarBackground(Graphics& g, int width, int height, juce::Toolbar& toolbar)
{
    drawBarBackground(g, width, height, toolbar.isVertical(), isInActiveWindow(toolbar));
}

void KivLookAndFeel::paintToolbarButtonBackground(
    Graphics& g, int width, int height, bool is_over, bool is_down, juce::ToolbarItemComponent&)
{
    if (!is_over && !is_down)
        return;
    g.setColour(juce::Colours::white);
    g.drawRoundedRectangle(1.5f, 1.5f, float(width - 3), float(height - 3), 4, 2);
}

void KivLookAndFeel::drawTableHeaderBackground(Graphics& g, juce::TableHeaderComponent& header)
{
    g.fillAll(juce::Colours::white);
    int width = header.getWidth(), height = header.getHeight();
    g.setGradientFill({ Colour(0xffd4d4d4), 0, float(height), Colour(0xffededed), 0, 0, false });
    g.fillRect(0, 0, width, height);
    g.setColour(juce::Colours::black.withAlpha(0.2f));
    g.fillRect(0, height - 1, width, 1);
    for (int i = header.getNumColumns(true); --i >= 0;)
        g.fillRect(header.getColumnPosition(i).getRight() - 1, 0, 1, height - 1);
}

void KivLookAndFeel::drawTableHeaderColumn(Graphics& g, juce::TableHeaderComponent&, const String& name, int, int width,
    int height, bool is_over, bool is_down, int flags)
{
    using Header = juce::TableHeaderComponent;
    if (is_down || is_over)
        g.fillAll(Colour(is_down ? 0x8899aadd : 0x5599aadd));
    int right_of_text = width - 6;
    if (flags & (Header::sortedForwards | Header::sortedBackwards)) {
        float h = float(height), top = h * (flags & Header::sortedForwards ? 0.4f : 0.6f), bottom = h - top;
        float arrow = h * 0.3f, x = float(right_of_text) - arrow * 1.25f;
        right_of_text = int(x);
        juce::Path triangle;
        triangle.addTriangle(x, bottom, x + arrow / 2, top, x + arrow, bottom);
        g.setColour(juce::Colours::black.withAlpha(0.6f));
        g.fillPath(triangle);
    }
    g.setColour(juce::Colours::black);
    g.setFont(make_font("Arial", true, false, 14));
    g.drawFittedText(name, 4, 0, right_of_text - 4, height, Justification::centredLeft, 1, 0.7f);
}
