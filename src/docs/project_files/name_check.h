// Whether the patchers of a project still get the same files for their names when its folder has changed.
//
// Every patcher is followed from the project's items and open actions on, as it would stand in the patchers that need it, and each word in its text may
// be a name. Whoever it is, he asks by the very look-up that the program uses (files/search/asking.h), once for the folder as it lies
// there, and once for what a plan makes of it. Nothing is touched.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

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

    std::vector<LostName> lost_names(const std::vector<FileMove>& moves, const ItemList& items);

    struct Surroundings {      // the folders of a patcher and of those around it, from the inside out, and the document's
        std::vector<t_pathid> folders;
        t_pathid document;
        auto operator<=>(const Surroundings&) const = default;
    };

private:
    struct Word {
        std::string text, key, base;        // the last two of the name behind its folders
        std::vector<std::string> made;      // names of the project's files that may be put together from it
    };
    struct Question {
        std::string name;
        std::vector<uint32_t> types;
        auto operator<=>(const Question&) const = default;
    };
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
    class Walk;

    const std::vector<Word>& words_in(const std::string& patcher);
    std::vector<std::string> names_made_from(const std::string& word) const;
    std::set<Question> questions_of(const Stand& stand);
    bool means_foreign_patcher(const std::string& word);
    const Names& names_beside(t_pathid folder);
    const Asker& asker_at(const Surroundings& place);
    bool is_same_file(const std::string& before, const std::string& after);

    const ProjectFiles m_files;
    const t_pathid m_folder;
    const std::string m_root;
    std::set<std::string> m_documents;
    Names m_names;                        // of all that the project finds
    std::vector<std::string> m_ways;      // from its folder to the files there, as keys
    std::unordered_map<std::string, std::vector<Word>> m_words;
    std::unordered_map<std::string, bool> m_foreign_patchers;
    std::unordered_map<t_pathid, Names> m_beside;
    std::map<Surroundings, Asker> m_askers;
    std::map<std::pair<std::string, std::string>, bool> m_equal;
};

// What stays where it is, since somebody would lose it otherwise. In the end that may be all.
class HeldFiles {
public:
    void add(const std::vector<LostName>& lost);      // more at each call
    bool add_name(std::string_view name);             // and all that this may mean; false when that is held already
    bool hold(const std::string& file) const;         // by its full name
    bool hold_all() const { return m_holds_all; }

private:
    std::unordered_set<std::string> m_bases;      // keys of names without their suffixes
    std::unordered_set<std::string> m_files;
    bool m_holds_all = false;
};
