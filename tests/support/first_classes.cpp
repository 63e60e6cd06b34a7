#include "support/first_classes.h"

#include <gtest/gtest.h>
#include <kiv/path.h>

#include <filesystem>

#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "support/folders.h"

std::vector<t_symbol*> classes_of_the_program()
{
    for (auto& file : std::filesystem::directory_iterator(in_build_folder("plugins")))
        if (file.path().extension() == ".kve")
            class_findbyname(sym::box, gensym(file.path().stem().c_str()));
    auto names = classes_at_start();
    t_pathid plugins = 0;
    EXPECT_EQ(0, path_sysnameinpath("plugins", &plugins));
    for (auto* c : classes_in_namespace(sym::box))
        if (class_getpath(c) == plugins)
            names.push_back(c->name);
    return names;
}
