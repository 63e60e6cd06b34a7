#include "files/search/file_index.h"

#include <sys/stat.h>

#include <algorithm>
#include <tuple>
#include <utility>

#include "files/paths/directory.h"
#include "files/paths/folder_walk.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

struct FileIndex::File {
    File(Folder& folder, std::string own_name, bool is_folder)
        : folder(&folder)
        , name(std::move(own_name))
        , key(name_key(name))
        , base_size(key.size() - suffix_of(key).size())
        , is_folder(is_folder)
    {
    }

    Folder* folder;
    std::string name;
    std::string key;
    size_t base_size;
    bool is_folder;
    bool is_first = false;      // in the tree of the folder that was added

    std::string_view base() const { return std::string_view(key).substr(0, base_size); }
    size_t place() const;      // in the order of search; the same for all others in its folder
};

struct FileIndex::Folder {
    const PathEntry* entry;
    bool with_subfolders;
    FolderWatch watch = nullptr;
    uint32_t seen_renewals = 0;
    bool is_asked_for = false;      // added by name, not found as a subfolder
    bool is_readable = false;
    bool has_new_names = false;       // which may be new subfolders
    bool may_hold_first = false;      // it lies directly in an added folder
    bool is_last = false;
    size_t number = 0;           // in the order of search
    size_t tree_number = 0;      // that of the added folder in whose tree it lies
    Place place {};
    std::vector<File> files;
    std::shared_ptr<size_t>
        room;      // how many subfolders may still come below the folder that was added; 0: some may be left out
};

size_t FileIndex::File::place() const { return is_first ? 2 * folder->tree_number : 2 * folder->number + 1; }

FileIndex::FileIndex(NameTest skips_subfolder, size_t most_subfolders, FolderOrder order)
    : m_skips_subfolder(skips_subfolder)
    , m_most_subfolders(most_subfolders)
    , m_order(order)
{
}

FileIndex::~FileIndex() = default;

// Reads a folder's names. Its watch is already running, so no change is missed meanwhile.
bool FileIndex::read(Folder& folder)
{
    forget_files(folder);
    m_places.erase(folder.place);
    if (!folder.watch)
        folder.watch = watch_folder(folder.entry->name);
    folder.seen_renewals = folder.watch->renewals;
    Directory directory(folder.entry->name);
    struct stat own;
    folder.is_readable = directory.is_open() && fstat(directory.descriptor(), &own) == 0;
    if (!folder.is_readable)
        return false;
    folder.has_new_names = true;
    folder.place = { own.st_dev, own.st_ino };
    m_places.insert(folder.place);
    while (auto* entry = directory.next()) {
        std::string_view name = entry->d_name;
        if (name.starts_with('.'))      // hidden, or the folder itself
            continue;
        bool is_folder = entry->d_type == DT_DIR, is_file = entry->d_type == DT_REG;
        if (entry->d_type == DT_LNK || entry->d_type == DT_UNKNOWN) {
            struct stat status;
            bool is_there = fstatat(directory.descriptor(), entry->d_name, &status, 0) == 0;
            is_folder = is_there && S_ISDIR(status.st_mode);
            is_file = !is_there || S_ISREG(status.st_mode);
        }
        if (!is_folder && !is_file)      // whoever opens a pipe waits until somebody writes into it
            continue;
        folder.files.push_back(File(folder, std::string(name), is_folder));
    }
    enter_files(folder);
    return true;
}

void FileIndex::enter_files(Folder& folder)
{
    for (auto& file : folder.files) {
        file.is_first = folder.may_hold_first && m_order.is_first(last_component(folder.entry->name), file.name);
        m_by_name.emplace(file.key, &file);
        if (!file.is_folder && file.base_size != file.key.size())
            m_by_base.emplace(file.base(), &file);
    }
}

void FileIndex::forget_files(Folder& folder)
{
    auto forget = [](Names& names, std::string_view key, const File& file) {
        auto [first, last] = names.equal_range(key);
        auto found = std::find_if(first, last, [&](auto& entry) { return entry.second == &file; });
        if (found != last)
            names.erase(found);
    };
    for (auto& file : folder.files) {
        forget(m_by_name, file.key, file);
        forget(m_by_base, file.base(), file);
    }
    folder.files.clear();
}

// Watches and reads a folder; null when it can't be read, or is in the index under another name.
std::unique_ptr<FileIndex::Folder> FileIndex::open(const PathEntry* entry, bool with_subfolders, const Folder* parent)
{
    struct stat status;
    if (stat(entry->name.c_str(), &status) != 0 || !S_ISDIR(status.st_mode))
        return nullptr;
    if (m_places.contains({ status.st_dev, status.st_ino }))
        return nullptr;
    std::unique_ptr<Folder> folder(new Folder { entry, with_subfolders });
    folder->may_hold_first = m_order.is_first && parent && parent->is_asked_for;
    if (!read(*folder))
        return nullptr;
    if (m_order.marks_last && parent)
        folder->is_last =
            parent->is_last || std::ranges::any_of(folder->files, [this](auto& file) { return m_order.marks_last(file.name); });
    m_by_id[entry->id] = folder.get();
    return folder;
}

void FileIndex::number_folders()
{
    size_t number = 0;
    for (auto tree = m_folders.begin(); tree != m_folders.end();) {
        auto end = std::find_if(std::next(tree), m_folders.end(), [](auto& folder) { return folder->is_asked_for; });
        size_t tree_number = number;
        for (bool is_last : { false, true })
            for (auto& folder : std::ranges::subrange(tree, end))
                if (folder->is_last == is_last) {
                    folder->number = number++;
                    folder->tree_number = tree_number;
                }
        tree = end;
    }
}

// Puts the subfolders of the folder at this place behind it, with theirs; answers the place behind all of them.
size_t FileIndex::add_subfolders(size_t place)
{
    auto& parent = *m_folders[place];
    parent.has_new_names = false;
    std::vector<std::string> names;
    for (auto& file : parent.files)
        if (file.is_folder && !(m_skips_subfolder && m_skips_subfolder(file.name)))
            names.push_back(file.name);
    std::sort(names.begin(), names.end());
    std::string prefix = parent.entry->name + (parent.entry->name.ends_with('/') ? "" : "/");
    ++place;
    for (auto& name : names) {
        if (*parent.room == 0)
            break;
        if (!may_walk_into(prefix + name))
            continue;
        t_pathid id = path_newid(prefix + name, FolderUse::SEARCHED);
        if (id == 0 || m_by_id.contains(id))
            continue;
        auto folder = open(path_indexlookup(id), true, &parent);
        if (!folder)
            continue;
        folder->room = parent.room;
        --*folder->room;
        m_folders.insert(m_folders.begin() + ptrdiff_t(place), std::move(folder));
        place = add_subfolders(place);
    }
    return place;
}

bool FileIndex::add(t_pathid path, bool with_subfolders)
{
    std::lock_guard guard(m_lock);
    take_changes();
    auto* entry = path < 0 ? path_indexlookup(path) : nullptr;
    if (!entry)
        return false;
    auto old = m_by_id.find(path);
    if (old == m_by_id.end()) {
        auto folder = open(entry, with_subfolders);
        if (!folder)
            return false;
        folder->is_asked_for = true;
        folder->room = std::make_shared<size_t>(m_most_subfolders);
        m_folders.push_back(std::move(folder));
    } else if (!with_subfolders || std::exchange(old->second->with_subfolders, true)) {
        return true;
    }
    if (with_subfolders)
        add_subfolders(
            size_t(std::ranges::find(m_folders, entry, [](auto& folder) { return folder->entry; }) - m_folders.begin()));
    number_folders();
    return true;
}

bool FileIndex::has_left_out(t_pathid path)
{
    std::lock_guard guard(m_lock);
    auto found = m_by_id.find(path);
    return found != m_by_id.end() && *found->second->room == 0;
}

void FileIndex::remove(t_pathid path, bool with_subfolders)
{
    std::lock_guard guard(m_lock);
    auto* entry = path_indexlookup(path);
    if (!entry)
        return;
    std::erase_if(m_folders, [&](auto& folder) {
        bool is_inside = with_subfolders && folder->entry->name.starts_with(entry->name + '/');
        if (folder->entry != entry && !is_inside)
            return false;
        ++*folder->room;
        forget_files(*folder);
        m_places.erase(folder->place);
        m_by_id.erase(folder->entry->id);
        return true;
    });
    number_folders();
}

void FileIndex::clear()
{
    std::lock_guard guard(m_lock);
    m_by_name.clear();
    m_by_base.clear();
    m_places.clear();
    m_by_id.clear();
    m_folders.clear();
}

void FileIndex::take_changes(uint32_t renewals)
{
    if (!m_is_planned && std::exchange(m_renewals, renewals) != renewals)
        read_folders(false);
}

void FileIndex::read_folders(bool all)
{
    std::vector<const PathEntry*> lost;
    for (auto& folder : m_folders)
        if ((all || folder->seen_renewals != folder->watch->renewals) && !read(*folder))
            lost.push_back(folder->entry);
    if (!lost.empty())
        forget_lost_folders(lost);
    for (size_t i = 0; i < m_folders.size(); ++i)
        if (std::exchange(m_folders[i]->has_new_names, false) && m_folders[i]->with_subfolders)
            add_subfolders(i);
    number_folders();
}

// Drops folders that have gone, with their subfolders, which nothing reports when a folder was moved. Folders that were added
// by name stay, empty, since others may come in their place. A subfolder would be found again.
void FileIndex::forget_lost_folders(const std::vector<const PathEntry*>& lost)
{
    auto is_inside = [](const Folder& folder, const PathEntry* entry) {
        return folder.entry->name.starts_with(entry->name + '/');
    };
    for (auto& folder : m_folders)
        if (std::any_of(lost.begin(), lost.end(), [&](auto* entry) { return is_inside(*folder, entry); }))
            read(*folder);
    std::erase_if(m_folders, [&](auto& folder) {
        if (folder->is_readable || folder->is_asked_for)
            return false;
        m_by_id.erase(folder->entry->id);
        ++*folder->room;
        return true;
    });
}

void FileIndex::refresh()
{
    std::lock_guard guard(m_lock);
    take_changes();
}

void FileIndex::read_again()
{
    std::lock_guard guard(m_lock);
    read_folders(true);
}

std::vector<t_pathid> FileIndex::folders()
{
    std::lock_guard guard(m_lock);
    take_changes();
    std::vector<t_pathid> ids;
    for (auto& folder : m_folders)
        ids.push_back(folder->entry->id);
    return ids;
}

std::vector<FoundFile> FileIndex::files()
{
    std::lock_guard guard(m_lock);
    take_changes();
    std::vector<const File*> ordered;
    for (auto& folder : m_folders)
        for (auto& file : folder->files)
            if (!file.is_folder)
                ordered.push_back(&file);
    std::ranges::stable_sort(ordered, {}, &File::place);
    std::vector<FoundFile> files;
    for (auto* file : ordered)
        files.push_back({ file->folder->entry->id, file->name });
    return files;
}

std::vector<std::string> FileIndex::base_names(Types types)
{
    std::lock_guard guard(m_lock);
    take_changes();
    auto can_be_left_out = [=](const FileFormat* format) {
        return !(format->flags & FORMAT_HIDDEN) && std::ranges::find(types, format->type) != types.end();
    };
    std::vector<std::string> names;
    for (auto& folder : m_folders)
        for (auto& file : folder->files)
            if (!file.is_folder && std::ranges::any_of(formats_of_suffix(suffix_of(file.key)), can_be_left_out))
                names.push_back(file.name.substr(0, file.name.size() - suffix_of(file.name).size()));
    return names;
}

const FileIndex::File* FileIndex::find_complete(
    std::string_view name, std::string_view key, Types types, const FolderTest& is_searched, uint32_t& type)
{
    const File* best = nullptr;
    auto rank = [=](const File* file) { return std::pair(file->place(), file->name != name); };
    auto [first, last] = m_by_name.equal_range(key);
    for (auto at = first; at != last; ++at) {
        auto* file = at->second;
        if (file->is_folder || (best && rank(best) <= rank(file)) || (is_searched && !is_searched(*file->folder->entry)))
            continue;
        uint32_t own = type_of_suffix(suffix_of(file->key), types);
        if (own == 0 && formats_of_suffix(suffix_of(file->key)).empty())
            own = type_of_file(present_name(*file), types);
        if (own == 0 && !types.empty())
            continue;
        best = file;
        type = own;
    }
    return best;
}

const FileIndex::File* FileIndex::find_by_base(
    std::string_view name, std::string_view key, Types types, const FolderTest& is_searched, uint32_t& type)
{
    using Rank = std::tuple<size_t, size_t, size_t, bool>;      // of the type, the suffix, the folder and the case
    const File* best = nullptr;
    Rank best_rank;
    auto [first, last] = m_by_base.equal_range(key);
    for (auto at = first; at != last; ++at) {
        auto* file = at->second;
        if (is_searched && !is_searched(*file->folder->entry))
            continue;
        for (auto* format : formats_of_suffix(suffix_of(file->key))) {
            auto found = std::find(types.begin(), types.end(), format->type);
            auto place = size_t(found - types.begin());      // 0 without types
            if (format->flags & FORMAT_HIDDEN || (!types.empty() && place == types.size()))
                continue;
            Rank rank(place, format->number, file->place(), !file->name.starts_with(name));
            if (best && best_rank <= rank)
                continue;
            best = file;
            best_rank = rank;
            type = format->type;
        }
    }
    return best;
}

bool FileIndex::find(std::string_view name, Types types, FoundFile& found, uint32_t renewals, const FolderTest& is_searched)
{
    std::lock_guard guard(m_lock);
    take_changes(renewals);
    auto key = name_key(name);
    uint32_t type = 0;
    auto* file = find_complete(name, key, types, is_searched, type);
    if (!file && type_of_suffix(suffix_of(key), types) == 0)
        file = find_by_base(name, key, types, is_searched, type);
    if (!file)
        return false;
    found = { file->folder->entry->id, file->name, type };
    return true;
}

bool FileIndex::find_beside(t_pathid folder, std::string_view name, Types types, FoundFile& found, uint32_t renewals)
{
    return find(name, types, found, renewals, [=](auto& searched) { return searched.id == folder; });
}

bool FileIndex::holds(t_pathid folder)
{
    std::lock_guard guard(m_lock);
    return m_by_id.contains(folder);
}

std::vector<t_pathid> FileIndex::find_folders(std::string_view name)
{
    std::lock_guard guard(m_lock);
    take_changes();
    std::vector<const File*> found;
    auto [first, last] = m_by_name.equal_range(name_key(name));
    for (auto at = first; at != last; ++at)
        if (at->second->is_folder)
            found.push_back(at->second);
    std::sort(found.begin(), found.end(), [](auto* a, auto* b) { return a->folder->number < b->folder->number; });
    std::vector<t_pathid> ids;
    for (auto* folder : found)
        if (t_pathid id = path_newid(full_name_in(folder->folder->entry->id, folder->name)); id != 0)
            ids.push_back(id);
    return ids;
}

// ---- planned folders ----------------------------------------------------------------------------------------------------

// A subfolder comes right behind its folder, and before what follows that by name.
static bool is_before(std::string_view a, std::string_view b)
{
    auto rank = [](char c) { return c == '/' ? 0 : int(uint8_t(c)); };
    return std::ranges::lexicographical_compare(a, b, {}, rank, rank);
}

// The folder of this name. A new one gets its place among the other subfolders of the folder around it, which is there or new too.
FileIndex::Folder& FileIndex::add_planned(const std::string& name)
{
    t_pathid id = path_newid(name);
    if (auto known = m_by_id.find(id); known != m_by_id.end())
        return *known->second;
    auto& parent = add_planned(folder_of(name));
    auto place = std::ranges::find(m_folders, &parent, [](auto& folder) { return folder.get(); });
    do
        ++place;
    while (place != m_folders.end() && is_in_folder(parent.entry->name, (*place)->entry->name)
        && !is_before(name, (*place)->entry->name));
    std::unique_ptr<Folder> folder(new Folder { path_indexlookup(id), true });
    folder->may_hold_first = m_order.is_first && parent.is_asked_for;
    folder->is_last = parent.is_last;
    return *(m_by_id[id] = m_folders.insert(place, std::move(folder))->get());
}

std::string FileIndex::present_name(const File& file) const
{
    auto name = full_name_in(file.folder->entry->id, file.name);
    auto source = m_sources.find(name);
    return source == m_sources.end() ? name : source->second;
}

std::shared_ptr<FileIndex> FileIndex::planned(const std::vector<FileMove>& moves)
{
    std::lock_guard guard(m_lock);
    take_changes();
    auto plan = std::make_shared<FileIndex>(m_skips_subfolder, m_most_subfolders, m_order);
    plan->m_is_planned = true;
    for (auto& folder : m_folders) {
        auto& copy = *plan->m_folders.emplace_back(new Folder { folder->entry, folder->with_subfolders });
        copy.is_asked_for = folder->is_asked_for;
        copy.may_hold_first = folder->may_hold_first;
        copy.is_last = folder->is_last;
        plan->m_by_id[folder->entry->id] = &copy;
    }
    std::unordered_set<std::string_view> gone;
    for (auto& move : moves) {
        if (!move.is_copy)
            gone.insert(move.from);
        if (size_t slash = move.to.rfind('/'); slash != move.to.npos) {
            auto& folder = plan->add_planned(move.to.substr(0, slash));
            folder.files.push_back(File(folder, move.to.substr(slash + 1), false));
            plan->m_sources[move.to] = move.from;
        }
    }
    auto lies_behind_gone_link = [&](std::string_view folder) {
        for (; !folder.empty(); folder = folder.substr(0, folder.rfind('/')))
            if (gone.contains(folder))
                return true;
        return false;
    };
    for (auto& folder : m_folders) {
        auto& copy = *plan->m_by_id[folder->entry->id];
        if (!lies_behind_gone_link(folder->entry->name))
            for (auto& file : folder->files)
                if (!gone.contains(folder->entry->name + '/' + file.name))
                    copy.files.push_back(File(copy, file.name, file.is_folder));
    }
    for (auto& folder : plan->m_folders)
        plan->enter_files(*folder);
    plan->number_folders();
    return plan;
}
