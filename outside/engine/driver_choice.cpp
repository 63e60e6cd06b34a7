// Finding and making drivers, and keeping the user's choice from one run of the program to the next.
#include "driver_choice.h"

#include <kiv/atomtext.h>
#include <kiv/binbuf.h>
#include <kiv/dictionary.h>
#include <kiv/post.h>
#include <kiv/preferences.h>

#include <algorithm>
#include <span>
#include <string_view>

namespace {

constexpr const char* file_name = "audio.kivpref";

// The drivers that come with the program. Others are found by their class's name, and listed while they are chosen.
constexpr const char* known_drivers[] = { "ALSA", "JACK", "Null", "NonRealTime", "tovrin", "brellik" };
constexpr size_t built_in_count = 4;      // the others are plug-ins

// The engine writes into a driver's header, so no other kind of class may pass for one.
t_class* find_driver_class(t_symbol* name)
{
    // A search in the wrong namespace loads the plug-in of that name, even when its class is registered in the other.
    bool is_built_in = std::ranges::count(std::span(known_drivers).first(built_in_count), std::string_view(name->name)) != 0;
    for (auto* name_space : { is_built_in ? sym::nobox : sym::box, sym::nobox })
        if (auto* c = class_findbyname(name_space, name); c && class_mess(c, gensym("driverinfo")))
            return c;
    return nullptr;
}

// As they are written in a message: in quotes where a name has blanks.
void post_devices_of(t_symbol* name)
{
    auto* placeholder = make_driver(name, nullptr);
    if (!placeholder)
        return;
    t_symbol* devices[AUDIODRIVER_MAX_NAMES];
    int32_t count = 0;
    object_method(placeholder, gensym("driverinfo"), &name, &count, &devices[0]);
    for (int32_t i = 0; i < count; ++i) {
        t_atom device;
        atom_setsym(&device, devices[i]);
        char* text = nullptr;
        int32_t size = 0;
        atom_gettext(1, &device, &size, &text, 0);
        object_post(sym::dsp->thing, "%s: %s", name->name, text);
        sysmem_freeptr(text);
    }
    object_free(placeholder);
}

}

bool is_driver_name(t_symbol* name) { return find_driver_class(name) != nullptr; }

t_audiodriver* make_driver(t_symbol* name, t_symbol* device)
{
    auto* c = find_driver_class(name);
    if (!c)
        return nullptr;
    t_atom argument;
    atom_setsym(&argument, device ? device : sym::empty);
    return static_cast<t_audiodriver*>(object_new_typed(class_namespace(c), name, device ? 1 : 0, &argument));
}

DriverChoice::DriverChoice() { read(); }

void DriverChoice::choose(t_symbol* name, t_symbol* device)
{
    if (name != m_name || device != m_device) {
        release_driver();
        m_name = name;
        m_device = device;
        write();
    }
    driver();
}

void DriverChoice::set_buffer_size(int32_t size)
{
    if (std::exchange(m_buffer_size, size) != size)
        write();
}

t_audiodriver* DriverChoice::driver()
{
    if (m_driver)
        return m_driver;
    m_driver = make_driver(m_name, m_device);
    if (m_driver)
        restore_options();
    return m_driver;
}

void DriverChoice::release_driver()
{
    if (!m_driver)
        return;
    keep_options();
    object_free(std::exchange(m_driver, nullptr));
}

bool DriverChoice::send(t_symbol* selector, kiv::Atoms arguments)
{
    if (!driver())
        return false;
    typedmess(m_driver, selector, int32_t(arguments.size()), arguments.data());
    keep_options();
    return true;
}

void DriverChoice::post_devices() const
{
    for (auto* known : known_drivers)
        post_devices_of(gensym(known));
    if (std::ranges::none_of(known_drivers, [&](const char* known) { return gensym(known) == name(); }))
        post_devices_of(name());
}

// ---- options --------------------------------------------------------------------------------------------------------------

void DriverChoice::restore_options()
{
    auto* receiver = gensym("#AD");
    auto* lines = binbuf_new();
    for (auto [selector, value] : m_options[m_name])
        binbuf_vinsert(lines, "ssl", receiver, selector, value);
    auto* before = std::exchange(receiver->thing, m_driver);
    binbuf_eval(lines, 0, nullptr, nullptr);
    receiver->thing = before;
    object_free(lines);
}

void DriverChoice::keep_options()
{
    auto* lines = binbuf_new();
    object_method(m_driver, gensym("saveprefs"), lines);
    Options options;
    t_atom atom, before {};
    for (int32_t type_index = 0, offset = 0; binbuf_getatom(lines, &type_index, &offset, &atom) == 0; before = atom)
        if (before.type == ATOM_SYMBOL && atom.type == ATOM_LONG)
            options.emplace_back(before.s, atom.l);
    object_free(lines);
    if (std::exchange(m_options[m_name], options) != options)
        write();
}

// ---- the file: { "drivername", "device", "buffersize", "options": { driver: [ selector, number, ... ] } } -------------------

void DriverChoice::read()
{
    t_pathid folder;
    t_dictionary* file = nullptr;
    if (preferences_getfolder(nullptr, 0, &folder) != 0 || !path_fileexists(file_name, folder)
        || dictionary_read(file_name, folder, &file) != 0)
        return;
    t_symbol* name = nullptr;
    if (dictionary_getsym(file, gensym("drivername"), &name) == 0 && name && *name->name)
        m_name = name;
    dictionary_getdefsym(file, gensym("device"), &m_device, sym::empty);
    dictionary_getlong(file, gensym("buffersize"), &m_buffer_size);

    t_dictionary* options = nullptr;
    t_symbol** drivers = nullptr;
    int32_t driver_count = 0;
    if (dictionary_getdictionary(file, gensym("options"), &options) == 0)
        dictionary_getkeys(options, &driver_count, &drivers);
    for (auto* driver : std::span(drivers, size_t(driver_count))) {
        int32_t count = 0;
        t_atom* atoms = nullptr;
        dictionary_getatoms_ext(options, driver, 1, &count, &atoms);
        for (int32_t i = 0; i + 1 < count; i += 2)
            m_options[driver].emplace_back(atom_getsym(atoms + i), atom_getlong(atoms + i + 1));
    }
    sysmem_freeptr(drivers);
    object_free(file);
}

void DriverChoice::write() const
{
    t_pathid folder;
    if (preferences_getfolder(nullptr, 1, &folder) != 0)
        return;
    auto* options = dictionary_new();
    for (auto& [driver, lines] : m_options) {
        std::vector<t_atom> atoms;
        for (auto [selector, value] : lines) {
            atom_setsym(&atoms.emplace_back(), selector);
            atom_setlong(&atoms.emplace_back(), value);
        }
        if (!atoms.empty())
            dictionary_appendatoms(options, driver, int32_t(atoms.size()), atoms.data());
    }
    auto* file = dictionary_new();
    dictionary_appendsym(file, gensym("drivername"), m_name);
    dictionary_appendsym(file, gensym("device"), m_device);
    dictionary_appendlong(file, gensym("buffersize"), m_buffer_size);
    dictionary_appenddictionary(file, gensym("options"), options);
    dictionary_write(file, file_name, folder);
    object_free(file);
}
