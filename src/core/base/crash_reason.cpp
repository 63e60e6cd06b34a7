#include "core/base/crash_reason.h"

#include <kiv/symbol.h>
#include <kiv/thrown.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "core/base/post.h"

void set_crash_reason(std::string_view text)
{
    text = cut_text(text, sizeof crash_reason - 1);
    crash_reason[text.copy(crash_reason, text.size())] = 0;
}

void method_threw(const t_symbol* class_name, const char* text) noexcept
{
    auto whose = *class_name->name ? "a method of \"" + std::string(class_name->name) + '"' : "a function";
    set_crash_reason(whose + " threw an exception: " + text);
    if (!are_crashes_reported)
        std::fprintf(stderr, "%s\n", crash_reason);
    std::abort();
}
