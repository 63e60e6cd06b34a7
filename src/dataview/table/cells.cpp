#include "dataview/table/cells.h"

#include "app/lifecycle/waiting.h"
#include "core/atoms/atom.h"
#include "core/text/atom_text.h"
#include "dataview/table/font_menu.h"
#include "graphics/drawing/convert.h"
#include "system/events/event_context.h"
#include "ui/panels/font_panel.h"
#include "ui/panels/to_font_panel.h"

DataTableComponent::DataTableComponent(
    DataViewComponent& owner, t_jdataview_section* section, t_jcolumn* column, void* id, int32_t flags)
    : m_owner(owner)
    , m_section(section)
    , m_columnId(column->id)
    , m_id(id)
    , m_flags(flags)
{
    setEnabled(!(flags & CELL_DISABLED));
}

void DataTableComponent::paint(juce::Graphics& g)
{
    g.setColour(juce::Colours::black.withAlpha(0.2f));
    g.fillRect(getWidth() - 1, 0, 1, getHeight());
    if (dataview().drawrowlines)
        g.fillRect(0, getHeight() - 1, getWidth(), 1);
}

std::vector<t_atom> DataTableComponent::value(int32_t most) const
{
    std::vector<t_atom> atoms(size_t(most), as_atom(0));
    int32_t count = most;
    ask(to_client::getcellvalue, &count, atoms.data());
    atoms.resize(size_t(std::clamp(count, 0, most)));
    return to_client::getcellvalue.is_answered_by(dataview().client) ? atoms : std::vector<t_atom>();
}

std::string DataTableComponent::text() const
{
    int32_t length = cell_text_size - 1;
    if (to_client::getcelltextlength.is_answered_by(dataview().client))
        ask(to_client::getcelltextlength, &length);
    if (length <= 0)
        return {};
    std::string text(size_t(length) + 1, 0);
    ask(to_client::getcelltext, text.data(), length + 1);
    return text.c_str();
}

bool DataTableComponent::beginChange()
{
    SafePointer cell(this);
    dataview().changing = true;
    ask(to_client::beginchange.named(column().beginchangemsg));
    return cell && m_owner.dataview();
}

bool DataTableComponent::sendValue(std::span<t_atom> value)
{
    SafePointer cell(this);
    ask(to_client::setvalue.named(column().valuemsg), int32_t(value.size()), value.data());
    return cell && m_owner.dataview();
}

bool DataTableComponent::endChange()
{
    SafePointer cell(this);
    dataview().changing = false;
    if (!m_owner.wantsFree())      // who was told of the beginning hears of the end, also when the row has gone meanwhile
        to_client::endchange.named(column().endchangemsg)(dataview().client, column().name, m_id);
    return cell && m_owner.dataview();
}

bool DataTableComponent::clicked()
{
    SafePointer cell(this);
    m_owner.selectRow(m_section, m_id, juce::ModifierKeys::currentModifiers);
    if (cell && m_owner.dataview())
        ask(to_client::selected);
    return cell && m_owner.dataview();
}

void DataTableComponent::mouseDown(const juce::MouseEvent& e)
{
    EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
    if (clicked() && e.mods.isPopupMenu())
        ask(to_client::contextualclick);
}

void DataTableComponent::mouseDoubleClick(const juce::MouseEvent&)
{
    EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
    ask(to_client::doubleclick);
}

int DataTableComponent::showMenu(juce::PopupMenu& menu, juce::Component& target, int ticked)
{
    SafePointer owner(&m_owner);
    SafePointer cell(this);
    m_owner.isMenuShowing = true;
    int chosen = wait_for_choice(menu, juce::PopupMenu::Options().withTargetComponent(target).withItemThatMustBeVisible(ticked));
    if (owner)
        owner->isMenuShowing = false;
    return cell && m_owner.dataview() ? chosen : 0;
}

std::vector<t_atom> DataTableComponent::menuItems(juce::PopupMenu& menu, int32_t& ticked) const
{
    std::vector<t_atom> items(512, as_atom(0));
    int32_t count = int32_t(items.size());
    char* enabled = nullptr;
    ticked = -1;
    ask(to_client::getcellmenu, &count, items.data(), &enabled, &ticked);
    items.resize(to_client::getcellmenu.is_answered_by(dataview().client) ? size_t(std::clamp(count, 0, 512)) : 0);
    for (size_t i = 0; i < items.size(); ++i) {
        auto text = atoms_text({ &items[i], 1 }, ATOM_TEXT_PLAIN);
        if (text == "-")
            menu.addSeparator();
        else
            menu.addItem(int(i) + 1, text_of(text.c_str()), !enabled || enabled[i], int32_t(i) == ticked);
    }
    sysmem_freeptr(enabled);
    return items;
}

void DataTableComponent::paintArrows(juce::Graphics& g, int x, juce::Colour colour) const
{
    float left = float(x), middle = float(getHeight()) / 2;
    juce::Path arrows;
    arrows.addTriangle(left, middle - 1.5f, left + 5, middle - 1.5f, left + 2.5f, middle - 5.5f);
    arrows.addTriangle(left, middle + 1.5f, left + 5, middle + 1.5f, left + 2.5f, middle + 5.5f);
    g.setColour(colour);
    g.fillPath(arrows);
}

namespace {

// ---- a check box --------------------------------------------------------------------------------------------------------

class CheckBoxCustomComponent : public DataTableComponent {
public:
    template<class... Args> explicit CheckBoxCustomComponent(Args&&... args)
        : DataTableComponent(args...)
    {
        m_toggle.setWantsKeyboardFocus(false);
        m_toggle.onClick = [this] { toggled(); };
        addAndMakeVisible(m_toggle);
    }

    void refresh() override
    {
        auto atoms = value(1);
        m_isOn = is_on(atoms);
        m_toggle.setToggleState(m_isOn, juce::dontSendNotification);
    }
    bool beginEdit() override
    {
        m_toggle.triggerClick();
        return true;
    }
    void resized() override { m_toggle.setBounds(getLocalBounds().reduced(2)); }

private:
    void toggled()
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        if (m_toggle.getToggleState() != m_isOn) {
            m_isOn = !m_isOn;
            auto atoms = atoms_of(int32_t(m_isOn));
            if (!change(atoms))
                return;
        }
        clicked();
    }

    juce::ToggleButton m_toggle;
    bool m_isOn = false;
};

// ---- a slider -----------------------------------------------------------------------------------------------------------

class SliderCustomComponent : public DataTableComponent {
public:
    template<class... Args> explicit SliderCustomComponent(Args&&... args)
        : DataTableComponent(args...)
    {
        m_slider.setWantsKeyboardFocus(false);
        if (m_flags & SLIDER_NO_TEXT)
            m_slider.setTextBoxStyle(juce::Slider::NoTextBox, true, 0, 0);
        if (m_flags & SLIDER_UNIT_RANGE)
            m_slider.setRange(0, 1);
        m_slider.onValueChange = [this] {
            EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
            auto atoms = atoms_of(m_slider.getValue());
            sendValue(atoms);
        };
        addAndMakeVisible(m_slider);
    }

    void refresh() override
    {
        auto atoms = value(1);
        m_slider.setValue(atoms.empty() ? m_slider.getMinimum() : atom_getfloat(&atoms[0]), juce::dontSendNotification);
        // Or each click in the list would give the number the keys. JUCE lets it want them whenever the slider is enabled.
        for (auto* number : m_slider.getChildren())
            number->setWantsKeyboardFocus(false);
    }
    void resized() override { m_slider.setBounds(getLocalBounds()); }

private:
    juce::Slider m_slider { juce::Slider::LinearHorizontal, juce::Slider::TextBoxLeft };
};

// ---- a menu -------------------------------------------------------------------------------------------------------------

class MenuCustomComponent : public DataTableComponent {
public:
    using DataTableComponent::DataTableComponent;

    void refresh() override { repaint(); }

    void paint(juce::Graphics& g) override
    {
        if (m_flags & MENU_CUSTOM_PAINT)
            m_owner.paintByClient(g, &column(), m_id, getWidth(), getHeight(), false);
        auto colour = m_owner.cellColour(&column(), m_id).withMultipliedAlpha(isEnabled() ? 1.0f : 0.5f);
        int indent = m_owner.cellIndent(&column(), m_id);
        if (!(m_flags & MENU_CUSTOM_PAINT)) {
            g.setColour(colour);
            g.setFont(m_owner.cellFont(&column(), m_id));
            g.drawText(text_of(shownText().c_str()), indent + 14, 0, getWidth() - indent - 14, getHeight(),
                juce::Justification::centredLeft, true);
            paintArrows(g, indent + 6, colour);
        }
        DataTableComponent::paint(g);
    }

    void mouseDown(const juce::MouseEvent& e) override
    {
        if (e.mods.isPopupMenu())
            return DataTableComponent::mouseDown(e);
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        if (!(m_flags & MENU_SELECTS_ROW) || clicked())
            beginEdit();
    }

    bool beginEdit() override
    {
        if (m_owner.isMenuShowing || !isEnabled())
            return false;
        if (m_flags & MENU_FONTS)
            return chooseFont();
        juce::PopupMenu menu;
        int32_t ticked = -1;
        auto items = menuItems(menu, ticked);
        if (items.size() < 2)
            return false;
        int chosen = showMenu(menu, *this, ticked + 1);
        if (chosen > 0)
            choose(items[size_t(chosen) - 1], chosen - 1);
        return true;
    }

private:
    std::string shownText() const
    {
        auto present = value(1);
        if (m_flags & MENU_INDEX && !present.empty()) {
            juce::PopupMenu unused;
            int32_t ticked = -1;
            auto items = menuItems(unused, ticked);
            if (auto index = size_t(atom_getlong(&present[0])); present[0].type != ATOM_SYMBOL && index < items.size())
                return atoms_text({ &items[index], 1 }, ATOM_TEXT_PLAIN);
        }
        auto written = text();
        bool is_quoted = !present.empty() && present[0].type == ATOM_SYMBOL && written == atoms_text(present);
        return is_quoted ? present[0].s->name : written;
    }

    bool chooseFont()
    {
        auto present = value(1);
        auto* font = present.empty() ? sym::empty : atom_getsym(&present[0]);
        FontMenu fonts(font, !(m_flags & MENU_NO_FONT_PANEL), m_flags & MENU_CLEARS);
        int chosen = showMenu(fonts.menu, *this);
        if (chosen == FontMenu::SHOW_FONTS)
            showFontPanel();
        else if (chosen == FontMenu::ADD_FAVORITE)
            fontpanel_addfavoritefont(font);
        else if (chosen > 0)
            choose(as_atom(fonts.font_of(chosen)), 0);
        return true;
    }

    void showFontPanel()
    {
        ReceivedAtoms targets;
        t_object* client = nullptr;
        to_client::getfonttarget(dataview().client, &targets.argc, &targets.argv, &client);
        if (targets.argc <= 0 || !targets.argv)
            return;
        to_font_panel::set(fontpanel_get(), targets.argc, targets.argv, client);
        to_font_panel::show(fontpanel_get());
    }

    void choose(t_atom item, int32_t index)
    {
        t_atom atoms[] = { m_flags & MENU_INDEX ? as_atom(index) : item };
        if (change(atoms))
            refresh();
    }
};

std::unique_ptr<DataTableComponent> new_cell(
    int32_t kind, DataViewComponent& owner, t_jdataview_section* section, t_jcolumn* column, void* id, int32_t flags)
{
    switch (kind) {
    case CELL_CHECKBOX: return std::make_unique<CheckBoxCustomComponent>(owner, section, column, id, flags);
    case CELL_LABEL: return make_label_cell(owner, section, column, id, flags);
    case CELL_SLIDER: return std::make_unique<SliderCustomComponent>(owner, section, column, id, flags);
    case CELL_COLOR: return make_color_cell(owner, section, column, id, flags);
    case CELL_MENU: return std::make_unique<MenuCustomComponent>(owner, section, column, id, flags);
    default: return nullptr;
    }
}

}

std::unique_ptr<DataTableComponent> make_cell(
    DataViewComponent& owner, std::unique_ptr<DataTableComponent> old, t_jdataview_section* section, t_jcolumn* column, void* id)
{
    int32_t kind = column->checkbox ? CELL_CHECKBOX : CELL_NONE, flags = 0;
    to_client::rowcomponent.named(column->rowcomponentmsg)(owner.dataview()->client, column->name, id, &kind, &flags);
    if (kind == CELL_NONE)
        return nullptr;
    bool was_edited = old && old->isBeingEdited();
    if (!old || old->rowId() != id || old->columnId() != column->id)
        old = new_cell(kind, owner, section, column, id, flags);
    if (old) {
        old->refresh();
        if (was_edited && !old->isBeingEdited())
            old->beginEdit();
    }
    return old;
}
