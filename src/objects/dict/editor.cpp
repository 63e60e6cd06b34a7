// The contents of a dictionary as JSON text in a window, which takes them back when it closes.
#include <kiv/deferred.h>
#include <kiv/dialogs.h>
#include <kiv/dictobj.h>
#include <kiv/memory.h>
#include <kiv/post.h>

#include <string>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/object/extra.h"
#include "objects/common/to_text_window.h"
#include "objects/dict/dict.h"
#include "patcher/model/unsaved.h"
#include "system/events/later.h"

std::string json_of(t_dictionary* d)
{
    t_handle bytes = nullptr;
    if (dictionary_serializeblob(d, &bytes) != 0 || !bytes)
        return {};
    std::string text(bytes->data, strnlen(bytes->data, sysmem_handlesize(bytes)));
    sysmem_freehandle(bytes);
    return text;
}

static std::string text_in(t_object* editor)
{
    char* text = nullptr;
    to_text_window::gettext(editor, &text);
    std::string copy = text ? text : "";
    sysmem_freeptr(text);
    return copy;
}

void t_dict::edit()
{
    if (!on_main_thread())
        return kiv::in_order<&t_dict::edit>(this);
    if (editor) {
        object_attr_setchar(editor, sym::visible, 1);
        return;
    }
    editor = static_cast<t_object*>(object_new(sym::nobox, sym::jed, static_cast<t_object*>(this), 0));
    if (!editor)
        return;
    object_attr_setsym(editor, sym::title, sym::dictionary_editor_title);
    object_attr_setchar(editor, sym::scratch, 1);
    if (auto text = json_of(reference().get()); !text.empty())
        to_text_window::settext(editor, text.c_str(), sym::utf_8);
    m_settled_text = text_in(editor);
    object_attach_byptr_register(this, editor, sym::nobox);
}

void t_dict::editor_syntax(t_symbol** syntax, t_object*) { *syntax = sym::suffix_js; }

// The contents of an embedded dictionary belong to the document, and so does what is typed into them.
void t_dict::tell_documents(void (*function)(t_jpatcher*))
{
    for (auto* x : namesakes.all(name()))
        if (object_attr_getchar(x, sym::embed))
            function(as_patcher(patcher_around(x)));
}

void t_dict::stored()
{
    if (is_persons_act())
        tell_documents(stored_by_message);
}

// Takes over what was typed, if anything was: patchers may have stored something since the editor was opened. False, with the reason,
// when it can't be read; no text leaves all as it is.
bool t_dict::take_text(const std::string& text, char* reason)
{
    if (text.empty() || text == m_settled_text)
        return true;
    t_dictionary* typed = nullptr;
    bool is_read = dictobj_dictionaryfromstring(&typed, text.c_str(), 1, reason) == 0 && typed;
    if (is_read) {
        m_settled_text = text;
        dictionary_clone_to_existing(typed, reference().get());
        tell_documents();
        notify_modified();
    }
    object_free(typed);
    return is_read;
}

bool t_dict::take_text_or_tell(const std::string& text)
{
    char reason[2048] = "";
    bool is_taken = take_text(text, reason);
    if (!is_taken)
        object_error(this, "unable to parse dictionary from the editor window");
    return is_taken;
}

// What is still being typed belongs to the contents as soon as it can be read.
void t_dict::take_typed_text()
{
    char reason[2048] = "";
    if (editor)
        take_text(text_in(editor), reason);
}

void t_dict::editor_closes(const char*, int16_t* answer)
{
    enum : int16_t { CLOSE = 3, STAY = 4 };
    constexpr int32_t fix_it = 1;
    char reason[2048] = "";
    *answer = CLOSE;
    if (!take_text(text_in(editor), reason)
        && advise_explain("Cannot Parse JSON: Please Fix The Errors", reason, "Fix", "Discard", nullptr) == fix_it)
        *answer = STAY;
}

// The user keeps the text in a file, too. What can't be read is in the file alone, so the window still has a change when that is written,
// and asks when it closes.
int32_t t_dict::editor_saves(t_handle text, int32_t, const char*, t_pathid)
{
    if (!take_text_or_tell(text->data))
        later<&t_dict::mark_editor>(this);
    return 0;
}

void t_dict::mark_editor()
{
    if (editor)
        object_attr_setchar(editor, sym::dirty, 1);
}

// The object goes while its text is being edited. Others may still use the dictionary, so what was typed is kept.
void t_dict::end_editing()
{
    if (!editor)
        return;
    take_text_or_tell(text_in(editor));
    object_free(std::exchange(editor, nullptr));
}

void t_dict::editor_closed(t_handle text, int32_t, t_object*)
{
    if (!std::exchange(editor, nullptr))
        return;
    take_text_or_tell(text->data);
    object_notify(this, sym::editor_closed, name());
    notify_modified();
}
