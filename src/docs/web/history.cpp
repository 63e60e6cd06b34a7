#include "docs/web/history.h"

#include <kiv/filedialog.h>
#include <kiv/post.h>
#include <kiv/systime.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "docs/web/links.h"
#include "files/markup/xml_tree.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/places.h"

void WebHistory::clear()
{
    for (auto* entry : std::exchange(m_entries, {}))
        object_free(entry);
}

WebHistory::Kept WebHistory::state() const
{
    Kept kept { {}, m_trail, m_position };
    for (auto* entry : m_entries)
        kept.entries.push_back({ entry->url, entry->title, entry->views, entry->last_access });
    return kept;
}

void WebHistory::set_state(const Kept& kept)
{
    clear();
    m_trail = kept.trail;
    m_position = kept.position;
    for (auto& [url, title, views, last_access] : kept.entries)
        if (auto* entry = kiv::make<t_jweb_history>()) {
            entry->url = url;
            entry->title = title;
            entry->views = views;
            entry->last_access = last_access;
            m_entries.push_back(entry);
        }
}

// False when the address is the newest already, as after a reload.
bool WebHistory::count_visit(t_symbol* url, t_symbol* title)
{
    if (!m_entries.empty() && m_entries.back()->url == url)
        return false;
    auto found = std::ranges::find(m_entries, url, &t_jweb_history::url);
    if (found != m_entries.end()) {
        std::rotate(found, found + 1, m_entries.end());
    } else if (auto* made = kiv::make<t_jweb_history>()) {
        m_entries.push_back(made);
    } else {
        post("NO HISTORY!");
        return false;
    }
    auto& entry = *m_entries.back();
    entry.url = url;
    entry.title = title;
    ++entry.views;
    entry.last_access = int32_t(systime_seconds());
    return true;
}

void WebHistory::record(const std::string& address, t_symbol* title)
{
    auto url = readable_address(address);
    if (std::ranges::count(url, '/') <= 2 && !url.ends_with('/'))
        url += '/';
    bool is_new = count_visit(gensym(url.c_str()), title);
    if (auto wanted = std::exchange(m_wanted, {})) {
        m_position = *wanted;
    } else if (is_new) {
        m_trail.resize(std::min(m_trail.size(), m_position + 1));
        if (m_trail.empty() || m_trail.back() != address)
            m_trail.push_back(address);
        m_position = m_trail.size() - 1;
    }
}

bool WebHistory::can_step(Direction direction) const
{
    size_t from = m_wanted.value_or(m_position);
    return direction == BACK ? from > 0 : from + 1 < m_trail.size();
}

std::optional<std::string> WebHistory::step(Direction direction)
{
    if (!can_step(direction))
        return {};
    m_wanted = m_wanted.value_or(m_position) + size_t(direction);
    return m_trail[*m_wanted];
}

// ---- the file -------------------------------------------------------------------------------------------------------------

static t_pathid history_folder()
{
    auto folder = data_folder(), parent = folder_of(folder);
    char unused[name_size];
    t_pathid path = 0;
    if (!make_folders(parent))
        error("jweb: error locating user-domain Application Data folder");
    else if (int32_t result = path_frompathname(parent.c_str(), &path, unused); result != 0)
        error("jweb: error %d getting path to user-domain Application Data folder", result);
    else if (!make_folders(folder))
        error("jweb: error %d path_createfolder looking for or creating user-domain Vandrel folder", errno);
    else
        return path_newid(folder);
    return 0;
}

// The full name of the file; empty when the user cancels or the name is refused.
static std::string history_file(t_object* box, t_symbol* given)
{
    const uint32_t text_type = kiv::file_type("TEXT");
    char name[name_size] = "jweb_history.xml";
    uint32_t type = text_type;
    t_pathid folder = history_folder(), found_in = 0;
    if (!given)
        return saveasdialog_extended(name, &folder, &type, &text_type, 1) == 0 ? full_name_in(folder, name) : "";
    std::string own = given == sym::_default ? name
        : given == sym::_documentation       ? "jweb_documentation_history.xml"
                                             : given->name;
    if (own == given->name && put_name(name, own) && locatefile_extended(name, &found_in, &type, &text_type, 1) == 0)
        own = name;
    if (is_own_name(own))
        return full_name_in(folder, own);
    object_error(box, "writehistory: \"%s\" is not a plain file name", given->name);
    return {};
}

void WebHistory::write(t_object* box, t_symbol* name) const
{
    auto file = m_entries.empty() ? "" : history_file(box, name);
    if (file.empty())
        return;
    auto* document = xmltree_document_new();
    if (!document)
        return object_error(box, "could not create new XML document");
    xmltree_document_createheader(document, sym::utf_8);
    auto* root = xmltree_document_createelement(document, sym::jweb_history);
    xmltree_node_appendchild(document, root);
    for (auto* entry : newest_first()) {
        auto* element = xmltree_document_createelement(document, sym::history_entry);
        auto set = [=](t_symbol* attribute, t_atom value) { xmltree_element_setattribute(element, attribute, 1, &value); };
        set(sym::url, as_atom(entry->url));
        set(sym::title, as_atom(entry->title));
        set(sym::views, as_atom(entry->views));
        set(sym::last_access, as_atom(entry->last_access));
        xmltree_node_appendchild(root, element);
    }
    auto target = as_atom(gensym(file.c_str()));
    xmltree_document_writefile(&target, document, 1);
    object_free(document);
}
