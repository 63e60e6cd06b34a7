#include "support/folders.h"

std::string in_source_folder(const std::string& name) { return KIV_SOURCE_FOLDER "/" + name; }
std::string in_build_folder(const std::string& name) { return KIV_BUILD_FOLDER "/" + name; }
