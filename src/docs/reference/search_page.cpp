#include "docs/reference/search_page.h"

#include <kiv/charset.h>
#include <kiv/memory.h>
#include <kiv/path.h>
#include <kiv/post.h>
#include <kiv/translation.h>

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "core/text/characters.h"
#include "core/text/formatted_text.h"
#include "docs/reference/page_address.h"
#include "files/database/database.h"
#include "files/markup/xml_text.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/url.h"
#include "files/search/search_path.h"

namespace {

// ---- excerpts ---------------------------------------------------------------------------------------------------------------

constexpr size_t excerpt_length = 150, look_back = 50;      // in characters
constexpr size_t longest_excerpt = 4000;                    // in bytes, for a text without blanks

// Old pages are in Mac Roman. Its dashes, quotes and fixed blank become the plain ones.
std::string as_utf8(std::string text)
{
    constexpr std::string_view special = "\xca\xd1\xd2\xd3\xd4\xd5", plain = " -\"\"''";
    if (int32_t is_ascii = 0; charset_isvalidutf8(text.data(), int32_t(text.size()), &is_ascii))
        return text;
    for (char& c : text)
        if (auto place = special.find(c); place != special.npos)
            c = plain[place];
    int32_t length = 0;
    char* converted = charset_macromantoutf8(int32_t(text.size()), text.data(), &length);
    text = converted ? converted : "";
    sysmem_freeptr(converted);
    return text;
}

// The capital letter shortly before the hit, which is likely to begin its sentence, or else the hit.
size_t start_before(std::string_view text, size_t hit)
{
    for (size_t place = hit, steps = 0; place < text.size() && steps <= look_back; --place) {
        if (text[place] >= 'A' && text[place] <= 'Z')
            return place;
        steps += !continues_character(text[place]);
    }
    return hit;
}

size_t offset_of_character(std::string_view text, size_t index)
{
    size_t offset = 0;
    while (offset < text.size() && (continues_character(text[offset]) || index-- > 0))
        ++offset;
    return offset;
}

// ---- the page ---------------------------------------------------------------------------------------------------------------

constexpr const char* page_head =
    "<!DOCTYPE html PUBLIC '-//W3C//DTD XHTML 1.0 Transitional//EN' 'http://www.w3.org/TR/xhtml1/DTD/xhtml1-transitional.dtd'>"
    "\t<html xmlns='http://www.w3.org/1999/xhtml'>\t<head>"
    "\t<meta http-equiv='Content-Type' content='text/html; charset=UTF-8' />\t<title>Search Results</title>"
    "\t<link rel='stylesheet' href='../../../_vandrel_common.css' type='text/css' />\t</head>\t<body>\n"
    "<div class='basestyle'>\n<div class='searchresults'>\n";

// The rows are sorted by their columns, so what bears the very name that was typed comes first. SQLite doesn't sort them,
// since it would move all the pages' texts through files.
constexpr const char* query = R"(
    SELECT lower(name) <> lower(?1) AND lower(title) <> lower(?1), name, title, filename, doc_content FROM docs
        JOIN objects ON docs.object_id_ext = objects.object_id JOIN files ON objects.file_id_ext = files.file_id
        WHERE role_id_ext IN (SELECT role_id FROM roles WHERE rolename = ?2) AND validity = 1
            AND (instr(lower(doc_content), lower(?1)) OR instr(lower(title), lower(?1)))
)";
enum Column { IS_OTHER_NAME, NAME, TITLE, FILE_NAME, TEXT };

using Row = std::vector<std::string>;

// A browser decodes a "kiv:" address twice: as a whole, and then piece by piece.
std::string as_piece_of_link(std::string_view file_name) { return percent_encoded(percent_encoded(file_name)); }

std::string document_item(const Row& row, std::string_view wanted)
{
    auto* address = address_of_file(row[FILE_NAME]);
    if (!address)
        return {};
    return "\t\t<li><a href=\"" + xml_escaped(address->name) + "\">" + xml_escaped(row[TITLE]) + "</a>\n\t\t<p>"
        + search_excerpt(row[TEXT], wanted) + "</p></li>\n";
}

std::string patcher_item(const Row& row, std::string_view)
{
    auto file = as_piece_of_link(row[FILE_NAME]);
    return "\t\t<li><a href=\"kiv:openfilefront/" + file + '/' + file + "\">" + xml_escaped(row[TITLE]) + "</a></li>\n";
}

struct Group {
    const char* role;
    const char* title;
    std::string (*item)(const Row& row, std::string_view wanted);
};

constexpr Group groups[] = {
    { "vignette", "Vignettes", document_item },
    { "tutorial", "Tutorials", document_item },
    { "reffile", "Reference Pages", document_item },
    { "helpfile", "Help Patchers", patcher_item },
};

// Empty when a query fails.
std::string page_for(const std::string& wanted)
{
    std::string lists;
    size_t total = 0;
    for (auto& group : groups) {
        DatabaseRows rows;
        if (!pathcache_read(rows, query, { QueryText(wanted), QueryText(group.role) }))
            return {};
        if (rows.empty())
            continue;
        std::ranges::sort(rows);
        rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
        total += rows.size();
        lists += "\t<div class='header2'>" + xml_escaped(str_tr(group.title)) + " (" + std::to_string(rows.size())
            + " results)</div>\n\t<ul>\n";
        for (auto& row : rows)
            lists += group.item(row, wanted);
        lists += "\t</ul>\n";
    }
    return page_head + ("\t<div class='bodytext'>\n\t\t " + std::to_string(total)) + " total search results\n\t</div>\n" + lists
        + "</div></div></body></html>\n";
}

// ---- its folders ------------------------------------------------------------------------------------------------------------

enum Folder { KIV, DOCWINDOW, SEARCH, RESULTS };      // each lies in the one before
using Folders = std::array<t_pathid, 4>;

int32_t make_result_folders(Folders& folders)
{
    t_pathid outer = path_gettempfolder();
    auto made = folders.begin();
    for (auto* name : { "kiv", "docwindow", "search", "results" }) {
        if (int32_t result = outer == 0 ? -1 : path_makefolder(outer, &*made, name, 0); result != 0)
            return result;
        outer = *made++;
    }
    return 0;
}

void copy_styles(const Folders& folders)
{
    constexpr std::pair<const char*, Folder> styles[] = {
        { "_vandrel_common.css", KIV },
        { "_vandrel_common.xml", DOCWINDOW },
        { "_vandrel_common.xsl", DOCWINDOW },
        { "_vandrel_platform.xsl", DOCWINDOW },
        { "vignettes/_vandrel_vig_common.xsl", SEARCH },
        { "vignettes/core/_vandrel_vig.xsl", SEARCH },
    };
    FoundFile first;
    if (!locate_own_file("_vandrel_common.css", {}, first))
        return;
    for (auto [name, folder] : styles)
        if (FilePlace file; place_of(full_name_in(first.path, name), file) && path_fileexists(file.name.c_str(), file.path))
            path_copyfile(file.path, file.name.c_str(), folders[folder], file.name.c_str());
}

}

std::string search_excerpt(std::string text, std::string_view wanted)
{
    text = as_utf8(std::move(text));
    auto hit = text.find(wanted);
    text.erase(0, hit == text.npos ? 0 : start_before(text, hit));
    size_t usual_end = offset_of_character(text, excerpt_length);
    size_t end = std::min(text.find(' ', usual_end), text.size());
    text.resize(end > longest_excerpt ? whole_characters(text.data(), longest_excerpt) : end);
    std::ranges::replace_if(
        text, [](char c) { return c == '\t' || c == '\n'; }, ' ');

    std::string html;
    std::string_view rest = text;
    while (!wanted.empty() && (hit = rest.find(wanted)) != rest.npos) {
        html += xml_escaped(rest.substr(0, hit)) + "<strong>" + xml_escaped(wanted) + "</strong>";
        rest.remove_prefix(hit + wanted.size());
    }
    return html + xml_escaped(rest) + (end > usual_end ? " ..." : "");
}

std::string write_search_page(const std::string& wanted)
{
    static int32_t page_count = 0;
    auto page = page_for(wanted);
    if (page.empty())
        return {};
    auto name = "searchresults" + std::to_string(++page_count) + ".html";
    Folders folders {};
    if (int32_t result = make_result_folders(folders); result != 0) {
        cpost("docwindow: %s - error %d creating temp file", name.c_str(), result);
        return {};
    }
    if (page_count == 1)
        copy_styles(folders);
    if (int32_t result = write_file(name.c_str(), folders[RESULTS], page); result != 0) {
        cpost("docwindow: error writing search results (%d)", result);
        return {};
    }
    return full_name_in(folders[RESULTS], name);
}
