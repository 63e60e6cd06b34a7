#include "ui/panels/font_panel.h"

#include <kiv/menus.h>
#include <kiv/preferences.h>
#include <kiv/util.h>

#include <memory>
#include <vector>

#include "app/kiv/kiv_messages.h"
#include "app/menus/command_table.h"
#include "app/menus/menu_dispatch.h"
#include "core/attributes/access.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"
#include "core/object/watching.h"
#include "graphics/drawing/display.h"
#include "ui/panels/font_dialog.h"
#include "ui/panels/panels.h"
#include "ui/panels/to_font_panel.h"
#include "ui/panels/undoable_edit.h"

namespace {

struct AttributeValues : ReceivedAtoms {
    AttributeValues(void* x, t_symbol* name) { object_attr_getvalueof(x, name, &argc, &argv); }
    kiv::Atoms atoms() const { return { argv, argv ? size_t(argc) : 0 }; }
};

// A list of names in the preferences folder. A file that can't be read stays as it is until the list changes.
class FontList {
public:
    explicit FontList(const char* file_name)
        : m_file_name(file_name)
    {
        t_pathid folder = 0;
        if (preferences_getfolder(nullptr, 0, &folder) == 0 && path_fileexists(file_name, folder))
            m_keeps_file = dictionary_read(file_name, folder, &names) != 0;
        if (!names)
            names = dictionary_new();
    }

    void add(t_symbol* name)
    {
        if (!name || name == sym::empty || dictionary_hasentry(names, name))
            return;
        dictionary_appendsym(names, name, sym::empty);
        m_keeps_file = false;
    }

    void save() const
    {
        t_pathid folder = 0;
        if (!m_keeps_file && preferences_getfolder(nullptr, 1, &folder) == 0)
            dictionary_write(names, m_file_name, folder);
    }

    t_dictionary* names = nullptr;

private:
    const char* m_file_name;
    bool m_keeps_file = false;
};

class FontPanel : public kiv::Object {
public:
    static void set_up();

    void set(int32_t count, t_atom* atoms, t_object* client);
    void show();
    void hide();
    void refresh();
    bool is_shown() const { return m_dialog && m_dialog->isVisible(); }
    void delete_dialog() { m_dialog.reset(); }
    std::vector<t_object*> targets() const;      // those that are still there

    FontList recent { "recentfonts.kivfonts" }, favorites { "favoritefonts.kivfonts" };

private:
    void notify(t_symbol*, t_symbol* message, t_object* sender, void* data);
    void follow_application(t_symbol* attribute);
    bool offer_client(t_object* client);      // true when it has become the client
    void set_targets(kiv::Atoms atoms);
    void read_targets() { set_targets(AttributeValues(m_client, sym::fonttarget).atoms()); }
    CommonFont common_font() const;
    void apply(t_symbol* attribute, kiv::Atoms values);

    std::vector<t_object*> m_targets;
    t_object* m_client = nullptr;
    bool m_is_dragging = false;
    std::unique_ptr<FontDialog> m_dialog;
};

FontPanel* panel;

FontPanel& get_panel()
{
    if (!panel) {
        FontPanel::set_up();
        panel = kiv::make<FontPanel>();
        object_attach_byptr_register(panel, sym::kiv->thing, sym::nobox);
        quittask_install([](void*) { panel->delete_dialog(); }, nullptr);
    }
    return *panel;
}

void FontPanel::set_up()
{
    kiv::Class<FontPanel>("fontpanel", sym::nobox)
        .raw<&FontPanel::notify>("notify")
        .on<&FontPanel::show>(to_font_panel::show)
        .raw<&FontPanel::hide>("hide")
        .on<&FontPanel::set>(to_font_panel::set);
}

// ---- the dialog --------------------------------------------------------------------------------------------------------------

void FontPanel::show()
{
    display_init();
    if (!has_display())
        return;
    if (!m_dialog)
        m_dialog = std::make_unique<FontDialog>([this] { return common_font(); });
    m_dialog->show();
}

void FontPanel::hide()
{
    if (m_dialog)
        m_dialog->hide();
}

void FontPanel::refresh()
{
    if (m_dialog)
        m_dialog->refresh();
}

CommonFont FontPanel::common_font() const
{
    auto all = targets();
    if (all.empty())
        return {};
    auto common = [&](auto read) {
        auto first = read(all[0]);
        return std::ranges::all_of(all, [&](auto* x) { return read(x) == first; }) ? std::optional(first) : std::nullopt;
    };
    return { common([](auto* x) {
                auto* name = object_attr_getsym(x, sym::fontname);
                return name ? name : sym::empty;
            }),
        common([](auto* x) { return object_attr_getlong(x, sym::fontface) & 3; }),
        common([](auto* x) { return double(object_attr_getfloat(x, sym::fontsize)); }),
        object_attr_getlong(all[0], sym::fontpanel_isclientwindow) && object_attr_getlong(all[0], sym::fontpanel_isfixedwidth) };
}

// ---- the client and its targets ----------------------------------------------------------------------------------------------

std::vector<t_object*> FontPanel::targets() const
{
    auto living = m_targets;
    std::erase_if(living, [](auto* x) { return !is_object(x); });
    return living;
}

void FontPanel::set_targets(kiv::Atoms atoms)
{
    m_targets.clear();
    for (auto& atom : atoms)
        if (atom.type == ATOM_OBJECT)
            m_targets.push_back(atom.o);
    refresh();
}

void FontPanel::set(int32_t count, t_atom* atoms, t_object* client)
{
    offer_client(client);
    set_targets({ atoms, atoms ? size_t(std::max(count, 0)) : 0 });
}

// An inspector of the very targets doesn't take the panel from the window that holds them.
bool FontPanel::offer_client(t_object* client)
{
    if (client && client == m_client)
        return false;
    if (m_client) {
        auto* owner = object_attr_getobj(client, sym::owner);
        if (auto all = targets(); to_font_client_owner::matchinspectees(owner, int32_t(all.size()), all.data()))
            return false;
        watch(this, m_client, nullptr);
    }
    m_is_dragging = false;
    if (!client)
        set_targets({});
    else if (object_classname(client) == sym::patcherview || object_attr_getlong(client, sym::fontpanel_isclientwindow))
        watch(this, m_client, client);
    return m_client != nullptr;
}

void FontPanel::notify(t_symbol*, t_symbol* message, t_object* sender, void* data)
{
    auto* attribute = changed_attribute(message, data);
    if (sender == sym::kiv->thing)
        return follow_application(attribute);
    if (forget_freed(message, sender, m_client))
        return set_targets({});
    if (sender != m_client)
        return;
    if (message == sym::startdrag) {
        m_is_dragging = true;
    } else if (message == sym::enddrag) {
        m_is_dragging = false;
        read_targets();
    } else if (!m_is_dragging && (attribute == sym::fonttarget || attribute == sym::selectedboxes || attribute == sym::editbox)) {
        read_targets();
    }
}

// ---- applying ----------------------------------------------------------------------------------------------------------------

void FontPanel::follow_application(t_symbol* attribute)
{
    auto* application = sym::kiv->thing;
    auto apply_one = [this](t_symbol* name, auto value) {
        t_atom atom = as_atom(value);
        apply(name, { &atom, 1 });
    };
    if (attribute == sym::activewindow) {
        auto* window = object_attr_getobj(application, attribute);
        if (offer_client(owner_of(window)))
            read_targets();
    } else if (attribute == sym::fontpanelfontname) {
        if (auto* name = object_attr_getsym(application, attribute); name && name != sym::empty) {
            recent.add(name);
            apply_one(sym::fontname, name);
        }
    } else if (attribute == sym::fontpanelfontsize) {
        if (double size = object_attr_getfloat(application, attribute); size > 0)
            apply_one(sym::fontsize, std::min(size, largest_font_size));
    } else if (attribute == sym::fontpanelfontface) {
        apply_one(sym::fontface, object_attr_getlong(application, attribute));
    } else if (attribute == sym::fontpanelfontcolor) {
        apply(sym::textcolor, AttributeValues(application, attribute).atoms());
    } else if (attribute == sym::quitting && object_attr_getlong(application, attribute)) {
        hide();
    }
}

t_object* controller_of_box(t_object* x)
{
    return object_namespace(x) == sym::box ? object_attr_getobj(patcher_around(x), sym::controller) : nullptr;
}

void FontPanel::apply(t_symbol* attribute, kiv::Atoms values)
{
    auto all = targets();
    if (all.empty() || values.empty())
        return;
    if (auto* controller = controller_of_box(all[0])) {
        auto differing = all;
        std::erase_if(differing, [&](auto* x) {
            return !object_attr_get(x, attribute)
                || std::ranges::equal(
                    AttributeValues(x, attribute).atoms(), values, [](auto& a, auto& b) { return atom_isequal(&a, &b); });
        });
        if (differing.empty())
            return;
        begin_undo_step(controller, sym::changefont);
        set_with_undo(controller, attribute, values, differing);
        end_undo_step(controller);
    } else {
        for (auto* x : all)
            object_attr_setvalueof(x, attribute, int32_t(values.size()), values.data());
    }
    for (auto* x : all)
        to_font_target::fontinfochanged(x);
    refresh();
}

// ---- what clients get --------------------------------------------------------------------------------------------------------

void show_for(t_object& client)
{
    AttributeValues targets(&client, sym::fonttarget);
    get_panel().set(targets.argc, targets.argv, &client);
    panel->show();
}

void hide(t_object&)
{
    if (panel)
        panel->hide();
}

// The menu's item offers to hide the dialog while that is open.
bool can_toggle(t_object& client)
{
    jmenu_command_invert(sym::showfontpanel, panel && panel->is_shown());
    return !AttributeValues(&client, sym::fonttarget).atoms().empty();
}

constexpr Command<t_object> commands[] = {
    { "showfontpanel", show_for, can_toggle },
    { "hidefontpanel", hide, can_toggle },
};

t_object* get_itself(t_object* x) { return x; }
bool is_client_window(t_object*) { return true; }

}

void fontpanel_addcommands(t_class* c)
{
    kiv::Members<t_object> members(c);
    add_more_commands<commands>(members);
}

void fontpanel_addclientattrs(t_class* c)
{
    kiv::Members<t_object> members(c);
    if (!class_attr_get(c, sym::fonttarget))
        members.attribute<get_itself>("fonttarget");
    members.attribute<is_client_window>("fontpanel_isclientwindow");
    const std::pair<const char*, t_symbol*> shared[] { { "fontname", sym::symbol }, { "fontface", sym::char_ },
        { "fontsize", sym::float64 }, { "fontcolor", sym::float64 }, { "fontpanel_isfixedwidth", sym::char_ } };
    for (auto [name, type] : shared)
        class_addattr(c, attribute_new(name, type, 0, nullptr, nullptr));
    fontpanel_addcommands(c);
}

void fontpanel_setfont(int32_t face, double size, t_symbol* name, t_object* target)
{
    object_attr_setsym(target, sym::fontname, name);
    object_attr_setfloat(target, sym::fontsize, float(size));
    object_attr_setlong(target, sym::fontface, face);
    if (panel && panel->targets() == std::vector { target })
        panel->refresh();
}

t_object* fontpanel_get() { return &get_panel(); }
t_dictionary* fontpanel_getrecentfonts() { return get_panel().recent.names; }
t_dictionary* fontpanel_getfavoritefonts() { return get_panel().favorites.names; }
void fontpanel_addrecentfont(t_symbol* name) { get_panel().recent.add(name); }
void fontpanel_addfavoritefont(t_symbol* name) { get_panel().favorites.add(name); }

void fontpanel_savelists()
{
    if (!panel)
        return;
    panel->recent.save();
    panel->favorites.save();
}

void fontpanel_init()
{
    static constexpr KivMessage messages[] = { on_main_thread<fontpanel_addfavoritefont>("favoritefont") };
    kiv_addmessages(messages);
}
