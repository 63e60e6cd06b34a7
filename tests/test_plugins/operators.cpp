// A box that plays the part of a code generator: it gives its patcher a namespace with a dictionary of operators, and opens the
// help overlay under itself. It is reached under the name "operators".
#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/dictionary.h>
#include <kiv/jpatcher.h>
#include <kiv/plugin.h>
#include <kiv/post.h>

#include <initializer_list>
#include <utility>

namespace {

void add_category(t_dictionary* all, const char* name, std::initializer_list<std::pair<const char*, const char*>> operators)
{
    auto* category = dictionary_new();
    for (auto [word, digest] : operators) {
        auto* entry = dictionary_new();
        dictionary_appendsym(entry, gensym("digest"), gensym(digest));
        dictionary_appenddictionary(category, gensym(word), entry);
    }
    dictionary_appenddictionary(all, gensym(name), category);
}

class Operators : public kiv::Object {
public:
    static Operators* create()
    {
        auto* x = kiv::make<Operators>();
        gensym("operators")->thing = x;
        return x;
    }
    void closed() { gensym("operators")->thing = nullptr; }

    void browse()
    {
        object_attr_setsym(patcher(), gensym("classnamespace"), gensym("testoperators"));
        object_method(object_attr_getobj(view(), gensym("drawercontroller")), gensym("showreference"));
        post("browsing");
    }

    void explain()
    {
        t_object* box = nullptr;
        object_obex_lookup(this, gensym("#B"), &box);
        void* overlay = object_new(sym::nobox, gensym("helpover"), view(), gensym("test"), box, gensym("<"),
            "<text>Sends 1 when the left number</text><text>is less than the right one, else 0.</text>");
        object_method(overlay, gensym("vis"));
    }

private:
    t_jpatcher* patcher()
    {
        t_jpatcher* p = nullptr;
        object_obex_lookup(this, gensym("#P"), &p);
        return p;
    }
    t_object* view() { return jpatcher_get_firstview(patcher()); }
};

}

int kiv_main(void*)
{
    auto* all = dictionary_new();
    add_category(all, "numeric", { { "abs", "Drops the sign" }, { "floor", "Rounds down" } });
    add_category(all, "memory", { { "tab", "Reads a value" }, { "history", "The value before" } });
    gensym("testoperators")->thing = reinterpret_cast<t_object*>(all);
    kiv::Class<Operators>("operators").on<&Operators::browse>("browse").on<&Operators::explain>("explain");
    return 0;
}
