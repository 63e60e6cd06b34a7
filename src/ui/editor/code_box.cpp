// The box "codebox" holds program text inside a patcher. Each view edits a copy; the stored code is what is saved. Compiling
// is left to the object that its owner has named with "setcompiletarget".
#include <kiv/convenience.h>
#include <kiv/deferred.h>
#include <kiv/string.h>
#include <kiv/uibox.h>

#include <optional>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/object/object_range.h"
#include "graphics/drawing/convert.h"
#include "patcher/box/to_box.h"
#include "patcher/model/to_view.h"
#include "ui/editor/code_box_component.h"
#include "ui/editor/text_editor.h"
#include "ui/ui.h"

namespace {

class CodeBox : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_GROWBOTH;
    static void set_up();
    void build(t_dictionary* d);
    void ready() { m_dirty = 0; }
    void closed();
    void compile();

private:
    struct Shown {
        t_object* view;
        juce::Component::SafePointer<CodeBoxComponent> component;      // the view owns it
    };

    CodeBoxComponent* component_in(void* view) const;
    std::vector<CodeBoxComponent*> components() const;      // the oldest first
    void add_view(t_object* view);
    void forget_view(t_object* view);
    void follow_zoom(t_object* view);
    void follow_lock(t_object* view);
    void follow_settings();
    int32_t notify(t_symbol* name, t_symbol* message, t_object* sender, void* data);
    bool wants_interaction(t_object* view, t_pt place, int32_t);

    void can_copy(t_object* view, int32_t* answer);
    void copy(t_object* view);
    void select_all(t_object* view);
    void paste(t_symbol*, kiv::Atoms atoms);

    void update_code();
    void save(t_jbox*, t_dictionary* d);
    void set_code(t_string* text);
    void set_compile_target(t_object* target) { m_compile_target = target; }

    void clear_errors(t_symbol*, kiv::Atoms);
    void set_error(t_symbol*, kiv::Atoms atoms);
    void highlight(t_symbol*, kiv::Atoms atoms);
    void clear_highlights();
    void repaint();

    void set_margin(kiv::Atoms atoms);
    void set_inside_bar(kiv::Atoms atoms);
    void set_dirty(kiv::Atoms atoms);

    t_symbol* m_syntax = sym::suffix_js;
    int32_t m_margin = 4;
    int32_t m_insidebar = 0;
    char m_dirty = 0;
    char m_drawermode = 0;
    std::optional<std::string> m_code;
    t_object* m_compile_target = nullptr;
    std::vector<Shown> m_shown;
    std::vector<t_dictionary*> m_errors;
    kiv::QueueElement m_settings_changed { this, kiv::method<&CodeBox::follow_settings> };
};

void CodeBox::build(t_dictionary* d)
{
    if (const char* code = nullptr; dictionary_getstring(d, sym::code, &code) == 0 && code)
        m_code = code;
}

void CodeBox::closed()
{
    m_shown.clear();
    clear_errors(nullptr, {});
}

// ---- views -------------------------------------------------------------------------------------------------------------------

CodeBoxComponent* CodeBox::component_in(void* view) const
{
    auto found = std::ranges::find(m_shown, view, &Shown::view);
    return found == m_shown.end() ? nullptr : found->component.getComponent();
}

std::vector<CodeBoxComponent*> CodeBox::components() const
{
    std::vector<CodeBoxComponent*> all;
    for (auto& shown : m_shown)
        if (shown.component)
            all.push_back(shown.component);
    return all;
}

void CodeBox::add_view(t_object* view)
{
    auto* c = new CodeBoxComponent(this, m_syntax);
    if (to_view::setcontainedcomponent(view, this, c))
        return delete c;
    m_shown.push_back({ view, c });
    object_attach_byptr_register(this, view, sym::nobox);
    c->record.editor().blocks_tab = m_insidebar;
    follow_settings();
    follow_zoom(view);
    follow_lock(view);
    for (auto* error : m_errors)
        c->record.showError(error);
    if (m_code)
        c->record.reset(text_of(m_code->c_str()));
}

// What was typed in the last view would be lost with it.
void CodeBox::forget_view(t_object* view)
{
    if (m_shown.size() == 1)
        update_code();
    std::erase_if(m_shown, [=](auto& shown) { return shown.view == view; });
    object_detach_byptr(this, view);
    update_code();
}

void CodeBox::follow_zoom(t_object* view)
{
    if (auto* c = component_in(view))
        c->setZoom(object_attr_getfloat(view, sym::zoomfactor));
}

void CodeBox::follow_lock(t_object* view)
{
    bool takes_clicks = m_drawermode || !object_attr_getchar(view, sym::locked);
    if (auto* c = component_in(view))
        c->record.editor().setInterceptsMouseClicks(takes_clicks, takes_clicks);
}

void CodeBox::follow_settings()
{
    for (auto* c : components()) {
        c->setMargin(m_margin);
        c->setInsideBar(m_insidebar);
    }
}

void CodeBox::set_margin(kiv::Atoms atoms)
{
    constexpr int32_t widest = 10000;
    if (!atoms.empty())
        m_margin = std::clamp(atom_getlong(&atoms[0]), 0, widest);
    m_settings_changed.set();
}

void CodeBox::set_inside_bar(kiv::Atoms atoms)
{
    if (!atoms.empty())
        m_insidebar = atom_getlong(&atoms[0]) != 0;
    m_settings_changed.set();
}

// The editors tell here that somebody has changed the text, which the document holds.
void CodeBox::set_dirty(kiv::Atoms atoms)
{
    m_dirty = is_on(atoms);
    if (m_dirty)
        jpatcher_dirty_propagate(patcher);
}

int32_t CodeBox::notify(t_symbol* name, t_symbol* message, t_object* sender, void* data)
{
    auto* attribute = sender != this ? changed_attribute(message, data) : nullptr;
    if (attribute == sym::zoomfactor) {
        follow_zoom(sender);
    } else if (attribute == sym::locked) {
        follow_lock(sender);
    } else if (t_rect r; attribute == sym::rect && m_drawermode && object_attr_get_rect(sender, sym::rect, &r) == 0) {
        r.x = r.y = 0;
        jbox_set_rect_for_view(this, sender, &r);
    }
    return jbox_notify(this, name, message, sender, data);
}

// At its sides the box is selected and moved like any other.
bool CodeBox::wants_interaction(t_object* view, t_pt place, int32_t)
{
    constexpr double grip = 16;
    t_rect r {};
    jbox_get_rect_for_view(this, view, &r);
    return place.x >= grip && place.x < r.width - grip;
}

// ---- editing -----------------------------------------------------------------------------------------------------------------

void CodeBox::can_copy(t_object* view, int32_t* answer)
{
    auto* c = component_in(view);
    *answer = c && c->record.editor().isHighlightActive();
}

void CodeBox::copy(t_object* view)
{
    if (auto* c = component_in(view))
        c->record.editor().copyToClipboard();
}

void CodeBox::select_all(t_object* view)
{
    if (auto* c = component_in(view))
        c->record.editor().selectAll();
}

// Into the editor that is named, else into the one that has the keyboard, else into the first.
void CodeBox::paste(t_symbol*, kiv::Atoms atoms)
{
    void* named = atoms.size() == 1 && atoms[0].type == ATOM_OBJECT ? atoms[0].o : nullptr;
    auto all = components();
    auto found = std::ranges::find_if(
        all, [=](auto* c) { return named ? &c->record.editor() == named : c->record.editor().hasKeyboardFocus(false); });
    if (!all.empty())
        jed_paste((found == all.end() ? all[0] : *found)->record.editor());
}

// ---- the code ----------------------------------------------------------------------------------------------------------------

void CodeBox::update_code()
{
    if (auto all = components(); !all.empty())
        m_code = all[0]->record.text().toStdString();
}

void CodeBox::save(t_jbox*, t_dictionary* d)
{
    update_code();
    if (m_code)
        dictionary_appendstring(d, sym::code, m_code->c_str());
}

void CodeBox::set_code(t_string* text)
{
    const char* code = object_classname_compare(text, sym::string) ? string_getptr(text) : nullptr;
    m_code = code ? code : "";
    for (auto& shown : std::vector(m_shown))      // whoever hears of "dirty" may close a view
        if (shown.component)
            shown.component->record.replace(text_of(m_code->c_str()));
}

void CodeBox::compile()
{
    if (is_object(m_compile_target))
        object_method(m_compile_target, sym::compile);
}

// ---- errors and highlights ---------------------------------------------------------------------------------------------------

void CodeBox::clear_errors(t_symbol*, kiv::Atoms)
{
    for (auto* c : components())
        c->record.component().removeAnnotations();
    for (auto* error : std::exchange(m_errors, {}))
        object_free(error);
}

void CodeBox::set_error(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() != 1 || !atomisdictionary(&atoms[0]))
        return;
    m_errors.push_back(dictionary_clone(reinterpret_cast<t_dictionary*>(atoms[0].o)));
    for (auto* c : components())
        c->record.showError(m_errors.back());
}

void CodeBox::highlight(t_symbol*, kiv::Atoms atoms)
{
    auto all = components();
    if (atoms.size() != 4 || all.empty())
        return;
    auto position = [&](size_t i) {
        return juce::CodeDocument::Position(
            all[0]->record.document(), std::max(atom_getlong(&atoms[i]), 0), std::max(atom_getlong(&atoms[i + 1]), 0));
    };
    all[0]->record.editor().addHighlight(juce::Range<int>::between(position(0).getPosition(), position(2).getPosition()));
}

void CodeBox::clear_highlights()
{
    for (auto* c : components())
        c->record.editor().clearHighlights();
}

void CodeBox::repaint()
{
    for (auto* c : components())
        c->repaint();
}

void CodeBox::set_up()
{
    using kiv::on_main_thread;
    kiv::BoxClass<CodeBox> c("codebox", JBOXCLASS_FONT);
    c.attribute<&CodeBox::m_syntax>("syntax")
        .about({ .default_value = ".js", .marks = "save" })
        .attribute<&CodeBox::m_margin, &CodeBox::set_margin>("margin")
        .about({ .default_value = "4", .marks = "save" })
        .attribute<&CodeBox::m_insidebar, &CodeBox::set_inside_bar>("insidebar")
        .about({ .default_value = "0", .marks = "save" })
        .attribute<&CodeBox::m_dirty, &CodeBox::set_dirty>("dirty")
        .attribute<&CodeBox::m_drawermode>("drawermode")
        .about({ .marks = "invisible" })
        .about("patching_rect", { .default_value = "0. 0. 200. 200." });
    c.raw<&CodeBox::notify>("notify")
        .on<&CodeBox::add_view>(to_box::newpatcherview)
        .on<&CodeBox::forget_view>(to_box::freepatcherview)
        .on<method_false>(to_box::patcherview_vis)
        .on<method_false>(to_box::patcherview_invis)
        .on<&CodeBox::follow_zoom>(to_box::notifyzoom)
        .on<&CodeBox::wants_interaction>(to_box::wantsunlockedinteraction)
        .raw<method_true>("unlockedinteraction_continuousfocus")
        .on<&CodeBox::can_copy>(to_box::cancopy_forview)
        .on<&CodeBox::copy>(to_box::copy_forview)
        .on<&CodeBox::select_all>(to_box::selectall_forview)
        .raw<&CodeBox::update_code>("updatecode")
        .on<&CodeBox::save>(to_box::jsave)
        .raw<&CodeBox::set_code>("setcode")
        .raw<&CodeBox::set_compile_target>("setcompiletarget")
        .raw<&CodeBox::compile>("compile")
        .raw<&CodeBox::repaint>("repaint")
        .raw<&CodeBox::clear_highlights>("clear_highlights")
        .on<on_main_thread<&CodeBox::paste>>("paste")
        .on<on_main_thread<&CodeBox::clear_errors>>("clearerrors")
        .on<on_main_thread<&CodeBox::set_error>>("seterror")
        .on<on_main_thread<&CodeBox::highlight>>("highlight_range");
    object_addattr_parse(class_getmethod_object(c.get(), sym::paste), "undocumented", sym::long_, 0, "1");
}

}

void compile_code_of(t_object* box) { static_cast<CodeBox*>(box)->compile(); }

void codebox_initclass() { CodeBox::set_up(); }
