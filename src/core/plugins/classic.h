// The older way to describe a class (kiv/classic.h): while a plug-in's main runs, what it says with setup and addmess is
// gathered, and becomes a class afterwards.
#pragma once

#include <kiv/classic.h>

#include <vector>

#include "core/classes/class.h"
#include "core/plugins/plugin_context.h"

// Open while a main runs; its end registers the class. The classes that the main registers itself need nothing from here
// but the aliases.
class ClassicContext : public PluginContext {
public:
    ClassicContext(t_symbol* class_name, t_symbol* file_name, int16_t path);
    ~ClassicContext();
    ClassicContext(const ClassicContext&) = delete;
    ClassicContext& operator=(const ClassicContext&) = delete;

    t_messlist* make_class(const t_messlist& create, t_method free, int32_t size);
    void set_names(t_symbol* class_name, t_symbol* file_name);
    void refuse() { m_is_refused = true; }

    std::vector<t_messlist> entries;
    std::vector<t_symbol*> aliases;

private:
    t_class* finished_class();

    Class* m_class = nullptr;
    t_symbol* m_class_file_name = nullptr;
    bool m_is_refused = false;
    PluginContext* m_outer;
};

// Makes the object whose messages are the constructors of the older classes, under their names, and binds it to "#N".
void make_object_maker();

void symobject_initclass();

inline bool is_standalone = false;      // the program carries its document with it
