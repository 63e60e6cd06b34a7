// Object data from anywhere: it is loaded and queried, and each entry that a query finds can be looked up and gives a box's text.
#include <kiv/dictobj.h>

#include <cstdlib>
#include <string>

#include "dataview/browsers/explorer_filter.h"
#include "patcher/classes/object_data.h"
#include "support/support.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    start_core();
    std::string text(reinterpret_cast<const char*>(data), size);
    t_dictionary* all = nullptr;
    if (dictobj_dictionaryfromstring(&all, text.c_str(), 1, nullptr) == 0 && all) {
        objdata_load(all);
        ExplorerFilter filter { size % 2 ? size / 2 : 1, text.substr(size / 2, size % 3) };
        for (auto& category : objdata_filtercategories(ExplorerFilter::accepts, &filter, 0, {}))
            for (auto& entry : category.entries) {
                if (!objdata_entry(entry.name) || !entry.action || !entry.caption)
                    std::abort();
                objdata_addobjecttocategory(entry.name, gensym("Basic"));
                objdata_getbadgeforobject(entry.name);
                object_free(objdata_boxforname(entry.action));
            }
    }
    posted();
    return 0;
}
