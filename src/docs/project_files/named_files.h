// The files that a web page or a patcher names in its text. Whoever sorts files leaves them where the text leads.
#pragma once

#include <string>
#include <unordered_set>
#include <vector>

struct PageFiles {
    std::string page;
    std::vector<std::string> beside;      // own names of files in the page's folder, such as its pictures; none is a page
    std::vector<std::string> below;       // files in the folders below that: "pictures/cover.png"
};

// For each page among these files of a folder.
std::vector<PageFiles> pages_among(const std::string& folder, const std::vector<std::string>& files);

// What a patcher may need that has no list of its dependencies: the keys of all words in its text, without folders before them. Many
// name no file. Empty for a patcher that has such a list.
std::unordered_set<std::string> unlisted_needs(const std::string& patcher);
