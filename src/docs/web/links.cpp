#include "docs/web/links.h"

#include <kiv/charset.h>
#include <kiv/path.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <span>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "docs/project_files/own_folders.h"
#include "docs/project_files/relative_path.h"
#include "docs/project_items/category.h"
#include "docs/projects/answering.h"
#include "docs/projects/context.h"
#include "docs/web/protocol.h"
#include "files/database/database.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/places.h"
#include "files/paths/url.h"
#include "files/search/search_path.h"
#include "patcher/model/patcher.h"

// ---- addresses ------------------------------------------------------------------------------------------------------------

static bool is_text(const std::string& bytes)
{
    return bytes.find('\0') == bytes.npos && charset_isvalidutf8(bytes.c_str(), int32_t(bytes.size()), nullptr);
}

// "localhost:8000/a" names a server and its port.
static bool has_scheme(std::string_view name)
{
    size_t colon = name.find_first_not_of("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789+-.");
    if (colon == 0 || colon == name.npos || name[colon] != ':')
        return false;
    auto port = name.substr(colon + 1, name.find_first_of("/?#", colon) - colon - 1);
    return web::is_message_link(name) || port.empty() || !std::ranges::all_of(port, is_digit);
}

std::string completed_address(const char* name)
{
    char address[name_size];
    if (has_scheme(name))
        return name;
    if (path_tofileurl(name, address) == 0)
        return address;
    return is_full_name(name) ? "file://" + percent_encoded(name) : std::string("http://") + name;
}

std::string named_from(std::string_view name, std::string_view address)
{
    if (has_scheme(name) || is_full_name(name) || !address.starts_with("file://"))
        return {};
    auto parts = std::ranges::count(name.substr(0, name.find_first_of("#?")), '/') + 1;
    size_t end = address.find_first_of("#?");
    for (; parts > 0 && end > 0; --parts)
        end = address.rfind('/', end - 1);
    return readable_address(address.substr(0, end + 1));
}

std::string readable_address(std::string_view address)
{
    auto decoded = percent_decoded(address);
    return is_text(decoded) ? decoded : std::string(address);
}

// ---- links that are messages ----------------------------------------------------------------------------------------------

static t_atom atom_of_piece(const std::string& piece)
{
    auto digits = std::string_view(piece).substr(piece.starts_with('-'));
    auto points = std::ranges::count(digits, '.');
    bool is_number = digits.find_first_not_of("0123456789.") == digits.npos && points <= 1;
    if (!is_number || piece.empty() || (piece.size() == 1 && !is_digit(piece[0])))
        return as_atom(gensym(piece.c_str()));
    double value = 0;
    if (std::from_chars(piece.data(), piece.data() + piece.size(), value).ec == std::errc::result_out_of_range
        && digits[digits.find_first_not_of('0')] != '.')
        value = piece.starts_with('-') ? -HUGE_VAL : HUGE_VAL;
    return points ? as_atom(value) : as_atom(int32_t(std::clamp<double>(value, INT32_MIN, INT32_MAX)));
}

// Each piece is decoded for a second time here, so that "%252F" puts a slash into an atom.
static std::optional<std::vector<t_atom>> atoms_of_pieces(std::string_view text)
{
    std::vector<t_atom> atoms;
    for (size_t begin = 0, end = 0; begin < text.size(); begin = ++end) {
        while (end < text.size() && (text[end] != '/' || (end > 0 && text[end - 1] == '\\')))
            ++end;
        std::string piece(text.substr(begin, end - begin));
        std::ranges::replace(piece, '+', ' ');
        piece = percent_decoded(piece);
        if (!is_text(piece))
            return {};
        atoms.push_back(atom_of_piece(piece));
    }
    return atoms;
}

std::optional<MessageLink> read_link(std::string_view address)
{
    if (!web::is_message_link(address))
        return {};
    auto text = percent_decoded(address.substr(address.find(':') + 1));
    if (!is_text(text))
        return {};
    bool is_for_kiv = address.starts_with(web::kiv_scheme);
    constexpr std::string_view search = "db.refwindowsearch";
    if (auto place = text.find(search); is_for_kiv && place != text.npos)      // the text to find may hold slashes
        return MessageLink { MessageLink::SEARCH, {}, text.substr(std::min(text.find('/', place), text.size() - 1) + 1) };
    auto atoms = atoms_of_pieces(text);
    if (!atoms)
        return {};
    return MessageLink { is_for_kiv ? MessageLink::TO_KIV : MessageLink::TO_OUTLET, std::move(*atoms), {} };
}

// ---- trust ----------------------------------------------------------------------------------------------------------------

bool is_allowed(const MessageLink& link, int32_t flags)
{
    if (link.target == MessageLink::TO_OUTLET || (flags & web::TRUSTED))
        return true;
    if (!(flags & web::CLICKED) || link.atoms.size() < 2 || atom_getsym(&link.atoms[0]) != sym::launchbrowser)
        return false;
    std::string_view address = atom_getsym(&link.atoms[1])->name;
    return address.starts_with("http://") || address.starts_with("https://");
}

static std::string file_of_page(std::string_view address)
{
    constexpr std::string_view scheme = "file://";
    return address.starts_with(scheme)
        ? percent_decoded(address.substr(scheme.size(), address.find_first_of("?#") - scheme.size()))
        : std::string();
}

void name_own_files(MessageLink& link, std::string_view page)
{
    auto holds_page = [file = file_of_page(page)](t_pathid folder) { return is_in_folder(full_name_in(folder, ""), file); };
    if (link.atoms.empty() || std::ranges::none_of(folders_of_packages("docs", 1), holds_page))
        return;
    for (auto& atom : std::span(link.atoms).subspan(1))
        if (FoundFile own; atom.type == ATOM_SYMBOL && locate_own_file(atom.s->name, {}, own))
            atom = as_atom(gensym(full_name_in(own.path, own.name).c_str()));
}

// A project that the user has opened has all of its folder for its own. The document of another may be a stranger's, which lies among
// the user's patchers and names them, so it speaks only for the folders in which a consolidated project keeps its files.
static std::string trusted_folders_of_project(t_pathid project_folder, t_jpatcher* patcher)
{
    auto root = full_name_in(project_folder, "");
    if (project_isopen(project_folder))
        return root + '/' + '\0';
    while (patcher && !project_lists(project_folder, patcher->filename->name))
        patcher = patcher->parent();
    std::string folders;
    for (auto& category : project_categories())
        folders += root + '/' + category_folder_name(root, category) + '/' + '\0';
    return patcher ? folders : "";
}

std::string trusted_folders(t_jpatcher* patcher)
{
    auto own = private_folder();
    auto folders = own + '\0';
    for (auto* name : { "docs", "interfaces" })
        for (auto path : folders_of_packages(name, 1))
            folders += full_name_in(path, "") + '/' + '\0';
    if (!own.empty())
        folders += own + "/kiv/docwindow/search/" + '\0';      // the documentation window's search pages
    for (auto& place : asker_of(patcher, take_folder_reports()).places) {
        folders += full_name_in(place.folder, "") + '\0';
        if (place.project != 0)
            folders += trusted_folders_of_project(place.project, patcher);
    }
    return folders;
}

// ---- searching ------------------------------------------------------------------------------------------------------------

std::string search_documentation(std::string_view page, const std::string& query)
{
    std::string name = symbol_unique()->name;
    for (char& c : name)
        c = is_digit(c) ? char(c - '0' + 'a') : c;
    auto results = full_name_in(path_gettempfolder(), name + ".json");
    auto arguments = atoms_of(gensym(results.c_str()), gensym(query.c_str()));
    pathcache_dbsearch(nullptr, nullptr, int32_t(arguments.size()), arguments.data());

    page = page.substr(0, std::min(page.find("?search_results"), page.find('#')));      // behind an anchor nothing is a query
    auto file = file_of_page(page);
    char relative[name_size];
    if (file.empty() || !is_text(file) || project_relativepath(file.c_str(), results.c_str(), relative) != 0)
        return {};
    return std::string(page) + "?search_results=" + percent_encoded(relative) + "&query=" + percent_encoded(query);
}
