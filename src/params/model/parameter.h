// The parameter of one box ("param_object"). The main thread changes its settings, while a host's thread may move its value:
// so each setting is atomic, the ramps and lists lie under a leaf lock, and a freed parameter stays readable as long as an
// event context is open. Whoever calls its box must expect box, parameter and hub to be gone afterwards.
#pragma once

#include <kiv/box.h>
#include <kiv/clock.h>
#include <kiv/jbox.h>
#include <kiv/parameter.h>
#include <kiv/queue.h>

#include <atomic>
#include <mutex>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "params/model/kept_value.h"
#include "params/model/ramp.h"
#include "params/model/range.h"

struct t_param_hub;

enum { VISIBILITY_AUTOMATED, VISIBILITY_STORED_ONLY, VISIBILITY_HIDDEN };
enum { MODULATION_NONE, MODULATION_UNIPOLAR, MODULATION_BIPOLAR, MODULATION_ADDITIVE, MODULATION_ABSOLUTE };
enum {
    UNIT_INTEGER,
    UNIT_FLOAT,
    UNIT_TIME,
    UNIT_HERTZ,
    UNIT_DECIBEL,
    UNIT_PERCENT,
    UNIT_PAN,
    UNIT_SEMITONES,
    UNIT_NOTE,
    UNIT_CUSTOM,
    UNIT_NATIVE
};

// Of "parameter_bogus". A placeholder keeps the name of a box that has gone, for the box that undo or "replace" makes next; after
// a deletion it also hands on the settings.
enum { BOGUS_LIVE, BOGUS_INACTIVE, BOGUS_DELETED, BOGUS_REPLACED };

constexpr size_t parameter_text_size = 256;

struct t_param_object : kiv::Object {
    template<class T> using Atomic = std::atomic<T>;

    static t_param_object* create(t_object* owner) { return kiv::make<t_param_object>(owner); }
    explicit t_param_object(t_object* owner);
    ~t_param_object() { object_free(update_clock); }
    void closed();
    void notify(t_symbol*, t_symbol* message, void* sender, void* data);

    bool is_numeric() const { return type < PARAMETER_BLOB; }
    bool is_placeholder() const { return !owner; }
    bool is_automated() const { return is_numeric() && index >= 0 && invisible == VISIBILITY_AUTOMATED; }
    bool is_stored() const;      // by the hub, not through the host's automation
    int32_t reported_modmode() const;
    ParameterRange range() const;
    t_jbox* box() const;      // the owner, or the object box that holds it

    template<class T> T read(T t_param_object::*guarded) const
    {
        std::lock_guard hold(lock);
        return this->*guarded;
    }

    template<class T> void write(T t_param_object::*guarded, T value)
    {
        std::lock_guard hold(lock);
        std::swap(this->*guarded, value);
    }

    // ---- surroundings -----------------------------------------------------------------------------------------------
    Atomic<t_object*> owner;
    Atomic<t_attribute*> valueof_attr = nullptr;      // the owner's, while parameter mode is on
    Atomic<t_param_hub*> hub = nullptr;               // once the parameter is registered
    Atomic<bool> initialized = false;                 // it is registered under its present name
    Atomic<bool> in_abstraction = false;
    bool is_copy = false;      // pasted or duplicated
    Atomic<uint8_t> enabled = 0;
    Atomic<int32_t> bogus = BOGUS_LIVE;
    t_symbol* box_path = sym::empty;      // of a placeholder's box
    bool setting_varname = false;
    kiv::QueueElement load_qelem;

    // ---- settings, under the names of their attributes --------------------------------------------------------------
    Atomic<int32_t> type = PARAMETER_FLOAT, order = 0, index = -1, modmode = MODULATION_NONE, unitstyle = UNIT_NATIVE, steps = 0;
    Atomic<int32_t> automation_state = 0, mapping_index = 0, enum_count = 0;
    Atomic<uint8_t> type_enable = 0, linknames = 0, initial_enable = 0, initial_editable = 1, defer = 0, focus = 0, dirty = 0;
    Atomic<uint8_t> invisible = VISIBILITY_AUTOMATED;
    Atomic<double> mmin = 0, mmax = 127, lmin = 0, lmax = 127, modmin = 0, modmax = 127, exponent = 1, speedlim = 1;
    Atomic<t_symbol*> longname = sym::empty, shortname = sym::empty, units = sym::empty, info = sym::empty;
    Atomic<t_symbol*> annotation_name = sym::empty;
    Atomic<t_symbol*> assignment_text_midi = sym::empty, assignment_text_key = sym::empty, assignment_text_macro = sym::empty;
    Atomic<t_symbol*> fileref_path = sym::empty, fileref_displaypath = sym::empty, fileref_displayname = sym::empty;

    // ---- the value --------------------------------------------------------------------------------------------------
    Atomic<double> lval = 0;       // linear, with modulation
    Atomic<int32_t> busy = 0;      // updates in progress
    Atomic<int32_t> autoclient_count = 0;
    Atomic<bool> accept_during_restore = true;
    Atomic<bool> initial_applied = false;      // or the parameter came back with the value that it had
    Atomic<bool> is_on_ramp_list = false;
    Atomic<t_clock*> update_clock = nullptr;      // retries an update that the limit held back
    kiv::QueueElement update_qelem;
    char text[parameter_text_size];      // the host's last question for a value's text

    // ---- guarded by the lock ----------------------------------------------------------------------------------------
    mutable std::mutex lock;
    std::vector<t_symbol*> enum_values;
    SharedValue initial;
    SharedValue stored_value;
    Ramp automation;
    Ramp modulation;
    std::optional<double> last_update_time;
    bool pending_update = false;      // a ramp has moved since the last update
};

inline t_param_object* as_parameter(const void* x)      // null for anything else
{
    auto* object = static_cast<t_object*>(const_cast<void*>(x));
    return x && object_class(x) == kiv::class_of<t_param_object> ? static_cast<t_param_object*>(object) : nullptr;
}

t_param_object* parameter_of(void* box_object);      // also while parameter mode is off
t_param_object* enabled_parameter_of(void* box_object);
t_object* plug_device_of(void* box_object);      // of its top-level patcher, or null
bool is_host_ostrin();
using RestoringPlace = std::pair<int32_t, std::string_view>;      // the order, then the long name
RestoringPlace restoring_place(const t_param_object* p);
bool is_restored_before(const t_param_object* a, const t_param_object* b);      // for threads that can't meet a change of places

// ---- settings.cpp ---------------------------------------------------------------------------------------------------
void add_parameter_settings(t_class* c);
void set_parameter_range(t_param_object* p, double low, double high);

// ---- units.cpp ------------------------------------------------------------------------------------------------------
void parameter_value_to_text(t_param_object* p, double linear, char* text);      // of parameter_text_size bytes
double parameter_text_to_value(t_param_object* p, const char* text);
std::string parameter_unit(const t_param_object* p);      // what stands behind a small number, as "ms"

// ---- box_setup.cpp and tester.cpp -----------------------------------------------------------------------------------
void set_parameter_hooks();
void param_tester_initclass();
