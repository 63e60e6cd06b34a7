// What the editor of a box's text asks a completion source (kiv/completion.h), which may leave any of it out.
#pragma once

#include <kiv/completion.h>
#include <kiv/jgraphics.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_completion_source {

using kiv::Message;

inline constexpr Message<int32_t(const char* text, char** token)> tokenmode { sym::tokenmode };
inline constexpr Message<void(const char* word, int32_t section, int32_t* count, const char*** names, int32_t** extras)>
    autocompletion_query { sym::autocompletion_query };
inline constexpr Message<void(const char* name, int32_t extra, char** text, t_jsurface** icon)> getnametextandicon {
    sym::getnametextandicon
};
inline constexpr Message<void(t_symbol* name, int32_t extra, char** markup)> getdescription { sym::getdescription };
inline constexpr Message<void(const char* name, const char* text, int32_t caret, char** new_text, int32_t* start, int32_t* end)>
    replacenametext { sym::replacenametext };
inline constexpr Message<void(t_symbol* class_name, int32_t* count, t_completion_argument** arguments)> getargumentinfo {
    sym::getargumentinfo
};
inline constexpr Message<void(t_symbol* class_name, int32_t* count, t_completion_attribute** attributes)> getattributeinfo {
    sym::getattributeinfo
};

}
