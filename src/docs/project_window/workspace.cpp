#include "docs/project_window/workspace.h"

#include <kiv/box.h>
#include <kiv/post.h>

#include <cerrno>
#include <cstring>

#include "app/services/open_external.h"
#include "core/atoms/known_symbols.h"
#include "files/paths/path_table.h"

int32_t reveal_file(t_pathid path, const char* name)
{
    auto shown = existing_name_in(path, name);
    int failure = shown.empty() ? ENOENT : open_external(is_folder(shown) ? shown : shown.substr(0, shown.rfind('/') + 1));
    if (failure)
        error("can't show %s: %s", name, std::strerror(failure));
    return failure ? -1 : 0;
}

namespace {

struct Workspace : kiv::Object {
    static Workspace* create() { return kiv::make<Workspace>(); }
    int32_t reveal(t_pathid path, const char* name) { return reveal_file(path, name); }
};

}

void workspace_initclass() { kiv::Class<Workspace>("workspace", sym::nobox).raw<&Workspace::reveal>("revealinfinder"); }
