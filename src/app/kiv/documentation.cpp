// Messages that show documentation and pages of the web, here or in the user's own browser.
#include <kiv/atomtext.h>
#include <kiv/attribute.h>
#include <kiv/classic.h>
#include <kiv/dictionary.h>
#include <kiv/inputstate.h>
#include <kiv/path.h>
#include <kiv/post.h>

#include <string>
#include <unordered_map>

#include "app/kiv/kiv_messages.h"
#include "app/loading/loader.h"
#include "app/services/clues.h"
#include "app/services/open_external.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/text/atom_text.h"
#include "files/paths/names.h"
#include "patcher/document/to_kiv.h"
#include "patcher/model/patcher.h"

namespace {

constexpr const char* makers_address = "https://vandrel.example/";

struct Version {
    int32_t major = kivversion() >> 8 & 15;
    int32_t minor = kivversion() >> 4 & 15;
    int32_t fix = kivversion() & 15;
};

t_symbol* name_in(const t_atom& atom)
{
    if (atom.type == ATOM_OBJECT && object_classname(atom.o) == sym::string)
        return gensym(atom_string(&atom));
    return atom.type == ATOM_SYMBOL ? atom.s : sym::empty;
}

// Not every box has a page: whoever asks for one that isn't there reads so in the console.
void show_page(t_symbol* name, t_symbol* style, bool opens_window)
{
    AwaitedDocument awaited;
    object_new(sym::nobox, sym::docwindow, name, style, t_word(opens_window));
}

void showdoc(t_symbol* selector, kiv::Atoms atoms)
{
    if (atoms.empty())
        return error("kiv showdoc needs URL/filename and optional style arg");
    t_symbol* style = atoms.size() > 1 ? name_in(atoms[1]) : nullptr;
    show_page(name_in(atoms[0]), style, selector == sym::opendoc || OptionKeyDown());
}

// "docintro" shows docintro.kivvig.xml.
template<const char* const& Suffix> void show_named_after_message(t_symbol* selector, kiv::Atoms)
{
    show_page(gensym((std::string(selector->name) + Suffix).c_str()), nullptr, OptionKeyDown());
}
constexpr const char* vignette = ".kivvig.xml";
constexpr const char* tutorial = ".kivtut.xml";

void show_release_notes(t_symbol*, kiv::Atoms)
{
    Version version;
    char address[128];
    std::snprintf(
        address, sizeof address, "%ssupport/version_%d_%d_%d.html", makers_address, version.major, version.minor, version.fix);
    show_page(gensym(address), nullptr, OptionKeyDown());
}

void openweb(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty())
        return error("kiv showweb needs URL/filename");
    auto contents = as_atom(
        dictionary_sprintf("@defrect 50.0 50.0 600.0 700.0 @title \"Web Page\" @bgcolor 1.0 1.0 1.0 1.0 @presentation 0"));
    auto* patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 1, &contents));
    object_free(contents.o);
    object_attr_setchar(patcher, sym::locked, 1);
    // The address goes in as a value: as a part of a text it could set other attributes of the box.
    auto* box = dictionary_sprintf("@kivclass jweb @patching_rect 0.0 0.0 600.0 700.0 @scrollbars 1 @autosize 1");
    dictionary_appendsym(box, sym::url, name_in(atoms[0]));
    auto* d = dictionary_new();
    dictionary_appenddictionary(d, sym::box, box);
    newobject_fromdictionary(patcher, d);
    object_free(d);
    patcher->vis();
}

// ---- words that the documentation explains ------------------------------------------------------------------------------------

std::unordered_map<t_symbol*, std::string> jargon;

bool is_word(const t_atom& atom) { return atom.type == ATOM_SYMBOL && atom.s != sym::clear; }

void define_jargon(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() >= 2 && is_word(atoms[0]))
        jargon[atoms[0].s] = atoms_text(atoms.subspan(1));
}

void explain_jargon(t_symbol*, kiv::Atoms atoms)
{
    constexpr int32_t as_before = -1;
    if (atoms.empty())
        return;
    if (!is_word(atoms[0]))
        jclue_settext("", as_before, "");
    else if (auto found = jargon.find(atoms[0].s); found != jargon.end())
        jclue_settext(atoms[0].s->name, as_before, found->second.c_str());
}

void forget_jargon() { jargon.clear(); }

// ---- outside -----------------------------------------------------------------------------------------------------------------

void open_outside(const char* address)
{
    if (int failure = open_external(address))
        post("Kiv could not launch URL. err = %d", failure);
}

void launch_browser(t_symbol*, kiv::Atoms atoms)
{
    if (!atoms.empty() && atoms[0].type == ATOM_SYMBOL)
        open_outside(atoms[0].s->name);
}

void htmlref(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty() || atoms[0].type != ATOM_SYMBOL)
        return;
    char name[name_size], full_name[name_size];
    t_pathid path = 0;
    if (put_name(name, std::string(atoms[0].s->name) + ".html") && locatefile_extended(name, &path, nullptr, nullptr, 0) == 0
        && path_topotentialname(path, name, full_name, 1) == 0)
        return open_outside(full_name);
    post("Kiv could not locate %s.html", atoms[0].s->name);
    post("Please make sure that the html object ");
    post("reference is in the Kiv search path.");
}

// A patcher or device of a newer program than this may need what it lacks.
void check_patcher_version(int32_t major)
{
    Version own;
    if (own.major >= major)
        return;
    post("You are opening a patcher or device created with Kiv %d in an older", major);
    post("version of the software (%d.%d.%d). It's possible that everything", own.major, own.minor, own.fix);
    post("will work just fine, but please be aware that some functionality");
    post("may not be backward-compatible. The newest version of the software");
    post("is available from %s", makers_address);
}

constexpr KivMessage messages[] = {
    on_main_thread<launch_browser>("launchbrowser", DOCUMENTED),
    on_main_thread<htmlref>("htmlref", DOCUMENTED),
    on_main_thread<launch_browser>("launch_browser"),
    on_main_thread<htmlref>("html_ref"),
    on_main_thread<showdoc>("showdoc"),
    on_main_thread<showdoc>("opendoc"),
    on_main_thread<openweb>("openweb"),
    on_main_thread<show_named_after_message<vignette>>("docintro"),
    on_main_thread<show_named_after_message<vignette>>("docnew"),
    on_main_thread<show_release_notes>("doctesting"),
    on_main_thread<show_named_after_message<vignette>>("docostrin"),
    on_main_thread<show_named_after_message<vignette>>("shortcuts"),
    on_main_thread<show_named_after_message<vignette>>("keycommands"),
    on_main_thread<show_named_after_message<tutorial>>("kivindex"),
    on_main_thread<show_named_after_message<tutorial>>("yrmindex"),
    on_main_thread<show_named_after_message<tutorial>>("prastleindex"),
    on_main_thread<explain_jargon>("jargon"),
    on_main_thread<define_jargon>("definejargon"),
    on_main_thread<forget_jargon>("killjargon"),
    for_code<check_patcher_version, to_kiv::checkpatcherversion>("checkpatcherversion"),
};

}

std::span<const KivMessage> documentation_messages() { return messages; }
