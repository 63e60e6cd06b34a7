// Switches that programs made of patchers set for the whole run, by the kiv object's message "setoption".
#include <kiv/attribute.h>
#include <kiv/console.h>
#include <kiv/loader.h>

#include "app/kiv/kiv_messages.h"
#include "core/atoms/known_symbols.h"
#include "files/hooks.h"
#include "files/paths/places.h"
#include "files/search/search_path.h"
#include "patcher/model/loadbang_queue.h"

namespace {

void set_attribute(const char* name, int32_t value) { object_attr_setlong(sym::kiv->thing, gensym(name), value); }

constexpr struct {
    const char* name;
    void (*set)(int32_t value);
} options[] = {
    { "cantclosetoplevelpatchers", [](int32_t value) { file_hooks.keeps_top_patchers_open = value != 0; } },
    { "usesearchpath",
        [](int32_t value) {
            if (value != 0)
                path_build(path_application(), true);
        } },
    { "noloadbangdisable", [](int32_t value) { noloadbangdisable_set(value); } },
    { "searchformissingfiles", [](int32_t value) { searches_for_missing = value != 0; } },
    { "overdrive", [](int32_t value) { set_attribute("overdrive", value); } },
    { "kivwindowvisible",
        [](int32_t value) {
            set_attribute("kivatstartup", value);
            if (jkivwindow_isvisible())
                jkivwindow_showfromactivewindow();
        } },
    { "allwindowsactive", [](int32_t value) { set_attribute("allwindowsactive", value); } },
};

void set_option(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty())
        return;
    std::string_view name = atom_getsym(&atoms[0])->name;
    int32_t value = atoms.size() > 1 ? atom_getlong(&atoms[1]) : 0;
    for (auto& option : options)
        if (name == option.name)
            option.set(value);
}

constexpr KivMessage messages[] = {
    on_main_thread<set_option>("setoption"),
};

}

std::span<const KivMessage> option_messages() { return messages; }

int32_t noloadbangdisable_get() noexcept { return is_loadbang_always_sent; }
int32_t noloadbangdisable_set(int32_t value) noexcept { return is_loadbang_always_sent = char(value); }
