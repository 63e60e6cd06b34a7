#include "app/kiv/kiv_object.h"

#include <kiv/convenience.h>
#include <kiv/dialogs.h>
#include <kiv/geometry.h>
#include <kiv/post.h>
#include <kiv/translation.h>

#include "app/kiv/kiv_messages.h"
#include "app/lifecycle/overdrive.h"
#include "app/loading/extensions.h"
#include "app/services/open_external.h"
#include "app/services/support_info.h"
#include "core/atoms/known_symbols.h"
#include "core/hooks.h"
#include "core/messages/dispatch.h"
#include "core/object/object_range.h"
#include "files/paths/path_table.h"
#include "files/preferences/preferences.h"
#include "patcher/settings/to_inspected.h"

namespace {

constexpr int32_t not_by_message = ATTR_FLAG_USER_NOSET;

struct KivObject : kiv::Object {
    t_object* activewindow;
    t_object* activenonfloatingwindow;
    int32_t eventinterval = 2;
    t_symbol* fontpanelfontname;
    float fontpanelfontsize;
    double mixerlatency = 30;
    double mixerramptime = 10;
    double fontpanelfontcolor[4];
    char fontpanelfontface;
    char mixerparallel;
    char mixerasyncmode;
    char mixergbitmode;
    char usedynamicdocs = 1;
    char openkivzip = 1;
    char scrollbarmode = 2;
    char quitting;
    char resolvealias;
    char isruntime = 1;
};

void set_resolve_alias(KivObject* x, kiv::Atoms atoms)
{
    if (!atoms.empty())
        x->resolvealias = char(atom_getlong(&atoms[0]));
}

void set_active_window(KivObject* x, kiv::Atoms atoms) { x->activewindow = atoms.empty() ? nullptr : atom_getobj(&atoms[0]); }

void add_attributes(kiv::Class<KivObject>& c)
{
    constexpr kiv::About hidden { .marks = "invisible" };
    c.attribute<&KivObject::activewindow, set_active_window>("activewindow", not_by_message)
        .about(hidden)
        .attribute<&KivObject::activenonfloatingwindow>("activenonfloatingwindow", not_by_message)
        .about(hidden)
        .attribute<&KivObject::fontpanelfontname>("fontpanelfontname", not_by_message)
        .about({ .default_value = "Arial", .marks = "invisible" })
        .attribute<&KivObject::fontpanelfontsize>("fontpanelfontsize", not_by_message)
        .about({ .default_value = "12", .marks = "invisible" })
        .attribute<&KivObject::fontpanelfontface>("fontpanelfontface", not_by_message)
        .about({ .default_value = "0", .marks = "invisible" })
        .attribute<&KivObject::fontpanelfontcolor, jgraphics_attr_setrgba>("fontpanelfontcolor", not_by_message)
        .about({ .default_value = "0. 0. 0. 1.", .marks = "invisible paint" })
        .attribute<&KivObject::quitting>("quitting", not_by_message)
        .about({ .default_value = "0", .marks = "invisible" })
        .attribute<&KivObject::eventinterval>("eventinterval")
        .about(hidden)
        .attribute<&KivObject::mixerlatency>("mixerlatency")
        .about(hidden)
        .attribute<&KivObject::mixerramptime>("mixerramptime")
        .about(hidden)
        .attribute<&KivObject::mixerparallel>("mixerparallel")
        .about(hidden)
        .attribute<&KivObject::mixerasyncmode>("mixerasyncmode")
        .about(hidden)
        .attribute<&KivObject::mixergbitmode>("mixergbitmode")
        .about(hidden)
        .attribute<&KivObject::usedynamicdocs>("usedynamicdocs")
        .about(hidden)
        .attribute<&KivObject::openkivzip>("openkivzip")
        .about(hidden)
        .attribute<&KivObject::scrollbarmode>("scrollbarmode")
        .about(hidden)
        .attribute<&KivObject::isruntime>("isruntime")
        .about(hidden)
        .attribute<&KivObject::resolvealias, set_resolve_alias>("resolvealias")
        .about(hidden);
}

void show_preferences_folder(t_symbol*, kiv::Atoms)
{
    t_pathid folder = 0;
    if (preferences_getfolder(nullptr, true, &folder) != 0 || open_external(full_name_in(folder, "")) != 0)
        error("the preferences folder can't be opened");
}

// ---- the inspector of the kiv object, which is the window of the preferences -------------------------------------------

t_symbol* inspector_title(KivObject*) { return gensym_tr("Preferences"); }
t_symbol* inspector_toolbar(KivObject*) { return sym::preferenceswindow; }
void get_inspector_rect(KivObject*, t_rect* rect) { *rect = { 0, 0, 560, 480 }; }

void customize_inspector(KivObject* x, t_object* inspector)
{
    object_attr_setlong(inspector, sym::name_width, 320);
    for (auto* name : { "overdrive", "translation", "assistance", "autocompletion", "segpatchcords" })
        class_attr_describe(object_class(x), name, { .marks = "basic" });
}

void add_inspector_messages(kiv::Class<KivObject>& c)
{
    c.on<inspector_title>(to_inspected::inspector_title)
        .on<inspector_toolbar>(to_inspected::inspector_toolbarid)
        .on<get_inspector_rect>(to_inspected::inspector_rect)
        .on<customize_inspector>(to_inspected::inspector_customize)
        .on<method_true>(to_inspected::command_enable);
}

}

// ---- messages ----------------------------------------------------------------------------------------------------------

void kiv_addmessages(std::span<const KivMessage> messages)
{
    kiv::Members<t_object> c(kiv::class_of<KivObject>);
    for (auto& m : messages) {
        m.add(c, m.selector);
        object_addattr_parse(
            class_getmethod_object(c.get(), gensym(m.selector)), "undocumented", sym::long_, 0, m.is_documented ? "0" : "1");
    }
}

void kiv_sendreply(t_symbol* receiver, t_symbol* selector, std::span<t_atom> atoms)
{
    auto* thing = receiver->thing;      // may be no object: a function, a flag
    auto* entry = is_object(thing) ? find_entry(thing, selector, false) : nullptr;
    if (entry)
        typedmess_callmethod(atoms.data(), int32_t(atoms.size()), entry, selector, thing);
}

void kiv_sendreply(t_symbol* receiver, int32_t value)
{
    t_atom atom = as_atom(value);
    kiv_sendreply(receiver, sym::int_, { &atom, 1 });
}

void kiv_sendreply(t_symbol* receiver, double value)
{
    t_atom atom = as_atom(value);
    kiv_sendreply(receiver, sym::float_, { &atom, 1 });
}

// ---- set-up ------------------------------------------------------------------------------------------------------------

static constexpr KivMessage own_messages[] = {
    on_main_thread<show_preferences_folder>("showprefsfolder"),
    on_main_thread<kiv_copysupportinfotoclipboard>("copysupportinfotoclipboard", DOCUMENTED),
};

void kiv_initclass()
{
    {
        kiv::Class<KivObject> c("kiv", sym::nobox);
        add_attributes(c);
        add_inspector_messages(c);
    }
    for (auto family : { scheduler_messages, settings_messages, option_messages, menu_messages, window_messages,
             document_messages, documentation_messages, object_messages, diagnostic_messages, signedtext_messages, about_messages,
             preference_list_messages })
        kiv_addmessages(family());
    kiv_addmessages(own_messages);
    preferences_definecore(kiv::class_of<KivObject>);
    overdrive_init();
    sym::kiv->thing = kiv::make<KivObject>();
    hooks.is_for_main_thread = opens_or_changes_document;
    gensym("name+password")->thing = reinterpret_cast<t_object*>(jdialog_nameandpassword);      // a function, for plug-ins
    prastledummy_initclass();
    kiv_supportinfo_init();
}
