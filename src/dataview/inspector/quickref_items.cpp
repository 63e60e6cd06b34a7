// The texts of the quick-reference menu.
#include <kiv/path.h>
#include <kiv/translation.h>

#include <algorithm>

#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/attributes/to_attribute.h"
#include "core/text/atom_text.h"
#include "dataview/inspector/attribute_facts.h"
#include "dataview/inspector/quickref.h"
#include "files/search/class_reference.h"
#include "files/search/search_path.h"
#include "graphics/images/surface.h"
#include "patcher/box/box.h"

using Item = QuickrefItem;

static constexpr size_t most_items = 512;

// ---- attributes ---------------------------------------------------------------------------------------------------------

static std::string type_text(t_attribute* a)
{
    std::string name = a->type == sym::char_ || a->type == sym::long_ ? "int"
        : a->type == sym::float32 || a->type == sym::float64          ? "float"
                                                                      : name_of(a->type);
    auto size = a->kind->size(a);
    return " [" + name + (size < 2 ? "]" : " array[" + std::to_string(size) + "]]");
}

static std::string value_text(t_object* x, t_symbol* name, int32_t flags)
{
    auto found = find_attribute(x, name);
    int32_t size = 0;
    char* written = nullptr;
    to_attribute::gettext(found.attribute, found.target, &size, &written, 4, 32, flags & QUICKREF_QUOTED);
    std::string text = written ? written : "";
    sysmem_freeptr(written);
    if (text.empty())
        return text;
    if (numeric_kind(found.attribute) == NumericKind::WHOLE && jinspector_getattrstyle(found.attribute) == sym::enumindex) {
        auto choices = attribute_value(found.attribute, sym::enumvals);
        if (auto index = size_t(object_attr_getlong(x, name)); index < choices.size())
            text += ": " + atoms_text({ &choices[index], 1 }, ATOM_TEXT_PLAIN);
    }
    return (flags & QUICKREF_TYPES ? " (val = " : " (") + text + ")";
}

static t_jsurface* check_box_picture(bool is_on)
{
    FoundFile file;
    return locate_own_file_first(is_on ? "oncheckbox.png" : "offcheckbox.png", {}, file)
        ? jgraphics_image_surface_create_from_file(file.name.c_str(), file.path)
        : nullptr;
}

static t_jsurface* icon_for(t_object* x, t_attribute* a)
{
    auto* style = jinspector_getattrstyle(a);
    if (style == sym::onoff)
        return check_box_picture(object_attr_getlong(x, a->name));
    if (style != sym::rgb && style != sym::rgba)
        return nullptr;
    auto value = attribute_value(x, a->name);
    t_jrgba color { 0, 0, 0, 1 };
    atoms_to_jrgba(int32_t(value.size()), value.data(), &color);
    juce::Image swatch(juce::Image::ARGB, 12, 12, false);
    swatch.clear(swatch.getBounds(), color_of(color));
    return jgraphics_surface_from_juceimage(swatch);
}

static std::vector<Item> attribute_items(t_object* x, int32_t flags)
{
    std::vector<Item> items;
    auto names = attribute_names(x);
    symbolarray_sort(int32_t(names.size()), names.data());
    for (auto* name : names) {
        auto* a = object_attr_get(x, name);
        if (!a || !(a->user_can_set() || flags & QUICKREF_READ_ONLY) || has_mark(a, sym::invisible)
            || has_mark(a, sym::hidefromquickref) || (has_mark(a, sym::jboxattr) && !(flags & QUICKREF_BOX_ATTRIBUTES)))
            continue;
        Item item { Item::ATTRIBUTE, name->name, name, x };
        if (flags & QUICKREF_TYPES)
            item.text += type_text(a);
        if (a->user_can_get())
            item.text += value_text(x, name, flags);
        item.text += !a->user_can_set() ? " (get)" : !a->user_can_get() ? " (set)" : "";
        if (auto* icon = flags & QUICKREF_ICONS ? icon_for(x, a) : nullptr)
            item.icon.reset(icon, jgraphics_surface_destroy);
        items.push_back(std::move(item));
    }
    return items;
}

// ---- messages -----------------------------------------------------------------------------------------------------------

static const char* argument_text(int8_t type)
{
    switch (type) {
    case ATOM_LONG: return "int";
    case ATOM_FLOAT: return "float";
    case ATOM_SYMBOL:
    case ATOM_OPTSYMBOL: return "symbol";
    case ATOM_OPTLONG: return "int [0]";
    case ATOM_OPTFLOAT: return "float [0.0]";
    case ATOM_GIMME: return "variable";
    default: return nullptr;
    }
}

static std::vector<Item> message_items(t_object* x)
{
    std::vector<Item> items;
    for (auto* entry : documented_messages(x, REFPAGE_STRICT)) {
        std::string arguments;
        for (auto* type = entry->types; type < std::end(entry->types) && *type; ++type)
            if (auto* text = argument_text(*type))
                arguments.append(arguments.empty() ? "[" : ", ").append(text);
        auto text = entry->selector->name + (" " + arguments) + (arguments.empty() ? "" : "]");
        items.push_back({ Item::MESSAGE, text, entry->selector, x });
    }
    std::ranges::sort(items, {}, &Item::text);
    return items;
}

// ---- lists --------------------------------------------------------------------------------------------------------------

static void append_section(std::vector<Item>& all, const char* header, std::vector<Item> items, int32_t flags)
{
    if (flags & QUICKREF_HEADERS && all.size() < most_items - 1) {
        if (flags & QUICKREF_GAPS)
            all.push_back({ Item::GAP, "" });
        all.push_back({ Item::HEADER, str_tr(header) });
    }
    for (auto& item : items) {
        item.text.insert(0, flags & QUICKREF_HEADERS ? 4 : 0, ' ');
        if (all.size() < most_items)
            all.push_back(std::move(item));
    }
}

static std::vector<Item> list_items(t_object* x, int32_t flags, const char* attributes_header, const char* messages_header)
{
    std::vector<Item> all;
    if (auto items = flags & QUICKREF_ATTRIBUTES ? attribute_items(x, flags) : std::vector<Item>(); !items.empty())
        append_section(all, attributes_header, std::move(items), flags);
    if (flags & QUICKREF_MESSAGES)
        append_section(all, messages_header, message_items(x), flags);
    return all;
}

std::vector<Item> jbox_quickref_listitems(t_object* x, int32_t flags) { return list_items(x, flags, "Attributes:", "Messages:"); }

std::vector<Item> quickref_items_for_box(t_jbox* b, int32_t wishes)
{
    int32_t flags = QUICKREF_TYPES | QUICKREF_ATTRIBUTES | QUICKREF_MESSAGES | QUICKREF_HEADERS | QUICKREF_QUOTED;
    flags |= wishes & QUICKREF_WITH_READ_ONLY ? QUICKREF_READ_ONLY : 0;
    int32_t box_flags = flags | (wishes & QUICKREF_WITH_BOX ? QUICKREF_BOX_ATTRIBUTES : 0);
    auto* held = object_of(b);
    if (held == b)
        return jbox_quickref_listitems(b, box_flags);
    auto items = jbox_quickref_listitems(held, flags);
    if (wishes & QUICKREF_WITH_BOX) {
        auto of_box = list_items(b, box_flags, "Box Attributes:", "Box Messages:");
        items.insert(items.begin(), of_box.begin(), of_box.end());
    }
    return items;
}
