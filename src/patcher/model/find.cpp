// The search for boxes by their text, their class or their scripting name, in a patcher and in all patchers within it.
#include <kiv/jpatcher.h>

#include <string>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "files/paths/names.h"
#include "patcher/box/box.h"
#include "patcher/box/to_text_field.h"
#include "patcher/model/patcher.h"

namespace {

struct BoxSearch {
    bool is_in(const char* text) const { return text && *text && name_key(text).find(wanted) != std::string::npos; }

    bool matches(t_jbox* b) const
    {
        auto* shown = to_text_field::getconstptr(b->textfield);
        return is_in(shown) || is_in(object_classname(b)->name) || is_in(b->varname->name);
    }

    // Each box is visited once: those of a large patcher don't stay in the processor's cache from one pass to the next.
    std::vector<t_atom> look_in(t_jpatcher* p)
    {
        std::vector<t_atom> found;
        for (auto* b : p->boxes()) {
            if (is_object(b) && matches(b))
                found.push_back(as_atom(static_cast<t_object*>(b)));
            int32_t index = 0;
            while (auto* inner = is_object(b) ? object_subpatcher(object_of(b), &index, nullptr) : nullptr)
                if (inner != p)
                    count_in(inner);
        }
        return found;
    }

    void count_in(t_jpatcher* p)
    {
        auto count = static_cast<int32_t>(look_in(p).size());
        if (count == 0 || !is_object(p))
            return;
        t_symbol *space = nullptr, *name = nullptr;
        if (object_findregisteredbyptr(&space, &name, p) != 0)
            object_register(sym::jpatcher, name = symbol_unique(), p);
        subpatchers.push_back(as_atom(name));
        subpatchers.push_back(as_atom(count));
    }

    std::string wanted;                        // as a key
    std::vector<t_atom> subpatchers = {};      // a name and a count for each; inner ones come before the one around them
};

void hand_over(std::vector<t_atom>& atoms, t_atom** copy)
{
    int32_t size = 0;
    *copy = nullptr;
    if (!atoms.empty())
        atoms_copyout(&size, copy, static_cast<int32_t>(atoms.size()), atoms.data());
}

}

// The caller frees both results: the matching boxes here, and a name and a count for each subpatcher with matches.
void t_jpatcher::find_boxes(
    const char* text, int32_t, int32_t* count, t_atom** found, int32_t* subpatcher_count, t_atom** subpatchers)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, this);
    BoxSearch search { name_key(text ? text : "") };
    auto here = text && *text ? search.look_in(this) : std::vector<t_atom>();
    hand_over(here, found);
    hand_over(search.subpatchers, subpatchers);
    *count = static_cast<int32_t>(here.size());
    *subpatcher_count = static_cast<int32_t>(search.subpatchers.size() / 2);
}
