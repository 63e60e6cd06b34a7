// The placeholder for a box that could not be made: it keeps the box's position, cords and dictionary, and writes them
// back unchanged.
#include <kiv/convenience.h>
#include <kiv/uibox.h>

#include <cstdio>
#include <string_view>
#include <utility>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "files/search/object_names.h"
#include "files/search/to_documented.h"
#include "patcher/box/box.h"
#include "patcher/box/painting.h"
#include "patcher/box/to_box.h"

namespace {

void ignore(t_object*, t_symbol*, int32_t, t_atom*) { }

bool is_used_once(t_symbol* key)
{
    for (auto* each : { sym::arguments, sym::orderfront, sym::orderbefore, sym::fixwidth, sym::replaced_args })
        if (key == each)
            return true;
    return false;
}

// The object in an object box whose text makes nothing. It keeps what was there before: the dictionary of the box, which is also written
// back as long as the text is the same.
struct Nothing : kiv::Object {
    static Nothing* create(kiv::Atoms) { return kiv::make<Nothing>(); }
    void closed() { object_free(kept); }

    t_object* get_contents() { return object_retain(kept) == 0 ? kept : nullptr; }
    void set_contents(t_object* contents)
    {
        if (object_retain(contents) == 0)
            object_free(std::exchange(kept, contents));
    }

    void save(t_jbox* b, t_dictionary* d)
    {
        auto text_in = [](t_dictionary* of) {
            const char* text = "";
            dictionary_getstring(of, sym::text, &text);
            return std::string_view(text);
        };
        auto* read = object_classname_compare(kept, sym::dictionary) ? static_cast<t_dictionary*>(kept) : nullptr;
        if (!read || !dictionary_hasentry(read, sym::text) || text_in(read) != text_in(d))      // it may hold a panel's contents
            return;
        auto* others = dictionary_clone(read);
        std::vector<t_symbol*> own { sym::contents, sym::linecount, sym::presentation_linecount };
        DictionaryWalk walk(others);
        while (auto* entry = walk.next())
            if (is_used_once(entry->key) || object_attr_get(b, entry->key))
                own.push_back(entry->key);
        for (auto* key : own)
            dictionary_deleteentry(others, key);
        dictionary_copyunique(d, others);
        object_free(others);
    }

    void help_name(char* text)
    {
        auto* b = box_of(this);
        t_atom first;
        bool has_text = b && b->textatoms && atombuf_firstatom(b->textatoms, &first) == 0;
        if (!has_text)
            std::snprintf(text, 2048, "jbogus");
        else if (nametab_helpname(atom_getsym(&first), text) == 0 || !*text)
            std::snprintf(text, 2048, "%s", atom_getsym(&first)->name);
    }

    t_object* kept = nullptr;
};

class Placeholder : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_GROWBOTH;

    void build(t_dictionary* d)
    {
        bogus = 1;
        auto* kept = dictionary_clone(d);      // owns the objects among the values
        dictionary_deleteentry(kept, sym::hash_P);
        object_obex_store(this, sym::juibogus, kept);
        DictionaryWalk walk(kept);
        while (auto* entry = walk.next())
            if (!is_used_once(entry->key) && !object_attr_get(this, entry->key))
                keep(entry);
        dictionary_getdefsym(d, sym::kivclass, &realclass, sym::empty);
    }
    void help_name(char* text) { std::snprintf(text, 2048, "%s", realclass->name); }
    void paint(void* view) { paint_placeholder(this, view, realclass); }
    void post_name(t_symbol** name) { *name = realclass; }

    t_symbol* realclass = sym::empty;

private:
    void keep(DictionaryEntry* entry)
    {
        t_atom one = as_atom(1);
        object_addattr(this, attribute_new(entry->key->name, sym::atom, ATTR_FLAG_NODICT, nullptr, nullptr));
        for (auto* mark : { "save", "bogus" })
            object_attr_addattr_atoms(this, entry->key, mark, sym::char_, 0, 1, &one);
        auto values = entry->atoms();
        object_attr_setvalueof(this, entry->key, static_cast<int32_t>(values.size()), values.data());
    }
};

}

void jbogus_initclass()
{
    {
        kiv::Class<Nothing> c("jbogus");
        for (auto* name : { "int", "float", "bang", "list", "anything" })
            c.on<ignore>(name);
        c.on<&Nothing::help_name>(to_documented::helpname)
            .on<&Nothing::save>(to_box::jsave)
            .raw<&Nothing::get_contents>("getcontents")
            .raw<&Nothing::set_contents>("setcontents");
        real(c.get())->has_no_first_inlet = true;
    }
    kiv::BoxClass<Placeholder> c("juibogus");
    for (auto* name : { "int", "float", "bang", "list", "anything", "mousedown" })
        c.on<ignore>(name);
    c.on<&Placeholder::help_name>(to_documented::helpname);
    c.raw<&Placeholder::post_name>("postname");
    c.raw<&Placeholder::paint>("paint");
    c.attribute<&Placeholder::realclass>("realclass", ATTR_FLAG_NODICT);
    real(c.get())->has_no_first_inlet = true;
}
