// MIDI ports and the drivers behind them. The system knows no hardware: a driver is a plug-in in the folder
// "mididrivers" that makes its ports here, hands in what arrives, and is called for what goes out. Ports are made and
// deleted on the main thread; sysmidi_enqbigpacket may be called on any.
#pragma once

#include <kiv/object.h>

typedef struct t_sysmidi_driver t_sysmidi_driver;

// A port is an object, so whoever kept one can ask whether it is still there. The system's own state lies behind these
// fields: only sysmidi_createport makes one, and only sysmidi_deletemarked frees it.
typedef struct t_sysmidi_port t_sysmidi_port;

#ifdef __cplusplus
struct t_sysmidi_port : t_object {
#else
struct t_sysmidi_port {
    t_object ob;
#endif
    t_symbol* name;
    t_sysmidi_driver* driver;
    int32_t reference;      // the driver's own number, shown in the list of ports
    int32_t id;
    int16_t abbreviation;      // 1 to 26 for "a" to "z", or 0
    int16_t offset;            // the port has the channels offset + 1 to offset + 16
    char enabled;
    char dynamic;      // made on request
    char saved;        // its settings are kept in the preferences
    char deleted;      // goes with the next sysmidi_deletemarked
    char chosen;       // the user has set its letter and channels, maybe long ago: a driver leaves them as they are
    t_word data1;      // for the driver's own use; a port is found by data1
    t_word data2;
    t_word data3;
};

// What a driver's object begins with. Its class answers "mididriverinfo", where it sets `available`, and "setup" (the
// MIDI system's object), where it makes its ports; then "openports", "portenable" (port, whether it was enabled),
// "setupdialog", "saveprefs" (symbol, text) and "stop". One that makes ports on request answers "createinport",
// "createoutport" (name, driver's name) and "deleteinport", "deleteoutport" (port, is_input, int32_t* agreed). A port can be made
// at any time. What the user has set for one of the same name is then set already.
#ifdef __cplusplus
struct t_sysmidi_driver : t_object {
#else
struct t_sysmidi_driver {
    t_object ob;
#endif
    t_symbol* name;
    char available;
    // Sends 1 to 3 bytes, on the thread of whoever sends.
    void (*write)(t_sysmidi_driver* x, t_sysmidi_port* port, int32_t count, int32_t byte1, int32_t byte2, int32_t byte3);
    // Called after each packet that the scheduler has taken from the port; may be null.
    void (*taken)(t_sysmidi_driver* x, t_sysmidi_port* port);
};

enum { MIDI_PORT_ENABLED = 1, MIDI_PORT_DYNAMIC = 2, MIDI_PORT_SAVED = 4 };

KIV_BEGIN

t_sysmidi_port* sysmidi_createport(
    int32_t id, int32_t reference, t_symbol* name, void* driver, int32_t is_input, int32_t flags) noexcept;
void sysmidi_deletemarked(int32_t is_input) noexcept;
int32_t sysmidi_uniqueid(void) noexcept;

// One packet is one message, or a further part of a long system-exclusive one. The stamp is the scheduler's time; without
// one, the time at which the packet is taken. Packets that don't fit into the queue are dropped.
void sysmidi_enqbigpacket(t_sysmidi_port* port, const uint8_t* bytes, double stamp, int32_t length, int32_t no_stamp) noexcept;

int32_t sysmidi_numinports(void) noexcept;
int32_t sysmidi_numoutports(void) noexcept;
t_symbol* sysmidi_indextoname(int32_t index, int32_t is_input) noexcept;
t_sysmidi_port* sysmidi_idtoport(int32_t id, int32_t is_input) noexcept;
t_sysmidi_port* sysmidi_nametoport(t_symbol* name, int32_t is_input) noexcept;
t_sysmidi_port* sysmidi_data1toport(t_word data1, int32_t is_input) noexcept;
t_word sysmidi_iterate(t_word (*function)(void* port, void* argument), void* argument, int32_t is_input) noexcept;

KIV_END
