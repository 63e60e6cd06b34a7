// The MIDI system's object, "#SM": it finds the drivers, keeps the settings of their ports, and passes messages on to them.
#include <kiv/deferred.h>
#include <kiv/jpatcher.h>
#include <kiv/post.h>
#include <kiv/preferences.h>
#include <kiv/util.h>

#include <array>
#include <string>
#include <utility>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/thread_state.h"
#include "core/plugins/plugin.h"
#include "files/formats/file_types.h"
#include "files/paths/names.h"
#include "objects/midi/midi_system.h"
#include "patcher/model/patcher.h"
#include "system/events/later.h"
#include "system/midi/port_settings.h"
#include "system/system.h"

namespace {

bool answers(t_object* x, t_symbol* selector) { return is_object(x) && zgetfn(x, selector); }

std::vector<t_sysmidi_driver*> all_drivers()
{
    std::vector<t_sysmidi_driver*> drivers;
    for (int32_t i = 0; auto* driver = linklist_getindex(sysmidi->drivers, i); ++i)
        drivers.push_back(static_cast<t_sysmidi_driver*>(driver));
    return drivers;
}

t_sysmidi_driver* driver_named(t_symbol* name)
{
    for (auto* driver : all_drivers())
        if (strcmp_nocase(driver->name->name, name->name) == 0)
            return driver;
    return nullptr;
}

// ---- what is kept from one run to the next -------------------------------------------------------------------------------

std::string preferences_name(const t_sysmidi_driver* driver) { return std::string("midi@") + driver->name->name + ".txt"; }

void read_preferences(t_sysmidi_driver* driver)
{
    auto name = preferences_name(driver);
    sym::hash_MD->thing = driver;
    if (!is_own_name(name) || (textpreferences_read(name.c_str(), 0, 0) != 0 && driver->name == sym::midi_mme))
        textpreferences_read("kivmidiprefs.txt", 0, 0);
    sym::hash_MD->thing = nullptr;
    tell_midi_ports_apart();
}

void write_number(t_binbuf* text, t_symbol* message, bool is_input, t_symbol* port, int32_t value)
{
    textpreferences_addraw(text, "ssssl", sym::hash_SM, message, is_input ? sym::innum : sym::outnum, port, value);
}

void write_is_enabled(t_binbuf* text, bool is_input, t_symbol* port, bool is_enabled)
{
    textpreferences_addraw(text, "sssll", sym::hash_SM, sym::portenable, port, int32_t(is_enabled), int32_t(!is_input));
}

void write_ports(t_binbuf* text, const t_sysmidi_driver* driver, bool is_input)
{
    for (int32_t i = 0; auto* port = midi_port_at(i, is_input); ++i) {
        if (port->driver != driver || !port->saved)
            continue;
        if (port->dynamic)
            textpreferences_addraw(text, "ssss", sym::hash_SM, sym::createport, is_input ? sym::innum : sym::outnum, port->name);
        write_number(text, sym::portabbrev, is_input, port->name, port->abbreviation);
        write_number(text, sym::portoffset, is_input, port->name, port->offset);
        write_is_enabled(text, is_input, port->name, port->enabled);
    }
    for (auto& port : settings_of_absent_midi_ports()) {
        if (port.driver != driver || port.is_input != is_input)
            continue;
        if (port.abbreviation)
            write_number(text, sym::portabbrev, is_input, port.name, *port.abbreviation);
        if (port.offset)
            write_number(text, sym::portoffset, is_input, port.name, *port.offset);
        write_is_enabled(text, is_input, port.name, port.enabled);
    }
}

void write_preferences(t_sysmidi_driver* driver)
{
    t_pathid folder;
    auto name = preferences_name(driver);
    if (!is_own_name(name) || preferences_getfolder(nullptr, 1, &folder) != 0)
        return;
    auto* text = textpreferences_open();
    textpreferences_add(text, "sss", sym::midi, sym::driverselect, sym::empty);
    write_ports(text, driver, true);
    write_ports(text, driver, false);
    object_method(driver, sym::saveprefs, sym::hash_MD, text);
    textpreferences_close(text, name.c_str(), folder);
}

void stop_drivers()
{
    for (auto* driver : all_drivers())
        write_preferences(driver);
    for (int32_t i = 0; auto* port = midi_port_at(i, false); ++i)
        end_sent_midi_notes(*port);
    for (auto* driver : all_drivers())
        object_method(driver, sym::stop);
}

// ---- boxes -----------------------------------------------------------------------------------------------------------------

struct News {
    const to_midi_box::AboutPort& message;
    t_sysmidi_port* port;
};

t_word notify_box(void* news, t_object* x)
{
    auto& [message, port] = *static_cast<News*>(news);
    message(x, port);
    return 0;
}

void notify_boxes(const to_midi_box::AboutPort& message, t_sysmidi_port* port)
{
    constexpr int32_t objects = 2;      // not their boxes, and not those of inner patchers
    News news { message, port };
    auto notify_patcher = [](t_jpatcher* patcher, void* news) -> int32_t {
        patcher->iterate(notify_box, news, objects, nullptr);
        return 0;
    };
    patcher_eachdo(notify_patcher, &news);
}

// ---- the messages ----------------------------------------------------------------------------------------------------------

struct MidiSystem : t_sysmidi {
    void set_up_automatically();
    void revert() { post("sysmidi: revert"); }
    void set_up_drivers();
    void open();

    template<auto field> void set(t_symbol* list, int32_t index, int32_t value);
    template<auto field, auto kept_field> void set_named(t_symbol* list, t_symbol* name, int32_t value);
    void enable_port(t_symbol* name, int32_t is_on, kiv::Optional<int32_t> is_output);
    void enable_input(int32_t index, int32_t is_on) { enable(midi_port_at(index, true), is_on); }
    void enable_output(int32_t index, int32_t is_on) { enable(midi_port_at(index, false), is_on); }
    void select_driver(kiv::Optional<t_symbol*>) { }

    void create_port(t_symbol* message, kiv::Atoms atoms);
    void create_port_again(t_symbol* list, t_symbol* name);
    void delete_port(t_symbol* message, kiv::Atoms atoms);
    void send_to_drivers(t_symbol*, kiv::Atoms atoms);
    void send_input_info(t_symbol* name, t_symbol* receiver) { send_port_info(true, name, receiver); }
    void send_output_info(t_symbol* name, t_symbol* receiver) { send_port_info(false, name, receiver); }

    t_linklist* get_inputs() { return inputs; }
    t_linklist* get_outputs() { return outputs; }
    void add_driver(t_symbol* name, t_object* driver);

    static bool is_input(const t_symbol* list) { return list == sym::innum; }
    static void enable(MidiPort* port, bool is_on);
    static void send_port_info(bool is_input, t_symbol* name, t_symbol* receiver);
};

void MidiSystem::set_up_automatically()
{
    for (bool is_input : { true, false })
        for (int32_t i = 0; auto* port = midi_port_at(i, is_input); ++i) {
            choose_for_midi_port<&MidiPort::abbreviation>(*port, i + 1);
            choose_for_midi_port<&MidiPort::offset>(*port, i * 16);
        }
    midi_hooks.ports_changed();
}

void MidiSystem::set_up_drivers()
{
    for (auto* driver : all_drivers())
        object_method(driver, sym::setupdialog);
}

void MidiSystem::open()
{
    later<[] { midi_hooks.open_setup_window(); }>();
}

template<auto field> void MidiSystem::set(t_symbol* list, int32_t index, int32_t value)
{
    if (auto* port = midi_port_at(index, is_input(list)))
        choose_for_midi_port<field>(*port, value);
    midi_hooks.ports_changed();
}

// The settings of a port that isn't there; those of one that the preferences name are made.
MidiPortSettings* absent_port(t_symbol* name, bool is_input)
{
    return settings_of_absent_midi_port(name, is_input, static_cast<t_sysmidi_driver*>(sym::hash_MD->thing));
}

template<auto field, auto kept_field> void MidiSystem::set_named(t_symbol* list, t_symbol* name, int32_t value)
{
    if (auto* port = midi_port_with_name(name, is_input(list)))
        choose_for_midi_port<field>(*port, value);
    else if (auto* kept = absent_port(name, is_input(list)))
        kept->*kept_field = int16_t(value);
    midi_hooks.ports_changed();
}

void MidiSystem::enable_port(t_symbol* name, int32_t is_on, kiv::Optional<int32_t> is_output)
{
    if (auto* port = midi_port_with_name(name, !is_output))
        enable(port, is_on);
    else if (auto* kept = absent_port(name, !is_output))
        kept->enabled = is_on;
}

void MidiSystem::enable(MidiPort* port, bool is_on)
{
    if (!port)
        return;
    int32_t before = port->enabled;
    enable_midi_port(*port, is_on);
    if (is_object(port->driver))
        object_method(port->driver, sym::portenable, port, before);
    midi_hooks.ports_changed();
}

// The name that a message about ports begins with; null, and an error, when there is none.
t_symbol* port_name(t_symbol* message, kiv::Atoms atoms)
{
    if (atoms.empty())
        error("sysmidi: %s: missing arguments", message->name);
    else if (atoms[0].type != ATOM_SYMBOL)
        error("sysmidi: %s: bad arguments", message->name);
    else
        return atom_getsym(&atoms[0]);
    return nullptr;
}

void MidiSystem::create_port(t_symbol* message, kiv::Atoms atoms)
{
    auto* name = port_name(message, atoms);
    if (!name)
        return;
    if (midi_port_with_name(name, message == sym::createinport))
        return error("sysmidi: %s: port %s already exists", message->name, name->name);
    auto* driver_name = atoms.size() > 1 && atoms[1].type == ATOM_SYMBOL ? atom_getsym(&atoms[1]) : sym::midi_mme;
    auto* driver = driver_named(driver_name);
    if (!driver)
        return error("sysmidi: %s: no driver %s", message->name, driver_name->name);
    if (!answers(driver, message))
        return error("sysmidi: %s: %s does not support dynamic port creation", message->name, driver->name->name);
    typedmess(driver, message, int32_t(atoms.size()), atoms.data());
}

// A line of the preferences: the driver whose preferences are being read makes a port again that was made on request.
void MidiSystem::create_port_again(t_symbol* list, t_symbol* name)
{
    auto* message = is_input(list) ? sym::createinport : sym::createoutport;
    auto* driver = static_cast<t_sysmidi_driver*>(sym::hash_MD->thing);
    if (midi_port_with_name(name, is_input(list)) || !answers(driver, message))
        return;
    auto atoms = atoms_of(name, driver->name);
    typedmess(driver, message, int32_t(atoms.size()), atoms.data());
}

void MidiSystem::delete_port(t_symbol* message, kiv::Atoms atoms)
{
    auto* name = port_name(message, atoms);
    if (!name)
        return;
    bool is_input = message == sym::deleteinport;
    auto* port = midi_port_with_name(name, is_input);
    if (!port)
        return error("sysmidi: %s: no port %s", message->name, name->name);
    if (!answers(port->driver, message))
        return error("sysmidi: %s: driver doesn't delete ports", message->name);
    int32_t is_agreed = 0;
    object_method(port->driver, message, port, is_input, &is_agreed);
    if (int16_t(is_agreed) == 0)
        return error("sysmidi: %s: port %s cannot be deleted", message->name, name->name);
    port->deleted = 1;
    sysmidi_deletemarked(is_input);
}

void MidiSystem::send_to_drivers(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty())
        return;
    if (atoms[0].type != ATOM_SYMBOL)
        return error("sysmidi_driver: bad message");
    auto* message = atom_getsym(&atoms[0]);
    sysmidi_openports();
    for (auto* driver : all_drivers())
        if (answers(driver, message))
            typedmess(driver, message, int32_t(atoms.size()) - 1, atoms.data() + 1);
}

void MidiSystem::send_port_info(bool is_input, t_symbol* name, t_symbol* receiver)
{
    auto* port = midi_port_with_name(name, is_input);
    if (!port)
        return error("sysmidi: %s: no port %s", is_input ? "inportinfo" : "outportinfo", name->name);
    if (!answers(receiver->thing, sym::infolist))
        return;
    auto atoms = atoms_of(port->name, is_object(port->driver) ? port->driver->name : sym::empty, port->id, port->abbreviation,
        port->offset, port->enabled, port->dynamic);
    typedmess(receiver->thing, sym::infolist, int32_t(atoms.size()), atoms.data());
}

void MidiSystem::add_driver(t_symbol* name, t_object* x)
{
    auto* driver = static_cast<t_sysmidi_driver*>(x);
    if (!is_object(driver))
        return;
    if (!driver->name)
        driver->name = name;
    object_method(driver, sym::setup, this);
    linklist_append(drivers, driver);
    read_preferences(driver);
}

// ---- finding the drivers ---------------------------------------------------------------------------------------------------

t_sysmidi_driver* make_driver(t_symbol* name, t_pathid folder, const char* file_name)
{
    char full_name[name_size];
    if (!class_namespace_lookup(name, sym::box)
        && (path_topathname(folder, file_name, full_name) != 0 || !load_plugin(full_name, name, folder)))
        return nullptr;
    sym::hash_SM_DI->thing = sysmidi;
    auto* driver = object_new_typed(sym::box, name, 0, nullptr);
    sym::hash_SM_DI->thing = nullptr;
    return static_cast<t_sysmidi_driver*>(static_cast<t_object*>(driver));
}

bool is_driver_there = false;      // though it may have found that this machine has no MIDI

void load_driver(t_pathid folder, const char* file_name)
{
    std::string_view stem = file_name;
    stem.remove_suffix(suffix_of(stem).size());
    auto* name = gensym(std::string(stem).c_str());
    auto* driver = make_driver(name, folder, file_name);
    if (!driver)
        return;
    is_driver_there = true;
    if (answers(driver, sym::mididriverinfo))
        object_method(driver, sym::mididriverinfo);
    else
        return void(object_free(driver));
    if (driver->available)
        static_cast<MidiSystem*>(sysmidi)->add_driver(name, driver);
    else
        object_free(driver);
}

bool find_drivers()
{
    t_pathid folder = 0, other;
    if (path_sysnameinpath("mididrivers", &folder) == 0 && sysmidi_loaddrivers(folder))
        return true;
    char name[name_size] = "midi_mme";
    return kiv::locate_file(name, &other, nullptr, std::array { plugin_type }) == 0 && other != folder
        && sysmidi_loaddrivers(other);
}

}

bool sysmidi_loaddrivers(t_pathid path)
{
    auto* folder = path_openfolder(path);
    char name[name_size];
    uint32_t type;
    while (folder && path_foldernextfile(folder, &type, name, nullptr))
        if (type == plugin_type)
            load_driver(path, name);
    path_closefolder(folder);
    return linklist_getsize(sysmidi->drivers) > 0;
}

void sysmidi_init()
{
    using System = MidiSystem;
    using kiv::on_main_thread;
    kiv::Class<System>("sysmidi", sym::nobox)
        .on<on_main_thread<&System::set_up_automatically>>("autosetup")
        .on<on_main_thread<&System::revert>>("revert")
        .on<on_main_thread<&System::set_up_drivers>>("systemsetup")
        .raw<method_false>("pclose")
        .on<on_main_thread<&System::open>>("open")
        .on<on_main_thread<&System::set<&MidiPort::abbreviation>>>("abbrev")
        .on<on_main_thread<&System::set<&MidiPort::offset>>>("offset")
        .on<on_main_thread<&System::set_named<&MidiPort::abbreviation, &MidiPortSettings::abbreviation>>>("portabbrev")
        .on<on_main_thread<&System::set_named<&MidiPort::offset, &MidiPortSettings::offset>>>("portoffset")
        .on<on_main_thread<&System::enable_port>>("portenable")
        .on<on_main_thread<&System::enable_input>>("enable")
        .on<on_main_thread<&System::enable_output>>("outenable")
        .on<on_main_thread<&System::select_driver>>("driverselect")
        .on<on_main_thread<&System::create_port>>("createinport")
        .on<on_main_thread<&System::create_port>>("createoutport")
        .on<on_main_thread<&System::create_port_again>>("createport")
        .on<on_main_thread<&System::delete_port>>("deleteinport")
        .on<on_main_thread<&System::delete_port>>("deleteoutport")
        .on<on_main_thread<&System::send_to_drivers>>("driver")
        .on<on_main_thread<&System::send_input_info>>("inportinfo")
        .on<on_main_thread<&System::send_output_info>>("outportinfo")
        .raw<&System::get_inputs>("getinports")
        .raw<&System::get_outputs>("getoutports")
        .raw<&System::add_driver>("adddriver");
    set_up_midi(kiv::make<MidiSystem>());
    system_hooks.stop_midi = stop_drivers;
    system_hooks.send_to_boxes = notify_boxes;
    if (!find_drivers() && !is_driver_there)
        error("No midi driver folder or default driver");
}

void sysmidi_openports()
{
    if (!sysmidi || std::exchange(sysmidi->are_ports_open, true))
        return;
    for (auto* driver : all_drivers())
        object_method(driver, sym::openports);
}

void sysmidi_copysupport(t_pathid destination)
{
    if (!sysmidi)
        return error("sysmidi_copysupport: sysmidi not initialized.");
    t_pathid folder;
    bool is_made = path_makefolder(destination, &folder, "mididrivers", 0) == 0;
    for (auto* driver : all_drivers()) {
        auto* c = class_of(driver);
        auto name = std::string(c->file_name->name);
        if (suffix_of(name) != ".kve")
            name += ".kve";
        if (!is_made || path_copyfile(class_getpath(c), name.c_str(), folder, name.c_str()) != 0)
            error("sysmidi_copysupport: unable to copy midi driver %s.", name.c_str());
    }
}
