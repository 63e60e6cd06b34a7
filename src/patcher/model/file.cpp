// The file that a patcher came from, or is to be written to.
#include <kiv/post.h>

#include "core/atoms/known_symbols.h"
#include "core/messages/outlet.h"
#include "patcher/model/patcher.h"
#include "patcher/model/unsaved.h"

void t_jpatcher::set_file(const char* file, int32_t path, int32_t)
{
    std::string plain = file ? file : "";
    filename = gensym(plain.c_str());
    if (auto dot = plain.rfind('.'); dot != plain.npos && dot > 0)
        plain.resize(dot);
    name = gensym(plain.c_str());
    vol = path;
    bool has_own_text = savefilepath != sym::empty && savefilepath == filepath;
    char full_name[2048] = "";
    if (path_topathname(static_cast<t_pathid>(path), filename->name, full_name) == 0)
        filepath = gensym(full_name);
    note_date(this, sym::filepath);
    if (has_own_text)
        text_saved_as(this, filepath);
    jpatcher_patchernotify(this, sym::filepath);
    jpatcher_patchernotify(this, sym::title);
}

// This build saves no documents. It can create a new, empty one; an existing file is left alone, and is not reported as
// saved.
int32_t jpatcher_saveto(t_jpatcher* p, const char* name, t_pathid path)
{
    int32_t size = 0;
    if (!p || !name || (path_getfilesize(name, path, &size) == 0 && size != 0))
        return -1;
    t_sysfile* file = nullptr;
    int32_t result = path_createsysfile(name, path, kiv::file_type("JSON"), &file);
    if (result == 0)
        result = sysfile_close(file);
    if (result != 0) {
        error("jpatcher_saveto: error %d writing %s", result, name);
        return result;
    }
    p->set_file(name, path, 0);
    p->clean();
    return 0;
}

// Sends the file's path from the outlet of the object that passed "path" on.
void t_jpatcher::send_path()
{
    auto* slot = reinterpret_cast<t_outlet**>(sym::g_thispatcher_out2->thing);
    if (slot && *slot && filepath != sym::empty)
        outlet_anything(*slot, filepath, 0, nullptr);
}
