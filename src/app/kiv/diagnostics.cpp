// Messages for those who look for a fault: what the program knows of folders, files, memory and ports, and the upkeep of its
// database.
#include <kiv/dialogs.h>
#include <kiv/path.h>
#include <kiv/post.h>
#include <kiv/systime.h>

#include "app/kiv/kiv_messages.h"
#include "app/services/membench.h"
#include "core/base/memory.h"
#include "files/database/database.h"
#include "files/formats/file_formats.h"
#include "files/paths/names.h"
#include "files/search/search_path.h"
#include "objects/midi/midi_system.h"

namespace {

// Takes and ignores messages that only the program's authors could use.
template<class... Args> void accept(Args...) { }

void pathtest(kiv::Optional<t_symbol*> name, kiv::Optional<int32_t>)
{
    char full_name[name_size];
    int32_t result = path_topotentialname(0, name.value->name, full_name, 0);
    post("result is %d", result);
    if (result == 0)
        post("filename is %s and vol is %d", full_name, 0);
}

void count_symbols() { post("%d symbols in memory", symbol_count()); }

void print_symbol_value(t_symbol* s)
{
    auto value = reinterpret_cast<t_word>(s->thing);
    post("%s value %lx (%ld)", s->name, static_cast<unsigned long>(value), static_cast<long>(value));
}

void post_seconds(int32_t month, int32_t day, int32_t year)
{
    t_datetime date { year, month, day, 0, 0, 0, 0 };
    post("%x", systime_datetoseconds(&date));
}

void two_floats(double a, double b) { post("f1=%f, f2=%f", a, b); }
void three_floats(double a, double b, double c) { post("f1=%f, f2=%f, f3=%f", a, b, c); }
void four_floats(double a, double b, double c, double d) { post("f1=%f, f2=%f, f3=%f, f4=%f", a, b, c, d); }
void five_floats(double a, double b, double c, double d, double e) { post("f1=%f, f2=%f, f3=%f, f4=%f, f5=%f", a, b, c, d, e); }

void test_dialog(t_symbol* title, t_symbol* text)
{
    const char* typed = nullptr;
    post("result is %d", jdialog_showtext(title->name, text->name, 0, &typed));
    if (typed)
        post("and text is %s", typed);
}
void test_name_and_password() { jdialog_nameandpassword(nullptr, nullptr); }

// ---- the database ---------------------------------------------------------------------------------------------------------

template<auto Function> void with_atoms(t_symbol*, kiv::Atoms atoms) { Function(int32_t(atoms.size()), atoms.data()); }
void search_documentation(t_symbol*, kiv::Atoms atoms)
{
    pathcache_dbsearch(nullptr, nullptr, int32_t(atoms.size()), atoms.data());
}

constexpr KivMessage messages[] = {
    for_everybody<path_postlists>("paths", DOCUMENTED),
    for_everybody<pathtest>("pathtest"),
    for_everybody<post_formats>("formats"),
    on_main_thread<sysmidi_listports>("midilist"),
    for_everybody<count_symbols>("size", DOCUMENTED),
    for_everybody<sysmem_pool_postcounters>("counter"),
    for_everybody<sysmem_pool_clearcounters>("reset"),
    for_everybody<print_symbol_value>("printsymvalue"),
    for_everybody<post_seconds>("goto"),
    for_everybody<two_floats>("test2floats"),
    for_everybody<three_floats>("test3floats"),
    for_everybody<four_floats>("test4floats"),
    for_everybody<five_floats>("test5floats"),
    on_main_thread<test_dialog>("testdialog"),
    on_main_thread<test_name_and_password>("nameandpassword"),
    for_everybody<kiv_membench>("membench"),
    for_everybody<accept<kiv::Optional<int32_t>>>("mempagealign"),
    for_everybody<accept<>>("mempagetest"),
    for_everybody<accept<>>("crash"),
    for_everybody<accept<>>("debugbreak"),
    for_everybody<accept<>>("v2"),
    for_everybody<accept<t_symbol*, kiv::Atoms>>("kiv"),
    for_everybody<accept<t_symbol*, kiv::Atoms>>("prastle"),
    for_everybody<accept<t_symbol*, kiv::Atoms>>("dsp"),
    for_everybody<accept<int32_t>>("int"),
    for_everybody<accept<kiv::Optional<int32_t>>>("stop"),
    for_everybody<accept<int32_t>>("write"),
    for_everybody<accept<>>("start"),
    for_everybody<accept<int32_t>>("granularity"),
    for_everybody<accept<>>("flange"),

    on_main_thread<pathcache_dump>("dumppathcache", DOCUMENTED),
    on_main_thread<with_atoms<pathcache_filter>>("db.filter"),
    on_main_thread<pathcache_flushorphans>("db.flushorphans"),
    on_main_thread<pathcache_reset>("db.reset"),
    on_main_thread<with_atoms<pathcache_addinternal>>("db.object_addinternal"),
    on_main_thread<with_atoms<pathcache_addvirtual>>("db.addvirtual"),
    on_main_thread<pathcache_incrementusage>("db.object_typed"),
    on_main_thread<with_atoms<pathcache_addobjectmetadata>>("db.addobjectmetadata"),
    on_main_thread<with_atoms<pathcache_addmetadata>>("db.addmetadata"),
    on_main_thread<pathcache_updatemetadata>("db.updatemetadata"),
    on_main_thread<with_atoms<pathcache_exportmetadata>>("db.exportmetadata"),
    on_main_thread<with_atoms<pathcache_importmetadata>>("db.importmetadata"),
    on_main_thread<with_atoms<pathcache_setlog>>("db.log"),
    on_main_thread<with_atoms<pathcache_dumptables>>("db.dump"),
    on_main_thread<search_documentation>("db.search"),
    on_main_thread<search_documentation>("db.simpledocsearch"),
};

}

std::span<const KivMessage> diagnostic_messages() { return messages; }
