// How a data view looks: the rows' backgrounds, the cells' texts, and the bands that go on below the last row.
#include "dataview/table/component.h"
#include "graphics/drawing/convert.h"
#include "graphics/text/font.h"
#include "patcherview/canvas/paint_context.h"

static const auto grid_colour = juce::Colours::black.withAlpha(0.2f);

static void paint_cell_lines(juce::Graphics& g, const t_jdataview& dataview, int width, int height)
{
    g.setColour(grid_colour);
    if (dataview.drawgrid)
        g.fillRect(width - 1, 0, 1, height);
    if (dataview.drawrowlines)
        g.fillRect(0, height - 1, width, 1);
}

juce::Colour DataViewComponent::rowColour(t_jdataview_section* section, int row) const
{
    int32_t is_odd = row & 1;
    t_jrgba color = is_odd ? m_dataview->rowcolor2 : m_dataview->rowcolor1;
    if (auto* id = section ? section->rows.id_at(row) : nullptr)
        to_client::getrowcolor(m_dataview->client, id, is_odd, &color);
    return color_of(color);
}

static void fill_band(juce::Graphics& g, juce::Rectangle<int> band, juce::Colour top, juce::Colour bottom)
{
    if (top == bottom)
        g.setColour(top);
    else
        g.setGradientFill({ top, 0, float(band.getY()), bottom, 0, float(band.getBottom()), false });
    g.fillRect(band);
}

void DataViewComponent::paintRowBackground(juce::Graphics& g, Section s, int row, int, int height, bool isSelected)
{
    auto* section = static_cast<t_jdataview_section*>(s);
    int inset = m_dataview->rowinset;
    auto band = g.getClipBounds().withY(inset).withHeight(height - 2 * inset);
    if (isSelected && !m_dataview->customselectcolor) {
        auto colour = color_of(m_dataview->selectcolor);
        if (m_view && !object_attr_getchar(m_view, sym::active))
            colour = colour.withMultipliedAlpha(0.5f);
        fill_band(g, band, m_dataview->usegradient ? colour.brighter(0.5f) : colour, colour);
    } else if (to_client::getcellcolor.is_answered_by(m_dataview->client)) {
        paintCellBackgrounds(g, section, row, band);
    } else if (m_dataview->usegradient) {
        fill_band(g, band, color_of(m_dataview->rowcolor1), color_of(m_dataview->rowcolor2));
    } else {
        auto colour = rowColour(section, row);
        fill_band(g, band, colour, colour);
    }
    if (inset) {
        g.setColour(juce::Colours::white);
        g.fillRect(band.withY(0).withHeight(1));
        g.fillRect(band.withY(height - 1).withHeight(1));
    }
}

void DataViewComponent::paintCellBackgrounds(juce::Graphics& g, t_jdataview_section* section, int row, juce::Rectangle<int> band)
{
    g.setColour(rowColour(section, row));
    g.fillRect(band);
    auto* id = section->rows.id_at(row);
    auto& header = m_list.getHeader();
    for (int i = 0; i < header.getNumColumns(true); ++i) {
        auto* column = m_dataview->column(header.getColumnIdOfIndex(i, true));
        if (!column || !id)
            continue;
        t_jrgba color {};
        to_client::getcellcolor(m_dataview->client, column->name, id, int32_t(row & 1), &color);
        g.setColour(color_of(color));
        g.fillRect(header.getColumnPosition(i).withY(band.getY()).withHeight(band.getHeight()));
    }
}

juce::Colour DataViewComponent::cellColour(t_jcolumn* column, void* id) const
{
    t_jrgba color { 0, 0, 0, 1 };
    to_client::textcolor.named(column->cellcolormsg)(m_dataview->client, column->name, id, &color);
    return color_of(color);
}

juce::Font DataViewComponent::cellFont(t_jcolumn* column, void* id) const
{
    int32_t style = 0, justification = 0;
    to_client::textstyle.named(column->celltextstylemsg)(m_dataview->client, column->name, id, &style, &justification);
    return style ? m_font.withStyle(style) : m_font;
}

int DataViewComponent::cellIndent(t_jcolumn* column, void* id) const
{
    int32_t level = column->indentspacing != 0 ? to_client::getcellindentlevel(m_dataview->client, column->name, id) : 0;
    return int(level * column->indentspacing);
}

void DataViewComponent::paintCell(
    juce::Graphics& g, Section section, int row, int column_id, int width, int height, bool isSelected)
{
    auto* column = m_dataview->column(column_id);
    auto* id = static_cast<t_jdataview_section*>(section)->rows.id_at(row);
    if (!column || !id)
        return;
    if (to_client::custompaint.named(column->custompaintmsg).is_answered_by(m_dataview->client)) {
        paintByClient(g, column, id, width, height, isSelected);
    } else {
        char text[cell_text_size] = "";
        to_client::getcelltext(m_dataview->client, column->name, id, text, int32_t(sizeof text));
        if (*text) {
            int indent = cellIndent(column, id);
            g.setColour(cellColour(column, id));
            g.setFont(cellFont(column, id));
            auto line = text_of(text).replaceCharacters("\r\n\t", "   ");
            g.drawText(line, indent + 4, 0, width - indent - 4, height, juce::Justification::centredLeft, true);
        }
    }
    paint_cell_lines(g, *m_dataview, width, height);
}

void DataViewComponent::paint(juce::Graphics& g) { g.fillAll(findColour(juce::ListBox::backgroundColourId)); }

void DataViewComponent::paintEmptyArea(juce::Graphics& g, juce::Rectangle<int> area)
{
    if (!m_dataview)
        return;
    int height = m_list.getRowHeight();
    auto colours = std::pair(color_of(m_dataview->rowcolor1), color_of(m_dataview->rowcolor2));
    juce::Graphics::ScopedSaveState state(g);
    g.reduceClipRegion(area);
    int row = m_list.countRows();
    for (int y = area.getY(); y < area.getBottom(); y += height, ++row) {
        auto colour = row & 1 ? colours.second : colours.first;
        auto band = area.withY(y).withHeight(height);
        fill_band(g, band, m_dataview->usegradient ? colours.first : colour, m_dataview->usegradient ? colours.second : colour);
    }
    if (!m_dataview->drawgrid)
        return;
    auto& header = m_list.getHeader();
    g.setColour(grid_colour);
    for (int i = 0; i < header.getNumColumns(true); ++i)
        g.fillRect(header.getX() + header.getColumnPosition(i).getRight() - 1, area.getY(), 1, area.getHeight());
}

// The client draws in the view's context, whose origin is the cell's.
bool DataViewComponent::paintByClient(juce::Graphics& g, t_jcolumn* column, void* id, int width, int height, bool isSelected)
{
    if (!m_view || !to_client::custompaint.named(column->custompaintmsg).is_answered_by(m_dataview->client))
        return false;
    auto* view = static_cast<t_patcherview*>(m_view);
    double zoom = view->zoom();
    PaintContext context(view, g, juce::AffineTransform::scale(float(zoom)), width, height);
    to_client::custompaint.named(column->custompaintmsg)(
        m_dataview->client, m_view, column->name, id, width / zoom, height / zoom, int32_t(isSelected));
    return true;
}
