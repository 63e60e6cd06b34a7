// Whether the patchers of a project still get the same files for their names when its folder has changed.
//
// Every patcher is followed from the project's items and open actions on, as it would stand in the patchers that need it, and so is every
// text that one of them reads, since it may choose the sounds. Each word in them may be a name. Whoever it is, he asks by the very look-up
// that the program uses (files/search/asking.h), once for the folder as it lies there, and once for what a plan makes of it. Nothing is
// touched. A folder that a word names keeps its files, and gets no others: a box may read them all, or write more. Other projects whose documents lie in
// the folder need their files, too.
#pragma once

#include <compare>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "docs/project_files/listed_files.h"
#include "docs/project_files/lookup.h"

// Somebody would get another file than this one, or none.
struct LostName {
    std::string name;
    std::string file;                        // a full name
    bool is_touched = false;                 // a file or an item that it may mean would change
    std::vector<std::string> movers {};      // the patchers that would lie elsewhere, of the one that asks and those around it
};

class NameCheck {
public:
    NameCheck(const ProjectFiles& files, t_pathid project_folder);

    void add_document(const std::string& patcher) { m_documents.insert(patcher); }      // that no item opens

    // What is found now, wherever it lies.
    std::unordered_set<std::string> used_files();
    bool is_in_named_folder(const std::string& file) const;      // of these

    // None when all get the same. For patchers that stand in each other in too many ways, that of the project folder.
    std::vector<LostName> lost_names(const std::vector<FileMove>& moves, const ItemList& items);

private:
    struct Surroundings {                   // of a patcher
        std::vector<t_pathid> folders;      // its own, and those of the patchers around it, from the inside out
        t_pathid document;                  // the folder of the outermost one, which may be asked last
        t_pathid needed_document;           // the same, or 0 when any other of the project's would do

        std::vector<t_pathid> all_folders() const;
        std::strong_ordering operator<=>(const Surroundings& other) const
        {
            return std::tie(folders, needed_document) <=> std::tie(other.folders, other.needed_document);
        }
        bool operator==(const Surroundings& other) const { return (*this <=> other) == 0; }
    };
    struct Word {
        std::string text, key, base;               // the last two of the name behind its folders
        const std::vector<std::string>& made;      // names of the project's files that may be put together from it
        std::vector<std::string> folders {};       // of the project that it may name
    };
    struct Question {
        std::string name;
        std::vector<uint32_t> types;
        auto operator<=>(const Question&) const = default;
    };
    using Questions = std::set<Question>;
    struct Stand {      // a patcher where it stands
        std::string patcher;
        Surroundings now, then;
        auto operator<=>(const Stand&) const = default;
    };
    struct Names {
        std::unordered_set<std::string> keys;
        std::unordered_map<std::string, std::set<const FileFormat*>> formats_by_base;
        void add(std::string_view file);
    };
    using RivalFiles = std::unordered_map<t_pathid, std::vector<std::string>>;      // by the ways to them from each folder around
    class Walk;

    const std::vector<Word>& words_in(const std::string& patcher);
    bool is_patcher(const std::string& file) const;
    std::vector<std::string> folders_named(std::string_view word, bool has_gaps) const;
    std::vector<std::string> folders_written_to(std::string_view word) const;
    std::vector<std::string> files_below(const std::string& folder) const;
    const std::vector<std::string>& names_made_from(const std::string& word);
    void add_questions(const Word& word, const Names& names, Questions& questions);
    Questions questions_of(const Stand& stand);
    bool means_foreign_patcher(const std::string& word);
    bool means_foreign_text(const std::string& word);
    const Names& names_beside(t_pathid folder);
    RivalFiles rivals_in(SearchCache& cache, const ItemList& items) const;
    Surroundings place_in(const RivalFiles& rivals, const Surroundings* around, const std::string& patcher);
    const Place& place_of_folder(t_pathid folder);
    const Asker& asker_at(const Surroundings& place);
    bool is_same_file(const std::string& before, const std::string& after);

    const ProjectFiles m_files;
    const t_pathid m_folder;
    const std::string m_root;
    std::set<std::string> m_documents;
    std::vector<std::unique_ptr<ClosedProject>> m_others;      // whose documents lie in the folder, too
    Names m_names;                                             // of all that the project finds
    std::vector<std::string> m_ways;                           // from its folder to the files there, as keys
    std::set<std::string> m_files_there;
    std::unordered_set<std::string> m_bases_there;                          // keys of their full names without suffixes
    std::unordered_multimap<std::string, std::string> m_folders_there;      // full names, by the keys of the last component
    std::unordered_map<std::string, std::vector<std::string>> m_made;
    const std::vector<std::string> m_none;
    std::unordered_map<std::string, std::vector<Word>> m_words;      // of patchers and texts
    std::unordered_map<std::string, std::unordered_set<std::string>> m_page_files;
    std::unordered_map<std::string, Questions> m_questions;      // by patchers
    std::unordered_map<std::string, bool> m_foreign_patchers, m_foreign_texts;
    std::unordered_map<t_pathid, Names> m_beside;
    std::unordered_map<t_pathid, Place> m_places;
    std::map<std::pair<std::vector<t_pathid>, t_pathid>, Asker> m_askers;      // by all their folders: another plan may need each
    std::map<std::pair<std::string, std::string>, bool> m_equal;
    std::unordered_set<std::string> m_named_folders;
    bool m_is_endless = false;      // the patchers stand in each other in too many ways
};

// What stays where it is, since somebody would lose it otherwise. In the end that may be all.
class HeldFiles {
public:
    void add(const std::vector<LostName>& lost);       // more at each call
    bool add_name(std::string_view name);              // and all that this may mean; false when that is held already
    bool contains(const std::string& file) const;      // by its full name
    bool has_all() const { return m_has_all; }

private:
    std::unordered_set<std::string> m_bases;      // keys of names without their suffixes
    std::unordered_set<std::string> m_files;
    bool m_has_all = false;
};
