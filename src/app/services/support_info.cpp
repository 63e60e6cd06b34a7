#include "app/services/support_info.h"

#include <kiv/attribute.h>
#include <kiv/dictionary.h>
#include <kiv/sysinfo.h>

#include <string>

#include "app/lifecycle/identity.h"
#include "app/services/about.h"
#include "app/services/to_clipboard.h"
#include "core/atoms/known_symbols.h"

static t_dictionary* information;

void kiv_supportinfo_init()
{
    if (information)
        return;
    information = dictionary_new();
    dictionary_appendstring(information, sym::version, sysabout_versiontext().c_str());
    dictionary_appendstring(information, sym::platform, platform_name);
    dictionary_appendstring(information, sym::arch, architecture_name);
    dictionary_appendstring(information, sym::osversion, sysinfo_osversionstring());
    gensym("#kiv:supportinfo")->thing = reinterpret_cast<t_object*>(information);
}

static void take_settings(t_object* kiv)
{
    auto add_switch = [&](const char* key, t_symbol* attribute) {
        dictionary_appendstring(information, gensym(key), object_attr_getlong(kiv, attribute) ? "on" : "off");
    };
    auto add_number = [&](const char* key) {
        dictionary_appendfloat(information, gensym(key), object_attr_getfloat(kiv, gensym(key)));
    };
    dictionary_appendlong(information, sym::eventinterval, object_attr_getlong(kiv, sym::eventinterval));
    add_switch("overdrive", sym::overdrive);
    add_switch("mixerparallel", sym::mixerparallel);
    dictionary_appendlong(information, sym::mixercrossfade, object_attr_getlong(kiv, sym::mixergbitmode));
    add_number("mixerlatency");
    add_number("mixerramptime");
}

void kiv_copysupportinfotoclipboard()
{
    auto* clipboard = information ? object_new(sym::nobox, sym::clipboard) : nullptr;
    if (!clipboard)
        return;
    take_settings(sym::kiv->thing);
    to_clipboard::fromdictionary(clipboard, information);
    object_free(clipboard);
}
