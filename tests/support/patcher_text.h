// The boxes and cords of a patcher as text, for comparing two states of it. The cords are sorted: their order means nothing. Each part
// may be changed before that.
#pragma once

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

#include "core/containers/dictionary.h"
#include "files/markup/json.h"
#include "patcher/cords/patchline.h"

template<class Change = std::identity> std::string contents_as_text(t_jpatcher* p, Change change = {})
{
    auto written = [&](auto write) {
        auto* d = dictionary_new();
        auto* writer = jsonwriter_new();
        write(d);
        jsonwriter_writedictionary(writer, d);
        auto text = writer->text;
        object_free(writer);
        object_free(d);
        return std::string(change(text));
    };
    std::vector<std::string> cords;
    for (auto* l : p->lines())
        cords.push_back(written([&](t_dictionary* d) { l->write(d); }));
    std::sort(cords.begin(), cords.end());
    auto text = written([&](t_dictionary* d) { p->write_boxes(d, p->boxes()); });
    for (auto& cord : cords)
        text += cord;
    return text;
}
