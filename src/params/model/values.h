// How a value travels between a parameter and its box. From the box it becomes the automation value and is reported to the
// host; from the host it is combined with the modulation and written to the box. Event contexts tell the two directions apart
// on each thread, so that neither feeds the other.
#pragma once

#include "params/model/parameter.h"

// The variants of the event contexts of the kind EVENTCONTEXT_REMOTE.
enum {
    CONTEXT_NONE,
    CONTEXT_REPORTING = 2305,      // a value from the box goes to the parameter
    CONTEXT_WRITING,               // the parameter writes the box's "valueof"
    CONTEXT_IN_BOX,                // the parameter calls the box's "setvalueof"
    CONTEXT_RESTORING_PRESET,      // its object is the plug device
    CONTEXT_SETTING_FILE
};

int32_t parameter_context(const t_param_object* p);      // one of the first four; only the innermost context counts
bool is_restoring_preset(t_object* plug_device);

// While this lives, the thread is setting the parameter's value for one of the exported functions.
class ValueSetting {
public:
    ValueSetting(t_param_object* p, bool is_from_box, bool reports);
    ~ValueSetting();
    ValueSetting(const ValueSetting&) = delete;
    ValueSetting& operator=(const ValueSetting&) = delete;

    static ValueSetting* of(const t_param_object* p);      // the thread's innermost one, or null
    static bool comes_from_box(const t_param_object* p) { return of(p) && of(p)->in_value_set; }

    const bool in_value_set;      // the value is the box's own: it is applied at once, and not written back
    const bool value_set_notify;
    double cached_value = 0;      // what would have been written to the box

private:
    t_param_object* m_parameter;
    ValueSetting* m_outer;
};

// ---- values.cpp -----------------------------------------------------------------------------------------------------
int32_t get_box_value(t_param_object* p, int32_t* argc, t_atom** argv);      // the accessors of the box's "valueof"
int32_t set_box_value(t_param_object* p, kiv::Atoms atoms);
double box_number(t_param_object* p);
void set_owner_value(t_param_object* p, const SharedValue& value);      // as a message to "valueof" would; null does nothing

void write_to_box(t_param_object* p, double linear);
void apply_value(t_param_object* p, double linear);      // writes to the box, and notifies the parameter's listeners
void report_change(t_param_object* p, double linear);
void take_modified_value(t_param_object* p);
void keep_stored_value(t_param_object* p, std::span<const t_atom> atoms);

// ---- timing.cpp: times are those of the parameter's scheduler, in milliseconds --------------------------------------
double parameter_time(t_param_object* p);
void param_object_update(t_param_object* p, bool force, double time);
void param_object_deferredupdate(t_param_object* p);
void param_object_updateclock(void* p);
void notify_automation_clients(t_param_object* p, t_automation_notice* notice);
void notify_modulation_clients(t_param_object* p, t_modulation_notice* notice);

// Counts as an update in progress: no other begins, and the hub doesn't report the value back to the host.
class Updating {
public:
    explicit Updating(t_param_object* p)
        : m_parameter(p)
    {
        ++p->busy;
    }
    ~Updating() { --m_parameter->busy; }
    Updating(const Updating&) = delete;
    Updating& operator=(const Updating&) = delete;

private:
    t_param_object* m_parameter;
};
