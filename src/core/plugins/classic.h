// The older way to describe a class (kiv/classic.h): while a plug-in's main runs, what it says with setup and addmess is
// gathered, and becomes a class afterwards.
#pragma once

#include <kiv/classic.h>

#include <string_view>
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
    t_class* finish(t_messlist** ident);      // once; null without a class

    std::vector<t_messlist> entries;
    std::vector<t_symbol*> aliases;
    bool takes_constructor = true;
    t_messlist* constructor_entry = nullptr;      // gets the constructor too
    bool is_begun_by_call = false;

private:
    t_class* finished_class(bool is_wanted);

    Class* m_class = nullptr;
    t_symbol* m_class_file_name = nullptr;
    bool m_is_refused = false;
    bool m_is_finished = false;
    PluginContext* m_outer;
};

// The file's name without the folder and the suffix of plug-ins.
t_symbol* name_of_plugin_file(std::string_view path);

// Makes the object whose messages are the constructors of the older classes, under their names, and binds it to "#N".
void make_object_maker();

void symobject_initclass();

inline bool is_standalone = false;      // the program carries its document with it
