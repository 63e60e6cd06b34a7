// The folders of the documentation as lists of pages with their titles. A folder is read when it is first asked for, and then
// kept. Main thread only.
#pragma once

#include <kiv/symbol.h>

#include <string>
#include <string_view>
#include <vector>

constexpr std::string_view reference_suffix = ".kivref.xml", tutorial_suffix = ".kivtut.xml", vignette_suffix = ".kivvig.xml";

struct PageEntry {
    std::string name;               // the file's, without the suffix
    t_symbol* title = nullptr;      // null when it can't be read
    std::string patcher;            // the one that a tutorial opens
};

struct PageFolder {
    std::string_view suffix;
    std::vector<PageEntry> pages;      // in the order of their titles
};

// The folder in which the page at this address lies; null when that is none of the documentation's, or has no pages.
const PageFolder* folder_of_page(std::string_view url);

// The help patcher of a reference page, or the patcher of a tutorial; empty when the page has none.
std::string patcher_of_page(std::string_view url);
