// What boxes hold and no document keeps (kiv/contents.h). A patcher answers for all of its boxes, by their ids, and for itself when it
// differs from its file: so it also comes back from within subpatchers, panels and abstractions.
#pragma once

#include <kiv/jbox.h>

#include <array>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "patcher/model/edit.h"

t_object* contents_of(t_jbox* b);                      // the caller frees it; null when there is nothing
void set_contents(t_jbox* b, t_object* contents);      // of a box that was made anew; null does nothing
void bring_back(t_jbox* b, t_object* contents);        // the same within an Edit, which may start it

// For a constructor: whether the box reads the file that its text names, which lies at this place, if any. One that comes back has what it
// held, unless it was cut where the name means another file.
bool begins_with_file(t_object* x, t_symbol* name, const std::string& place);

// The first step of that for an abstraction that was just made from its file: it gets the boxes that it had. A box that has cords already
// needs them before it gets the abstraction.
void bring_back_boxes(t_jpatcher* p, t_object* contents);

// The same for one that another text has made, as with other arguments: what was edited in it or within it stays, as far as the file is the
// same. What its boxes held begins anew.
void bring_back_edits(t_jpatcher* p, t_object* contents);
bool has_its_boxes_back(t_jpatcher* p);
bool has_its_number_back(const t_jpatcher* p);      // for "#0"

t_dictionary* contents_by_id(const std::vector<t_jbox*>& boxes);
void bring_back_within(t_jbox* b);      // one of several that come back together, before their cords: with what is to come

// The bytes that all kept contents may take together. Beyond them the oldest boxes come back without.
inline int64_t most_contents = int64_t(1) << 30;

// A scope in which a box is made that comes back with these contents, so that it can ask for them (box_comes_back). What the boxes
// within it held is a part of them.
class ContentsToCome {
public:
    explicit ContentsToCome(t_object* contents)
        : m_outer(std::exchange(s_innermost, contents))
    {
    }
    explicit ContentsToCome(t_dictionary* inner_box)
        : ContentsToCome(of_inner(inner_box))
    {
    }
    ~ContentsToCome() { s_innermost = m_outer; }
    ContentsToCome(const ContentsToCome&) = delete;
    ContentsToCome& operator=(const ContentsToCome&) = delete;

    static t_object* innermost() { return s_innermost; }      // null when nothing is known
    static std::array<t_atom, 10> arguments(
        std::span<const t_atom> given);      // of the one that is made: "#0" is a number of its own

private:
    static t_object* of_inner(t_dictionary* box);
    t_object* m_outer;
    static inline t_object* s_innermost = nullptr;
};

// A scope in which an abstraction is made from this file, or a panel from its document. What was cut is a copy when it is there again, or when
// its name means another file.
class PatcherToCome {
public:
    explicit PatcherToCome(const char* file = "", t_pathid path = 0);

private:
    explicit PatcherToCome(bool is_copy)
        : m_copying(is_copy ? CopyingBoxes::ANOTHER_PATCHER : CopyingBoxes::origin())
        , m_contents(is_copy ? nullptr : ContentsToCome::innermost())
    {
    }
    CopyingBoxes m_copying;
    ContentsToCome m_contents;
};

// A scope around an edit that can be undone. It keeps what names held before new boxes brought something else (kiv/namesakes.h).
class ReplacedByEdit {
public:
    ReplacedByEdit() = default;
    ~ReplacedByEdit();
    ReplacedByEdit(const ReplacedByEdit&) = delete;
    ReplacedByEdit& operator=(const ReplacedByEdit&) = delete;

    static void keep(t_object* x, const void* brought, t_object* (*replaced)(t_object* x, const void* brought));
    std::vector<t_object*> take() { return std::exchange(m_all, {}); }      // the oldest first

private:
    std::vector<t_object*> m_all;
    ReplacedByEdit* m_outer = std::exchange(s_innermost, this);
    static inline ReplacedByEdit* s_innermost = nullptr;
};

t_object* swap_contents(t_object* replaced);      // answers what the name held until now, or null

void add_contents_messages(t_class* c);      // to the class of patchers
