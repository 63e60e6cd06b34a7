#include "dataview/tree/dictionary_view.h"

#include <kiv/deferred.h>
#include <kiv/dictobj.h>
#include <kiv/post.h>

#include <algorithm>

#include "core/atoms/atom.h"
#include "core/object/object_range.h"
#include "dataview/tree/trees.h"
#include "graphics/drawing/convert.h"
#include "graphics/text/typeface.h"
#include "objects/common/assistance.h"
#include "ui/look/look_and_feel.h"

// ---- the dictionary ---------------------------------------------------------------------------------------------------------

void DictionaryView::take_name(DictionaryView* x, t_symbol* name)
{
    t_atom atom = as_atom(name);
    kiv::on_main_thread<&DictionaryView::show_named>(x, sym::dictionary, 1, &atom);
}

void DictionaryView::take_bang(DictionaryView* x) { kiv::on_main_thread<&DictionaryView::show_named>(x, sym::bang, 0, nullptr); }

void DictionaryView::show_named(t_symbol*, kiv::Atoms atoms)
{
    auto* name = atoms.empty() ? m_name : atom_getsym(&atoms[0]);
    auto* d = dictobj_findregistered_retain(name);
    if (!d)
        return object_error(this, "no dictionary named %s", name->name);
    m_name = name;
    replace_dictionary(d, true);
    refill();
}

void DictionaryView::show_given(void* d)
{
    replace_dictionary(is_object(d) && object_classname(d) == sym::dictionary ? static_cast<t_dictionary*>(d) : nullptr, false);
    refill();
}

void DictionaryView::replace_dictionary(t_dictionary* d, bool is_held)
{
    auto* old = m_dictionary.exchange(d);
    bool was_held = m_is_held.exchange(is_held);
    if (d != old) {
        m_open.clear();
        if (old)
            object_detach_byptr(this, old);
        if (d)
            object_attach_byptr_register(this, d, sym::nobox);
    }
    if (old && was_held)
        dictobj_release(old);
}

void DictionaryView::closed()
{
    m_components.clear();
    replace_dictionary(nullptr, false);
}

// A burst of changes gives one refill.
int32_t DictionaryView::notify(t_symbol* name, t_symbol* message, void* sender, void* data)
{
    auto* d = static_cast<t_dictionary*>(sender);
    if (message == sym::free ? m_dictionary.compare_exchange_strong(d, nullptr)
                             : message == sym::modified && d == m_dictionary && m_is_held) {
        m_change.set();
        return 0;
    }
    return jbox_notify(this, name, message, sender, data);
}

void DictionaryView::follow_change()
{
    if (m_dictionary && m_is_held)
        show_named(sym::bang, {});
    else
        refill();
}

// ---- the rows ---------------------------------------------------------------------------------------------------------------

void DictionaryView::refill()
{
    m_change.unset();
    auto* d = m_dictionary.load();
    m_rows = d ? rows_of_dictionary(d) : std::vector<DictionaryRow>();
    list_shown_rows();
    m_components.each([](auto& component) { component.rowsChanged(true); });
}

void DictionaryView::list_shown_rows()
{
    Path path;
    m_shown.clear();
    for (size_t i = 0; i < m_rows.size();) {
        auto& row = m_rows[i];
        path.resize(size_t(row.depth));
        if (row.is_branch)
            path.push_back(row.name);
        bool is_open = row.is_branch && m_open.contains(path);
        m_shown.push_back({ &row, is_open });
        i = is_open ? i + 1 : row.end;
    }
}

void DictionaryView::set_open(size_t shown_row, bool is_open)
{
    if (shown_row >= m_shown.size() || !m_shown[shown_row].row->is_branch)
        return;
    Path path;
    for (auto [row, was_open] : std::span(m_shown).first(shown_row + 1)) {
        path.resize(size_t(row->depth));
        if (row->is_branch)
            path.push_back(row->name);
    }
    if (is_open)
        m_open.insert(path);
    else
        m_open.erase(path);
    list_shown_rows();
    m_components.each([](auto& component) { component.rowsChanged(false); });
}

void DictionaryView::add_view(t_object* view) { m_components.add(this, view, std::make_unique<DictionaryViewComponent>(*this)); }

void DictionaryView::set_up()
{
    static constexpr Assistance texts { .inlets = { "Dictionary to Show" } };
    kiv::BoxClass<DictionaryView> c("dict.view");
    add_component_messages(c);
    c.on<take_name>("dictionary")
        .on<take_bang>("bang")
        .raw<&DictionaryView::show_given>("setdictionary")
        .raw<&DictionaryView::notify>("notify")
        .raw<assist<texts>>("assist");
}

void dictionaryview_initclass()
{
    DictionaryView::set_up();
    class_alias(kiv::class_of<DictionaryView>, gensym("dictionaryview"));
    dvwindow_initclass();
}

// ---- the component ----------------------------------------------------------------------------------------------------------

constexpr int row_height = 20, indent = 24, gap = 5;

static juce::Font row_font(bool is_bold) { return make_font("Arial", is_bold, false, 13); }
static int text_start(const DictionaryRow& row) { return (row.depth + 1) * indent + gap; }
static juce::String label_of(const DictionaryRow& row) { return text_of(row.name.c_str()) + (row.is_branch ? "" : ": "); }
static int value_start(const DictionaryRow& row) { return text_start(row) + row_font(false).getStringWidth(label_of(row)) + gap; }

DictionaryViewComponent::DictionaryViewComponent(DictionaryView& box)
    : m_box(box)
{
    m_list.setModel(this);
    m_list.setRowHeight(row_height);
    m_list.setColour(juce::ListBox::backgroundColourId, juce::Colours::white);
    addAndMakeVisible(m_list);
    rowsChanged(true);
}

// Only the row with the most letters is measured.
void DictionaryViewComponent::rowsChanged(bool areNew)
{
    auto& rows = m_box.shown_rows();
    auto longest = std::ranges::max_element(
        rows, {}, [](auto& shown) { return size_t(shown.row->depth) * 4 + shown.row->name.size() + shown.row->value.size(); });
    auto* row = longest == rows.end() ? nullptr : longest->row;
    m_list.setMinimumContentWidth(
        row ? value_start(*row) + row_font(true).getStringWidth(text_of(row->value.c_str())) + indent : 0);
    m_list.updateContent();
    if (areNew) {
        m_list.deselectAllRows();
        m_list.setVerticalPosition(0);
    }
    m_list.repaint();
}

void DictionaryViewComponent::paintListBoxItem(int index, juce::Graphics& g, int width, int height, bool isSelected)
{
    if (index >= getNumRows())
        return;
    auto [row, isOpen] = m_box.shown_rows()[size_t(index)];
    g.fillAll(isSelected ? juce::Colour(243, 246, 250) : juce::Colours::white);
    g.setColour(juce::Colours::black);
    g.setFont(row_font(false));
    KivLookAndFeel::drawTextFrom(g, label_of(*row), text_start(*row), width, height);
    if (row->is_branch) {
        g.setColour(grey(60));
        g.fillPath(KivLookAndFeel::disclosureTriangle(height, isOpen),
            juce::AffineTransform::translation(float(row->depth * indent), 0));
        return;
    }
    g.setFont(row_font(true));
    KivLookAndFeel::drawTextFrom(g, text_of(row->value.c_str()), value_start(*row), width, height);
}

bool DictionaryViewComponent::isOnTriangle(int row, const juce::MouseEvent& e) const
{
    return size_t(row) < m_box.shown_rows().size() && e.x / indent == m_box.shown_rows()[size_t(row)].row->depth;
}

void DictionaryViewComponent::toggle(int row)
{
    if (row < getNumRows())
        m_box.set_open(size_t(row), !m_box.shown_rows()[size_t(row)].is_open);
}

void DictionaryViewComponent::listBoxItemClicked(int row, const juce::MouseEvent& e)
{
    if (isOnTriangle(row, e))
        toggle(row);
}

void DictionaryViewComponent::listBoxItemDoubleClicked(int row, const juce::MouseEvent& e)
{
    if (!isOnTriangle(row, e))
        toggle(row);
}

bool DictionaryViewComponent::keyPressed(const juce::KeyPress& key)
{
    if (key != juce::KeyPress::leftKey && key != juce::KeyPress::rightKey)
        return false;
    m_box.set_open(size_t(m_list.getSelectedRow()), key == juce::KeyPress::rightKey);
    return true;
}
