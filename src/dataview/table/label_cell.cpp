// The cell that shows text and lets it be edited: typed, chosen from a menu or a file dialog, or dragged with the mouse.
#include <kiv/attribute.h>
#include <kiv/filedialog.h>
#include <kiv/string.h>
#include <kiv/time.h>
#include <kiv/translation.h>
#include <kiv/typednumber.h>

#include <cmath>

#include "app/lifecycle/waiting.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/text/atom_text.h"
#include "dataview/table/cells.h"
#include "files/formats/file_types.h"
#include "files/io/file_dialogs.h"
#include "files/paths/names.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "graphics/images/surface.h"
#include "graphics/text/typeface.h"
#include "system/events/event_context.h"
#include "system/scheduler/systimer.h"
#include "ui/dialogs/modal_editor.h"
#include "ui/input/pointer.h"

namespace {

class BoxyTextButton : public juce::TextButton {
public:
    using juce::TextButton::TextButton;

    void paintButton(juce::Graphics& g, bool isOver, bool isDown) override
    {
        getLookAndFeel().drawButtonBackground(g, *this, findColour(buttonColourId), isOver, isDown);
        g.setColour(juce::Colours::black);
        g.setFont(make_font("Arial", true, false, std::min(15.0f, float(getHeight()) * 0.6f)));
        g.drawText(getButtonText(), getLocalBounds(), juce::Justification::centred, true);
    }
};

struct RefusedCharacters : juce::TextEditor::InputFilter {
    explicit RefusedCharacters(const juce::String& characters)
        : characters(characters)
    {
    }
    juce::String filterNewText(juce::TextEditor&, const juce::String& typed) override
    {
        return typed.removeCharacters(characters);
    }

    juce::String characters;
};

// A time is a number, some of them, or one text such as "4n" or "1:30". A text that is none gives no atoms.
std::vector<t_atom> typed_time(const std::string& typed, const std::string& own_unit)
{
    if (auto numbers = kiv::typed_numbers(typed, own_unit); !numbers.empty())
        return numbers;
    double ticks = 0, milliseconds = 0;
    t_symbol* unit = nullptr;
    int32_t bbu[3];
    char has_bbu = 0;
    auto atoms = atoms_parsetext(typed);
    bool is_time =
        atoms.size() == 1 && itm_parse(itm_getglobal(), 1, atoms.data(), 0, &ticks, &milliseconds, &unit, bbu, &has_bbu) == 0;
    return is_time && (unit != sym::notevalues || ticks > 0) ? atoms : std::vector<t_atom>();
}

class LabelCustomComponent : public DataTableComponent, private juce::Timer {
public:
    template<class... Args> explicit LabelCustomComponent(Args&&... args)
        : DataTableComponent(args...)
    {
        m_label.setFont(m_owner.cellFont(&column(), m_id));
        m_label.setBorderSize({ 0, 2, 0, 2 });
        m_label.addMouseListener(this, false);
        m_label.onTextChange = [this] { textChanged(); };
        m_label.onEditorHide = [this] { editorHidden(); };
        addAndMakeVisible(m_label);
        if (m_flags & LABEL_BUTTON)
            addButton();
    }

    // A drag ends with its cell, which may be scrolled away under the button; the client's transaction would stay open.
    ~LabelCustomComponent() override
    {
        if (!m_isDragging)
            return;
        end_unbounded_drag();
        if (m_owner.dataview())
            endChange();
    }

    void refresh() override
    {
        if (m_label.isBeingEdited())
            return;
        std::string shown;
        m_unit.clear();
        if (m_flags & LABEL_UNIT) {
            auto atoms = value(16);
            if (!atoms.empty()) {
                m_unit = atoms_text({ &atoms.back(), 1 }, ATOM_TEXT_PLAIN);
                atoms.pop_back();
            }
            shown = atoms_text(atoms, ATOM_TEXT_PLAIN | ATOM_TEXT_AS_TYPED);
        } else {
            shown = text();
        }
        m_label.setText(text_of(shown.c_str()), juce::dontSendNotification);
        bool isPaintedByClient = to_client::custompaint.named(column().custompaintmsg).is_answered_by(dataview().client);
        m_label.setColour(juce::Label::textColourId, isPaintedByClient ? juce::Colour() : m_owner.cellColour(&column(), m_id));
        m_label.setFont(m_owner.cellFont(&column(), m_id));
        m_indent = m_owner.cellIndent(&column(), m_id);
        resized();
        repaint();
    }

    bool isBeingEdited() const override { return m_label.isBeingEdited(); }

    // The client is asked first: JUCE can't close an editor while it opens it.
    bool beginEdit() override
    {
        SafePointer cell(this);
        if (!isEnabled() || m_label.isBeingEdited() || (m_flags & LABEL_READONLY) || !isEditable() || !cell)
            return false;
        m_label.showEditor();
        auto* editor = cell ? m_label.getCurrentTextEditor() : nullptr;
        bool isFiltered = editor && m_flags & (LABEL_FILTERED | LABEL_REFUSES);
        auto* characters = isFiltered ? ask(to_client::getcellfilterval) : nullptr;
        if (characters && m_flags & LABEL_REFUSES)
            editor->setInputFilter(new RefusedCharacters(text_of(characters->name)), true);
        else if (characters)
            editor->setInputRestrictions(0, text_of(characters->name));
        return editor;
    }

    void resized() override
    {
        auto area = getLocalBounds().reduced(2);
        if (m_button)
            m_button->setBounds(area.removeFromRight(m_flags & LABEL_CHOOSES_FILE ? 60 : 35));
        area.removeFromLeft(m_indent);
        if (m_flags & LABEL_ICON)
            area.removeFromLeft(20);
        if (m_flags & (LABEL_UNIT | LABEL_MENU)) {
            if (m_flags & LABEL_MENU)
                area.removeFromLeft(10);
            area.setWidth(std::min({ area.getWidth(), 60, getWidth() * 6 / 10 }));
        }
        m_label.setBounds(area);
    }

    void paint(juce::Graphics& g) override
    {
        if (m_owner.paintByClient(g, &column(), m_id, getWidth(), getHeight(), false))
            return DataTableComponent::paint(g);
        auto colour = m_owner.cellColour(&column(), m_id).withMultipliedAlpha(isEnabled() ? 1.0f : 0.5f);
        if (m_flags & LABEL_ICON) {
            t_jsurface* icon = nullptr;
            ask(to_client::getcellicon, &icon);
            if (icon && icon->image.isValid())
                g.drawImageAt(icon->image, 0, (getHeight() - icon->image.getHeight()) / 2);
        }
        if (m_flags & LABEL_UNIT) {
            int x = m_label.getRight() + 2;
            auto unit = text_of(m_unit.c_str());
            g.setColour(colour);
            g.setFont(m_label.getFont());
            g.drawText(unit, x, 0, getWidth() - x - 8, getHeight(), juce::Justification::centredLeft, true);
            paintArrows(g, x + m_label.getFont().getStringWidth(unit) + 4, colour);
        }
        if (m_flags & LABEL_MENU)
            paintArrows(g, 6, colour);
        DataTableComponent::paint(g);
    }

    void mouseDown(const juce::MouseEvent& e) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        if (e.mods.isPopupMenu())
            return DataTableComponent::mouseDown(e);
        bool is_on_label = e.eventComponent == &m_label;
        if (!clicked() || m_label.isBeingEdited())
            return;
        if (!is_on_label)
            openMenu();
        else if (m_flags & (LABEL_DRAGS_FLOAT | LABEL_DRAGS_INT))
            beginDrag(e);
        else if (m_flags & LABEL_MENU)
            startTimer(200);
    }

    void mouseDrag(const juce::MouseEvent& e) override
    {
        if (!m_isDragging || e.y == m_lastY)
            return;
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        if (has_display() && e.source.hasMovedSignificantlySincePressed())      // or a double click that slips would be none
            e.source.enableUnboundedMouseMovement(true);
        double distance = std::exchange(m_lastY, e.y) - e.y;
        auto atoms = m_flags & LABEL_DRAGS_INT ? atoms_of(int32_t(m_dragged + distance)) : atoms_of(m_dragged + distance / 100);
        if (!sendValue(atoms))
            return;
        readDragged();
        refresh();
    }

    void mouseUp(const juce::MouseEvent&) override
    {
        stopTimer();
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        if (std::exchange(m_isDragging, false))
            endChange();
    }

    void mouseDoubleClick(const juce::MouseEvent& e) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_KEYBOARD);
        if (e.eventComponent != &m_label || (m_flags & LABEL_READONLY))
            DataTableComponent::mouseDoubleClick(e);
        else if (!e.mods.isPopupMenu())
            beginEdit();
    }

private:
    bool isEditable() const
    {
        return !to_client::getcelleditable.is_answered_by(dataview().client) || ask(to_client::getcelleditable);
    }

    // A parameter's type may have changed meanwhile.
    bool takesNumbers() const
    {
        int32_t kind = CELL_NONE, flags = 0;
        ask(to_client::rowcomponent.named(column().rowcomponentmsg), &kind, &flags);
        return flags & LABEL_NUMBERS;
    }

    // The arrow keys and Return belong to the table again.
    void editorHidden()
    {
        m_editEnd = raw_time();
        if (m_label.hasKeyboardFocus(true))
            m_owner.list().grabKeyboardFocus();
    }

    void textChanged()
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_ENTERTEXT);
        auto typed = m_label.getText().toStdString();
        std::vector<t_atom> atoms;
        t_string* text = nullptr;
        bool is_numeric = takesNumbers();
        if (is_numeric || m_flags & LABEL_UNIT) {
            char unit[to_client::unit_size] = "";
            ask(to_client::getcellunits, unit);
            atoms = is_numeric ? kiv::typed_numbers(typed, unit) : typed_time(typed, m_unit);
            if (atoms.empty())
                return refresh();
            if (auto old = value(16); m_flags & LABEL_UNIT && !old.empty())
                atoms.push_back(old.back());
        } else if (m_flags & LABEL_STRING) {
            text = string_new(typed.c_str());
            atoms = { as_atom(reinterpret_cast<t_object*>(text)) };
        } else if (m_flags & LABEL_SYMBOL) {
            atoms = { as_atom(gensym(typed.c_str())) };
        } else {
            atoms = atoms_parsetext(typed);
        }
        bool is_here = change(atoms);
        object_free(text);
        if (is_here)
            refresh();
    }

    // ---- menus
    void timerCallback() override
    {
        stopTimer();
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        if (!m_label.isBeingEdited())
            openMenu();
    }

    void openMenu()
    {
        if (m_owner.isMenuShowing || raw_time() - m_editEnd < 50)
            return;
        if (m_flags & LABEL_MENU)
            openCellMenu();
        else if (m_flags & LABEL_UNIT)
            openUnitMenu();
    }

    void openUnitMenu()
    {
        int32_t count = 0;
        t_atom* units = nullptr;
        ask(to_client::getcellunitsyms, &count, &units);
        if (!units || count <= 0)
            return;
        std::vector<t_atom> items(units, units + count);
        juce::PopupMenu menu;
        for (int32_t i = 0; i < count; ++i) {
            auto name = atoms_text({ &items[size_t(i)], 1 }, ATOM_TEXT_PLAIN);
            menu.addItem(i + 1, text_of(name.c_str()), true, name == m_unit);
        }
        if (int chosen = showMenu(menu, *this))
            replaceLast(items[size_t(chosen) - 1]);
    }

    void openCellMenu()
    {
        juce::PopupMenu menu;
        int32_t ticked = -1;
        auto items = menuItems(menu, ticked);
        int other = int(items.size()) + 1;
        menu.addItem(other, text_of(str_tr("Other...")), true, ticked < 0);
        int chosen = showMenu(menu, *this, ticked + 1);
        if (chosen == other)
            beginEdit();
        else if (chosen > 0)
            replaceLast(items[size_t(chosen) - 1]);
    }

    void replaceLast(t_atom atom)
    {
        auto atoms = value(16);
        if (atoms.empty())
            return;
        atoms.back() = atom;
        if (change(atoms))
            refresh();
    }

    // ---- dragging a number
    void readDragged()
    {
        auto atoms = value(16);
        m_dragged = atoms.empty() ? 0 : atom_getfloat(&atoms[0]);
    }

    void beginDrag(const juce::MouseEvent& e)
    {
        if (!beginChange())
            return;
        m_isDragging = true;
        m_lastY = e.y;
        readDragged();
    }

    // ---- the button
    void addButton()
    {
        const char* name = m_flags & LABEL_CHOOSES_FILE ? "choose" : m_flags & LABEL_VIEW ? "view" : "edit";
        m_button = std::make_unique<BoxyTextButton>(text_of(str_tr(name)));
        m_button->setWantsKeyboardFocus(false);
        if (m_flags & LABEL_CHOOSES_FILE)
            m_button->onClick = [this] { chooseFile(); };
        else if (m_flags & LABEL_EDITS_TEXT)
            m_button->onClick = [this] { editInWindow(); };
        addAndMakeVisible(*m_button);
    }

    void editInWindow()
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        if (suppresses_dialogs || !has_display())
            return;
        char description[2048] = "";
        ask(to_client::getcelldescription, description);
        ModalEditorWindow window(*this, m_label.getText(), text_of(description), false);
        SafePointer cell(this);
        auto* client = dataview().client;
        object_attr_setlong(client, sym::modal, 1);
        bool is_confirmed = wait_for_answer(window) != 0;
        object_attr_setlong(client, sym::modal, 0);
        if (cell && is_confirmed)
            m_label.setText(window.getText(), juce::sendNotificationSync);
    }

    void chooseFile()
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        SafePointer cell(this);
        int32_t count = 0;
        uint32_t* types = nullptr;
        char must_free = 0;
        ask(to_client::getcellfiletypes, &count, &types, &must_free);
        char name[name_size] = "", full_name[name_size] = "";
        t_pathid path = 0;
        uint32_t type = 0;
        bool is_folder = count == 1 && types && types[0] == folder_type;
        int32_t failure = is_folder ? getfolder(&path) : open_dialog(name, &path, &type, types, count);
        if (must_free)
            sysmem_freeptr(types);
        if (failure || !cell || path_topathname(path, name, full_name) != 0)
            return;
        m_label.setText(text_of(full_name), juce::sendNotificationSync);
    }

    juce::Label m_label;
    std::unique_ptr<BoxyTextButton> m_button;
    std::string m_unit;
    double m_editEnd = 0;
    double m_dragged = 0;
    int m_indent = 0;
    int m_lastY = 0;
    bool m_isDragging = false;
};

}

std::unique_ptr<DataTableComponent> make_label_cell(
    DataViewComponent& owner, t_jdataview_section* section, t_jcolumn* column, void* id, int32_t flags)
{
    return std::make_unique<LabelCustomComponent>(owner, section, column, id, flags);
}
