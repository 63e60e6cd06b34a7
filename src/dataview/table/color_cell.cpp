// The cell that shows a colour. A click opens the colour panel for it; a colour can be dragged out of it and dropped on it.
#include <utility>

#include "core/atoms/atom.h"
#include "core/object/object_range.h"
#include "dataview/table/cells.h"
#include "graphics/drawing/convert.h"
#include "patcher/box/drag.h"
#include "system/events/event_context.h"
#include "ui/panels/color_panel.h"

namespace {

class ColorCustomComponent : public DataTableComponent, public juce::DragAndDropTarget {
public:
    using DataTableComponent::DataTableComponent;

    // A change that the panel has begun ends with the cell, or its transaction would stay open.
    ~ColorCustomComponent() override
    {
        object_free(std::exchange(m_picker, nullptr));
        if (m_isChanging && m_owner.dataview())
            endChange();
    }

    void refresh() override
    {
        auto atoms = value(4);
        if (atoms.size() >= 3)
            atoms_to_jrgba(int32_t(atoms.size()), atoms.data(), &m_color);
        if (m_picker && !m_isChanging)
            colorpanel_updateclientcolor(&m_color, m_picker);
        repaint();
    }

    bool beginEdit() override
    {
        if (m_owner.isMenuShowing || !isEnabled())
            return false;
        if (!m_picker)
            m_picker = colorproxy_new(
                [](void* x, int32_t kind, const t_jrgba* color) { static_cast<ColorCustomComponent*>(x)->picked(kind, color); },
                this);
        repaint();
        t_jrgba color = m_color;
        colorproxy_enable(m_picker, &color);
        return true;
    }

    void paint(juce::Graphics& g) override
    {
        juce::Colour top(m_picker ? 0xffdddddd : 0xffffffff), bottom(m_picker ? 0xff888888 : 0xffd8d8d8),
            colour = color_of(m_color);
        g.setGradientFill({ top, 0, 0, bottom, 0, float(getHeight()), false });
        g.fillAll();
        g.setColour(juce::Colour(0xff808080));
        g.drawRect(getLocalBounds().reduced(4));
        g.fillCheckerBoard(getLocalBounds().reduced(5).toFloat(), 10, 10, juce::Colours::lightgrey.overlaidWith(colour),
            juce::Colours::white.overlaidWith(colour));
        if (m_isDraggedOver) {
            g.setColour(findColour(juce::TextEditor::highlightColourId).withAlpha(0.5f));
            g.drawRect(getLocalBounds(), 2);
        }
        DataTableComponent::paint(g);
    }

    // The panel opens when the button is let go: a window that appears under a held button would end the drag.
    void mouseUp(const juce::MouseEvent& e) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        if (!e.mods.isPopupMenu() && !e.mouseWasDraggedSinceMouseDown())
            beginEdit();
    }

    void mouseDrag(const juce::MouseEvent& e) override
    {
        auto* container = juce::DragAndDropContainer::findParentDragContainerFor(this);
        if (!container || container->isDragAndDropActive() || !e.mouseWasDraggedSinceMouseDown())
            return;
        juce::Image square(juce::Image::ARGB, getHeight(), getHeight(), false);
        square.clear(square.getBounds(), color_of(m_color).withAlpha(0.9f));
        juce::Graphics(square).drawRect(square.getBounds());
        container->startDragging(juce::String(jdrag_newfromcolor(m_color)), this, juce::ScaledImage(square), true);
    }

    bool isInterestedInDragSource(const SourceDetails& details) override
    {
        return isEnabled() && (dragWith(details, sym::color) || dragWith(details, sym::attribute));
    }
    void itemDragEnter(const SourceDetails&) override { showDraggedOver(true); }
    void itemDragExit(const SourceDetails&) override { showDraggedOver(false); }
    void itemDropped(const SourceDetails& details) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        showDraggedOver(false);
        auto* drag = dragWith(details, sym::attribute) ? nullptr : dragWith(details, sym::color);
        double c[4] { 0, 0, 0, 1 };
        if (!drag || object_attr_getdouble_array(jdrag_getobject(drag, 0), sym::color, 4, c) < 3)
            return;
        auto atoms = atoms_of(c[0], c[1], c[2], c[3]);
        if (change(atoms))
            refresh();
    }

private:
    static t_jdrag* dragWith(const SourceDetails& details, t_symbol* role)
    {
        auto* drag = jdrag_fromstring(details.description.toString().toStdString());
        return drag && jdrag_matchdragrole(drag, role, 0) ? drag : nullptr;
    }

    void showDraggedOver(bool isOver)
    {
        m_isDraggedOver = isOver;
        repaint();
    }

    void picked(int32_t kind, const t_jrgba* color)
    {
        if (!m_picker || !m_owner.dataview())
            return;
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        repaint();
        if (kind == COLOR_DETACHED)
            object_free(std::exchange(m_picker, nullptr));
        if (kind == COLOR_ENDED || kind == COLOR_DETACHED) {
            if (std::exchange(m_isChanging, false))
                endChange();
            return;
        }
        if (!std::exchange(m_isChanging, true) && !beginChange())
            return;
        m_color = *color;
        auto atoms = atoms_of(color->red, color->green, color->blue, color->alpha);
        sendValue(atoms);
    }

    t_jrgba m_color { 0, 0, 0, 1 };
    t_object* m_picker = nullptr;      // while the colour panel edits this cell
    bool m_isChanging = false;
    bool m_isDraggedOver = false;
};

}

std::unique_ptr<DataTableComponent> make_color_cell(
    DataViewComponent& owner, t_jdataview_section* section, t_jcolumn* column, void* id, int32_t flags)
{
    return std::make_unique<ColorCustomComponent>(owner, section, column, id, flags);
}
