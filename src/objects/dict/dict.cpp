#include "objects/dict/dict.h"

#include <kiv/contents.h>
#include <kiv/deferred.h>
#include <kiv/dictobj.h>
#include <kiv/parameter.h>
#include <kiv/post.h>

#include <cstring>

#include "core/atoms/atom.h"
#include "core/atoms/atomarray.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/classes/class.h"
#include "core/containers/dictionary_registry.h"
#include "objects/common/to_text_window.h"
#include "patcher/box/to_box.h"

namespace {

// ---- in patchers -------------------------------------------------------------------------------------------------
struct Dict : t_dict {
    static Dict* create(kiv::Atoms arguments)
    {
        auto* x = kiv::make<Dict>();
        x->begin(arguments);
        return x;
    }
    Dict()
    {
        names_out = outlet_new(this, nullptr);
        keys_out = outlet_new(this, nullptr);
        values_out = outlet_new(this, nullptr);
        dictionary_out = outlet_new(this, "dictionary");
        proxy_new(this, 1, nullptr);
    }

    void bang();
    void take_dictionary(t_symbol* other);
    void get(t_symbol* selector, kiv::Atoms atoms);
    void get_size(t_symbol* selector, kiv::Atoms atoms);
    void send_contains(t_symbol* selector, kiv::Atoms atoms)
    {
        if (auto key = take_key(selector, atoms))
            outlet_int(keys_out, contains(*key));
    }
    void get_keys(kiv::Optional<int32_t> is_sorted) { send_names(keys_out, keys(is_sorted)); }
    void get_names(kiv::Optional<int32_t> all) { send_names(names_out, dictionary_names(all)); }

    void append_to_dictionary(t_dictionary* box);
    int32_t get_value(int32_t* argc, t_atom** argv);
    int32_t set_value(int32_t argc, t_atom* argv);
    void assist(void* box, int32_t kind, int32_t index, char* text);

    static void send_names(t_outlet* o, const std::vector<t_symbol*>& names);

    t_outlet* dictionary_out;
    t_outlet* values_out;
    t_outlet* keys_out;
    t_outlet* names_out;
    char embed;
};

void Dict::bang()
{
    t_atom message = as_atom(name());
    outlet_anything(dictionary_out, sym::dictionary, 1, &message);
}

// Takes a copy of another dictionary, and sends it on only when it came through the left inlet.
void Dict::take_dictionary(t_symbol* other)
{
    clone(other);
    if (proxy_getinlet(this) == 0)
        bang();
    notify_modified();
}

void Dict::get(t_symbol* selector, kiv::Atoms asked)
{
    auto key = take_key(selector, asked);
    if (!key)
        return;
    KeyPath path(*key);
    path.take_index();
    auto values = [&] {
        auto d = hold();
        auto* missing = d.enter(path);
        if (missing)
            d.error("no dictionary named %s, cannot get value", missing->name);
        auto atoms = missing ? std::span<t_atom>() : d.atoms_at(path);
        if (atoms.empty())
            d.error("index out of range for key %s", key_in(*key)->name);
        return OutgoingAtoms(static_cast<int32_t>(atoms.size()), atoms.data());
    }();
    values.send_behind(values_out, *key);
}

void Dict::get_size(t_symbol* selector, kiv::Atoms atoms)
{
    auto key = take_key(selector, atoms);
    if (!key)
        return;
    t_atom size;
    {
        KeyPath path(*key);
        auto d = hold();
        if (!d.find_place(path))
            return;
        size = as_atom(static_cast<int32_t>(d.atoms_at(path).size()));
    }
    OutgoingAtoms(1, &size).send_behind(values_out, *key);
}

// Sends names as the message that they form.
void Dict::send_names(t_outlet* o, const std::vector<t_symbol*>& names)
{
    if (names.empty())
        return;
    AtomList atoms(static_cast<int32_t>(names.size()) - 1, names.data() + 1);
    outlet_anything(o, names[0], atoms.size(), atoms.data());
}

// A name that nobody chose isn't kept, or a copy would share the dictionary; one that was typed stands in the box's text.
void Dict::append_to_dictionary(t_dictionary* box)
{
    if (auto* saved = dictionary_in(box, sym::saved_object_attributes); saved && !(has_given_name && is_chosen(name())))
        dictionary_deleteentry(saved, sym::name);
    if (!embed)
        return;
    take_typed_text();
    dictionary_appenddictionary(box, sym::data, dictionary_clone(reference().get()));
}

// The answer carries no reference, so whoever asks copies it at once.
int32_t Dict::get_value(int32_t* argc, t_atom** argv)
{
    char was_allocated;
    if (atom_alloc(argc, argv, &was_allocated) != 0)
        return -1;
    *argc = 1;
    return atom_setobj(*argv, reference().get());
}

int32_t Dict::set_value(int32_t argc, t_atom* argv)
{
    if (auto* given = object_dictionaryarg(argc, argv)) {
        dictionary_clone_to_existing(given, reference().get());
        bang();
    }
    return 0;
}

void Dict::assist(void*, int32_t kind, int32_t index, char* text)
{
    constexpr const char* inlets[] = { "dictionary input clones and sends, bang sends",
        "dictionary input clones but does not send" };
    constexpr const char* outlets[] = { "dictionary", "value for an invidual key in response to the 'get' message",
        "list of keys in response to 'getkeys' message", "list of dictionaries in response to 'getnames' message" };
    if (kind == 1 && index >= 0 && index < 2)
        std::strcpy(text, inlets[index]);
    else if (kind == 2 && index >= 0 && index < 4)
        std::strcpy(text, outlets[index]);
}

// ---- for code ----------------------------------------------------------------------------------------------------
// The class "dictwrap", whose methods answer through the atom that is their last argument.
struct Dictwrap : t_dict {
    static Dictwrap* create(kiv::Atoms arguments)
    {
        auto* x = kiv::make<Dictwrap>();
        x->begin(arguments);
        return x;
    }

    template<auto Method> int32_t with_name(t_symbol*, kiv::Atoms atoms, t_atom*)
    {
        (this->*Method)(symbol_at(atoms, 0));
        return 0;
    }
    template<auto Method> int32_t with_atoms(t_symbol* selector, kiv::Atoms atoms, t_atom*)
    {
        (this->*Method)(selector, atoms);
        return 0;
    }
    int32_t clear_all(t_symbol*, kiv::Atoms, t_atom*)
    {
        clear();
        return 0;
    }
    int32_t import_json(t_symbol*, kiv::Atoms atoms, t_atom*) { return read(symbol_at(atoms, 0)); }
    int32_t export_json(t_symbol*, kiv::Atoms atoms, t_atom*) { return write(symbol_at(atoms, 0)); }

    int32_t reply_contains(t_symbol*, kiv::Atoms atoms, t_atom* answer)
    {
        return atom_setlong(answer, !atoms.empty() && contains(atoms[0]));
    }
    int32_t get_keys(t_symbol*, kiv::Atoms atoms, t_atom* answer) { return answer_names(answer, keys(is_on(atoms))); }
    int32_t get_names(t_symbol*, kiv::Atoms atoms, t_atom* answer)
    {
        return answer_names(answer, dictionary_names(is_on(atoms)));
    }
    int32_t get(t_symbol*, kiv::Atoms atoms, t_atom* answer);

    static int32_t answer_names(t_atom* answer, const std::vector<t_symbol*>& names);
};

int32_t Dictwrap::answer_names(t_atom* answer, const std::vector<t_symbol*>& names)
{
    if (names.empty())
        return 0;
    AtomList atoms(static_cast<int32_t>(names.size()), names.data());
    return atom_setobj(answer, atomarray_new(atoms.size(), atoms.data()));
}

// Gets a value. A dictionary comes wrapped, as a copy of its own; several atoms come as an array.
int32_t Dictwrap::get(t_symbol*, kiv::Atoms atoms, t_atom* answer)
{
    if (atoms.empty())
        return -1;
    KeyPath path(atoms[0]);
    path.take_index();
    OwnedDictionary inner;
    {
        auto d = hold();
        auto values = d.find_place(path) ? d.atoms_at(path) : std::span<t_atom>();
        if (values.empty())
            return -1;
        if (values.size() > 1)
            return atom_setobj(answer, atomarray_new(static_cast<int32_t>(values.size()), values.data()));
        *answer = values[0];
        if (!atomisdictionary(answer)) {
            dictobj_atom_safety(answer);
            return 0;
        }
        inner = reference_to(static_cast<t_dictionary*>(answer->o));
    }
    auto* wrapped = create({});
    dictionary_clone_to_existing(inner.get(), wrapped->reference().get());
    return atom_setobj(answer, wrapped);
}

void change_name(t_dict* x, kiv::Atoms atoms)
{
    x->set_name(!atoms.empty() && atoms[0].type == ATOM_SYMBOL ? atoms[0].s : sym::empty);
    x->has_given_name = true;
}

}

// In parameter mode, an inspector hears this way of the settings that the hub or the parameters window changes. The editor tells that
// somebody types.
static void hear_notification(Dict* x, t_symbol* name, t_symbol* message, void* sender, void* data)
{
    if (sender && sender == x->editor && changed_attribute(message, data) == sym::dirty
        && object_attr_getchar(sender, sym::dirty))
        x->tell_documents();
    object_parameter_notify(x, name, message, sender, data, nullptr);
}

void dict_initclass()
{
    kiv::Class<Dict> dict("dict");
    dict.on<&Dict::bang>("bang")
        .on<&Dict::clear>("clear")
        .on<&Dict::clone>("clone")
        .on<&Dict::take_dictionary>("dictionary")
        .on<&Dict::get_size>("getsize")
        .on<&Dict::get>("get")
        .on<&Dict::set>("set")
        .on<&Dict::set>("replace")
        .on<&Dict::append>("append")
        .on<&Dict::remove>("remove")
        .on<&Dict::send_contains>("contains")
        .on<&Dict::get_keys>("getkeys")
        .on<&Dict::get_names>("getnames")
        .on<kiv::reads_file<&Dict::read_by_message>>("read")
        .on<kiv::reads_file<&Dict::read_by_message>>("import")
        .on<&Dict::write_by_message>("write")
        .on<&Dict::write_by_message>("export")
        .on<&Dict::pull_from_coll>("pull_from_coll")
        .on<&Dict::push_to_coll>("push_to_coll")
        .on<&Dict::edit>("edit")
        .raw<&Dict::edit>("dblclick")
        .on<&Dict::editor_closed>(to_text_owner::edclose)
        .on<&Dict::editor_closes>(to_text_owner::okclose)
        .on<&Dict::editor_saves>(to_text_owner::edsave)
        .on<&Dict::editor_syntax>(to_text_owner::getsyntax)
        .on<&Dict::append_to_dictionary>(to_box::appendtodictionary)
        .raw<hear_notification>("notify")
        .raw<&Dict::get_value>("getvalueof")
        .raw<&Dict::set_value>("setvalueof")
        .raw<&Dict::assist>("assist")
        .attribute<&t_dict::name, change_name>("name")
        .about({ .label = "Name", .category = "Dictionary", .marks = "basic save contents" })
        .attribute<&Dict::embed>("embed")
        .about({ .label = "Embed", .category = "Storage", .style = "onoff", .marks = "basic save" });
    kiv::keep_shared_contents<t_dict::namesakes, &t_dict::entries, &t_dict::set_entries>(dict);
    kiv::Class<Dictwrap> c("dictwrap", sym::nobox);
    c.on<&Dictwrap::clear_all>("clear")
        .on<&Dictwrap::with_atoms<&t_dict::remove>>("remove")
        .on<&Dictwrap::with_name<&t_dict::clone>>("clone")
        .on<&Dictwrap::get>("get")
        .on<&Dictwrap::with_atoms<&t_dict::set>>("set")
        .on<&Dictwrap::with_atoms<&t_dict::set>>("replace")
        .on<&Dictwrap::with_atoms<&t_dict::append>>("append")
        .on<&Dictwrap::get_keys>("getkeys")
        .on<&Dictwrap::reply_contains>("contains")
        .on<&Dictwrap::get_names>("getnames")
        .on<&Dictwrap::import_json>("import_json")
        .on<&Dictwrap::export_json>("export_json")
        .on<&Dictwrap::with_name<&t_dict::pull_from_coll>>("pull_from_coll")
        .on<&Dictwrap::with_name<&t_dict::push_to_coll>>("push_to_coll")
        .attribute<&t_dict::name, change_name>("name");
    c.get()->flags |= 2;
    real(c.get())->is_kept_for_senders = true;      // set() may be notifying it
}
