#include "patcher/box/typed_text.h"

#include <kiv/attrargs.h>
#include <kiv/convenience.h>
#include <kiv/path.h>

#include <algorithm>
#include <cstring>

#include "core/atoms/atom.h"
#include "core/atoms/atombuf.h"
#include "core/atoms/known_symbols.h"
#include "core/atoms/string.h"
#include "core/attributes/attribute.h"
#include "core/base/collector.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "core/text/atom_text.h"
#include "files/formats/file_formats.h"
#include "files/paths/names.h"
#include "patcher/box/box.h"
#include "patcher/box/to_text_field.h"

// The words of a text, and whether some of them stand for the patcher's arguments. Null where the text can't be read.
static t_atombuf* words_of(const t_jbox* b, const char* text, bool& has_references)
{
    t_atombuf* words = nullptr;
    auto& arguments = b->patcher->arguments;
    has_references = atombuf_parsetext(&words, text, text_flags(b)) && !arguments.empty() && std::strchr(text, '#')
        && atombuf_replacepoundargs(words, static_cast<int32_t>(arguments.size()), arguments.data());
    return words;
}

void forget_typed_text(t_jbox* b)
{
    auto* text = object_attr_getobj(b, sym::frozen_text);
    if (!text)
        return;
    object_attr_setobj(b, sym::frozen_text, nullptr);
    object_deleteattr(b, sym::frozen_text);
    object_free(text);
}

void jbox_parsetext(t_jbox* b, const char* text)
{
    forget_typed_text(b);
    bool has_references;
    auto* words = words_of(b, text, has_references);
    if (!words)
        return;
    replace_shared(b->textatoms, words);
    if (!has_references)
        return;
    auto* frozen = attribute_new("frozen_text", sym::object, 0, nullptr, nullptr);
    object_addattr(b, frozen);
    object_attr_setobj(b, sym::frozen_text, string_new(text));
    t_atom one = as_atom(1);
    object_attr_addattr_atoms(b, sym::frozen_text, "invisible", sym::long_, 0, 1, &one);
}

std::string typed_text(t_jbox* b)
{
    auto present = box_text(b);
    auto* frozen = reinterpret_cast<t_string*>(object_attr_getobj(b, sym::frozen_text));
    if (!frozen)
        return present;
    std::string typed = string_getptr(frozen);
    bool has_references;
    auto* words = words_of(b, typed.c_str(), has_references);
    bool has_changed = message_text(atoms_in(words), text_flags(b)) != present;
    atombuf_free(words);
    return has_changed ? present : typed;
}

t_class* class_with_own_box(const t_jpatcher* p, t_symbol* name)
{
    auto* c = class_findbyname(p->class_space, name);
    if (!c && (c = class_namespace_lookup_nocase(name, p->class_space)) && class_is_ui(c)) {
        char file[name_size];
        t_pathid path = 0;
        uint32_t type = 0;
        put_name(file, name->name);
        if (kiv::locate_file(file, &path, &type, patcher_types) == 0 && type != plugin_type)
            return nullptr;
    }
    return c && class_is_ui(c) && c->name != sym::newobj ? c : nullptr;
}

void add_typed_words(t_dictionary* d, std::span<t_atom> words)
{
    int32_t count = int32_t(words.size());
    attr_args_dictionary(d, count, words.data());
    if (int32_t plain = attr_args_offset(count, words.data()); plain > 0 && !dictionary_hasentry(d, sym::text))
        dictionary_appendstring(d, sym::text, message_text(words.first(size_t(plain))).c_str());
}

// The user sees what "#1" stands for. The words before and after those that he has changed stay as they were typed.
static std::string with_former_references(t_jbox* b, const char* text)
{
    auto typed_before = typed_text(b), shown_before = box_text(b);
    if (typed_before == shown_before)
        return text;
    int flags = text_flags(b);
    auto typed = atoms_parsetext(typed_before, flags), shown = atoms_parsetext(shown_before, flags),
         words = atoms_parsetext(text, flags);
    if (typed.size() != shown.size())
        return text;
    auto same = [=](const t_atom& a, const t_atom& b) {
        return message_text({ &a, 1 }, flags) == message_text({ &b, 1 }, flags);
    };
    size_t begin = 0, end = 0, most = std::min(words.size(), shown.size());
    while (begin < most && same(words[begin], shown[begin]))
        ++begin;
    while (begin + end < most && same(words.end()[-1 - ptrdiff_t(end)], shown.end()[-1 - ptrdiff_t(end)]))
        ++end;
    std::copy_n(typed.begin(), begin, words.begin());
    std::copy_n(typed.end() - ptrdiff_t(end), end, words.end() - ptrdiff_t(end));
    return message_text(words, flags);
}

void jbox_entertext(t_jbox* b)
{
    if (!b->textfield || !shared_at(b->textatoms))
        return;
    jbox_parsetext(b, with_former_references(b, to_text_field::getptr(b->textfield)).c_str());
    jbox_updatetextfield(b);      // it shows the text as a document will have it
}
