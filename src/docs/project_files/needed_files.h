// The files that a project's patchers need. Each word in their texts may be a name: it is looked up from where they lie, and the
// patchers that are found are read as well, wherever they lie.
#pragma once

#include <map>
#include <set>
#include <string>
#include <unordered_set>
#include <vector>

#include "docs/project_files/folder_plan.h"
#include "docs/project_files/name_check.h"

class NeededFiles {
public:
    // Only names of these files are looked up in the project.
    NeededFiles(const ProjectFiles& files, t_pathid project_folder, const FolderListing& listing);

    void add_document(const std::string& patcher);      // which may be opened by itself

    const std::unordered_set<std::string>& all() const { return m_found; }         // full names
    const std::unordered_set<std::string>& words() const { return m_words; }       // their keys
    const std::map<AskedName, std::string>& names() const { return m_names; }      // that were looked up
    const std::unordered_set<std::string>& documents() const { return m_documents; }
    const std::unordered_set<std::string>& parts() const { return m_parts; }      // patchers that stand in others

private:
    void read_all();
    void read(const std::string& patcher);
    void add_inner_parts(const std::string& word);
    void find_beside_document(const std::string& patcher, const std::string& word);
    void find_library(const std::string& word);
    void add_name(const AskedName& name, const std::string& patcher);
    void add_part(const std::string& patcher);
    void ask(const AskedName& name, const std::string& only_asker, t_pathid folder, bool is_part);

    const ProjectFiles m_files;
    const t_pathid m_project_folder;
    std::multimap<std::string, std::string> m_listed;              // keys of names
    std::multimap<std::string, uint32_t> m_listed_bases;           // the same without suffixes, with the types of these
    std::multimap<std::string, std::string> m_inner_patchers;      // of inner projects, which have each other first
    std::map<AskedName, std::string> m_names;                      // with the patcher that asks; empty: there are several
    std::unordered_set<std::string> m_words, m_found, m_documents, m_parts;
    std::set<t_pathid> m_document_folders, m_part_folders;
    std::vector<std::string> m_unread;
};
