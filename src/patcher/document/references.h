// "#1" and the like, by which texts and attributes of boxes refer to the arguments of the patcher around them. A box gets what they
// stand for, and remembers what was typed. So an abstraction that was opened from its box can be edited, and copied as a file, with
// nothing of this one box in it.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/jbox.h>

#include <span>
#include <utility>
#include <vector>

struct t_jpatcher;

// Whether "#1" stands for something here. In a document that was opened by itself it stands for itself.
bool has_arguments(const t_jpatcher* p);

// Whether it came from a file, and so has other arguments than the patcher around it: an abstraction, or a panel that was embedded.
bool has_own_arguments(const t_jpatcher* p);

// In all entries but the text, in the dictionary itself; they can be restored for the next box. The attributes of those names are frozen.
void replace_references(t_jbox* b, t_dictionary* d);
void restore_replaced_arguments(t_dictionary* d);
bool have_references(std::span<const t_atom> atoms);
bool holds_objects(std::span<const t_atom> atoms);      // these belong to the dictionary entry, and can't be copied into another

void references_settled(t_jbox* b);      // it has all its values: what differs later was changed
void stands_for_itself(
    t_jbox* b, t_symbol* name, int32_t count);      // the first values of this attribute refer to nothing any more

// The boxes keep what "#1" stands for, and forget that it was typed. So do those in subpatchers, which get the other arguments.
void resolve_references(const std::vector<t_jbox*>& boxes, const std::vector<t_atom>& arguments);

// A scope in which boxes are written for the editor: for its history, for copies and the clipboard. They are made again where "#1" stands
// for the same, so they keep it at every depth.
class WritingForEditor {
public:
    WritingForEditor()
        : WritingForEditor(TYPED)
    {
    }
    ~WritingForEditor() { s_form = m_outer; }
    WritingForEditor(const WritingForEditor&) = delete;
    WritingForEditor& operator=(const WritingForEditor&) = delete;

    // Within the document of the patcher around it. A panel that came from a file gets its arguments again with its box, but its parameters
    // have the names that this document gives them.
    static WritingForEditor embedded(const t_jpatcher* p) { return WritingForEditor(has_own_arguments(p) ? EMBEDDED : s_form); }

    static bool keeps_text(const t_jpatcher* p);
    static bool keeps_names_in_file() { return s_form != EMBEDDED; }

private:
    enum Form { BY_PATCHER, TYPED, EMBEDDED };      // the first for documents: "save_frozen_text" decides about texts
    explicit WritingForEditor(Form form)
        : m_outer(std::exchange(s_form, form))
    {
    }
    Form m_outer;
    static inline Form s_form = BY_PATCHER;
};
