#include "files/io/replacing.h"

#include <cstdint>
#include <string>

bool may_replace_file(const char* name, t_pathid path, std::string_view signature)
{
    t_sysfile* file;
    if (!path_fileexists(name, path))
        return true;
    if (path_opensysfile(name, path, &file, 1) != 0)
        return false;
    std::string beginning(signature.size(), 0);
    auto count = uint32_t(beginning.size());
    int32_t failure = sysfile_read(file, &count, beginning.data());
    sysfile_close(file);
    return failure == 0 && std::string_view(beginning.data(), count) == signature;
}
