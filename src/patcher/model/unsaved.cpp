#include "patcher/model/unsaved.h"

#include <kiv/eventcontext.h>

#include <string>

#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "files/paths/path_table.h"

static t_symbol* date_of(t_symbol* file)      // empty when there is none
{
    int64_t time = 0;
    return file_time(file->name, time) ? gensym(std::to_string(time).c_str()) : sym::empty;
}

t_dictionary* known_dates(t_jpatcher* p)
{
    t_dictionary* dates = nullptr;
    if (object_obex_lookup(p, sym::modificationdate, &dates) != 0)
        object_obex_store(p, sym::modificationdate, dates = dictionary_new());
    return dates;
}

void set_known_dates(t_jpatcher* p, t_dictionary* dates) { object_obex_store(p, sym::modificationdate, dictionary_clone(dates)); }

void note_date(t_jpatcher* p, t_symbol* which)
{
    dictionary_appendsym(known_dates(p), which, date_of(object_attr_getsym(p, which)));
}

bool is_persons_act()
{
    auto* context = eventcontext_get();
    return context && context->kind == EVENTCONTEXT_UI;
}

void changed_by_person(t_jpatcher* p)
{
    if (p && !object_attr_getchar(jpatcher_get_toppatcher(p), sym::ishelpfile))
        jpatcher_dirty_propagate(p);
}

void stored_by_message(t_jpatcher* p)
{
    if (is_persons_act())
        changed_by_person(p);
}

void text_saved_as(t_jpatcher* p, t_symbol* file, bool is_as_shown)
{
    p->savefilepath = file;
    if (!is_as_shown)
        return void(dictionary_appendsym(known_dates(p), sym::savefilepath, sym::dirty));      // the date of no file
    note_date(p, sym::savefilepath);
    if (file == p->filepath)
        note_date(p, sym::filepath);
}

bool has_changed_file(t_jpatcher* p)
{
    bool was_saved = p->savefilepath != sym::empty;
    auto* present = date_of(was_saved ? p->savefilepath : p->filepath);
    t_symbol* known = sym::empty;
    dictionary_getsym(known_dates(p), was_saved ? sym::savefilepath : sym::filepath, &known);
    return known != sym::empty && present != sym::empty && present != known;
}

static bool has_shown_window(t_jpatcher* p)
{
    for (int32_t i = 0; auto* view = p->nth_view(i); ++i)
        if (object_attr_getlong(view, sym::viewownswindow) && object_attr_getchar(view, sym::visible))
            return true;
    return false;
}

std::vector<t_jpatcher*> changed_without_window(t_jpatcher* p)
{
    struct Search {
        t_jpatcher* patcher;
        std::vector<t_jpatcher*> found;
    } search { p, {} };
    auto visit = [](t_jpatcher* other, void* data) -> t_word {
        auto& [p, found] = *static_cast<Search*>(data);
        if (other != p && other->filepath == p->filepath && other->dirty && !has_shown_window(other))
            found.push_back(other);
        return 0;
    };
    if (p->filepath != sym::empty)
        p->top()->traverse(visit, &search);
    return search.found;
}
