// The names of all files in a number of folders, whatever their case, kept true by the system's reports: a look-up
// first takes those in, and reads the folders again that have changed. So it touches the disk only after a change,
// finds a file made a moment ago, and a name that is missing costs no more than one that is there. Not for real-time
// threads.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "files/formats/file_formats.h"
#include "files/io/folder_watch.h"
#include "files/paths/path_table.h"

struct FoundFile {
    t_pathid path = 0;
    std::string name;
    uint32_t type = 0;
};

// What is looked for first and last in the tree of an added folder. All else has the usual order: a folder comes before its
// subfolders, and these by their names.
struct FolderOrder {
    bool (*is_first)(std::string_view subfolder, std::string_view file) = nullptr;      // for files directly in such a subfolder
    bool (*marks_last)(std::string_view file) = nullptr;      // a subfolder that holds such a file, with its own subfolders
};

// Full names; what goes away has no `to`. A copy leaves its source where it is.
struct FileMove {
    std::string from, to;
    bool is_copy = false;
};

class FileIndex {
public:
    using NameTest = bool (*)(std::string_view name);
    using FolderTest = std::function<bool(const PathEntry& folder)>;

    // Of each folder that is added, at most so many subfolders are taken.
    explicit FileIndex(NameTest skips_subfolder = nullptr, size_t most_subfolders = SIZE_MAX, FolderOrder order = {});
    ~FileIndex();

    // Adds a folder behind the others; `with_subfolders` includes those that are made in it later. False when the folder can't
    // be read.
    bool add(t_pathid path, bool with_subfolders = false);
    bool has_left_out(t_pathid path);      // whether an added folder has more subfolders than are taken
    void remove(t_pathid path, bool with_subfolders);
    void clear();

    // The first file of this name with one of the types, as the folders are ordered; in the same folder the one whose
    // name is exactly this comes before those that differ in case. Without one, and without a known suffix in the name,
    // the file that has the first suffix of the first type. Whoever asks several indices takes the reports in once, and
    // passes the answer on. With a test only the folders that pass it are searched.
    bool find(std::string_view name, Types types, FoundFile& found, uint32_t renewals = take_folder_reports(),
        const FolderTest& is_searched = nullptr);
    bool find_beside(t_pathid folder, std::string_view name, Types types, FoundFile& found,
        uint32_t renewals = take_folder_reports());      // the same in one folder
    bool holds(t_pathid folder);
    std::vector<t_pathid> find_folders(std::string_view name);      // all of them, in order
    std::vector<std::string> base_names(Types types);               // of the files that are found without their suffix

    // The index as it will be when these files have moved within its folders. It doesn't look at these any more.
    std::shared_ptr<FileIndex> planned(const std::vector<FileMove>& moves);

    void refresh();                       // reads the folders that have changed
    void read_again();                    // reads all folders
    std::vector<t_pathid> folders();      // in their order
    std::vector<FoundFile> files();       // in the order in which they are looked for; without their types

private:
    struct Folder;
    struct File;
    struct Hash {
        using is_transparent = void;
        size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
    };
    using Names = std::unordered_multimap<std::string_view, const File*, Hash>;
    struct Place {
        uint64_t device, number;
        bool operator==(const Place&) const = default;
    };
    struct PlaceHash {
        size_t operator()(const Place& p) const { return p.number * 31 + p.device; }
    };

    void take_changes(uint32_t renewals = take_folder_reports());
    void read_folders(bool all);
    std::unique_ptr<Folder> open(const PathEntry* entry, bool with_subfolders, const Folder* parent = nullptr);
    bool read(Folder& folder);
    void enter_files(Folder& folder);
    Folder& add_planned(const std::string& name);
    std::string present_name(const File& file) const;
    void forget_files(Folder& folder);
    void forget_lost_folders(const std::vector<const PathEntry*>& lost);
    size_t add_subfolders(size_t place);
    void number_folders();
    const File* find_complete(
        std::string_view name, std::string_view key, Types types, const FolderTest& is_searched, uint32_t& type);
    const File* find_by_base(
        std::string_view name, std::string_view key, Types types, const FolderTest& is_searched, uint32_t& type);

    const NameTest m_skips_subfolder;
    const size_t m_most_subfolders;
    const FolderOrder m_order;
    bool m_is_planned = false;
    std::unordered_map<std::string, std::string> m_sources;      // of what has moved in a plan, by its new name
    std::mutex m_lock;
    uint32_t m_renewals = 0;
    std::vector<std::unique_ptr<Folder>> m_folders;
    std::unordered_map<t_pathid, Folder*> m_by_id;
    std::unordered_set<Place, PlaceHash> m_places;      // of the folders: links may lead to one twice
    Names m_by_name;                                    // by the keys of whole names
    Names m_by_base;                                    // by the keys of names without their suffix
};
