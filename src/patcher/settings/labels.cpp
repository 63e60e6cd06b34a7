#include "patcher/settings/labels.h"

#include <kiv/translation.h>

#include <unordered_map>

#include "core/atoms/known_symbols.h"
#include "files/preferences/languages.h"
#include "patcher/settings/interface_file.h"

static std::unordered_map<t_symbol*, SymbolMap> labels;

// For a class that the file lists twice, the last entry wins.
int32_t localize_readfile(t_pathid folder)
{
    constexpr const char* name = "kivelements.json";
    t_dictionary* file = nullptr;
    if (!path_fileexists(name, folder))
        return -1;
    int32_t result = dictionary_read(name, folder, &file);
    each_dictionary(file, sym::kivelements, [](t_dictionary* c) {
        if (!dictionary_hasentry(c, sym::class_))
            return;
        auto& elements = labels[symbol_in(c, sym::class_)];
        elements.clear();
        each_dictionary(c, sym::elements, [&](t_dictionary* element) {
            auto *id = symbol_in(element, sym::id), *label = symbol_in(element, sym::label);
            if (id != sym::empty && label != sym::empty)
                elements[id] = symbol_tr(label);
        });
    });
    object_free(file);
    return result;
}

void localize_init()
{
    t_pathid folder;
    if (translation_getinterfacepath("kivelements.json", &folder) == 0)
        localize_readfile(folder);
}

int32_t localize_lookup(t_symbol* class_name, t_symbol* identifier, const char** text)
{
    *text = identifier->name;
    auto elements = labels.find(class_name);
    if (elements == labels.end())
        return -1;
    auto label = elements->second.find(identifier);
    if (label == elements->second.end())
        return -1;
    *text = label->second->name;
    return 0;
}
