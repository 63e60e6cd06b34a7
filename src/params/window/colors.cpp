// The colours of the host's theme.
#include "params/window/colors.h"

#include <kiv/box.h>
#include <kiv/dictionary.h>
#include <kiv/hashtab.h>
#include <kiv/parameter.h>
#include <kiv/post.h>

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/containers/hashtab.h"
#include "params/params.h"
#include "patcher/settings/defaults.h"
#include "patcher/settings/defaults_object.h"

namespace {

struct NamedColor {
    const char* name;
    double red, green, blue;
};

constexpr NamedColor built_in_colors[] = {
    { "surface_bg", 0.666667, 0.698039, 0.717647 },
    { "control_bg", 0.572549, 0.615686, 0.658824 },
    { "control_text_bg", 0.909804, 0.909804, 0.909804 },
    { "control_fg", 0, 0.019608, 0.078431 },
    { "control_fg_on", 0, 0, 0 },
    { "control_fg_off", 0, 0, 0 },
    { "control_selection", 0.917647, 0.949020, 0.054902 },
    { "control_zombie", 0.815686, 0.847059, 0.886275 },
    { "value_arc", 0.949020, 0.376471, 0 },
    { "value_bar", 0.949020, 0.756863, 0.309804 },
    { "active_automation", 1, 0, 0.380392 },
    { "inactive_automation", 0.752941, 0.784314, 0.839216 },
    { "macro_assigned", 0, 0.854902, 0.282353 },
    { "contrast_frame", 0.274510, 0.325490, 0.4 },
    { "key_assignment", 1, 0.392157, 0 },
    { "midi_assignment", 0.266667, 0.215686, 1 },
    { "macro_assignment", 0, 0.854902, 0.282353 },
    { "assignment_text_bg", 0.850980, 0.866667, 0.886275 },
    { "control_fg_zombie", 0.403922, 0.454902, 0.549020 },
    { "value_arc_zombie", 0.752941, 0.784314, 0.839216 },
    { "numbox_triangle", 1, 0.380392, 0 },
    { "macro_title", 0.850980, 0.866667, 0.886275 },
    { "selection", 0.976471, 0.823529, 0.054902 },
    { "led_bg", 0.498039, 0.525490, 0.576471 },
};

t_jrgba* theme_color(t_symbol* name)
{
    t_jrgba* color = nullptr;
    if (auto* table = sym::ostrin_current_colors->thing)
        hashtab_lookup(static_cast<t_hashtab*>(table), name, &color);
    return color;
}

struct t_param_global : kiv::Object {
    struct DefaultColor {
        t_symbol* default_name;
        t_symbol* color;
    };

    static t_param_global* instance()
    {
        auto& thing = sym::param_global_instance->thing;
        if (!thing)
            thing = kiv::make<t_param_global>();
        return static_cast<t_param_global*>(thing);
    }

    // Each maker gets a reference to the one registry, so freeing that does no harm.
    static t_param_global* create()
    {
        object_retain(instance());
        return instance();
    }

    t_param_global()
    {
        defaults_getobject();      // registers the class of defaults
        defaults = Defaults::create();
        hashtab_flags(colors, OBJPTR_DATA);
        linklist_flags(names, OBJPTR_DATA);
        for (auto& color : built_in_colors)
            linklist_append(names, gensym(color.name));
        sym::ostrin_current_colors->thing = colors;
        sym::ostrin_color_list->thing = reinterpret_cast<t_object*>(names);
    }

    t_symbol* name_at(int32_t index) { return names ? static_cast<t_symbol*>(linklist_getindex(names, index)) : nullptr; }
    int32_t index_of(t_symbol* name) { return names ? linklist_objptr2index(names, name) : -1; }
    t_object* get_defaults() { return defaults; }

    // Returns false when the theme lacks the colour.
    bool follow_theme(const DefaultColor& record)
    {
        auto* color = theme_color(record.color);
        defaults->init_named(record.default_name);
        if (color)
            object_attr_setjrgba(defaults, record.default_name, color);
        return color;
    }

    void change_colors(t_dictionary* theme)
    {
        if (!colors || !theme)
            return;
        DictionaryWalk walk(theme);
        while (auto* entry = walk.next()) {
            t_jrgba color, black { 0, 0, 0, 1 };
            if (dictionary_getdefjrgba(theme, entry->key, &color, &black) != 0)
                continue;
            if (auto* known = theme_color(entry->key))
                *known = color;
            else
                hashtab_store(colors, entry->key, new t_jrgba(color));
        }
        for (auto& record : std::vector(default_colors))
            if (index_of(record.color) >= 0 && !follow_theme(record))
                cpost("missing colorname in ColorsChanged(): %s\n", record.color->name);
    }

    t_hashtab* colors = hashtab_new(0);      // of t_jrgba
    t_linklist* names = linklist_new();
    std::vector<DefaultColor> default_colors;
    Defaults* defaults;
};

}

int32_t object_parameter_color_get(void*, t_symbol* name, t_jrgba* color) noexcept
{
    if (auto* themed = theme_color(name)) {
        *color = *themed;
        return 0;
    }
    color->alpha = 1;
    auto found = std::ranges::find_if(built_in_colors, [&](auto& known) { return std::strcmp(known.name, name->name) == 0; });
    if (found == std::end(built_in_colors))
        return -1;
    *color = { found->red, found->green, found->blue, 1 };
    return 0;
}

int32_t class_parameter_register_default_color(t_class* c, t_symbol* attribute, t_symbol* color) noexcept
{
    auto* registry = t_param_global::instance();
    registry->default_colors.push_back({ default_name(c->name, attribute), color });
    registry->follow_theme(registry->default_colors.back());
    return 0;
}

void parameter_colors_free()
{
    auto* registry = t_param_global::instance();
    sym::ostrin_current_colors->thing = sym::ostrin_color_list->thing = nullptr;
    registry->default_colors.clear();
    for (auto* entry : entries(registry->colors))
        delete reinterpret_cast<t_jrgba*>(entry->value);
    object_free(std::exchange(registry->colors, nullptr));
    object_free(std::exchange(registry->names, nullptr));
}

void param_global_initclass()
{
    kiv::Class<t_param_global>("param_global", sym::nobox)
        .raw<&t_param_global::change_colors>("colors_changed")
        .raw<&t_param_global::name_at>("index_to_colorname")
        .raw<&t_param_global::index_of>("colorname_to_index")
        .raw<&t_param_global::get_defaults>("getdefaults");
    t_param_global::instance();
}
