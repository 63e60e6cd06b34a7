// Opens and saves text files. A text is saved in the character set that it came in. A file that can't be read whole isn't
// opened, since saving it would destroy the rest.
#include <kiv/charset.h>
#include <kiv/dialogs.h>
#include <kiv/filedialog.h>
#include <kiv/fileformat.h>
#include <kiv/post.h>
#include <kiv/texteditor.h>
#include <kiv/translation.h>
#include <kiv/window.h>

#include <cerrno>
#include <cstring>

#include "app/kiv/kiv_messages.h"
#include "app/kiv/kiv_object.h"
#include "app/loading/loader.h"
#include "core/object/object_range.h"
#include "core/text/charset.h"
#include "files/formats/file_formats.h"
#include "files/formats/file_types.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "objects/common/to_text_window.h"
#include "system/events/event_context.h"
#include "ui/dialogs/dialogs.h"
#include "ui/editor/text_editor.h"
#include "ui/ui.h"
#include "ui/windows/window_object.h"

using kiv::file_type;

// ---- character sets ----------------------------------------------------------------------------------------------------------

static bool convert(t_symbol* from, const std::string& bytes, t_symbol* to, std::string& result)
{
    char* converted = nullptr;
    int32_t length = 0;
    result.clear();
    if (bytes.empty())
        return true;
    if (charset_convert(from, bytes.data(), int32_t(bytes.size()), to, &converted, &length) != 0 || !converted)
        return false;
    bool is_wide = to == sym::utf_16le || to == sym::utf_16be;
    bool has_end = is_wide ? length % 2 != 0 : converted[length - 1] == 0;      // the length may include the terminating zero
    result.assign(converted, size_t(length - has_end));
    sysmem_freeptr(converted);
    return true;
}

static bool converts_back(t_symbol* set, const std::string& bytes, std::string& text)
{
    std::string again;
    return convert(set, bytes, sym::utf_8, text) && convert(sym::utf_8, text, set, again) && again == bytes;
}

bool decode_text(const std::string& bytes, t_symbol*& set, juce::String& text)
{
    std::string in_utf8 = bytes;
    set = charset_guess(int32_t(bytes.size()), bytes.data());
    if (set != sym::utf_8 && !converts_back(set, bytes, in_utf8))
        return false;
    text = text_of(in_utf8);
    return text.toStdString() == in_utf8;      // a juce::String ends at the first zero
}

std::string encode_text(const juce::String& text, t_symbol*& set)
{
    auto in_utf8 = text.toStdString();
    std::string bytes, again;
    if (set != sym::utf_8 && convert(sym::utf_8, in_utf8, set, bytes) && convert(set, bytes, sym::utf_8, again)
        && again == in_utf8)
        return bytes;
    set = sym::utf_8;
    return in_utf8;
}

juce::String with_line_breaks(const juce::String& text, const char* line_break)
{
    std::string result;
    for (const char* c = text.toRawUTF8(); *c; ++c) {
        if (c[0] == '\r' && c[1] == '\n')
            continue;
        if (*c == '\r' || *c == '\n')
            result += line_break;
        else
            result += *c;
    }
    return text_of(result);
}

// ---- saving ------------------------------------------------------------------------------------------------------------------

static int32_t write_text(const char* name, t_pathid path, const std::string& bytes)
{
    t_sysfile* f = nullptr;
    if (int32_t result = path_createsysfile(name, path, file_type("TEXT"), &f); result != 0) {
        error("%s: error %d creating file", name, result);
        return result;
    }
    auto count = uint32_t(bytes.size());
    int32_t result = sysfile_write(f, &count, bytes.data());
    if (result == 0 && count != bytes.size())
        result = -1;
    if (int32_t closed = sysfile_close(f); result == 0)      // closing puts the new file in the old one's place
        result = closed;
    if (result != 0)
        error("%s: error %d writing file", name, result);
    return result;
}

// Another program may have changed the file, or another window with the same text. 0 when it may be replaced, else what "saveto"
// answers.
int32_t t_jed::ask_to_replace(const char* name, t_pathid folder)
{
    std::string present;
    if (!bytes_in_file || gensym(name) != filename || folder != path || read_file(name, folder, present) != 0
        || present == *bytes_in_file)
        return 0;
    EventContext keeps_readable(EVENTCONTEXT_UI, this);
    OpenQuestion question_is_open;
    auto question = text_of(name) + " " + text_of(str_tr("was changed elsewhere after it was opened here. Replace it?"));
    constexpr int32_t save_elsewhere = 1, replace = 2;
    int32_t answer = advise_explain(question.toRawUTF8(), nullptr, str_tr("Save As..."), str_tr("Replace"), str_tr("Cancel"));
    return answer == save_elsewhere ? -1 : answer == replace && frame ? 0 : saving_cancelled;
}

int32_t t_jed::saveto(const char* name, t_pathid folder, int32_t)
{
    if (!name || !frame)
        return -1;
    auto text = record().text();
    bool is_done = false;
    if (to_text_owner::edsave.is_answered_by(owner)) {
        TextHandle copy(text);
        if (!copy.handle) {
            error("%s: error allocating memory to write file", name);
            return -1;
        }
        is_done = to_text_owner::edsave(owner, copy.handle, copy.length, name, folder) != 0;
        if (!frame)
            return 0;
    }
    int32_t result = 0;
    if (!is_done) {
        if (int32_t refusal = ask_to_replace(name, folder); refusal != 0)
            return refusal;
        auto* set = charset;
        auto bytes = encode_text(with_line_breaks(text, "\r\n"), set);
        result = write_text(name, folder, bytes);
        if (result == 0)
            bytes_in_file = bytes;
        if (result == 0 && std::exchange(charset, set) != set)
            post("%s: saved as UTF-8", name);
    }
    set_file(name, folder);
    if (result == 0)
        record().markSaved();
    if (result == 0 && when_saved)
        when_saved(text);
    update_syntax();
    if (result != 0)
        tell_saving_failed(name, result);
    return result;
}

// ---- opening -----------------------------------------------------------------------------------------------------------------

static t_jed* new_editor() { return static_cast<t_jed*>(jed_new(nullptr, 0)); }

static void show_in(t_jed* x, t_binbuf* messages)
{
    TextHandle text;
    int32_t size = 0;
    if (binbuf_totext(messages, text.handle, &size) != 0) {
        ouchstring("Out of memory");
        return;
    }
    if (x || (x = new_editor()))
        x->reset_text(text_of({ text.handle->data, size_t(size) }));
}

void jed_edit_binbuf(t_binbuf* messages) noexcept { show_in(nullptr, messages); }

static void open_old_patcher(const char* name, t_pathid path)
{
    auto* messages = binbuf_new();
    if (int32_t result = binbuf_read(messages, name, path, 1); result != 0)
        error("%s: read failed error %d", name, result);
    else if (auto* x = new_editor()) {
        if (fileformat_istextsuffix(name))
            x->set_file(name, path);
        else
            object_attr_setsym(x, sym::title, jwind_nextuntitled());
        x->update_syntax();
        show_in(x, messages);
    }
    object_free(messages);
}

void jed_openfile(const char* name, t_pathid path) noexcept
{
    constexpr uint32_t types[] = { old_patcher_type, file_type("TEXT"), code_patcher_type };
    t_fileinfo info {};
    if (path_extendedfileinfo(name, path, &info, types, std::size(types), 0) == 0 && info.type == old_patcher_type)
        return open_old_patcher(name, path);
    constexpr int64_t largest = int64_t(1) << 28;      // the editor needs several times as much
    std::string bytes;
    int32_t result = read_file(name, path, bytes, largest);
    if (result == EFBIG)
        return error("%s: can't open, it is too large", name);
    if (result != 0 && result != EILSEQ)
        return error("%s: can't open, error %d", name, result);
    t_symbol* set = nullptr;
    juce::String text;
    if (result == EILSEQ || !decode_text(bytes, set, text))
        return error("%s: can't open, this is no text", name);
    if (auto* x = new_editor()) {
        x->set_file(name, path);
        x->charset = set;
        x->bytes_in_file = bytes;
        x->update_syntax();
        x->reset_text(with_line_breaks(text, "\r\n"));
    }
}

void jed_opendialog() noexcept
{
    char name[name_size] = "";
    t_pathid path = 0;
    uint32_t type = 0;
    dialog_setkey(file_type("otxt"));
    if (open_dialog(name, &path, &type, document_types.data(), document_types.size()) != 0)
        return;
    AwaitedDocument awaited;
    jed_openfile(name, path);
}

// ---- starting ----------------------------------------------------------------------------------------------------------------

static void new_text(t_symbol*, kiv::Atoms)
{
    if (auto* x = new_editor())
        object_attr_setsym(x, sym::title, jwind_nextuntitled());
}

static void open_as_text(t_symbol*, kiv::Atoms) { jed_opendialog(); }

static bool can_show()
{
    display_init();
    return has_display();
}

void jed_initclass()
{
    t_jed::set_up();
    codebox_initclass();
    static constexpr KivMessage messages[] = {
        on_main_thread<new_text>("newtext"),
        on_main_thread<new_text>("runtime_newtext"),
        on_main_thread<open_as_text>("openastext"),
    };
    kiv_addmessages(messages);
    static auto refuse = loader_hooks.edit_text;      // where nobody could see the text
    loader_hooks.edit_text = [](const char* name, t_pathid path) { (can_show() ? jed_openfile : refuse)(name, path); };
    loader_hooks.edit_messages = [](t_binbuf* text, const char* name) { can_show() ? jed_edit_binbuf(text) : refuse(name, 0); };
}
