// Copying all that a folder holds.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

// By full names; the second folder is there. A link to a file becomes a file; a link to a folder stays a link, since it might lead back.
// Posts and answers the first error, but goes on after it.
int32_t copy_folder(const std::string& from, const std::string& to, bool with_subfolders,
    const std::function<bool(const std::string& file)>& leaves_out = nullptr);
