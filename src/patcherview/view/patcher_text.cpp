#include "patcherview/view/patcher_text.h"

#include <kiv/fileformat.h>
#include <kiv/texteditor.h>
#include <kiv/window.h>

#include <cstring>
#include <string>

#include "app/services/to_shown.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/object/watching.h"
#include "files/formats/file_formats.h"
#include "files/markup/json.h"
#include "graphics/drawing/convert.h"
#include "objects/common/to_text_window.h"
#include "patcher/document/references.h"
#include "patcher/model/patcher.h"
#include "patcher/model/unsaved.h"
#include "patcherview/patcherview.h"
#include "ui/editor/text_editor.h"

namespace {

// Empty when it can't be written.
juce::String text_of_document(t_jpatcher* p)
{
    auto *document = dictionary_new(), *contents = dictionary_new();
    {
        WritingForEditor with_typed_words;
        p->write(contents);
    }
    if (!p->locked)
        dictionary_appendlong(contents, sym::locked, 0);
    dictionary_appenddictionary(document, sym::patcher, contents);
    auto* writer = jsonwriter_new();
    juce::String text;
    if (jsonwriter_writedictionary(writer, document) == 0)
        text = text_of(writer->text.c_str());
    object_free(writer);
    object_free(document);
    return text;
}

// The changes of its subpatchers are its own.
void forget_changes(t_jpatcher* document)
{
    auto visit = [](t_jpatcher* p, void* document) -> t_word {
        if (p->dirty && whole_file_of(p) == whole_file_of(static_cast<t_jpatcher*>(document)))
            jpatcher_set_dirty(p, 0);
        return 0;
    };
    document->traverse(visit, document);
    jpatcher_set_dirty(document, 0);
    document->was_restored = false;
}

// The owner of the text, which is saved as a patcher. It goes with its window.
struct PatcherText : kiv::Object {
    PatcherText(t_jpatcher* p, const juce::String& text)
        : shown(text)
    {
        watch(this, patcher, p);
    }
    void closed() { watch(this, patcher, nullptr); }
    void notify(t_symbol*, t_symbol* message, void* sender, void* data)
    {
        forget_freed(message, sender, patcher);
        is_outdated |= patcher && changed_attribute(message, data) == sym::dirty && patcher->dirty;      // as each edit marks it
    }

    // Nothing is lost with the patcher then, unless somebody has edited it or the text meanwhile. What it plays is no edit.
    void keep(const juce::String& saved, t_symbol* kept_as)
    {
        if (!patcher)
            return;
        text_saved_as(patcher, kept_as, saved == shown);
        if (saved == shown && !is_outdated)
            forget_changes(patcher);
    }
    void closed_with(t_handle, int32_t, t_object*) { object_free(this); }
    void syntax(t_symbol** answer, t_object*) { *answer = sym::suffix_js; }
    int32_t extension(char* answer)
    {
        std::strcpy(answer, ".kivpat");
        return 0;
    }
    int32_t type(uint32_t* answer)
    {
        *answer = kiv::file_type("JSON");
        return 0;
    }
    int32_t types(int32_t* count, uint32_t** answer)
    {
        *answer = static_cast<uint32_t*>(sysmem_newptr(sizeof **answer));
        *count = 1;
        return type(*answer);
    }

    t_jpatcher* patcher = nullptr;      // null when it has closed
    const juce::String shown;
    bool is_outdated = false;      // the patcher has been edited since it was shown
};

}

void show_patcher_text(t_jpatcher* p)
{
    auto text = text_of_document(p);
    if (text.isEmpty())
        return;
    auto* owner = kiv::make<PatcherText>(p, text);
    auto* editor = static_cast<t_jed*>(jed_new(owner, 0));
    if (!editor)
        return;
    // Where the user kept it last. At first beside the other files of its song, and by its own name, or neither would find the other.
    editor->proposed_file = *p->savefilepath->name ? p->savefilepath : p->filepath;
    object_attr_setsym(editor, sym::title, jwind_nextuntitled());
    editor->reset_text(text);
    editor->record().markChanged();
    editor->when_saved = [owner, editor](auto& saved) { owner->keep(saved, editor->full_name()); };
}

void patcher_text_initclass()
{
    kiv::Class<PatcherText>("patcher_text", sym::nobox)
        .raw<&PatcherText::notify>("notify")
        .on<&PatcherText::closed_with>(to_text_owner::edclose)
        .on<&PatcherText::syntax>(to_text_owner::getsyntax)
        .on<&PatcherText::extension>(to_shown::getdefext)
        .on<&PatcherText::type>(to_shown::getdeftype)
        .on<&PatcherText::types>(to_shown::gettypelist);
}
