// What the explorer tells and asks the browser that it shows: the list of names or the icons.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"
#include "patcher/classes/object_data.h"

namespace to_browser {

using kiv::Message;

// Shows what the filter wants, with one category for each source. Without a filter that is all.
inline constexpr Message<void(objdata_filterproc filter, void* data, int32_t flags, int32_t source_count, t_object** sources)>
    performfilter { sym::performfilter };
inline constexpr Message<int32_t()> count { sym::count };      // of items in open categories

// The caller frees the names.
inline constexpr Message<void(int32_t* count, t_symbol*** names)> getcategories { sym::getcategories };

// Opens one category and closes all others. The empty symbol opens all.
inline constexpr Message<void(t_symbol* name)> disclosecategory { sym::disclosecategory };

}
