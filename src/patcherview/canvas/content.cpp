#include "patcherview/canvas/content.h"

#include "core/atoms/known_symbols.h"
#include "graphics/drawing/convert.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/gestures/mouse.h"

using juce::Colour;

static Colour color_from(const double (&c)[4]) { return color_of({ c[0], c[1], c[2], c[3] }); }

Colour contrasting(Colour c, float amount)
{
    bool is_light = c.getRed() + c.getGreen() + c.getBlue() >= 384;
    return c.overlaidWith((is_light ? juce::Colours::black : juce::Colours::white).withAlpha(amount));
}

PatcherContentComponent::PatcherContentComponent(PatcherComponent& canvas)
    : PointerEntry(this)
    , CanvasDropTarget(canvas)
    , m_canvas(canvas)
{
    setWantsKeyboardFocus(true);
    setOpaque(true);
}

// ---- the background -------------------------------------------------------------------------------------------------

void PatcherContentComponent::paint(juce::Graphics& g)
{
    auto* patcher = m_canvas.patcher;
    if (m_canvas.view->is_locked()) {
        auto color = color_from(patcher->bgcolor);
        return g.fillAll(isOpaque() ? juce::Colours::white.overlaidWith(color) : color);
    }
    auto background = juce::Colours::white.overlaidWith(color_from(patcher->editing_bgcolor));
    g.fillAll(background);
    drawGrid(g, background);
    drawOpeningArea(g, background);
}

// The area that the patcher's window will show first, as far as the document says one.
void PatcherContentComponent::drawOpeningArea(juce::Graphics& g, Colour background)
{
    auto* p = m_canvas.patcher;
    double width = p->devicewidth > 0 ? p->devicewidth : p->openrect[2],
           height = p->deviceheight > 0 ? p->deviceheight : p->openrect[3];
    if (m_canvas.view->presentation != p->openinpresentation || (width <= 0 && height <= 0))
        return;
    auto from = m_canvas.canvasToComponentPoint({ 0, 0 }, *this), to = m_canvas.canvasToComponentPoint({ width, height }, *this);
    juce::Rectangle area(from, juce::Point(width > 0 ? to.x : getWidth(), height > 0 ? to.y : getHeight()));
    {
        juce::Graphics::ScopedSaveState state(g);
        g.excludeClipRegion(area);
        g.setColour(contrasting(background, 1).withAlpha(0.05f));
        g.fillAll();
    }
    g.setColour(contrasting(background, 0.7f));
    g.drawRect(area.expanded(1), 1);
}

// ---- the grid -------------------------------------------------------------------------------------------------------

static constexpr double tile_size = 512;      // about so many pixels

void PatcherContentComponent::makeTile(juce::Point<double> steps, bool has_lines, Colour color)
{
    auto count = [&](double step) { return juce::roundToInt(tile_size / step); };
    int columns = count(steps.x), rows = count(steps.y);
    m_tile_steps = steps;
    m_tile_has_lines = has_lines;
    m_tile_color = color;
    m_tile_size = { columns * steps.x, rows * steps.y };
    int width = std::max(1, juce::roundToInt(m_tile_size.x)), height = std::max(1, juce::roundToInt(m_tile_size.y));
    m_tile = juce::Image(juce::Image::ARGB, width, height, true);
    juce::Graphics g(m_tile);
    g.setColour(color);
    for (int column = 0; column < columns; ++column) {
        int x = juce::roundToInt(column * steps.x);
        if (has_lines)
            g.fillRect(x, 0, 1, height);
        for (int row = 0; row < rows; ++row) {
            int y = juce::roundToInt(row * steps.y);
            if (!has_lines)
                g.fillRect(x, y, 1, 1);
            else if (column == 0)
                g.fillRect(0, y, width, 1);
        }
    }
}

// A grid whose steps no tile can hold. It may be wider than any picture.
static void draw_wide_grid(juce::Graphics& g, juce::Point<int> origin, juce::Point<double> steps, bool has_lines)
{
    auto places = [](int first, double step, juce::Range<int> seen) {
        std::vector<int> all;
        for (double i = std::ceil((seen.getStart() - first) / step); first + i * step < seen.getEnd(); ++i)
            all.push_back(juce::roundToInt(first + i * step));
        return all;
    };
    auto clip = g.getClipBounds();
    auto columns = places(origin.x, steps.x, clip.getHorizontalRange()),
         rows = places(origin.y, steps.y, clip.getVerticalRange());
    for (int x : columns)
        if (has_lines)
            g.fillRect(x, clip.getY(), 1, clip.getHeight());
        else
            for (int y : rows)
                g.fillRect(x, y, 1, 1);
    for (int y : rows)
        if (has_lines)
            g.fillRect(clip.getX(), y, clip.getWidth(), 1);
}

// Each tile is placed by itself: it is as wide as whole pixels allow, and the difference must not add up.
void PatcherContentComponent::drawGrid(juce::Graphics& g, Colour background)
{
    constexpr double closest = 3;      // in pixels; finer grids would be a grey area
    double width = 0, height = 0, zoom = m_canvas.transform.zoom();
    jpatcher_get_gridsize(m_canvas.patcher, &width, &height);
    juce::Point<double> steps(width * zoom, height * zoom);
    if (!(steps.x >= closest && steps.y >= closest))
        return;
    bool has_lines = m_canvas.view->grid != 0;
    auto color = contrasting(background, has_lines ? 0.1f : 0.2f);
    auto origin = m_canvas.canvasToComponentPoint({ 0, 0 }, *this);
    if (std::max(steps.x, steps.y) > tile_size) {
        g.setColour(color);
        return draw_wide_grid(g, origin, steps, has_lines);
    }
    if (m_tile.isNull() || steps != m_tile_steps || has_lines != m_tile_has_lines || color != m_tile_color)
        makeTile(steps, has_lines, color);

    auto clip = g.getClipBounds();
    int first_column = int(std::floor((clip.getX() - origin.x) / m_tile_size.x)),
        first_row = int(std::floor((clip.getY() - origin.y) / m_tile_size.y));
    for (int row = first_row; origin.y + row * m_tile_size.y < clip.getBottom(); ++row)
        for (int column = first_column; origin.x + column * m_tile_size.x < clip.getRight(); ++column)
            g.drawImageAt(
                m_tile, origin.x + juce::roundToInt(column * m_tile_size.x), origin.y + juce::roundToInt(row * m_tile_size.y));
}

// ---- over the boxes -------------------------------------------------------------------------------------------------

void PatcherContentComponent::paintOverChildren(juce::Graphics& g)
{
    if (auto band = m_canvas.mouse->bandArea(); band != juce::Rectangle<int>()) {
        g.setColour(juce::Colours::black);
        g.drawRect(band, 1);
        g.setColour(m_canvas.selectionColour(true));
        g.fillRect(band);
    }
    if (m_canvas.is_drag_active) {
        g.setColour(Colour(0xff0000cd).withAlpha(0.25f));
        g.drawRect(getLocalArea(getParentComponent(), getParentComponent()->getLocalBounds()), 6);
    }
}

// ---- the mouse ------------------------------------------------------------------------------------------------------

void PatcherContentComponent::mouseMove(const juce::MouseEvent& e) { m_canvas.mouse->mouseMove(e); }
void PatcherContentComponent::pointerEntered(const juce::MouseEvent&) { m_canvas.mouse->reportToOuterPatcher(true); }
void PatcherContentComponent::mouseExit(const juce::MouseEvent&) { m_canvas.mouse->reportToOuterPatcher(false); }
void PatcherContentComponent::mouseDown(const juce::MouseEvent& e) { m_canvas.mouse->mouseDown(e); }
void PatcherContentComponent::mouseDrag(const juce::MouseEvent& e) { m_canvas.mouse->mouseDrag(e); }
void PatcherContentComponent::mouseUp(const juce::MouseEvent& e) { m_canvas.mouse->mouseUp(e); }

// ---- keys -----------------------------------------------------------------------------------------------------------

bool PatcherContentComponent::keyPressed(const juce::KeyPress& key) { return m_canvas.handleKey(key); }

bool PatcherContentComponent::keyStateChanged(bool)
{
    m_canvas.handleKeyState();
    return false;
}

// ---- focus ----------------------------------------------------------------------------------------------------------

namespace {

// While the patcher is locked its boxes say who is next.
class PatcherKeyboardFocusTraverser : public juce::KeyboardFocusTraverser {
public:
    explicit PatcherKeyboardFocusTraverser(PatcherComponent& canvas)
        : m_canvas(canvas)
    {
    }
    juce::Component* getNextComponent(juce::Component* current) override
    {
        auto* next = follow(current, sym::nextfocus);
        return next ? next : &m_canvas.content;
    }
    juce::Component* getPreviousComponent(juce::Component* current) override
    {
        auto* previous = follow(current, sym::prevfocus);
        return previous ? previous : &m_canvas;
    }

private:
    juce::Component* follow(juce::Component* current, t_symbol* attribute) const
    {
        auto* from = dynamic_cast<BoxComponent*>(current);
        auto* name = from && m_canvas.view->is_locked() ? object_attr_getsym(from->box(), attribute) : nullptr;
        if (!name || name == sym::empty)
            return nullptr;
        auto* b = m_canvas.patcher->box_by_name(name);
        auto* c = m_canvas.getComponentForObject(b ? b : m_canvas.patcher->box_by_id(name));
        return c && c->getWantsKeyboardFocus() && c->isEnabled() ? c : nullptr;
    }

    PatcherComponent& m_canvas;
};

}

std::unique_ptr<juce::ComponentTraverser> PatcherContentComponent::createKeyboardFocusTraverser()
{
    return std::make_unique<PatcherKeyboardFocusTraverser>(m_canvas);
}
