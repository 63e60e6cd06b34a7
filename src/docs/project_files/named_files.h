// The files that a web page, a patcher or a text names. Whoever sorts files leaves them where the text leads.
#pragma once

#include <string>
#include <unordered_set>
#include <vector>

bool is_web_page(const std::string& name);

struct PageFiles {
    std::vector<std::string> named;      // full names; empty for a page that names nothing

    // Of addresses that lead to no file, as "picture" + number + ".png" in a script: any file with such a suffix may be meant.
    std::unordered_set<std::string> open_suffixes;
    int steps_up = 0;      // out of the page's folder, as two in "../../cover.png"
};

// All that a page needs of its folder's tree: its pictures, sheets and scripts, what these name in turn, and the pages that it links to.
// With `root`, also what lies elsewhere in that folder; without it, also the pictures, sheets and scripts of folders around the page's.
PageFiles files_of_page(const std::string& page, const std::string& root = {});

bool names_any_file(const std::string& page);      // wherever it lies

// Whether two files are equal, and for pages also what they show from their folders.
bool show_the_same(const std::string& file, const std::string& other);

// All words in a file's text. Any may name a file or a folder that is needed.
struct TextWords {
    std::unordered_set<std::string> words;
    std::unordered_set<std::string> of_files;           // no folders are meant: a text's keys, and what a patcher lists by itself
    std::unordered_set<std::string> files_of_page;      // full names
};
TextWords words_in_patcher(const std::string& full_name);
TextWords words_in_text(const std::string& full_name);      // none of a file that is no text
