#include "patcher/classes/completion_source.h"

#include <kiv/box.h>
#include <kiv/completion.h>
#include <kiv/memory.h>

#include <algorithm>
#include <cstring>

#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/classes/class.h"
#include "patcher/classes/class_catalog.h"
#include "patcher/classes/to_completion_source.h"
#include "patcher/settings/user_history.h"

namespace {

constexpr const char* blanks = " \t\r\n";

template<class T> T* handed_out(const T* values, size_t count)
{
    auto* block = count > 0 ? static_cast<T*>(sysmem_newptr(count * sizeof(T))) : nullptr;
    if (block)
        std::copy_n(values, count, block);
    return block;
}

template<class T> void hand_out(const std::vector<T>& values, int32_t* count, T** array)
{
    *array = handed_out(values.data(), values.size());
    *count = *array ? int32_t(values.size()) : 0;
}

char* handed_out(const std::string& text) { return handed_out(text.c_str(), text.size() + 1); }

int32_t count_characters(std::string_view text)
{
    return int32_t(std::ranges::count_if(text, [](char byte) { return (byte & 0xc0) != 0x80; }));
}

const char* as_markup(std::string_view text)
{
    std::string markup;
    for (char c : text)
        markup += c == '<' ? "&lt;" : c == '>' ? "&gt;" : c == '&' ? "&amp;" : std::string(1, c);
    return gensym(markup.c_str())->name;
}

// The object data describes no arguments, so they are read off the constructor.
std::vector<t_completion_argument> declared_arguments(t_class* c)
{
    constexpr int optional_offset = 4;
    constexpr struct {
        int type;
        const char *name, *type_name;
    } known[] { { ATOM_LONG, "number", "int" }, { ATOM_FLOAT, "number", "float" }, { ATOM_SYMBOL, "name", "symbol" } };
    std::vector<t_completion_argument> arguments;
    for (int type : real(c)->create.types) {
        auto found = std::ranges::find_if(known, [=](auto& k) { return type == k.type || type == k.type + optional_offset; });
        if (found == std::end(known))
            break;
        arguments.push_back({ found->name, found->type_name, nullptr, type != found->type });
    }
    return arguments;
}

// The names that the user has typed before move to the front, the latest first. A name that is the word itself stays before them.
ClassCatalog::Names with_typed_first(ClassCatalog::Names names, std::string_view word)
{
    auto front = names.begin() + (!names.empty() && names.front()->name == word);
    for (auto& typed : userhistory_getmatches(sym::newobj, word))
        if (auto found = std::find(front, names.end(), typed.text); found != names.end())
            std::rotate(front++, found, found + 1);
    return names;
}

struct CompletionSource : kiv::Object {
    int32_t token_mode(const char* text, char** token)
    {
        std::string_view typed(text + std::strspn(text, blanks));
        *token = handed_out(std::string(typed));
        if (typed.find_first_of(blanks) == typed.npos)
            return COMPLETE_NAME;
        return typed.find(" @") == typed.npos ? COMPLETE_ARGUMENTS : COMPLETE_ATTRIBUTES;
    }

    void query(const char* word, int32_t section, int32_t* count, const char*** names, int32_t** extras)
    {
        auto& catalog = ClassCatalog::instance();
        auto found = section == COMPLETION_BEGINNINGS ? with_typed_first(catalog.beginning_with(word), word)
            : section == COMPLETION_NAMES             ? catalog.containing(word)
                                                      : catalog.described_with(word);
        std::vector<const char*> texts;
        for (auto* name : found)
            texts.push_back(name->name);
        hand_out(std::vector<int32_t>(texts.size()), count, extras);
        hand_out(texts, count, names);
    }

    void describe_row(const char* name, int32_t, char** text, t_jsurface**)
    {
        if (auto* digest = ClassCatalog::digest_of(gensym(name)); digest != sym::empty)
            *text = handed_out(digest->name);
    }

    void describe(t_symbol* name, int32_t, char** markup)
    {
        auto* digest = ClassCatalog::digest_of(name);
        *markup = handed_out(std::string("<b>") + as_markup(name->name) + "</b><br/>" + as_markup(digest->name));
    }

    // The name takes the place of the first word, and the caret goes behind it.
    void replace_name(const char* name, const char* text, int32_t, char** new_text, int32_t* start, int32_t* end)
    {
        size_t indent = std::strspn(text, blanks);
        auto head = std::string(text, indent) + name;
        *start = *end = count_characters(head);
        *new_text = handed_out(head + (text + indent + std::strcspn(text + indent, blanks)));
    }

    void list_arguments(t_symbol* name, int32_t* count, t_completion_argument** array)
    {
        if (auto* c = class_namespace_lookup(name, name_space))
            hand_out(declared_arguments(c), count, array);
    }

    void list_attributes(t_symbol* name, int32_t* count, t_completion_attribute** array)
    {
        auto* c = class_namespace_lookup(name, name_space);
        int32_t key_count = 0;
        t_symbol** keys = nullptr;
        if (c && real(c)->attributes)
            hashtab_getkeys(real(c)->attributes, &key_count, &keys);
        std::vector<t_completion_attribute> attributes;
        for (auto* key : std::span(keys, size_t(key_count))) {
            auto* a = class_attr_get(c, key);
            if (!a || !a->user_can_set() || a->flags & ATTR_FLAG_NOSET || object_attr_getlong(a, sym::invisible))
                continue;
            auto* label = object_attr_get(a, sym::label) ? object_attr_getsym(a, sym::label)->name : nullptr;
            attributes.push_back({ key->name, a->type->name, label, label ? as_markup(label) : nullptr, a->kind->size(a) });
        }
        sysmem_freeptr(keys);
        std::ranges::sort(attributes, {}, [](auto& a) { return std::string_view(a.name); });
        hand_out(attributes, count, array);
    }

    t_symbol* name_space;
};

}

t_object* object_box_completion(t_symbol* name_space)
{
    static auto* source = kiv::make<CompletionSource>();
    source->name_space = name_space;
    ClassCatalog::instance().refresh(name_space);
    return source;
}

void completion_source_initclass()
{
    kiv::Class<CompletionSource>("newobj_completion", sym::nobox)
        .on<&CompletionSource::token_mode>(to_completion_source::tokenmode)
        .on<&CompletionSource::query>(to_completion_source::autocompletion_query)
        .on<&CompletionSource::describe_row>(to_completion_source::getnametextandicon)
        .on<&CompletionSource::describe>(to_completion_source::getdescription)
        .on<&CompletionSource::replace_name>(to_completion_source::replacenametext)
        .on<&CompletionSource::list_arguments>(to_completion_source::getargumentinfo)
        .on<&CompletionSource::list_attributes>(to_completion_source::getattributeinfo);
}
