#include "app/application.h"

#include <kiv/post.h>
#include <kiv/symbol.h>

#include <filesystem>

#include "core/plugin.h"

// Plug-ins are loaded; they are the only documents that the program knows how to open.
static bool open_document(const char* name)
{
    std::filesystem::path path = name;
    std::error_code failure;
    if (!std::filesystem::exists(path, failure)) {
        error("%s: no such file", name);
        return false;
    }
    if (path.extension() != ".kve") {
        error("%s: can't open this kind of document", name);
        return false;
    }
    return load_plugin(std::filesystem::absolute(path).c_str(), gensym(path.stem().c_str()));
}

int run_application(std::span<const char* const> documents)
{
    bool all_opened = true;
    for (auto* name : documents)
        all_opened &= open_document(name);
    return all_opened ? 0 : 1;
}
