#include "objects/midi/midi_box.h"

#include <kiv/post.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"

// Whether this is an argument such as "#1" that the patcher did not fill in.
static bool is_unfilled(const t_atom& a) { return a.type == ATOM_SYMBOL && name_of(a.s)[0] == '#' && is_digit(name_of(a.s)[1]); }

bool read_midi_arguments(kiv::Atoms atoms, bool is_input, const char* class_name, MidiArguments& arguments)
{
    if (!atoms.empty() && atoms[0].type == ATOM_SYMBOL) {
        bool is_name = !is_unfilled(atoms[0]);
        if (is_name)
            arguments.port = find_midi_port(atom_getsym(&atoms[0]), is_input);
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
    t_object *patcher = nullptr, *host = nullptr;
    object_obex_lookup(x, sym::hash_P, &patcher);
    if (is_object(patcher))
        object_obex_lookup(patcher, sym::pluginterface, &host);
    return is_object(host) && object_attr_getlong(host, sym::plugcontext) == 1 ? host : nullptr;
}

MidiBox::MidiBox(bool is_input, PortMenu menu)
    : m_is_input(is_input)
    , m_menu(menu)
    , m_host(host_of(this))
{
    sysmidi_openports();
}

MidiPort* MidiBox::port()
{
    auto* port = m_port.load(std::memory_order_acquire);
    if (port && !is_midi_port(port)) [[unlikely]]      // the port has gone; a box outside a patcher gets no notice
        port_deleted(port);
    else if (port || !is_object(m_host)) [[likely]]
        return port;
    else if (auto* found = reinterpret_cast<t_object*>(object_method(m_host, m_is_input ? sym::midiinport : sym::midioutport));
             is_midi_port(found))
        m_port = static_cast<MidiPort*>(found);
    return m_port;
}

void MidiBox::set_port(MidiPort* port, int32_t abbreviation, bool is_named)
{
    if (m_host)
        return;
    m_abbreviation = abbreviation;
    m_has_named_port = is_named;
    m_port.store(port, std::memory_order_release);
}

void MidiBox::choose_port(t_symbol* name)
{
    if (auto found = find_midi_port(name, m_is_input); found.is_found)
        set_port(found.port, found.abbreviation, true);
}

void MidiBox::show_menu()
{
    auto* chosen = port();
    if (!m_host && sysmidi_portpopup(m_menu, chosen, m_is_input))
        set_port(chosen, m_abbreviation, chosen != nullptr);
}

void MidiBox::enumerate(int32_t* count, t_symbol*** items) { sysmidi_portmenuitems(m_menu, port(), m_is_input, count, items); }

void MidiBox::choose_item(int32_t item)
{
    auto* chosen = midi_port_of_item(m_menu, item, m_is_input);
    if (chosen || (m_menu == PortMenu::ALL && item == 1))
        set_port(chosen, m_abbreviation, chosen != nullptr);
}

void MidiBox::port_deleted(t_sysmidi_port* port)
{
    if (!port || m_port != port)
        return;
    auto* other = m_abbreviation ? midi_port_with_abbreviation(m_abbreviation, m_is_input) : nullptr;
    m_port = m_host ? nullptr : other ? other : midi_port_at(0, m_is_input);
}
