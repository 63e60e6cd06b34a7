// What a patcher asks of its window. Only its views know one, so all goes through them.
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "patcher/box/box.h"
#include "patcher/document/old_format.h"
#include "patcher/model/to_view.h"

// The view closes the window, so that it can ask the user first.
void t_jpatcher::close_window()
{
    for (auto* view : std::vector(m_views))
        if (is_object(view) && zgetfn(view, sym::wclose))
            object_method_typed(view, sym::wclose, 0, nullptr, nullptr);
}

// Sends a message, which may be one symbol with blanks, to the window. Without a window the message waits for one.
void t_jpatcher::window(t_symbol*, kiv::Atoms words)
{
    if (take_old_window_message(this, words))
        return;
    std::vector<t_atom> atoms(words.begin(), words.end());
    if (atoms.size() == 1 && atoms[0].type == ATOM_SYMBOL)
        atoms = atoms_parsetext(atoms[0].s->name);
    if (m_views.empty()) {
        m_window_messages.push_back(std::move(atoms));
        return;
    }
    for (auto* view : std::vector(m_views))
        if (is_object(view) && zgetfn(view, sym::window))
            object_method_typed(view, sym::window, static_cast<int32_t>(atoms.size()), atoms.data(), nullptr);
}

void t_jpatcher::save_window(t_binbuf* text, t_symbol* receiver) const { to_view::savewindow(first_view(), text, receiver); }

t_word t_jpatcher::grab_focus(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty() || !is_box(atom_getobj(&atoms[0])) || m_views.empty())
        return 0;
    jpatcher_sendboxnotify(as_box(atoms[0].o), sym::grabfocus, this);
    return 1;
}
