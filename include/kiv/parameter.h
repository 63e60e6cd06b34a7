// Parameters: a box publishes one value with a name, a range and a unit, so that a host can automate, store and restore it.
// Every box class with "getvalueof" and "setvalueof" gets the attribute "parameter_enable" when it is registered. While that
// is on, the box has the attribute "valueof", whose own attributes are the parameter's settings. All the parameters of a
// top-level patcher are gathered by its hub, which answers the host's messages.
#pragma once

#include <kiv/geometry.h>
#include <kiv/object.h>

// A class starts its parameters as another type than Blob by storing the address of an int32_t as its extra "paramtype".
enum { PARAMETER_FLOAT, PARAMETER_INT, PARAMETER_ENUM, PARAMETER_BLOB, PARAMETER_FILE };

// The settings that object_parameter_getinfo, _setinfo and _notify name by number.
enum {
    PARAMETER_INFO_VALUE,
    PARAMETER_INFO_TYPE,
    PARAMETER_INFO_TYPE_ENABLE,
    PARAMETER_INFO_ORDER,
    PARAMETER_INFO_LONGNAME,
    PARAMETER_INFO_SHORTNAME,
    PARAMETER_INFO_MIN,
    PARAMETER_INFO_MAX,
    PARAMETER_INFO_ENUM,
    PARAMETER_INFO_MODMODE,
    PARAMETER_INFO_MODMIN,
    PARAMETER_INFO_MODMAX,
    PARAMETER_INFO_INITIAL_ENABLE,
    PARAMETER_INFO_INITIAL,
    PARAMETER_INFO_INITIAL_EDITABLE,
    PARAMETER_INFO_UNITSTYLE,
    PARAMETER_INFO_EXPONENT,
    PARAMETER_INFO_STEPS,
    PARAMETER_INFO_SPEEDLIM,
    PARAMETER_INFO_UNITS = 20,
    PARAMETER_INFO_INFO,
    PARAMETER_INFO_FOCUS,
    PARAMETER_INFO_INVISIBLE,
    PARAMETER_INFO_AUTOMATION_VALUE,
    PARAMETER_INFO_AUTOMATION_STATE,
    PARAMETER_INFO_MODULATION_VALUE,
    PARAMETER_INFO_DIRTY,
    PARAMETER_INFO_ASSIGNMENT_MIDI,
    PARAMETER_INFO_ASSIGNMENT_KEY,
    PARAMETER_INFO_ASSIGNMENT_MACRO,
    PARAMETER_INFO_LEARNING_MODE,
    PARAMETER_INFO_FILEREF_PATH,
    PARAMETER_INFO_FILEREF_DISPLAYPATH,
    PARAMETER_INFO_FILEREF_DISPLAYNAME,
    PARAMETER_INFO_DEVICE_STATE,      // the hub's; it can't be set
    PARAMETER_INFO_DEFER,
    PARAMETER_INFO_MAPPING_INDEX
};

// What object_parameter_value_set does. A value "from the box" is not handed to the box's "setvalueof": the box keeps the
// value that comes back, and sends it itself.
enum {
    PARAMETER_SET_NORMALISED,
    PARAMETER_SET_VALUE,
    PARAMETER_READ,
    PARAMETER_SET_NORMALISED_FROM_BOX,
    PARAMETER_SET_VALUE_FROM_BOX
};

enum { PARAMETER_SOURCE_CURRENT, PARAMETER_SOURCE_AUTOMATION, PARAMETER_SOURCE_MODULATION };
enum { PARAMETER_SCALE_NORMALISED, PARAMETER_SCALE_LINEAR, PARAMETER_SCALE_CURVED };

// For class_parameter_addmethod. Each of the first three announces a function among its extra arguments.
enum {
    PARAMETER_METHOD_PRE = 1,
    PARAMETER_METHOD_POST = 2,
    PARAMETER_METHOD_OWN_DISPATCHER = 4,
    PARAMETER_METHOD_DIRECT = 0x8000
};

typedef struct t_parameter_value {
    double value;
} t_parameter_value;

// The setting that has changed, and its value. The caller frees the atoms with sysmem_freeptr.
typedef struct t_parameter_info {
    int32_t code;
    int32_t argc;
    t_atom* argv;
} t_parameter_info;

// What a hub writes into the host's automation buffer. A gesture mark has the value 1 at its beginning and 0 at its end.
enum { AUTOMATION_GESTURE_INDEX = 999999 };
typedef struct t_automation_record {
    double time;
    int32_t index;
    float value;
    char zero[16];
} t_automation_record;

// The data of the notifications "param_automate" and "param_modulate".
typedef struct t_automation_notice {
    double time;
    int32_t index;
    float value;
    double ramp;
    t_word extra;
} t_automation_notice;

typedef struct t_modulation_notice {
    double time;
    double target;
    double ramp;
    int32_t index;
    t_word extra;
} t_modulation_notice;

KIV_BEGIN

// ---- classes and objects that set themselves up -----------------------------------------------------------------------
int32_t class_parameter_init(t_class* c) noexcept;
int32_t object_parameter_init(void* x, int32_t type) noexcept;      // in the constructor
int32_t object_parameter_free(void* x) noexcept;
int32_t object_parameter_dictionary_process(void* x, t_dictionary* d) noexcept;

// A method whose value also reaches the parameter. The extra arguments are the functions that the flags announce, then the
// argument types and a 0. Without a post method the value is written to "valueof".
int32_t class_parameter_addmethod(t_class* c, t_method function, const char* selector, int32_t flags, ...) noexcept;
void parameter_default_int(void* x, int32_t value) noexcept;
void parameter_default_float(void* x, double value) noexcept;
void parameter_default_anything(void* x, t_symbol* selector, int32_t argc, t_atom* argv) noexcept;

// ---- a box's parameter ------------------------------------------------------------------------------------------------
int32_t object_parameter_is_automated(void* x) noexcept;
int32_t object_parameter_is_initialized(void* x) noexcept;      // the hub knows it by its name
int32_t object_parameter_is_plugged(void* x) noexcept;          // its patcher runs in a host
int32_t object_parameter_wants_focus(void* x) noexcept;
int32_t object_parameter_getinfo(void* x, int32_t code, int32_t* argc, t_atom** argv) noexcept;
int32_t object_parameter_setinfo(void* x, int32_t code, int32_t argc, t_atom* argv) noexcept;

// For the box's "notify": 1 when a setting of its parameter has changed. `info` may be null.
int32_t object_parameter_notify(
    void* x, t_symbol* name, t_symbol* message, void* sender, void* data, t_parameter_info* info) noexcept;

// ---- values: with `report`, a host hears that a stored value has changed ----------------------------------------------
// Returns -1 while the parameter itself is in the box's "setvalueof".
int32_t object_parameter_value_set(void* x, int32_t which, double* normalised, t_parameter_value* value, int32_t report) noexcept;
int32_t object_parameter_value_get(void* x, int32_t source, int32_t scaling, double* value) noexcept;
int32_t object_parameter_value_getvalueof(void* x, int32_t* argc, t_atom** argv) noexcept;
int32_t object_parameter_value_setvalueof(void* x, int32_t argc, t_atom* argv, int32_t report) noexcept;
int32_t object_parameter_value_changed(void* x, int32_t report) noexcept;
// These two don't call the box's "setvalueof".
int32_t object_parameter_value_setvalueof_nonotify(void* x, int32_t argc, t_atom* argv, int32_t report) noexcept;
int32_t object_parameter_value_changed_nonotify(void* x, int32_t report) noexcept;
int32_t object_parameter_current_to_initial(void* x) noexcept;

// The text of a value before the exponent; the caller frees it with sysmem_freeptr. Reading gives the value after the exponent, and
// answers -1 when the text as a whole is none. Numbers have a point in front of their decimals.
int32_t object_parameter_string_get(void* x, double value, char** text) noexcept;
int32_t object_parameter_stringtovalue(void* x, double* value, const char* text) noexcept;

// The host's items for the menu of an automated box. `capacity` is that of both arrays.
void object_parameter_contextmenu_items(void* x, int32_t* count, t_symbol** items, char* checks, int32_t capacity) noexcept;
void object_parameter_contextmenu_action(void* x, int32_t item) noexcept;

// ---- the host's side --------------------------------------------------------------------------------------------------
t_object* param_hub_get(void* top_patcher, int32_t create) noexcept;

// Colours of the host's theme, such as "surface_bg". A registered attribute takes its default from the theme; register it
// after the class.
int32_t object_parameter_color_get(void* x, t_symbol* name, t_jrgba* color) noexcept;
int32_t class_parameter_register_default_color(t_class* c, t_symbol* attribute, t_symbol* color) noexcept;

KIV_END
