#include <kiv/attribute.h>
#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/scheduler.h>

#include <algorithm>
#include <cmath>

#include "core/atoms/atom.h"
#include "files/preferences/preferences.h"
#include "system/events/main_queue.h"
#include "system/scheduler/scheduler.h"
#include "system/scheduler/systimer.h"

using kiv::accessor::answer;

namespace {

// The preferences whose values are stored here.
struct {
    const char* name;
    const char* type;
    const char* label;
    const char* category;
    const char* style;
    const char* value;
} constexpr stored[] = {
    { "fixwidthonfontchange", "long", "Fix Width on Font Change", "Font", "onoff", "1" },
    { "fixwidthratio", "float32", "Fix Width Ratio", "Font", nullptr, "1." },
    { "autoboxedit_patching", "long", "Edit New Objects while Patching", "Patching", "onoff", "0" },
    { "autoboxedit_presentation", "long", "Edit New Objects in Presentation", "Patching", "onoff", "0" },
    { "selecttextonclick_patching", "long", "Select Text on Click while Patching", "Patching", "onoff", "0" },
    { "selecttextonclick_presentation", "long", "Select Text on Click in Presentation", "Patching", "onoff", "0" },
    { "savedialogshowsfilelocation", "long", "Save Dialogs Show the File's Location", "Files", "onoff", "0" },
    { "layoutbubbles", "long", "Layout Bubbles", "Assistance", "onoff", "1" },
    { "assistance", "long", "Assistance Bubbles", "Assistance", "onoff", "1" },
    { "probeenable", "long", "Signal Probe", "Assistance", "onoff", "0" },
    { "system_fontname", "symbol", "System Font", "Font", "font", "Arial" },
    { "nativetextrendering", "long", "Native Text Rendering", "Font", "onoff", "0" },
    { "allwindowsactive", "long", "All Windows Active", "Windows", "onoff", "0" },
    { "kivatstartup", "long", "Kiv Window at Startup", "Windows", "onoff", "1" },
    { "disablewindowanimation", "long", "Disable Window Animation", "Windows", "onoff", "0" },
    { "export_dpi", "long", "Image Export Resolution (dpi)", "Files", nullptr, "72" },
    { "gridshowdefault", "long", "Show Grid in New Patchers", "Patching", "onoff", "0" },
    { "gridsnapdefault", "long", "Snap to Grid in New Patchers", "Patching", "onoff", "0" },
    { "enablerefresh", "long", "Redraw while Patchers Run", "Scheduler", "onoff", "1" },
    { "segpatchcords", "long", "Segmented Patch Cords", "Patching", "onoff", "0" },
    { "buttonfirst", "long", "Show a Button before the Circular Menu", "Patching", "onoff", "0" },
    { "bigwheel", "long", "Large Circular Menu", "Patching", "onoff", "0" },
    { "helpinlockedpatchers", "long", "Help in Locked Patchers", "Patching", "onoff", "0" },
    { "autofixwidth", "long", "Fix Width while Typing", "Patching", "onoff", "1" },
    { "autocompletion", "long", "Complete while Typing", "Patching", "onoff", "1" },
    { "patcher_boxfadetime", "long", "Box Fade Time (ms)", "Patching", nullptr, "200" },
    { "patcher_scrollanimatetime", "long", "Scroll Animation Time (ms)", "Patching", nullptr, "200" },
    { "box_inactiveselectioncolor", "atom", "Box Select-Highlight Color", "Patching", "rgba", "0.827451 0.827451 0.827451 0.5" },
    { "box_activeselectioncolor", "atom", "Box Select-Highlight Color (Active)", "Patching", "rgba",
        "0.529412 0.807843 0.921569 0.5" },
    { "assistance_bgcolor", "atom", "Assistance Background Color", "Assistance", "rgba", "0. 0. 0. 0.55" },
    { "assistance_textcolor", "atom", "Assistance Text Color", "Assistance", "rgba", "1. 1. 1. 1." },
    { "snaptoobjectsdefault", "long", "Snap to Objects in New Patchers", "Patching", "onoff", "1" },
};

// The preferences that are also attributes of the kiv object.
struct {
    const char* name;
    const char* type;
    const char* label;
    const char* category;
} constexpr aliases[] = {
    { "setmixerlatency", "float64", "Mixer Latency (ms)", "Mixer" },
    { "setmixerramptime", "float64", "Mixer Ramp Time (ms)", "Mixer" },
    { "setmixerparallel", "long", "Mixer Parallel Processing", "Mixer" },
    { "setmixergbitmode", "long", "Mixer Crossfade", "Mixer" },
    { "setusedynamicdocs", "long", "Use Dynamic Documentation", "Files" },
    { "setopenkivzip", "long", "Open Unpacked Project Archives", "Files" },
    { "setscrollbarmode", "long", "Show Scroll Bars", "Interface" },
    { "setresolvealias", "long", "Resolve Aliases", "Files" },
    { "seteventinterval", "long", "Event Interval (ms)", "Scheduler" },
};

// Files and scripts may name these, but the user would change them in vain.
constexpr const char* read_by_nothing[] = { "kivatstartup", "disablewindowanimation", "assistance_bgcolor", "setmixerlatency",
    "setmixerramptime", "setmixerparallel", "setmixergbitmode", "setresolvealias" };

// A preference that is a number in a variable. As a rule -1 leaves the variable as it is, and it never goes below a minimum.
template<auto& Variable> int32_t get_number(int32_t* argc, t_atom** argv) { return answer(Variable.load(), argc, argv); }
template<auto& Variable, int Least, bool PassesMinusOne = true> int32_t set_number(int32_t argc, t_atom* argv)
{
    if (argc < 1)
        return -1;
    auto value = atom_as<decltype(Variable.load())>(*argv);
    if (value != -1 || !PassesMinusOne)
        Variable = std::max(value, decltype(value)(Least));
    return 0;
}

template<auto Throttle> int32_t get_throttle(int32_t* argc, t_atom** argv)
{
    int32_t value = 0;
    Throttle(-1, &value);
    return answer(value, argc, argv);
}
// A throttle below 1 would let nothing run, and from the saved preferences it would do so at every start.
template<auto Throttle> int32_t set_throttle(int32_t argc, t_atom* argv)
{
    int32_t old_value = 0;
    if (argc > 0 && atom_getlong(argv) != -1)
        Throttle(std::max(atom_getlong(argv), 1), &old_value);
    return argc > 0 ? 0 : -1;
}

int32_t get_refresh_rate(int32_t* argc, t_atom** argv) { return answer(float(1000 / redraw_interval), argc, argv); }
int32_t set_refresh_rate(int32_t argc, t_atom* argv)
{
    float rate = argc > 0 ? atom_getfloat(argv) : 0;
    if (rate > 0 && std::isfinite(rate))
        redraw_interval = 1000.0 / rate;
    return rate > 0 ? 0 : -1;
}

int32_t get_stopping(int32_t* argc, t_atom** argv) { return answer(is_stopping_disabled.load(), argc, argv); }
int32_t set_stopping(int32_t argc, t_atom* argv)
{
    is_stopping_disabled = argc > 0 && atom_getlong(argv) != 0;
    return 0;
}

struct {
    const char* name;
    const char* type;
    const char* label;
    const char* category;
    t_preference_getter getter;
    t_preference_setter setter;
} constexpr scheduling[] = {
    { "setinterval", "float32", "Scheduler Interval (ms)", "Scheduler", get_number<timer_period>,
        set_number<timer_period, 1, false> },
    { "setslop", "float32", "Scheduler Slop (ms)", "Scheduler", get_number<scheduler_slop>, set_number<scheduler_slop, 0> },
    { "setpollthrottle", "long", "Poll Throttle", "Scheduler", get_throttle<sched_setpollthrottle>,
        set_throttle<sched_setpollthrottle> },
    { "setqueuethrottle", "long", "Queue Throttle", "Scheduler", get_throttle<sched_setqueuethrottle>,
        set_throttle<sched_setqueuethrottle> },
    { "setsysqelemthrottle", "long", "Redraw Queue Throttle", "Scheduler", get_number<redraw_throttle>,
        set_number<redraw_throttle, 1> },
    { "refreshrate", "float32", "Refresh Rate (Hz)", "Scheduler", get_refresh_rate, set_refresh_rate },
    { "disableschedstop", "long", "Disable Scheduler Stopping", "Debugging", get_stopping, set_stopping },
};

}

void preferences_definecore(t_class* kiv_class)
{
    preferences_setclass(kiv_class);
    for (auto& p : stored)
        preferences_definestored(p.name, p.type, p.label, p.style, p.category, p.value);
    for (auto& p : scheduling)
        preferences_define(p.name, p.type, p.label, nullptr, p.category, 0, p.getter, p.setter, 0);
    for (auto& p : aliases)
        preferences_definealias(p.name, p.type, p.label, p.category, p.name + 3);      // without "set"
    for (auto* name :
        { "setmixerparallel", "setmixergbitmode", "setusedynamicdocs", "setopenkivzip", "setresolvealias", "disableschedstop" })
        class_attr_describe(kiv_class, name, { .style = "onoff" });
    for (auto* name : read_by_nothing)
        class_attr_describe(kiv_class, name, { .marks = "invisible" });
    class_attr_describe(
        kiv_class, "setscrollbarmode", { .style = "enumindex", .choices = "Dynamically Always \"System Default\"" });
}

void preferences_setdefaults()
{
    for (auto& p : stored)
        if (auto* kiv = sym::kiv->thing)
            object_attr_setparse(kiv, gensym(p.name), p.value);
}
