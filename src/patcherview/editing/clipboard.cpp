#include "patcherview/editing/clipboard.h"

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/box.h>
#include <kiv/charset.h>
#include <kiv/convenience.h>
#include <kiv/jpatcher.h>
#include <kiv/post.h>
#include <kiv/texteditor.h>
#include <kiv/window.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <vector>

#include "app/services/to_clipboard.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "core/text/binbuf.h"
#include "files/formats/compressed_text.h"
#include "files/markup/json.h"
#include "patcher/document/old_format.h"
#include "patcher/document/references.h"
#include "patcher/model/edit.h"
#include "patcher/model/loadbang_queue.h"
#include "patcherview/editing/clipboard_image.h"
#include "patcherview/editing/controller.h"
#include "patcherview/patcherview.h"
#include "ui/input/text_clipboard.h"

// ---- text -----------------------------------------------------------------------------------------------------------

std::string clipboard_composed_text()
{
    std::string text = clipboard_text().toStdString();
    int32_t size = 0;
    char* composed = nullptr;
    if (charset_utf8normalize(text.data(), int32_t(text.size()), &size, &composed) == 0 && composed)
        text.assign(composed, std::strlen(composed));
    sysmem_freeptr(composed);
    return text;
}

bool clipboard_settext(const std::string& text) { return copy_bytes_to_clipboard(SelectionKind::TEXT, text); }

// ---- the type of the contents ----------------------------------------------------------------------------------------

static std::string_view without_space(std::string_view text)
{
    auto first = text.find_first_not_of(" \t\r\n\v\f");
    return first == text.npos ? std::string_view() : text.substr(first);
}

static bool contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

static bool is_old_patcher(std::string_view text)
{
    text = without_space(text);
    return text.starts_with("kiv v2;") || text.starts_with("#P") || text.starts_with("#N");
}

// The CLIPBOARD_ type of a JSON text, or 0.
static int32_t json_kind(const std::string& text)
{
    if (without_space(text).starts_with('{')) {
        if (contains(text, "\"boxes\""))
            return CLIPBOARD_PATCHER;
        if (contains(text, "\"attributes\""))
            return CLIPBOARD_ATTRIBUTES;
    }
    return compression_iscompressedjson(text.c_str(), int32_t(text.size())) ? CLIPBOARD_PATCHER : 0;
}

int32_t clipboard_getdatatypes()
{
    auto text = clipboard_composed_text();
    if (text.empty())
        return clipboard_bytes(SelectionKind::PNG).empty() ? 0 : CLIPBOARD_IMAGE;
    return CLIPBOARD_TEXT | json_kind(text) | (is_old_patcher(text) ? CLIPBOARD_OLD_PATCHER : 0);
}

// ---- patchers -------------------------------------------------------------------------------------------------------

t_dictionary* clipboard_dictionary()
{
    auto text = clipboard_composed_text();
    if (compression_iscompressedjson(text.c_str(), int32_t(text.size())))
        text = decompressed(text).value_or("");
    auto* reader = jsonreader_new();
    t_atom value {};
    if (jsonreader_parse(reader, text.c_str(), int32_t(text.size()), &value) != 0) {
        char reason[2048];
        jsonreader_errorstring(reader, text.c_str(), reason);
        error("clipboard JSON conversion");
        error("%s", reason);
        value = {};
    }
    object_free(reader);
    if (atomisdictionary(&value))
        return reinterpret_cast<t_dictionary*>(value.o);
    if (value.type == ATOM_OBJECT)
        object_free(value.o);
    return nullptr;
}

int32_t clipboard_setdictionary(t_dictionary* d, bool is_compressed)
{
    auto* writer = jsonwriter_new();
    int32_t result = d ? jsonwriter_writedictionary(writer, d) : -1;
    if (result != 0)
        error("could not write the boxes for the clipboard");
    else if (!clipboard_settext(is_compressed ? compressed_text(writer->text) : writer->text))
        result = -1;
    object_free(writer);
    return result;
}

t_binbuf* clipboard_oldpatcher(bool makes_whole, bool& is_whole)
{
    auto text = clipboard_composed_text();
    is_whole = contains(text, "kiv v2;");
    if (makes_whole && !is_whole)
        text = "kiv v2;\r#N vpatcher 100 100 700 500;\r" + text + "#P pop;\r";
    auto* messages = binbuf_new();
    OldPatcherRules rules;
    binbuf_parsetext(messages, text.c_str(), int32_t(text.size()), 1);
    return messages;
}

// ---- how many boxes -------------------------------------------------------------------------------------------------

static int32_t count_boxes(const std::string& text)
{
    constexpr std::string_view key = "\"box\"";
    auto first = text.find(key);
    if (first == text.npos)
        return 0;
    auto brace = text.find('{', first);
    const char* end = brace == text.npos ? nullptr : json_matchbrace(text.c_str() + brace);
    return end && contains(end, key) ? 2 : 1;
}

static int32_t count_old_boxes(std::string_view text)
{
    constexpr std::string_view marker = "window clipboard copycount";
    if (auto place = text.find(marker); place != text.npos)
        return std::clamp(std::atoi(std::string(text.substr(place + marker.size())).c_str()), 0, 2);
    constexpr std::string_view no_boxes[] { " window setfont", " connect", " pop", " fasten", " objectname",
        " window linecount" };
    int32_t count = 0;
    while (!text.empty() && count < 2) {
        auto end = text.find_first_of("\r\n");
        auto line = text.substr(0, end);
        text = end == text.npos ? std::string_view() : text.substr(end + 1);
        if (line.starts_with("#P"))
            count += std::none_of(
                std::begin(no_boxes), std::end(no_boxes), [&](auto word) { return line.substr(2).starts_with(word); });
    }
    return count;
}

// ---- the object -----------------------------------------------------------------------------------------------------

namespace {

struct Clipboard : kiv::Object {
    static Clipboard* create() { return kiv::make<Clipboard>(); }

    int32_t has_data_type(int32_t type)
    {
        return (clipboard_getdatatypes() & type) != 0 || (type & CLIPBOARD_IMAGE && !clipboard_bytes(SelectionKind::PNG).empty());
    }

    int32_t data_size(int32_t type)
    {
        if (type == CLIPBOARD_IMAGE)
            return int32_t(clipboard_bitmap().size());
        auto text = clipboard_composed_text();
        return text.empty() ? 0 : int32_t(juce::CharPointer_UTF16::getBytesRequiredFor(juce::CharPointer_UTF8(text.c_str())) + 2);
    }

    int32_t get_data(t_handle data, int32_t type)
    {
        auto bytes = type == CLIPBOARD_IMAGE ? clipboard_bitmap() : clipboard_composed_text();
        size_t size = bytes.size() + (type == CLIPBOARD_IMAGE ? 0 : 1);
        if (!data || bytes.empty() || sysmem_resizehandle(data, size) != 0)
            return -1;
        std::memcpy(data->data, bytes.c_str(), size);
        return 0;
    }

    int32_t set_data(int32_t size, int32_t type, const char* data)
    {
        constexpr int32_t texts = CLIPBOARD_TEXT | CLIPBOARD_OLD_PATCHER | CLIPBOARD_PATCHER | CLIPBOARD_ATTRIBUTES;
        if (!data || !(type & (texts | CLIPBOARD_IMAGE)) || (type == CLIPBOARD_IMAGE && size <= 0))
            return -1;
        return (type == CLIPBOARD_IMAGE ? clipboard_setbitmap({ data, size_t(size) }) : clipboard_settext(data)) ? 0 : -1;
    }

    int32_t clear() { return clipboard_settext("") ? 0 : -1; }

    int32_t get_image(t_jsurface** surface)
    {
        auto* bitmap = sysmem_newhandle(0);
        int32_t result = get_data(bitmap, CLIPBOARD_IMAGE);
        *surface = result == 0 ? surface_of_bitmap(bitmap) : nullptr;
        if (!*surface)
            sysmem_freehandle(bitmap);
        return *surface ? 0 : -1;
    }

    int32_t to_dictionary(t_dictionary** d) { return (*d = clipboard_dictionary()) ? 0 : -1; }
    int32_t from_dictionary(t_dictionary* d) { return clipboard_setdictionary(d, false); }
    int32_t from_dictionary_compressed(t_dictionary* d, int32_t flag) { return clipboard_setdictionary(d, flag != 0); }

    int32_t to_binbuf(t_binbuf* text, int32_t* flag)
    {
        if (clipboard_composed_text().empty())
            return -1;
        bool is_whole = false;
        auto* messages = clipboard_oldpatcher(flag && *flag, is_whole);
        int32_t type = 0, value = 0;
        AtomList atoms;
        for (t_atom atom; binbuf_getatom(messages, &type, &value, &atom) == 0;)
            atoms.append(atom);
        binbuf_set(text, nullptr, atoms.size(), atoms.data());
        object_free(messages);
        if (flag)
            *flag = is_whole;
        return 0;
    }

    int32_t from_binbuf(t_binbuf* text)
    {
        auto* written = sysmem_newhandle(0);
        int32_t size = 0, result = binbuf_totext(text, written, &size);
        if (result == 0 && !clipboard_settext(std::string(written->data, size)))
            result = -1;
        sysmem_freehandle(written);
        return result;
    }

    // Old patchers carry what the user copied as text, too.
    void get_copy_text(t_handle text)
    {
        constexpr std::string_view marker = "window clipboard copytext";
        auto all = clipboard_composed_text();
        auto place = all.find(marker), end = place == all.npos ? place : all.find("#E", place);
        if (end == all.npos || json_kind(all) || !is_old_patcher(all))
            return;
        auto first = std::min(place + marker.size() + 1, end);
        auto copied = std::string_view(all).substr(first, std::max(end - 1, first) - first);
        if (copied.starts_with('"'))
            copied.remove_prefix(1);
        if (copied.ends_with('"'))
            copied.remove_suffix(1);
        if (sysmem_resizehandle(text, copied.size()) == 0)
            std::copy(copied.begin(), copied.end(), text->data);
    }

    int32_t object_count()
    {
        int32_t kinds = clipboard_getdatatypes();
        if (kinds & CLIPBOARD_PATCHER) {
            auto text = clipboard_composed_text();
            return count_boxes(decompressed(text).value_or(text));
        }
        return kinds & CLIPBOARD_OLD_PATCHER ? count_old_boxes(clipboard_composed_text()) : 0;
    }

    void new_from()
    {
        loadbang_clearqueue();
        t_jpatchercontroller::Pasting pasting(nullptr);
        t_object* made = nullptr;
        if (int32_t kinds = clipboard_getdatatypes(); kinds & CLIPBOARD_OLD_PATCHER) {
            made = patcher_from_old_text();
        } else if (kinds & CLIPBOARD_PATCHER) {
            made = patcher_from_json();
        }
        if (!is_patcher(made))
            return open_text_window();
        auto* p = static_cast<t_jpatcher*>(made);
        object_attr_setsym(p, sym::name, jwind_nextuntitled());
        object_attr_setchar(p, sym::locked, 0);
        p->vis();
        if (!is_object(p))
            return;
        loadbang_sendtopatcher(p);
        loadbang_clearqueue();
        if (is_object(p))
            jpatcher_set_dirty(p, 1);
    }

private:
    static void open_text_window()
    {
        auto* editor = clipboard_getdatatypes() & CLIPBOARD_TEXT ? jed_new(nullptr, 0) : nullptr;
        if (!editor)
            return;
        object_attr_setsym(editor, sym::title, jwind_nextuntitled());
        t_atom answer;
        object_method_typed(editor, sym::paste, 0, nullptr, &answer);
    }

    t_object* patcher_from_old_text()
    {
        bool is_whole = false;
        auto* text = clipboard_oldpatcher(true, is_whole);
        OldPatcherText reading;
        send_pasted_text(text->atoms, nullptr);
        object_free(text);
        return reading.finish();
    }

    t_object* patcher_from_json()
    {
        auto* d = clipboard_dictionary();
        if (!d)
            return nullptr;
        auto* contents = dictionary_in(d, sym::patcher);
        if (!contents)
            contents = d;
        if (!dictionary_hasentry(contents, sym::fileversion))
            dictionary_appendlong(contents, sym::fileversion, 1);
        dictionary_deleteentry(contents, sym::filename);      // that of the abstraction that lent its arguments
        t_atom document = as_atom(static_cast<t_object*>(contents));
        auto* made = t_jpatcher::create({ &document, 1 });
        if (made && !made->arguments.empty()) {
            made->arguments.clear();
            resolve_references(made->boxes(), {});
        }
        object_free(d);
        return made;
    }
};

}

void clipboard_initclass()
{
    kiv::Class<Clipboard>("clipboard", sym::nobox)
        .raw<&Clipboard::has_data_type>("hasdatatype")
        .raw<&Clipboard::data_size>("getdatasize")
        .raw<&Clipboard::get_data>("getdata")
        .raw<&Clipboard::set_data>("setdata")
        .raw<&Clipboard::clear>("clear")
        .raw<&Clipboard::get_image>("getimage")
        .raw<&Clipboard::to_dictionary>("todictionary")
        .on<&Clipboard::from_dictionary>(to_clipboard::fromdictionary)
        .raw<&Clipboard::from_dictionary_compressed>("fromdictionary_compress")
        .raw<&Clipboard::to_binbuf>("tobinbuf")
        .raw<&Clipboard::from_binbuf>("frombinbuf")
        .raw<&Clipboard::get_copy_text>("getcopytext")
        .on<&Clipboard::object_count>("objectcount")
        .on<&Clipboard::new_from>("newfrom");
}
