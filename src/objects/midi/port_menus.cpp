#include <kiv/memory.h>
#include <kiv/post.h>
#include <kiv/sysmenu.h>
#include <kiv/translation.h>

#include <algorithm>
#include <string>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "objects/midi/midi_system.h"
#include "system/desktop/input_state.h"
#include "system/desktop/sysmenu.h"

static constexpr const char* all_devices = "All Devices by Channel";

static std::vector<MidiPort*> ports_of(bool is_input)
{
    std::vector<MidiPort*> ports;
    for (int32_t i = 0; auto* port = midi_port_at(i, is_input); ++i)
        ports.push_back(port);
    return ports;
}

// ---- menus ---------------------------------------------------------------------------------------------------------------

static int32_t first_port_item(PortMenu menu) { return menu == PortMenu::ALL ? 3 : 1; }

void sysmidi_portmenuitems(PortMenu menu, const MidiPort* current, bool is_input, int32_t* count, t_symbol*** items)
{
    auto ports = ports_of(is_input);
    *count = 0;
    *items = nullptr;
    if (ports.empty())
        return;
    auto marked = [](bool is_marked, const char* text) { return gensym(is_marked ? ('!' + std::string(text)).c_str() : text); };
    std::vector<t_symbol*> texts { sym::minus_sign };
    if (menu == PortMenu::ALL) {
        texts.push_back(marked(!current, str_tr(all_devices)));
        texts.push_back(sym::minus_sign);
    }
    for (auto* port : ports)
        texts.push_back(marked(port == current, port->name->name));
    *items = static_cast<t_symbol**>(sysmem_newptr(texts.size() * sizeof(t_symbol*)));
    if (!*items)
        return;
    std::ranges::copy(texts, *items);
    *count = int32_t(texts.size());
}

MidiPort* midi_port_of_item(PortMenu menu, int32_t item, bool is_input)
{
    return midi_port_at(item - first_port_item(menu), is_input);
}

// Shows the menu of ports, with the ticked item under the mouse.
bool sysmidi_portpopup(PortMenu kind, MidiPort*& current, bool is_input)
{
    constexpr int32_t menu_id = 19378, half_width = 50, all_devices_id = 1;
    auto ports = ports_of(is_input);
    if (ports.empty())
        return false;
    auto* menu = sysmenu_new(menu_id, "");
    if (kind == PortMenu::ALL) {
        sysmenu_appenditem(menu, str_tr(all_devices));
        sysmenu_cmdid_set(menu, all_devices_id, all_devices_id);
        sysmenu_appendseparator(menu);
    }
    int32_t first = first_port_item(kind), item = first;
    for (auto* port : ports) {
        sysmenu_appenditem(menu, port->name->name);
        sysmenu_cmdid_set(menu, item, item);
        ++item;
    }
    int32_t index = midi_port_index(current, is_input);
    int32_t ticked = index < 0 ? 1 : first + index;
    sysmenu_checkitem(menu, ticked, 1);
    auto mouse = input_hooks.state();
    int32_t chosen = sysmenu_popup_over_item(menu, ticked, mouse.x - half_width, mouse.y) & 0x7FFF;
    sysmenu_dispose(menu);
    if (chosen == 0)
        return false;
    current = midi_port_of_item(kind, chosen, is_input);      // it may have gone while the menu was open
    return true;
}

// ---- the list that the user can ask for ------------------------------------------------------------------------------------

static void list_ports(const char* title, bool is_input)
{
    post("%s", title);
    int32_t number = 0;
    for (auto* port : ports_of(is_input))
        post(" %d -- %s (%s) %c %d %d %d", ++number, port->name->name, is_object(port->driver) ? port->driver->name->name : "",
            port->abbreviation ? port->abbreviation + 'a' - 1 : '-', port->reference, port->id, port->offset);
}

void sysmidi_listports()
{
    list_ports("input ports", true);
    list_ports("output ports", false);
}
