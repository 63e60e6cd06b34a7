#include "objects/midi/midi_box.h"

#include <kiv/post.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/extra.h"

// Whether this is an argument such as "#1" that the patcher did not fill in.
static bool is_unfilled(const t_atom& a) { return a.type == ATOM_SYMBOL && name_of(a.s)[0] == '#' && is_digit(name_of(a.s)[1]); }

bool read_midi_arguments(kiv::Atoms atoms, bool is_input, const char* class_name, MidiArguments& arguments)
{
    sysmidi_openports();
    if (!atoms.empty() && atoms[0].type == ATOM_SYMBOL) {
        bool is_name = !is_unfilled(atoms[0]);
        if (is_name)
            arguments.port = find_midi_port(arguments.name = atom_getsym(&atoms[0]), is_input);
        else if (atoms.size() >= 3)
            arguments.port.port = midi_port_with_id(1, is_input);
        if (is_name || atoms.size() >= 3)
            atoms = atoms.subspan(1);
    }
    arguments.count = atoms.size();
    for (size_t i = 0; i < std::min(atoms.size(), std::size(arguments.numbers)); ++i) {
        if (atoms[i].type != ATOM_LONG && !is_unfilled(atoms[i])) {
            error("%s: bad argument", class_name);
            return false;
        }
        arguments.numbers[i] = atoms[i].type == ATOM_LONG ? atoms[i].l : 1;
    }
    return true;
}

// The interface that a plug-in host has put into the box's patcher.
static t_object* host_of(t_object* x)
{
    t_object* host = nullptr;
    object_obex_lookup(patcher_around(x), sym::pluginterface, &host);
    return is_object(host) && object_attr_getlong(host, sym::plugcontext) == 1 ? host : nullptr;
}

MidiBox::MidiBox(bool is_input, PortMenu menu, const MidiArguments& arguments)
    : m_is_input(is_input)
    , m_menu(menu)
    , m_abbreviation(arguments.port.abbreviation)
    , m_host(host_of(this))
{
    give({ .name = arguments.name }, nullptr);
}

MidiPort* MidiBox::port()
{
    auto* port = m_port.load(std::memory_order_acquire);
    if (port && !is_midi_port(port)) [[unlikely]]
        port_deleted(port);      // a box outside a patcher gets no notice
    else if (int32_t offset = m_offset.load(std::memory_order_relaxed); port && offset != none && offset != port->offset)
        [[unlikely]]
        m_is_away = true;      // the channels have become another port's
    if (m_is_away.load(std::memory_order_relaxed)) [[unlikely]]
        look_again();
    if (!m_port && is_object(m_host)) [[unlikely]]
        if (auto* found = reinterpret_cast<t_object*>(object_method(m_host, m_is_input ? sym::midiinport : sym::midioutport));
            is_midi_port(found))
            m_port = static_cast<MidiPort*>(found);
    return m_port;
}

// ---- the port that was given ---------------------------------------------------------------------------------------------

MidiBox::Given MidiBox::given()
{
    Locked lock(m_region);
    return m_given;
}

MidiBox::Found MidiBox::find(const Given& given) const
{
    for (auto* name : { given.name, given.before })
        if (auto named = name ? find_midi_port(name, m_is_input) : NamedMidiPort {}; named.is_found)
            return { named.port, true, name == given.name };
    auto* port = given.offset == none ? nullptr : midi_port_with_offset(given.offset, m_is_input);
    return { port, !given.name && (port || given.offset == none) };
}

// Within the region.
void MidiBox::take(const Found& found, MidiPort* meanwhile)
{
    m_port = found.is_given || !meanwhile ? found.port : meanwhile;
    m_is_away = !found.is_final;
}

void MidiBox::give(const Given& given, MidiPort* meanwhile)
{
    if (m_host)
        return;
    auto found = find(given);
    Locked lock(m_region);
    m_has_moved_by_itself = given.name && given.name == m_given.name;      // whatever its channel
    m_given = given;
    m_offset = given.name ? none : given.offset;
    take(found, meanwhile);
}

void MidiBox::look_again()
{
    auto wanted = given();
    auto found = find(wanted);
    Locked lock(m_region);
    if (wanted != m_given)
        return;
    take(found, m_port);
    m_has_moved_by_itself = true;
}

void MidiBox::give_offset(int32_t offset, MidiPort* meanwhile)
{
    auto wanted = given();
    wanted.offset = offset;
    give(wanted, meanwhile);
}

void MidiBox::port_deleted(t_sysmidi_port* port)
{
    if (!port || m_port != port)
        return;
    auto* other = m_abbreviation ? midi_port_with_abbreviation(m_abbreviation, m_is_input) : nullptr;
    Locked lock(m_region);
    m_port = m_host ? nullptr : other ? other : midi_port_at(0, m_is_input);
    m_is_away = !m_host && m_given != Given {};
}

// ---- what the user chooses -----------------------------------------------------------------------------------------------

// A name that no port has yet is remembered, and the one that holds is kept until then.
void MidiBox::choose_port(t_symbol* name)
{
    if (m_host)
        return;
    auto before = given();
    if (auto found = find_midi_port(name, m_is_input); found.is_found) {
        m_abbreviation = found.abbreviation;
        give({ name, before.offset }, nullptr);
    } else
        give({ name, before.offset, before.before ? before.before : before.name }, m_port);
}

// Any message may be a name, so it takes the place of none that is still awaited.
void MidiBox::choose_port_by_message(t_symbol* name, kiv::Atoms)
{
    if (!m_is_away || find_midi_port(name, m_is_input).is_found)
        choose_port(name);
}

void MidiBox::choose(const Choice& choice)
{
    m_is_enabled = choice.is_enabled;
    m_abbreviation = choice.abbreviation;
    if (choice.port != given())
        give(choice.port, nullptr);
}

void MidiBox::show_menu()
{
    auto* chosen = port();
    if (!m_host && sysmidi_portpopup(m_menu, chosen, m_is_input))
        give({ chosen ? chosen->name : nullptr, given().offset }, nullptr);
}

void MidiBox::enumerate(int32_t* count, t_symbol*** items) { sysmidi_portmenuitems(m_menu, port(), m_is_input, count, items); }

void MidiBox::choose_item(int32_t item)
{
    auto* chosen = midi_port_of_item(m_menu, item, m_is_input);
    if (chosen || (m_menu == PortMenu::ALL && item == 1))
        give({ chosen ? chosen->name : nullptr, given().offset }, nullptr);
}
