// The texts of projects' documents and of their patchers, and a project opened from a test's files.
#pragma once

#include <string>
#include <vector>

#include "docs/projects/project.h"
#include "support/file_tree.h"

// A patcher that names these files as its dependencies. Its boxes have these texts, and each is joined to the next.
inline std::string patcher_needing(const std::vector<std::string>& files, const std::vector<std::string>& boxes = {})
{
    std::string needs, made, cords;
    for (auto& file : files)
        needs += (needs.empty() ? "" : ", ") + (R"({"type": "JSON", "name": ")" + file + "\"}");
    for (size_t i = 0; i < boxes.size(); ++i) {
        auto id = std::to_string(i);
        bool is_end = boxes[i] == "inlet" || boxes[i] == "outlet";
        made += (i == 0 ? "" : ", ")
            + (R"({"box": {"id": "b)" + id + R"(", "kivclass": ")" + (is_end ? "" : R"(newobj", "text": ")") + boxes[i] + "\"}}");
        if (i > 0)
            cords += (i == 1 ? "" : ", ")
                + (R"({"patchline": {"source": ["b)" + std::to_string(i - 1) + R"(", 0], "destination": ["b)" + id + "\", 0]}}");
    }
    return R"({"patcher": {"boxes": [)" + made + R"(], "lines": [)" + cords + R"(], "dependency_cache": [)" + needs + "]}}";
}

// The key "contents" with these local items. A name behind "*" opens at load, and one behind "~" is global.
inline std::string contents_of(const std::vector<std::string>& names)
{
    std::string items;
    for (auto& name : names) {
        const char* entry = name[0] == '*' ? R"({"local": 1, "toplevel": 1})" : name[0] == '~' ? "{}" : R"({"local": 1})";
        items += (items.empty() ? "\"" : ", \"") + name.substr(name[0] == '*' || name[0] == '~') + "\": " + entry;
    }
    return R"("contents": {"other": {)" + items + "}}";
}

// Writes FOLDER/Song.kivproj with these keys, and opens it.
inline t_project* open_project(FileTree& tree, const std::string& keys, const std::string& folder = "Song")
{
    tree.write(folder + "/Song.kivproj", "{" + keys + "}");
    return project_open("Song.kivproj", tree.path(folder));
}
