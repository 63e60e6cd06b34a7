// The icons of file kinds, found beside the program.
#include <gtest/gtest.h>

#include <map>
#include <set>

#include "core/atoms/atom.h"
#include "files/formats/file_formats.h"
#include "files/search/search_path.h"
#include "graphics/drawing/display.h"
#include "graphics/images/file_icons.h"
#include "graphics/images/surface.h"
#include "graphics/images/svg.h"
#include "support/file_tree.h"
#include "support/support.h"

namespace {

std::string icon_bytes(t_symbol* kind, int size = 16)
{
    auto icon = filekind_nametoicon(kind, size);
    EXPECT_EQ(juce::Rectangle(size, size), icon.getBounds()) << kind->name;
    EXPECT_TRUE(icon.getPixelAt(size / 2, size * 3 / 4).isOpaque()) << kind->name;
    return png_data(icon, 0).toBase64Encoding().toStdString();
}

TEST(FileIcons, EveryKindHasItsOwnAndOthersInheritOne)
{
    start_core();
    display_init();
    path_buildcache();
    std::set kinds { gensym("folder"), gensym("reffile"), gensym("prototype") };
    for (auto* format : all_formats())
        kinds.insert(format->kind);
    std::map<std::string, t_symbol*> seen;
    for (auto* kind : kinds)
        EXPECT_TRUE(seen.emplace(icon_bytes(kind, 34), kind).second) << kind->name << " looks like another kind";

    for (auto [kind, parent] : { std::pair("loop", "audiofile"), { "circular", "circular" } }) {
        auto definition = atoms_of(gensym(kind), gensym("@parent"), gensym(parent));
        filekind_define(3, definition.data());
    }
    EXPECT_EQ(icon_bytes(gensym("audiofile")), icon_bytes(gensym("loop")));
    EXPECT_EQ(icon_bytes(gensym("file")), icon_bytes(gensym("circular")));
    EXPECT_FALSE(filekind_nametoicon(nullptr).isValid());
    EXPECT_EQ(filekind_nametoicon(gensym("file")), filekind_nametoicon(gensym("file"))) << "it is drawn once";
}

TEST(FileIcons, ADocumentsFolderReplacesNoneOfTheProgram)
{
    start_core();
    path_buildcache();
    FileTree downloads;
    downloads.write("toolbar_undo.svg", R"(<svg width="500" height="500"><rect width="500" height="500"/></svg>)");
    path_setdefault(downloads.path(""));
    auto* icon = jsvg_getcached(gensym("toolbar_undo.svg"));
    ASSERT_TRUE(icon);
    EXPECT_LT(icon->getDrawableBounds().getWidth(), 100);
}

TEST(FileIcons, AreFoundInTheFolderBesideTheProgram)
{
    start_core();
    path_buildcache();
    t_pathid interfaces = 0, icons = 0;
    ASSERT_EQ(0, path_sysnameinpath("interfaces", &interfaces));
    ASSERT_EQ(0, path_subfolderid(interfaces, "icons", &icons));
    FoundFile found;
    ASSERT_TRUE(locatefile_globally("filekind_patcher.svg", {}, found, take_folder_reports()));
    EXPECT_EQ(icons, found.path);
}

}
