// Patchers of the older form, which is a text of messages.
#pragma once

#include "patcher/model/patcher.h"

// A scope around the evaluation of an old patcher text.
class OldPatcherText {
public:
    explicit OldPatcherText(t_pathid folder = 0);      // in which the text lies
    ~OldPatcherText();
    static bool is_being_read();
    t_object* finish();      // ends what the text has not ended; the patcher that it made, or null
    OldPatcherText(const OldPatcherText&) = delete;
    OldPatcherText& operator=(const OldPatcherText&) = delete;

private:
    t_pathid m_outer_folder;
    size_t m_outer_first;
    t_jpatcher* m_outer_ended;
    t_jpatcher* m_outer_made;
};

// What the text has made before the object box that is to hold it, or null.
t_object* take_object_from_text(t_symbol* name);

// Anybody may have written what is pasted: a web page can put it on the clipboard unseen. So it speaks only to what it makes itself, and
// tells the patcher that it fills what that holds. Other messages are passed over. These two are for a text of messages, and for those that
// a copied box has for its object.
void send_pasted_text(std::span<const t_atom> text, const t_jpatcher* filled);      // null: it makes its own patcher
void send_copied_messages(std::span<const t_atom> text, t_object* x);

// Evaluates a text into an existing patcher. A whole text begins with "#N vpatcher", which then means that patcher.
int32_t jpatcher_evalbinbuf(t_jpatcher* p, t_binbuf* text, int32_t is_whole) noexcept;

// "connect" and "window" have newer forms too: these two answer false when the words are not of the old one.
bool connect_in_old_form(t_jpatcher* p, kiv::Atoms atoms);
bool take_old_window_message(t_jpatcher* p, kiv::Atoms words);

void add_old_messages(kiv::Class<t_jpatcher>& c);
void oldpatcher_init();      // after the object maker
