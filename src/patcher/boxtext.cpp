// The text of a box in its two forms: the atoms that its object works with, and the text field that shows them.
#include <kiv/atomtext.h>
#include <kiv/fontinfo.h>
#include <kiv/scheduler.h>

#include "core/atom.h"
#include "core/atomtext.h"
#include "core/critical.h"
#include "core/hooks.h"
#include "core/symbols.h"
#include "patcher/box.h"

std::string box_text(const t_jbox* b)
{
    int flags = b->objecttext ? KEEP_COMMAS | KEEP_SEMICOLONS : 0;
    return b->textatoms ? message_text({ b->textatoms->atoms, size_t(b->textatoms->count) }, flags) : std::string();
}

static void show_text(t_jbox* b, t_critical lock)
{
    if (!b || !b->textatoms || !b->textfield)
        return;
    std::string text;
    {
        Locked locked(lock);
        text = box_text(b);
    }
    object_method(b->textfield, sym::settext, text.c_str());
    if (b->useimagebuffer)
        jbox_redraw(b);
}

void jbox_updatetextfield(t_jbox* b) noexcept { show_text(b, nullptr); }
void jbox_updatetextfield_safe(t_jbox* b, int32_t lock) noexcept { show_text(b, lock ? hooks.run_lock(b) : nullptr); }
void jbox_updatetextfield_lockmutex(t_jbox* b, t_systhread_mutex mutex) noexcept { show_text(b, mutex ? mutex : hooks.run_lock(b)); }

void jbox_fontchanged(t_jbox* b)
{
    if (!(b->boxstate & 1))
        return;
    jbox_validaterects(b);
    jpatcher_sendboxnotify(b, sym::fontchanged, b->patcher);
    jbox_redraw(b);
}

static t_word set_text(t_jbox* b, const char* text)
{
    if (b->textfield) {
        object_method(b->textfield, sym::settext, text);
        if (b->useimagebuffer)
            jbox_redraw(b);
    }
    return 0;
}

static t_word font_changed(t_jbox* b) { return jbox_fontchanged(b), 0; }

void set_up_text_messages(t_class* c, int32_t flags)
{
    if (!(flags & JBOXCLASS_TEXT))
        return;
    class_addmethod(c, reinterpret_cast<t_method>(set_text), "settext", ATOM_CANT, 0);
    class_addmethod(c, reinterpret_cast<t_method>(font_changed), "fontchanged", ATOM_CANT, 0);
}
