// A patcher whose boxes are parameters, made from text, and the host's side of its hub:
//
//     ParameterPatcher p;
//     auto* gain = p.add("flonum", "@parameter_longname Gain @parameter_mmax 10");
//     p.load();
//     p.automate(0, 5);
#pragma once

#include <kiv/convenience.h>
#include <kiv/parameter.h>
#include <kiv/scheduler.h>

#include <filesystem>
#include <string>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "core/plugins/plugin.h"
#include "core/text/atom_text.h"
#include "patcher/box/box.h"
#include "patcher/model/patcher.h"
#include "support/support.h"

inline void load_everyday_class(const std::string& name)
{
    auto file = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "plugins" / (name + ".kve");
    if (std::filesystem::exists(file) && !class_findbyname(sym::box, gensym(name.c_str())))
        load_plugin(file.c_str(), gensym(name.c_str()));
}

inline std::string attribute_text(void* x, const std::string& name)
{
    ReceivedAtoms value([&](int32_t* argc, t_atom** argv) { object_attr_getvalueof(x, gensym(name.c_str()), argc, argv); });
    return atoms_text({ value.argv, size_t(value.argc) });
}

inline t_object* parameter_object(void* x)
{
    t_object* parameter = nullptr;
    object_obex_lookup(x, sym::_parameter, &parameter);
    return parameter;
}

struct ParameterPatcher {
    ParameterPatcher()
    {
        start_core();
        patcher = kiv::make<t_jpatcher>();
    }
    ~ParameterPatcher()
    {
        if (is_object(patcher))
            object_free(patcher);
    }

    // The dictionary of a box in parameter mode, from a text such as "slider @range 0 10" and its saved settings.
    static t_dictionary* description(const std::string& box, const std::string& settings)
    {
        load_everyday_class(box.substr(0, box.find(' ')));
        auto* d = dictionary_fromtext(("@parameter_enable 1 @kivclass " + box).c_str());
        auto* marks = dictionary_new();
        dictionary_appenddictionary(marks, sym::valueof, dictionary_fromtext(settings.c_str()));
        dictionary_appenddictionary(d, sym::saved_attribute_attributes, marks);
        return d;
    }

    t_jbox* add(const std::string& box, const std::string& settings = "")
    {
        auto* d = description(box, settings);
        auto* made = patcher->make_box(d);
        object_free(d);
        return made;
    }

    t_jbox* add_object(const std::string& text) { return static_cast<t_jbox*>(newobject_fromboxtext(text.c_str(), patcher)); }

    void load()
    {
        patcher->loadbang();
        ask("gather", 0);
        ask("swap");
    }

    t_object* hub() const { return param_hub_get(patcher, 1); }
    template<class... Args> t_word ask(const char* message, Args... args)
    {
        return object_method(hub(), gensym(message), args...);
    }

    static double now()
    {
        double time = 0;
        scheduler_gettime(nullptr, &time);
        return time;
    }
    static void wait(double milliseconds)
    {
        double until = now() + milliseconds;
        scheduler_run(scheduler_fromobject(nullptr), until);
        scheduler_settime(nullptr, until);
    }
    void automate(int32_t index, double value, double ramp = 0) { ask("setautomationvalue", index, value, now(), ramp, 0); }

    t_jpatcher* patcher;
};
