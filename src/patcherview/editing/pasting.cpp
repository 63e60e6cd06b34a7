// Copying boxes to the clipboard, and pasting from there and from files.
#include <kiv/convenience.h>
#include <kiv/loader.h>

#include <cstdio>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "files/formats/file_formats.h"
#include "files/formats/file_types.h"
#include "patcher/document/references.h"
#include "patcher/document/to_hub.h"
#include "patcherview/editing/clipboard.h"
#include "patcherview/editing/controller.h"

// The file whose arguments the patcher has. An embedded panel has arguments, but no file.
static t_symbol* file_with_arguments(t_jpatcher* p)
{
    while (!has_own_arguments(p) && p->parent())
        p = p->parent();
    return p->filename;
}

// What is copied within an abstraction tells what "#1" stands for there. The number for "#0" is that abstraction's alone.
static void append_arguments(t_dictionary* copied, t_jpatcher* p)
{
    if (!has_arguments(p))
        return;
    std::vector arguments(p->arguments);
    t_atom unreplaced[10];
    crosshatch(unreplaced);
    arguments[0] = unreplaced[0];
    put_atoms(copied, sym::arguments, arguments);
    if (auto* file = file_with_arguments(p); file != sym::empty)
        dictionary_appendsym(copied, sym::filename, file);
}

namespace {

// A scope in which boxes are pasted. Where the patcher has no arguments, "#1" becomes what it stood for where they were copied, and "#0"
// stays. In the abstraction's own file all stay.
class PastedReferences {
public:
    PastedReferences(t_jpatcher* p, t_dictionary* copied)
        : m_new(p)
    {
        auto arguments = entry_atoms(copied, sym::arguments);
        t_symbol* file = nullptr;
        dictionary_getsym(copied, sym::filename, &file);
        if (arguments.empty() || has_arguments(p) || file == file_with_arguments(p))
            return;
        m_patcher = p;
        m_own = std::exchange(p->arguments, {});
        for (auto& atom : arguments)
            p->arguments.push_back(atomisstring(&atom) ? as_atom(atom_getsym(&atom)) : atom);
    }
    ~PastedReferences()
    {
        if (!is_object(m_patcher))
            return;
        m_patcher->arguments = m_own;
        resolve_references(m_new.boxes(), m_own);
    }
    PastedReferences(const PastedReferences&) = delete;
    PastedReferences& operator=(const PastedReferences&) = delete;

private:
    NewBoxes m_new;
    t_jpatcher* m_patcher = nullptr;      // null when nothing is replaced
    std::vector<t_atom> m_own;
};

}

// Another program may have put a text there since, whose ids are not this patcher's.
CopyingBoxes::Origin t_jpatchercontroller::origin_of_copy(const t_jpatchercontroller* c)
{
    bool is_known = clipboard_composed_text() == s_copied_text, is_own = is_known && c && s_copied_from == c;
    if (is_known && s_cut)
        return is_own ? CopyingBoxes::CUT_HERE : CopyingBoxes::CUT_ELSEWHERE;
    return is_own ? CopyingBoxes::SAME_PATCHER : CopyingBoxes::ANOTHER_PATCHER;
}

t_jpatchercontroller::Pasting::Pasting(const t_jpatchercontroller* c)
    : m_cut(s_cut)
    , m_copying(origin_of_copy(c))
    , m_held(CopyingBoxes::were_cut() ? s_cut : static_cast<t_object*>(nullptr))
{
    auto top = [](auto* c) { return c ? jpatcher_get_toppatcher(c->patcher) : nullptr; };
    if (auto* returning = Edit::returning())
        returning->are_from_elsewhere = top(c) != top(s_copied_from);
}

t_word t_jpatchercontroller::copy(t_symbol* how, kiv::Atoms atoms)
{
    auto boxes = boxes_in(atoms);
    m_paste_offset = {};
    if (boxes.empty())
        return -1;
    auto* d = dictionary_of(patcher, boxes);
    append_arguments(d, patcher);
    jpatcher_appendappversion(d);
    if (int32_t(boxes.size()) == patcher->box_count())
        write_parameter_names(patcher, d);
    int32_t result = clipboard_setdictionary(d, how == sym::copycompressed);
    object_free(d);
    s_copied_from = result == 0 ? this : nullptr;
    s_copied_text = clipboard_composed_text();
    object_free(std::exchange(s_cut, nullptr));
    return result;
}

// Boxes that could not be copied are not removed.
t_word t_jpatchercontroller::cut(t_symbol*, kiv::Atoms atoms)
{
    Transaction transaction(this, command_label(sym::cut));
    if (auto result = copy(sym::copy, atoms); result != 0)
        return result;
    s_cut = dictionary_new();
    dictionary_appenddictionary(s_cut, sym::boxes, contents_by_id(boxes_in(atoms)));
    remove_boxes(sym::removeobjects, atoms);
    return transaction.end();
}

t_word t_jpatchercontroller::paste(t_symbol*, kiv::Atoms atoms)
{
    constexpr double step = 15;
    int32_t flags = atoms.empty() ? 0 : atom_getlong(&atoms[0]), kinds = clipboard_getdatatypes(), result = -1;
    Transaction transaction(this, command_label(sym::paste));
    Pasting pasting(this);
    m_paste_offset = { m_paste_offset.x + step, m_paste_offset.y + step };
    if (kinds & CLIPBOARD_PATCHER) {
        if (auto* d = clipboard_dictionary()) {
            {
                PastedReferences references(patcher, d);
                result = paste_dictionary(d, flags);
            }
            object_free(d);
        }
    } else if (kinds & CLIPBOARD_OLD_PATCHER) {
        bool is_whole = false;
        auto* text = clipboard_oldpatcher(false, is_whole);
        result = paste_old_text(text, is_whole, flags);
        object_free(text);
    }
    return result;
}

t_word t_jpatchercontroller::paste_replace(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty() || !(clipboard_getdatatypes() & CLIPBOARD_PATCHER))
        return -1;
    auto* d = clipboard_dictionary();
    if (!d)
        return -1;
    Transaction transaction(this, command_label(sym::pastereplace));
    AtomList words;
    words.append(as_atom(SCROLL_TO | SELECT));
    words.append(as_atom(static_cast<t_object*>(d)));
    words.append(static_cast<int32_t>(atoms.size()), atoms.data());
    Pasting pasting(this);
    t_word result;
    {
        PastedReferences references(patcher, d);
        result = replace(sym::replace, words);
    }
    object_free(d);
    return result;
}

t_word t_jpatchercontroller::disable_offset(t_symbol*, kiv::Atoms atoms)
{
    return std::exchange(m_is_offset_given, is_on(atoms));
}

// ---- at a point -----------------------------------------------------------------------------------------------------

constexpr int32_t at_point = TO_FRONT | SCROLL_TO | AT_POINT | SELECT;

int32_t t_jpatchercontroller::paste_at(t_pt point)
{
    bool is_given = std::exchange(m_is_offset_given, true);
    patcher->paste_offset[0] = point.x;
    patcher->paste_offset[1] = point.y;
    t_atom flags = as_atom(at_point);
    auto result = paste(sym::paste, { &flags, 1 });
    m_is_offset_given = is_given;
    patcher->paste_offset[0] = patcher->paste_offset[1] = 0;
    return static_cast<int32_t>(result);
}

void t_jpatchercontroller::paste_file_at(t_symbol* name, t_pt point)
{
    char file[2048];
    std::snprintf(file, sizeof file, "%s", name->name);
    t_pathid path = 0;
    uint32_t type = 0;
    if (kiv::locate_file(file, &path, &type, document_types) != 0)
        return;
    CopyingBoxes copying(CopyingBoxes::ANOTHER_PATCHER);
    bool is_given = std::exchange(m_is_offset_given, true);
    patcher->paste_offset[0] = point.x;
    patcher->paste_offset[1] = point.y;
    if (t_dictionary* d = nullptr; type == kiv::file_type("JSON")) {
        if (dictionary_read(file, path, &d) == 0 && d)
            paste_dictionary(d, at_point);
        object_free(d);
    } else {
        auto* text = binbuf_new();
        auto read = [&] {
            OldPatcherRules rules;
            return binbuf_read(text, file, path, type == old_patcher_type) == 0;
        };
        if (read())
            paste_old_text(text, true, at_point);
        object_free(text);
    }
    m_is_offset_given = is_given;
    patcher->paste_offset[0] = patcher->paste_offset[1] = 0;
}

int32_t jpatchercontroller_pastefileat(void* controller, t_symbol* name, double x, double y) noexcept
{
    if (auto* c = as_controller(controller); c && name)
        c->paste_file_at(name, { x, y });
    return 0;
}

void* jpatchercontroller_pastefileintoobject(void*, void* x, t_symbol* name) noexcept
{
    int32_t index = 0;
    while (auto* p = object_subpatcher(x, &index, nullptr))
        jpatchercontroller_pastefileat(controller_of(p), name, 0, 0);
    return nullptr;
}
