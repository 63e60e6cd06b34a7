// Filling the t_jbox header of a new box from its dictionary, and freeing it.
#include "patcher/box/box.h"

#include <kiv/attrargs.h>
#include <kiv/convenience.h>
#include <kiv/post.h>

#include <atomic>
#include <cstring>

#include "core/atoms/atom.h"
#include "core/atoms/atombuf.h"
#include "core/atoms/known_symbols.h"
#include "core/atoms/string.h"
#include "core/attributes/attribute.h"
#include "core/base/collector.h"
#include "core/containers/dictionary.h"
#include "core/messages/dispatch.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "patcher/box/to_text_field.h"
#include "patcher/box/typed_text.h"
#include "patcher/document/references.h"
#include "patcher/model/layers.h"

// offsetof is safe here: a box has no virtual functions and one base.
#pragma GCC diagnostic ignored "-Winvalid-offsetof"

bool is_box(const void* x)
{
    auto* c = object_class(x);
    return c && c->flags & CLASS_FLAG_UI;
}

t_object* object_of(const t_jbox* b) { return b->object ? b->object : const_cast<t_jbox*>(b); }

t_object* named_object(t_jbox* b) { return b->selfhelp ? b : object_of(b); }

t_jbox* box_of(t_object* x)
{
    t_object* box = x;
    if (!is_box(x))
        object_obex_lookup(x, sym::hash_B, &box);
    return is_box(box) ? as_box(box) : nullptr;
}

void jbox_initclass(t_class* c, int32_t flags) noexcept
{
    c->flags |= CLASS_FLAG_UI;
    class_obexoffset_set(c, offsetof(t_jbox, obex));
    add_box_attributes(c, flags);
    set_up_box_messages(c);
    set_up_drag_messages(c);
    set_up_order_messages(c);
    set_up_iolet_messages(c);
    kiv::Members<t_jbox>(c).raw<jbox_appendtodictionary>("appendtodictionary").raw<jbox_notify>("notify");
    set_up_text_messages(c, flags);
}

// ---- filling the header ---------------------------------------------------------------------------------------------

static t_jpatcher* patcher_from(int32_t argc, t_atom* argv, t_dictionary** d)
{
    t_object* patcher = nullptr;
    *d = object_dictionaryarg(argc, argv);
    if (*d) {
        dictionary_getobject(*d, sym::hash_P, &patcher);
        if (!is_patcher(patcher))
            error("no patcher in box dictionary constructor");
    } else if (argc > 0) {
        patcher = argv->type == ATOM_OBJECT ? argv->o : nullptr;
        *d = object_dictionaryarg(argc - 1, argv + 1);
    }
    return as_patcher(patcher);
}

static void set_fields(t_jbox* b, int32_t flags)
{
    auto* p = b->patcher;
    b->varname = b->id = b->prototypename = sym::empty;
    b->hidden = p->creates_hidden;
    b->drawfirstin = !!(flags & JBOX_FIRSTIN);
    b->outline = !(flags & JBOX_NOOUTLINE);
    b->drawinlast = !!(flags & JBOX_INLETSLAST);
    b->nogrow = !!(flags & JBOX_NOGROW);
    b->growy = !!(flags & JBOX_GROWY);
    b->growboth = !!(flags & JBOX_GROWBOTH);
    b->ignoreclick = !!(flags & JBOX_IGNORECLICK);
    b->canhilite = flags & JBOX_HILITE || class_attr_get(object_class(b), sym::nextfocus);
    b->background = !!(flags & JBOX_BACKGROUND);
    b->mousedragdelta = !!(flags & JBOX_DRAGDELTA);
    b->lockediolets = !!(flags & JBOX_LOCKEDIOLETS);
    b->bglayerflag = !!(flags & JBOX_BACKGROUNDLAYER);
    b->selfhelp = !!(flags & JBOX_SELFHELP);
    b->color = { 1, 1, 1, 1 };
    b->useimagebuffer = 1;
    b->fontname = p->default_fontname;
    b->fontsize = p->default_fontsize;
    b->fontface = p->default_fontface;
    if (flags & JBOX_TEXTATOMS)
        b->textatoms = atombuf_new(0, nullptr);
    b->boxstate = BOX_NOT_LAID_OUT;
}

static const char* text_in(t_dictionary* d)
{
    const char* text = nullptr;
    if (dictionary_getstring(d, sym::text, &text) == 0 && text)
        return text;
    if (auto* field = dictionary_in(d, sym::textfield))
        dictionary_getstring(field, sym::text, &text);
    return text;
}

static void take_text(t_jbox* b, t_dictionary* d, const char* text)
{
    if (!text || !shared_at(b->textatoms))
        return;
    t_symbol* name = nullptr;
    dictionary_getsym(d, sym::kivclass, &name);
    b->objecttext = name == sym::newobj;
    jbox_parsetext(b, text);
}

static void apply(t_jbox* b, t_dictionary* d, std::initializer_list<t_symbol*> keys)
{
    for (auto* key : keys)
        if (auto atoms = entry_atoms(d, key); !atoms.empty()) {
            AtomList values(static_cast<int32_t>(atoms.size()), atoms.data());
            object_attr_setvalueof(b, key, values.size(), values.data());
        }
}

static void take_rectangle(t_jbox* b, t_dictionary* d)
{
    if (dictionary_hasentry(d, sym::patching_rect))
        return;
    auto rect = entry_atoms(d, sym::rect);
    if (rect.empty())
        rect = entry_atoms(dictionary_prototypefromclass(object_class(b)), sym::rect);
    if (!rect.empty() && !holds_objects(rect))
        dictionary_appendatoms(d, sym::patching_rect, static_cast<int32_t>(rect.size()), rect.data());
}

static void take_attributes(t_jbox* b, t_dictionary* d)
{
    take_rectangle(b, d);
    apply(b, d, { sym::patching_rect, sym::patching_position, sym::presentation });
    if (auto r = entry_atoms(d, sym::presentation_rect); r.size() == 4 && atom_getfloat(&r[2]) > 0 && atom_getfloat(&r[3]) > 0)
        apply(b, d, { sym::presentation_rect });
    apply(b, d,
        { sym::presentation_position, sym::hint, sym::hidden, sym::fontname, sym::fontface, sym::fontsize, sym::color,
            sym::varname });
}

// The size in lines that the text had where the document was written, for the first layout. Most boxes have one line.
static void keep_text_info(t_jbox* b, t_dictionary* d)
{
    int32_t info[3];
    dictionary_getdeflong(d, sym::fixwidth, &info[0], 0);
    dictionary_getdeflong(d, sym::linecount, &info[1], 1);
    dictionary_getdeflong(d, sym::presentation_linecount, &info[2], 1);
    if (info[0] == 0 && info[1] == 1 && info[2] == 1)
        return;
    object_addattr(b, attribute_new("boxtextinfo", sym::long_, 0, nullptr, nullptr));
    object_attr_setlong_array(b, sym::boxtextinfo, 3, info);
}

SavedTextLayout saved_layout(t_jbox* b)
{
    int32_t info[3] { 0, 1, 1 };
    if (object_attr_get(b, sym::boxtextinfo))
        object_attr_getlong_array(b, sym::boxtextinfo, 3, info);
    return { info[0], info[1], info[2] };
}

static void shift_by_paste_offset(t_jbox* b)
{
    auto& offset = b->patcher->paste_offset;
    if (!offset[0] && !offset[1])
        return;
    b->patching_rect.x += offset[0];
    b->patching_rect.y += offset[1];
    if (b->presentation_rect.width > 0 && b->presentation_rect.height > 0) {
        b->presentation_rect.x += offset[0];
        b->presentation_rect.y += offset[1];
    }
    constexpr int32_t x_and_y = 2;
    for (auto* rect : { sym::patching_rect, sym::presentation_rect })
        stands_for_itself(b, rect, x_and_y);
}

static void make_text_field(t_jbox* b, t_dictionary* d, const char* text)
{
    t_atom box = as_atom(static_cast<t_object*>(b));
    b->textfield = static_cast<t_object*>(object_new_typed(sym::nobox, sym::textfield, 1, &box));
    if (!b->textfield)
        return;
    if (d)
        apply(b, d, { sym::textjustification });
    if (shared_at(b->textatoms))
        jbox_updatetextfield(b);
    else if (text && *text)
        to_text_field::settext(b->textfield, text);
    if (d)
        apply(b, d, { sym::textcolor });
}

// New boxes stand at the back of their layer, unless the dictionary says where.
static void take_order(t_jbox* b, t_dictionary* d)
{
    t_symbol* before = nullptr;
    dictionary_getsym(d, sym::orderbefore, &before);
    int32_t is_in_front = 0;
    dictionary_getdeflong(d, sym::orderfront, &is_in_front, 0);
    if (auto* other = before ? b->patcher->box_by_id(before) : nullptr)
        jbox_orderbefore(b, other);
    else if (is_in_front)
        jbox_bringtofront(b);
    else if (auto* next = b->place->before; next && stands_in_background(next) && !stands_in_background(b))
        jbox_sendtoback(b);
}

int32_t jbox_new(t_jbox* b, int32_t flags, int32_t argc, t_atom* argv) noexcept
{
    constexpr auto first = offsetof(t_jbox, patcher);
    std::memset(reinterpret_cast<char*>(b) + first, 0, sizeof(t_jbox) - first);
    t_dictionary* d;
    b->patcher = patcher_from(argc, argv, &d);
    if (!b->patcher)
        return -1;
    auto* newest = newest_object;      // making the text field must not change it
    object_obex_storeflags(b, sym::hash_B, b, OBJPTR_KEEP);
    object_obex_storeflags(b, sym::hash_P, b->patcher, OBJPTR_KEEP);
    set_fields(b, flags);
    b->patcher->enter_box(b);

    t_symbol* id = sym::empty;
    const char* text = nullptr;
    if (d) {
        text = text_in(d);
        take_text(b, d, text);
        replace_references(b, d);
        take_attributes(b, d);
        dictionary_getdefsym(d, sym::id, &id, sym::empty);
    }
    b->patcher->set_id(b, id);
    if (d) {
        apply(b, d, { sym::background, sym::ignoreclick, sym::boxalpha, sym::annotation, sym::hinttrack });
        dictionary_getdefsym(d, sym::prototypename, &b->prototypename, sym::empty);
        apply(b, d, { sym::nextfocus, sym::prevfocus });
        keep_text_info(b, d);
        take_saved_attributes(b, d);
    }
    shift_by_paste_offset(b);
    if (flags & JBOX_TEXTFIELD)
        make_text_field(b, d, text);
    if (d)
        take_order(b, d);
    set_extra_flags(b, Extra::ATTACHED_TO_ITSELF);      // so that the box is notified of its own attributes
    newest_object = newest;
    return 0;
}

int32_t jbox_ready(t_jbox* b) noexcept
{
    references_settled(b);
    settle_saved_attributes(b);
    refresh_iolets(b);
    if (b->textfield)
        object_attr_setchar(b->textfield, sym::ready, 1);
    int32_t result = jpatcher_sendboxnotify(b, sym::newobject, b->patcher);
    sym::g_kiv_newest_box->thing = b;
    b->boxstate |= BOX_READY;
    b->patcher->notify_pvars(b, true);
    return result;
}

void jbox_free(t_jbox* b) noexcept
{
    if (!b->patcher)
        return;
    if (!b->patcher->is_being_freed)
        jpatcher_sendboxnotify(b, sym::free, b->patcher);
    b->patcher->leave_box(b);
    if (sym::g_kiv_newest_box->thing == b)
        sym::g_kiv_newest_box->thing = nullptr;
    forget_typed_text(b);
    if (is_object(b->textfield))
        object_free(std::exchange(b->textfield, nullptr));
    replace_shared<t_atombuf>(b->textatoms, nullptr);
    for (auto* text : { &b->annotation, &b->hint })
        replace_shared<char>(*text, nullptr);
    if (b->object != b) {      // the inlets and outlets belonged to the held object
        b->inlets = nullptr;
        b->outlets = nullptr;
    }
}

int32_t jbox_notify(t_jbox* b, t_symbol*, t_symbol* message, void* sender, void* data) noexcept
{
    if (sender != b)
        return 0;
    if (message == sym::attr_modified && object_attr_getlong(data, sym::paint))
        jbox_redraw(b);
    return 0;
}

// ---- redrawing ------------------------------------------------------------------------------------------------------

// The patcher gathers the marks of its boxes and hands them to the views.
static void ask_redraw(t_jbox* b, char state)
{
    if (!is_object(b) || !b->patcher)      // a menu or a message may have freed the box
        return;
    std::atomic_ref mark(b->redrawstate);      // any thread may ask
    for (char old = mark; old < state && !mark.compare_exchange_weak(old, state);) { }
    b->patcher->ask_redraw();
}

void jbox_redrawcontents(t_jbox* b) noexcept { ask_redraw(b, 1); }
void jbox_redraw(t_jbox* b) noexcept { ask_redraw(b, 2); }
