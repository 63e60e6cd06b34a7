#include "app/services/clues.h"

#include <kiv/translation.h>

#include <unordered_map>

#include "patcher/settings/interface_file.h"

namespace {

struct Text {
    t_symbol* headline;
    t_symbol* text;
};
std::unordered_map<t_symbol*, std::unordered_map<t_symbol*, Text>> clues;
Clue shown;

t_symbol* translated(t_symbol* s) { return s == sym::empty ? s : symbol_tr(s); }

}

int32_t clues_readfile(t_pathid folder)
{
    constexpr const char* name = "kivclues.json";
    t_dictionary* file = nullptr;
    if (!path_fileexists(name, folder))
        return -1;
    int32_t result = dictionary_read(name, folder, &file);
    each_dictionary(file, sym::clues, [](t_dictionary* category) {
        auto& texts = clues[symbol_in(category, sym::class_)];
        texts.clear();
        each_dictionary(category, sym::elements, [&](t_dictionary* element) {
            if (auto* id = symbol_in(element, sym::id); id != sym::empty)
                texts[id] = { translated(symbol_in(element, sym::head)), translated(symbol_in(element, sym::text)) };
        });
    });
    object_free(file);
    return result;
}

void clues_init()
{
    t_pathid folder;
    if (path_sysnameinpath("interfaces", &folder) == 0)
        clues_readfile(folder);
}

bool jclue_lookup(const char* category, const char* name, const char** headline, const char** text)
{
    auto texts = clues.find(gensym(category));
    if (texts == clues.end())
        return false;
    auto found = texts->second.find(gensym(name));
    if (found == texts->second.end())
        return false;
    *headline = found->second.headline->name;
    *text = found->second.text->name;
    return true;
}

void jclue_settext(const char* headline, int32_t annotation, const char* text)
{
    shown = { headline, text, annotation < 0 ? shown.is_annotation : annotation != 0 };
    clue_changed(shown);
}

void jclue_settextbyname(const char* name, const char* category)
{
    const char *headline, *text;
    if (jclue_lookup(category, name, &headline, &text))
        jclue_settext(headline, 0, text);
}

const Clue& current_clue() { return shown; }
