// What a project's window asks its view (view.h), and what the view asks and tells its client: a project, or the sample. A category is the
// client's own reference. An index is an item's place in its category, and 0 for a header.
#pragma once

#include <kiv/jdrag.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_project_view {

using kiv::Message;

inline constexpr Message<void(void** category, int32_t* index)> getselection {
    sym::getselection
};      // sets nothing without one
inline constexpr Message<void(void* category, int32_t index)> restoreselection { sym::restoreselection };
inline constexpr Message<void()> deselect { sym::deselect };
inline constexpr Message<void(t_symbol* name)> setname { sym::setname };      // of what is dragged

}

namespace to_project_client {

using kiv::Message;

// ---- what the view shows
inline constexpr Message<int32_t()> getnumcategories { sym::getnumcategories };
inline constexpr Message<const void*(int32_t position)> getcategoryreference { sym::getcategoryreference };
inline constexpr Message<int32_t(void* category)> getnumitemsforcategory { sym::getnumitemsforcategory };
inline constexpr Message<void(void* category, const char** title)> getcategoryheadername { sym::getcategoryheadername };
inline constexpr Message<void(void* category, int32_t index, const char** name, const char** kind, int32_t* flags)>
    getitemincategory { sym::getitemincategory };
inline constexpr Message<void(void* category, int32_t index, const char** text)> getitempathname { sym::getitempathname };

// ---- clicks, keys and the selection. Without one the category is null.
inline constexpr Message<void(void* category, int32_t index)> categoryitemclicked { sym::categoryitemclicked };
inline constexpr Message<void(void* category, int32_t index)> categoryitemdoubleclicked { sym::categoryitemdoubleclicked };
inline constexpr Message<void(void* category, int32_t index)> categoryitemselected { sym::categoryitemselected };
inline constexpr Message<void(void* category)> headeritemclicked { sym::headeritemclicked };
inline constexpr Message<void(void* category)> headeritemselected { sym::headeritemselected };
inline constexpr Message<void(void* category, int32_t index)> deleteitem { sym::deleteitem };

// Before the rows change, and after it.
inline constexpr Message<void(void* category, int32_t index)> regenerate_cacheselection { sym::regenerate_cacheselection };
inline constexpr Message<void()> regenerate_restoreselection { sym::regenerate_restoreselection };

// ---- menus. The array is the client's, which may use it again.
inline constexpr Message<void(void* category, int32_t index, int32_t* count, t_symbol*** entries)> getcontextualmenu {
    sym::getcontextualmenu
};
inline constexpr Message<void(void* category, int32_t index, int32_t choice)> contextualmenuresult { sym::contextualmenuresult };
inline constexpr Message<void(void* category, int32_t* count, t_symbol*** entries)> getheadercontextualmenu {
    sym::getheadercontextualmenu
};
inline constexpr Message<void(void* category, int32_t choice)> headercontextualmenuresult { sym::headercontextualmenuresult };

// ---- drops, also below the rows, where the category is null and the index -1. The answer to a drop is whether anything changed.
using AboutFiles = Message<bool(void* category, int32_t index, int32_t count, t_atom* files)>;
inline constexpr AboutFiles candropfiles { sym::candropfiles }, dropfiles { sym::dropfiles };
using AboutDrag = Message<bool(void* category, int32_t index, t_jdrag* drag, int32_t always_0)>;
inline constexpr AboutDrag acceptsdrag { sym::acceptsdrag }, dragdrop { sym::dragdrop };
inline constexpr Message<bool(void* category, int32_t index, t_symbol** name, t_symbol** role)> getdragdescription {
    sym::getdragdescription
};

}
