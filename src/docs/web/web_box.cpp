// What a jweb box does with addresses: its messages and attributes, and what its pages report.
#include "docs/web/web_box.h"

#include <kiv/atomtext.h>
#include <kiv/charset.h>
#include <kiv/contents.h>
#include <kiv/deferred.h>
#include <kiv/filedialog.h>
#include <kiv/memory.h>
#include <kiv/translation.h>

#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/messages/working_for.h"
#include "core/object/object_range.h"
#include "docs/web/links.h"
#include "docs/web/web.h"
#include "docs/web/web_component.h"
#include "files/paths/names.h"
#include "objects/common/assistance.h"
#include "patcher/box/to_box.h"
#include "patcher/box/to_drag_target.h"
#include "patcher/model/unsaved.h"
#include "patcherview/view/to_web_box.h"

// The setter of a flag that has an effect on the views.
template<auto Method> static int32_t set_flag(t_jweb* x, t_attribute* a, int32_t argc, t_atom* argv)
{
    int32_t result = a->kind->set(x, a, argc, argv);
    kiv::on_main_thread<Method>(x);
    return result;
}

static const std::string blank_page = "about:blank";

// ---- navigating -----------------------------------------------------------------------------------------------------------

void t_jweb::set_url(kiv::Atoms atoms)
{
    if (atoms.empty())
        return;
    auto* a = &atoms[0];
    if (auto* name = atomisstring(a) ? gensym(atom_string(a)) : atom_getsym(a); name != sym::empty || m_url != sym::empty)
        kiv::on_main_thread<&t_jweb::navigate>(this, name);
}

void t_jweb::navigate(t_symbol* name)
{
    if (web::is_message_link(name->name)) {      // it is followed as a link of the page shown, which stays
        if (auto all = components(); !all.empty())
            all.front()->navigate(name->name);
        return;
    }
    m_history.cancel_step();
    auto address = name == sym::empty ? std::string() : completed_address(name->name);
    m_named_from = named_from(name->name, address);
    go_to(name, std::move(address));
}

// "page.html" stays that in a document, which may move with its page, and so do the pages that the user goes on to from there.
void t_jweb::save(t_object*, t_dictionary* d)
{
    std::string_view url = m_url->name;
    if (!m_named_from.empty() && url.starts_with(m_named_from) && dictionary_hasentry(d, sym::url))
        dictionary_appendsym(d, sym::url, gensym(url.substr(m_named_from.size()).data()));
}

void t_jweb::go_to(t_symbol* url, std::string address)
{
    m_url = url;
    m_title = sym::empty;
    m_address = std::move(address);
    m_report_failure.unset();
    for (auto& page : m_pages)
        page.awaits_first_page = false;
    for (auto* component : components())
        if (!m_address.empty() || component->hasPage())
            component->navigate(m_address.empty() ? blank_page : m_address);
    jbox_redraw(this);
}

// "page.html" or "pages/page.html" where the box finds the same file by it, so that the file can move with its document.
static t_symbol* shortest_name(const std::string& full_name)
{
    auto address = completed_address(full_name.c_str());
    for (size_t slash = full_name.rfind('/'); slash != 0 && slash != full_name.npos; slash = full_name.rfind('/', slash - 1))
        if (auto* name = full_name.c_str() + slash + 1; completed_address(name) == address)
            return gensym(name);
    return gensym(full_name.c_str());
}

void t_jweb::open_file(t_symbol* name)
{
    char chosen[name_size] = "", full_name[name_size], address[name_size];
    if (name == sym::empty) {
        t_pathid path = 0;
        uint32_t type = 0;
        if (open_dialog(chosen, &path, &type, nullptr, 0) == 0 && path_topotentialname(path, chosen, full_name, 0) == 0)
            open_chosen(full_name);
    } else if (path_tofileurl(name->name, address) == 0) {
        navigate(named_from(name->name, address).empty() ? gensym(address) : name);
    }
}

// Whoever closes the document is asked about a page that he has chosen or dropped.
void t_jweb::open_chosen(const std::string& full_name)
{
    auto* before = m_url;
    open_file(shortest_name(full_name));
    if (m_url != before)
        changed_by_person(patcher);
}

template<WebHistory::Direction direction> void t_jweb::step()
{
    if (auto address = m_history.step(direction))
        go_to(gensym(readable_address(*address).c_str()), *address);
}

// A view whose page program has ended gets a new one.
void t_jweb::reload()
{
    for (auto* component : components()) {
        if (component->hasPage())
            component->reload();
        else if (!m_address.empty())
            component->navigate(m_address);
    }
}

void t_jweb::send_history()
{
    auto entries = m_history.newest_first();
    for (auto* entry : entries) {
        auto atoms = atoms_of(entry->url, entry->title, entry->views, entry->last_access);
        outlet_anything(m_out, sym::history, int32_t(atoms.size()), atoms.data());
    }
    if (auto done = as_atom(sym::done); !entries.empty())
        outlet_anything(m_out, sym::history, 1, &done);
}

void t_jweb::write_history(t_symbol*, kiv::Atoms atoms)
{
    m_history.write(this, !atoms.empty() && atoms[0].type == ATOM_SYMBOL ? atoms[0].s : nullptr);
}

// ---- what the pages report ------------------------------------------------------------------------------------------------

void t_jweb::title_changed(const std::string& title)
{
    char* composed = nullptr;
    charset_utf8normalize(title.c_str(), int32_t(title.size()), nullptr, &composed);
    m_title = gensym(composed ? composed : title.c_str());
    sysmem_freeptr(composed);
    auto atom = as_atom(m_title);
    jbox_redraw(this);
    outlet_anything(m_out, sym::title, 1, &atom);
    if (is_object(this) && m_titles_patcher)
        show_title_in_window(atom.s);
}

void t_jweb::show_title_in_window(t_symbol* title)
{
    auto* patcher = jbox_get_patcher(this);
    auto* view = jpatcher_get_firstview(patcher);
    if (!view)
        return;
    if (m_title_prefix && m_title_prefix != sym::empty)
        title = gensym((std::string(m_title_prefix->name) + ": " + title->name).c_str());
    jpatcher_set_title(patcher, title);
    object_attr_setsym(view, sym::title, title);
}

// An address that is too long to be a name, such as a whole picture, is not kept.
void t_jweb::page_loaded(const std::string& address, bool has_title)
{
    constexpr int32_t longest_url = 2048;
    if (!has_title)
        m_title = sym::empty;
    bool is_blank = m_address.empty() && address == blank_page;      // the box has no address any more
    auto readable = is_blank ? "" : readable_address(address);
    if (!readable.empty() && charset_utf8_count(readable.c_str(), nullptr) <= longest_url) {
        m_history.record(address, m_title);
        m_address = address;
        m_url = gensym(readable.c_str());
    }
    m_loaded = { m_address, m_url, m_title };
    auto atom = as_atom(m_url);
    jbox_redraw(this);
    outlet_anything(m_out, sym::url, 1, &atom);
}

// The box returns to the page that it showed before. Without one it keeps the address, which "reload" tries again and copies of the
// box have, too.
void t_jweb::page_failed(int32_t status)
{
    m_history.cancel_step();
    if (!m_loaded.address.empty()) {
        m_address = m_loaded.address;
        m_url = m_loaded.url;
    }
    m_title = m_loaded.title;
    auto atom = as_atom(status);
    jbox_redraw(this);
    outlet_anything(m_out, sym::error, 1, &atom);
}

void t_jweb::follow_link(MessageLink& link)
{
    auto count = int32_t(link.atoms.size());
    if (link.target == MessageLink::TO_OUTLET) {
        outlet_anything(m_out, sym::kivmessage, count, link.atoms.data());
    } else if (link.target == MessageLink::SEARCH) {
        if (auto address = search_documentation(m_address, link.query); !address.empty())
            navigate(gensym(address.c_str()));
    } else if (count > 0) {
        name_own_files(link, m_address);
        WorkingFor page(this);      // the other names lie beside this patcher
        object_method_typed(sym::kiv->thing, atom_getsym(&link.atoms[0]), count - 1, link.atoms.data() + 1, nullptr);
    }
}

// ---- dropping -------------------------------------------------------------------------------------------------------------

bool t_jweb::take_files(t_object*, t_pt, int32_t count, t_atom* atoms)
{
    if (count != 1 || atoms->type != ATOM_SYMBOL)
        return false;
    open_chosen(atoms->s->name);
    return true;
}

bool t_jweb::accept_drag(t_jdrag* drag, t_object*)
{
    for (auto* role : { sym::patcher, sym::helpfile, sym::object, sym::prototype, sym::clipping })
        if (jdrag_matchdragrole(drag, role, 0))
            return false;
    jdrag_add(drag, this, sym::drag_drag, str_tr("Load %s in web browser"), nullptr);
    return true;
}

void t_jweb::take_drag(t_jdrag* drag, int32_t index, t_object*, void*)
{
    std::string name = jdrag_getitemstring(drag, index, 0, 0);
    if (jdrag_matchdragrole(drag, sym::tutorial, 0))
        name += ".kivtut.xml";
    else if (jdrag_matchdragrole(drag, sym::vignette, 0))
        name += ".kivvig.xml";
    open_chosen(name);
}

// ---- the class ------------------------------------------------------------------------------------------------------------

void t_jweb::add_attributes(kiv::BoxClass<t_jweb>& c)
{
    auto option = [](const char* label) {
        return kiv::About {
            .label = label, .category = "Appearance", .style = "onoff", .default_value = "0", .marks = "save basic"
        };
    };
    constexpr kiv::About hidden_appearance { .category = "Appearance", .marks = "invisible" };
    c.attribute<&t_jweb::m_autosize, set_flag<&t_jweb::record_margins>>("autosize").about(option("Autosize to Containing View"));
    c.attribute<&t_jweb::m_scrollbars, set_flag<&t_jweb::apply_scrollbars>>("scrollbars").about(option("Enable Scrollbars"));
    c.attribute<&t_jweb::m_titles_patcher>("patcher_title").about(hidden_appearance);
    c.attribute<&t_jweb::m_title_prefix>("patcher_title_prefix").about(hidden_appearance);
    c.attribute<&t_jweb::m_reports_resources>("res_report")
        .about({ .label = "Report Resource Loading", .style = "onoff", .default_value = "0", .marks = "save" });
    c.attribute<&t_jweb::m_enables_find>("enablefind").about({ .marks = "invisible" });
    c.attribute<&t_jweb::m_url, &t_jweb::set_url>("url").about({ .label = "Current URL", .marks = "save basic" });
    c.about("patching_rect", { .default_value = "0. 0. 320. 240." });
    c.about("ignoreclick", { .marks = "invisible" });
}

void t_jweb::set_up()
{
    static constexpr Assistance texts { .inlets = { "read, back, forward and Other Messages" },
        .outlets = { "url, title, error, history and kivmessage" } };
    using Name = kiv::Optional<t_symbol*>;
    kiv::BoxClass<t_jweb> c("jweb", JBOXCLASS_TEXT | JBOXCLASS_COLOR);
    c.on<kiv::on_main_thread<&t_jweb::navigate>, Name>("read")
        .on<kiv::asks_for_file<&t_jweb::open_file>, Name>("readfile")
        .on<kiv::on_main_thread<&t_jweb::step<WebHistory::BACK>>>("back")
        .on<kiv::on_main_thread<&t_jweb::step<WebHistory::FORWARD>>>("forward")
        .on<kiv::on_main_thread<&t_jweb::reload>>("reload")
        .on<kiv::on_main_thread<&t_jweb::send_history>>("gethistory")
        .on<kiv::asks_for_file<&t_jweb::write_history>>("writehistory")
        .on<&t_jweb::can_step<WebHistory::BACK>>(to_web_box::canback)
        .on<&t_jweb::can_step<WebHistory::FORWARD>>(to_web_box::canforward)
        .on<method_true>(to_box::candropfiles)
        .on<&t_jweb::take_files>(to_box::dropfiles)
        .on<&t_jweb::accept_drag>(to_box::acceptsdrag_locked)
        .on<&t_jweb::accept_drag>(to_box::acceptsdrag_unlocked)
        .on<&t_jweb::take_drag>(to_drag_target::action, "drag_drag")
        .on<&t_jweb::save>(to_box::jsave)
        .raw<assist<texts>>("assist");
    kiv::keep_contents<&t_jweb::history, &t_jweb::set_history>(c);
    add_view_messages(c);
    add_attributes(c);
}

void jweb_initclass()
{
    kiv::Class<t_jweb_history>("jweb_history", sym::nobox);
    t_jweb::set_up();
}
