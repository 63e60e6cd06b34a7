#include "docs/project_files/safe_files.h"

#include <kiv/post.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <utility>

#include "files/paths/directory.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

namespace fs = std::filesystem;

namespace {

constexpr mode_t mount_point = S_IFMT;      // the type of no file

mode_t type_of(const std::string& name)      // 0 when nothing has the name
{
    struct statx status;
    if (statx(AT_FDCWD, name.c_str(), AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT, STATX_TYPE, &status) != 0)
        return 0;
    return status.stx_attributes & STATX_ATTR_MOUNT_ROOT ? mount_point : status.stx_mode & S_IFMT;
}

// "take.wav", "take 2.wav" ...
std::string numbered(const std::string& name, int number)
{
    size_t stem = name.size() - suffix_of(name).size();
    return number == 1 ? name : name.substr(0, stem) + ' ' + std::to_string(number) + name.substr(stem);
}

bool move_link(const std::string& from, const std::string& to)
{
    std::error_code failure;
    auto target = fs::read_symlink(from, failure);
    if (!failure && target.is_relative())      // the folder that it lay in may go
        target = (fs::canonical(fs::path(from).parent_path(), failure) / target).lexically_normal();
    return !failure && symlink(target.c_str(), to.c_str()) == 0 && unlink(from.c_str()) == 0;
}

// The place below "_DeletedItems" for the files of a folder. Where an older file has a folder's name, the folder gets a number.
std::string folder_for_leftovers(const std::string& project_folder, const fs::path& folder)
{
    auto place = make_subfolder(project_folder, deleted_items_name);
    for (auto& part : folder.lexically_relative(project_folder)) {
        if (place.empty() || part == "." || part == consolidation_folder_name)
            continue;
        std::string inner;
        for (int number = 1; (inner = make_subfolder(place, numbered(part, number))).empty() && errno == EEXIST;)
            ++number;
        place = inner;
    }
    return place;
}

}

FolderContents::FolderContents(const std::string& folder)
{
    for (Directory directory(folder); auto* entry = directory.next();) {
        if (entry->d_name[0] == '.')
            continue;
        if (auto type = entry->d_type == DT_REG ? S_IFREG : type_of(folder + '/' + entry->d_name); type != mount_point)
            (type == S_IFDIR ? folders : files).emplace_back(entry->d_name);
    }
    std::ranges::sort(folders);
    std::ranges::sort(files);
}

bool is_plain_folder(const std::string& name) { return type_of(name) == S_IFDIR; }
bool is_plain_file(const std::string& name) { return type_of(name) == S_IFREG; }
bool is_link(const std::string& name) { return type_of(name) == S_IFLNK; }

bool have_same_bytes(const std::string& a, const std::string& b)
{
    std::error_code a_failure, b_failure;
    auto left = fs::file_size(a, a_failure);
    if (left != fs::file_size(b, b_failure) || a_failure || b_failure)
        return false;
    constexpr size_t block = 65536;
    std::ifstream first(a, std::ios::binary), second(b, std::ios::binary);
    std::string one(block, 0), other(block, 0);
    while (left > 0) {
        auto size = std::min<uintmax_t>(left, block);
        if (!first.read(one.data(), std::streamsize(size)) || !second.read(other.data(), std::streamsize(size)) || one != other)
            return false;
        left -= size;
    }
    return true;
}

std::string make_subfolder(const std::string& folder, const std::string& name)
{
    auto inner = folder + '/' + name;
    return is_plain_folder(inner) || mkdir(inner.c_str(), 0777) == 0 ? inner : std::string();
}

bool move_unless_taken(const std::string& from, const std::string& to)
{
    if (is_link(from))
        return move_link(from, to);
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return true;
    // A file system that doesn't know the flag refuses a second name that is taken all the same.
    return errno == EINVAL && link(from.c_str(), to.c_str()) == 0 && unlink(from.c_str()) == 0;
}

std::string set_aside(const std::string& project_folder, const std::string& file)
{
    auto place = folder_for_leftovers(project_folder, fs::path(file).parent_path());
    for (int number = 1; !place.empty(); ++number) {
        auto name = place + '/' + numbered(fs::path(file).filename(), number);
        if (move_unless_taken(file, name))
            return name;
        if (errno != EEXIST)
            break;
    }
    error(
        "project: %s stays where it is, as it can't be moved to %s (%s)", file.c_str(), deleted_items_name, std::strerror(errno));
    return {};
}

PendingCopy::PendingCopy(t_pathid source, const std::string& name, const WorkFolder& folder)
{
    std::error_code failure;
    if (folder.name().empty() || (!is_collective(source) && !fs::is_regular_file(existing_name_in(source, name), failure)))
        return;
    for (int number = 1; m_name.empty(); ++number) {
        auto hidden = folder.name() + '/' + prefix + std::to_string(number);
        if (int file = open(hidden.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666); file >= 0) {
            close(file);
            m_name = hidden;
        } else if (errno != EEXIST) {
            return;
        }
    }
    m_is_whole = path_copyfile(source, name.c_str(), 0, m_name.c_str()) == 0;
}

PendingCopy::~PendingCopy()
{
    if (!m_name.empty())
        unlink(m_name.c_str());
}

TargetFolder::TargetFolder(std::string name)
    : m_name(std::move(name))
{
}

std::string TargetFolder::namesake_of(const std::string& own_name)
{
    if (auto exact = m_name + '/' + own_name; type_of(exact) != 0)
        return exact;
    if (!m_names) {
        m_names.emplace();
        for (Directory directory(m_name); auto* entry = directory.next();)
            m_names->emplace(name_key(entry->d_name), entry->d_name);
    }
    auto found = m_names->find(name_key(own_name));
    auto namesake = found == m_names->end() ? std::string() : m_name + '/' + found->second;
    return type_of(namesake) != 0 ? namesake : std::string();      // it may have left since
}

bool TargetFolder::receive(const std::string& file, const std::string& own_name)
{
    if (!move_unless_taken(file, m_name + '/' + own_name))
        return false;
    if (m_names)
        m_names->insert_or_assign(name_key(own_name), own_name);
    return true;
}

bool TargetFolder::receive_in_place(const std::string& file, const std::string& own_name, const std::string& project_folder)
{
    auto namesake = namesake_of(own_name);
    auto aside = namesake.empty() ? std::string() : set_aside(project_folder, namesake);
    if (namesake.empty() != aside.empty())
        return false;
    if (receive(file, own_name))
        return true;
    if (!aside.empty())
        move_unless_taken(aside, namesake);
    return false;
}
