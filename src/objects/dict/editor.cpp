// The contents of a dictionary as JSON text in a window, which takes them back when it closes.
#include <kiv/dialogs.h>
#include <kiv/dictobj.h>
#include <kiv/memory.h>
#include <kiv/post.h>

#include <string>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "objects/common/to_text_window.h"
#include "objects/dict/dict.h"

static std::string json_of(t_dictionary* d)
{
    t_handle bytes = nullptr;
    if (dictionary_serializeblob(d, &bytes) != 0 || !bytes)
        return {};
    std::string text(bytes->data, strnlen(bytes->data, sysmem_handlesize(bytes)));
    sysmem_freehandle(bytes);
    return text;
}

void t_dict::edit()
{
    auto again = +[](t_dict* x, t_symbol*) { x->edit(); };
    if (is_deferred(reinterpret_cast<t_method>(again), nullptr))
        return;
    if (editor) {
        object_attr_setchar(editor, sym::visible, 1);
        return;
    }
    editor = static_cast<t_object*>(object_new(sym::nobox, sym::jed, static_cast<t_object*>(this), 0));
    if (!editor)
        return;
    static auto* title = gensym("Dictionary Editor");
    object_attr_setsym(editor, sym::title, title);
    static auto* scratch = gensym("scratch");
    object_attr_setchar(editor, scratch, 1);
    if (auto text = json_of(reference().get()); !text.empty())
        to_text_window::settext(editor, text.c_str(), sym::utf_8);
}

void t_dict::editor_syntax(t_symbol** syntax, t_object*)
{
    static auto* script = gensym(".js");
    *syntax = script;
}

// Takes over what the editor shows. False, with the reason, when that can't be read; no text leaves all as it is.
bool t_dict::take_edited_text(char* reason)
{
    char* text = nullptr;
    to_text_window::gettext(editor, &text);
    t_dictionary* changed = nullptr;
    bool is_empty = !text || !*text;
    bool is_read = !is_empty && dictobj_dictionaryfromstring(&changed, text, 1, reason) == 0 && changed;
    if (is_read)
        dictionary_clone_to_existing(changed, reference().get());
    object_free(changed);
    sysmem_freeptr(text);
    return is_read || is_empty;
}

static void report_discarded_text(t_dict* x) { object_error(x, "unable to parse dictionary from the editor window"); }

void t_dict::editor_closes(const char*, int16_t* answer)
{
    enum : int16_t { CLOSE = 3, STAY = 4 };
    constexpr int32_t fix_it = 1;
    char reason[2048] = "";
    *answer = CLOSE;
    if (take_edited_text(reason))
        return;
    if (advise_explain("Cannot Parse JSON: Please Fix The Errors", reason, "Fix", "Discard", nullptr) == fix_it)
        *answer = STAY;
    else
        report_discarded_text(this);
}

// The object goes while its text is being edited. Others may still use the dictionary, so what was typed is kept.
void t_dict::end_editing()
{
    if (!editor)
        return;
    char reason[2048] = "";
    if (object_attr_getlong(editor, sym::dirty)) {
        if (take_edited_text(reason))
            object_notify(reference().get(), sym::modified, nullptr);
        else
            report_discarded_text(this);
    }
    object_free(std::exchange(editor, nullptr));
}

void t_dict::editor_closed(t_handle, int32_t, t_object*)
{
    editor = nullptr;
    static auto* editor_closed = gensym("editor_closed");
    object_notify(this, editor_closed, name());
    notify_modified();
}
