// The text of a box in its two forms: the atoms that its object works with, and the text field that shows them. A box
// keeps its width in proportion to its text when the font changes.
#include <kiv/atomtext.h>
#include <kiv/font.h>
#include <kiv/fontinfo.h>

#include <cmath>

#include "core/atoms/atom.h"
#include "core/atoms/atombuf.h"
#include "core/atoms/known_symbols.h"
#include "core/base/collector.h"
#include "core/base/critical.h"
#include "core/base/thread_state.h"
#include "core/hooks.h"
#include "core/text/atom_text.h"
#include "patcher/box/box.h"
#include "patcher/box/to_text_field.h"
#include "patcher/box/typed_text.h"
#include "system/events/main_queue.h"

std::string box_text(const t_jbox* b) { return message_text(atoms_in(shared_at(b->textatoms)), text_flags(b)); }

static void show_text(t_jbox* b, const char* text)
{
    if (!b->textfield)
        return;
    to_text_field::settext(b->textfield, text);
    if (b->useimagebuffer)
        jbox_redraw(b);
}

static void show_words(t_jbox* b, t_symbol*) { show_text(b, box_text(b).c_str()); }

// The text that another thread has given the box, unless this one has given it a later one.
static void show_new_text(t_jbox* b, t_symbol*)
{
    if (auto text = b->patcher->exchange_new_text(b, std::nullopt))
        show_text(b, text->c_str());
}

static void set_text(t_jbox* b, const char* text)
{
    if (on_main_thread()) {
        b->patcher->exchange_new_text(b, std::nullopt);
        show_text(b, text);
    } else {
        b->patcher->exchange_new_text(b, text);
        follow<show_new_text>(b);
    }
}

static std::string locked_text(t_jbox* b, t_critical lock)
{
    Locked locked(lock);
    return box_text(b);
}

void jbox_updatetextfield(t_jbox* b) noexcept
{
    if (b && shared_at(b->textatoms))
        follow<show_words>(b);
}

void jbox_updatetextfield_safe(t_jbox* b, int32_t lock) noexcept
{
    if (lock)
        jbox_updatetextfield_lockmutex(b, nullptr);
    else
        jbox_updatetextfield(b);
}

void jbox_updatetextfield_lockmutex(t_jbox* b, t_systhread_mutex mutex) noexcept
{
    if (!on_main_thread())
        jbox_updatetextfield(b);
    else if (b && shared_at(b->textatoms))
        show_text(b, locked_text(b, mutex ? mutex : hooks.run_lock(b)).c_str());
}

// ---- measuring ------------------------------------------------------------------------------------------------------

static TextLayout ask_layout(t_jbox* b, double width, double height, const to_text_field::Layout& question)
{
    TextLayout layout { width, height };
    question(b->textfield, 1, &layout.width, &layout.height, &layout.lines, &layout.least_width, &layout.least_height);
    return layout;
}

TextLayout lay_out_text(t_jbox* b, double width, double height)
{
    return ask_layout(b, width, height, to_text_field::getlayoutinfo);
}

// The rectangle that a message's argument means: the argument is a rectangle's name, or a view that shows one.
static t_symbol* rect_named(t_word argument)
{
    auto* word = reinterpret_cast<void*>(argument);
    if (!word)
        return sym::patching_rect;
    if (word == sym::patching_rect || word == sym::presentation_rect)
        return static_cast<t_symbol*>(word);
    return object_attr_getchar(word, sym::presentation) ? sym::presentation_rect : sym::patching_rect;
}

static double text_ratio(t_jbox* b, t_symbol* which, const to_text_field::Layout& question = to_text_field::getlayoutinfo)
{
    t_rect rect = *jbox_rect(b, which);
    return rect.width > 0 ? ask_layout(b, rect.width, rect.height, question).width / rect.width : 0;
}

static void measure_text(t_jbox* b, t_word which, t_word, double* ratio)
{
    if (b->textfield && ratio)
        *ratio = text_ratio(b, rect_named(which));
}

// Only a text of two lines is widened when nobody asked for a number of lines.
static void reline_as_usual(t_jbox* b, t_symbol* which, const t_rect& seen, int32_t lines)
{
    if (lines != 2)
        return;
    t_rect rect = seen;
    rect.width *= 1.2;
    if (lay_out_text(b, rect.width, rect.height).lines != 2)
        jbox_fitrect(b, which, seen, rect);
}

// The nearest width, in steps from `start`, at which the text takes the wanted lines; `start` when there is none. A wider text
// never takes more lines, so the steps are bisected.
static double width_for_lines(t_jbox* b, double start, double least, double step, int32_t wanted)
{
    constexpr double widest = 1200;
    if (!(start + step >= least && start + step <= widest))
        return start;
    auto lines_at = [&](int32_t steps) { return lay_out_text(b, start + steps * step, 0).lines; };
    auto is_far_enough = [&](int32_t lines) { return step > 0 ? lines <= wanted : lines >= wanted; };
    int32_t too_near = 0, far = static_cast<int32_t>(((step > 0 ? widest : least) - start) / step), lines = lines_at(far);
    while (is_far_enough(lines) && far - too_near > 1) {
        int32_t middle = (too_near + far) / 2, there = lines_at(middle);
        if (is_far_enough(there)) {
            far = middle;
            lines = there;
        } else {
            too_near = middle;
        }
    }
    return lines == wanted ? start + far * step : start;
}

static void reline(t_jbox* b, t_symbol* which, int32_t wanted)
{
    constexpr double step = 2;
    t_rect seen = *jbox_rect(b, which), rect = seen;
    auto layout = lay_out_text(b, rect.width, rect.height);
    if (layout.lines == 0 || layout.lines == std::max(wanted, 1)) {
        if (layout.height > rect.height) {
            rect.height = layout.height;
            jbox_fitrect(b, which, seen, rect);
        }
        return;
    }
    if (wanted == 0)
        return reline_as_usual(b, which, seen, layout.lines);
    double least = layout.least_width;
    rect.width = width_for_lines(b, std::max(least, rect.width), least, layout.lines > wanted ? step : -step, wanted);
    rect.height = lay_out_text(b, rect.width, rect.height).height;
    jbox_fitrect(b, which, seen, rect);
    jpatcher_sendboxnotify(b, sym::textchanged, b->patcher);
}

static void reline_message(t_jbox* b, t_word which, int32_t lines)
{
    if (b->textfield)
        reline(b, rect_named(which), lines);
}

static void fix_width(t_jbox* b, t_symbol* which, int32_t lines, double ratio)
{
    reline(b, which, lines);
    t_rect seen = *jbox_rect(b, which), rect = seen;
    if (ratio == 0)
        return;
    rect.width = std::ceil(lay_out_text(b, rect.width, rect.height).width / ratio);
    jbox_fitrect(b, which, seen, rect);
}

static void fix_width_message(t_jbox* b, t_word which, int32_t lines, double ratio)
{
    if (b->textfield)
        fix_width(b, rect_named(which), lines, ratio);
}

// ---- the font -------------------------------------------------------------------------------------------------------

void jbox_fontchanged(t_jbox* b)
{
    jbox_validaterects(b);
    jpatcher_sendboxnotify(b, sym::fontchanged, b->patcher);
    jbox_redraw(b);
}

// The user may want boxes to stay as they are.
static bool follows_font()
{
    auto* preferences = sym::kiv->thing;
    return !object_attr_get(preferences, sym::fixwidthonfontchange)
        || object_attr_getlong(preferences, sym::fixwidthonfontchange);
}

namespace {

// How much of its rectangles a box's text takes; 0 where the width stays.
struct TextRatios {
    double patching, presentation;
};

}

static TextRatios text_ratios(t_jbox* b, const to_text_field::Layout& question)
{
    bool is_shown = b->textfield && !(b->boxstate & BOX_NOT_LAID_OUT) && follows_font();
    return { is_shown ? text_ratio(b, sym::patching_rect, question) : 0,
        is_shown && b->presentation ? text_ratio(b, sym::presentation_rect, question) : 0 };
}

static void fit_to_font(t_jbox* b, TextRatios before)
{
    if (before.patching > 0)
        fix_width(b, sym::patching_rect, 0, before.patching);
    if (before.presentation > 0)
        fix_width(b, sym::presentation_rect, 0, before.presentation);
    jbox_fontchanged(b);
}

static void font_set_elsewhere(t_jbox* b, t_symbol*) { fit_to_font(b, text_ratios(b, to_text_field::getformerlayoutinfo)); }

void jbox_setfont(t_jbox* b, t_symbol* name, double size, char face)
{
    bool is_direct = on_main_thread();
    auto before = is_direct ? text_ratios(b, to_text_field::getlayoutinfo) : TextRatios {};
    b->fontname = name;
    b->fontsize = size;
    b->fontface = face;
    if (is_direct)
        fit_to_font(b, before);
    else
        follow<font_set_elsewhere>(b);
}

// A text box that is made higher gets larger letters.
void jbox_setrect_scalefont(t_jbox* b, t_symbol* which, t_rect rect)
{
    auto* present = jbox_rect(b, which);
    if (!present)
        return;
    if (!b->textfield || b->growboth || present->height <= 0)
        return jbox_setrect(b, which, rect);
    object_attr_setfloat(b, sym::fontsize, float(b->fontsize * rect.height / present->height));
    jbox_setrect(b, which, rect);
    reline(b, which, 0);
}

// Old documents give the height of a line, not the size of the font. A patcher's version is 0 only while it reads one.
double size_in_points(t_jbox* b, double size)
{
    if (b->patcher->fileversion != 0)
        return size;
    auto* font = jfont_create(b->fontname->name, 0, 0, size);
    double ratio = font ? jfont_get_heighttocharheightratio(font) : 1;
    jfont_destroy(font);
    return size * 1.333333333333 / (ratio > 0 ? ratio : 1);
}

static void set_font_number(t_jbox* b, int32_t size, int32_t number)
{
    auto* name = fontinfo_getname(static_cast<int16_t>(number));
    if (name && name != sym::empty)
        b->fontname = name;
    if (size > 0)
        b->fontsize = size;
    object_method(b, sym::fontchanged);
}

// ---- the size that a text needs -------------------------------------------------------------------------------------

// In a view the box may reach to its edge.
static double widest_text(t_jbox* b, void* view, t_symbol* which)
{
    t_rect canvas;
    if (!view || object_attr_get_rect(view, sym::visiblecanvasrect, &canvas) != 0)
        return 600;
    return std::max(1.0, canvas.x + canvas.width - jbox_rect(b, which)->x - 5);
}

static t_object* view_among(int32_t argc, const t_atom* argv)
{
    return argc > 0 && argv->type == ATOM_OBJECT ? argv->o : nullptr;
}

// The rectangle that "bfixwidth" means: its argument is a rectangle's name, or a view that shows one.
static t_symbol* rect_to_fit(int32_t argc, const t_atom* argv)
{
    return argc > 0 && argv->type != ATOM_OBJECT ? atom_getsym(argv) : rect_shown_in(view_among(argc, argv));
}

static void fit_to_text(t_jbox* b, t_symbol* which, void* view)
{
    auto* present = jbox_rect(b, which);
    if (!present || !b->textfield)
        return;
    if (which == sym::presentation_rect && (!b->presentation || present->width == 0 || present->height == 0))
        return;
    auto* text = to_text_field::getptr(b->textfield);
    if (!text || !*text)
        return;
    auto layout = lay_out_text(b, widest_text(b, view, which), present->height);
    double ratio = sym::kiv->thing ? object_attr_getfloat(sym::kiv->thing, sym::fixwidthratio) : 1;      // the user's preference
    double width = std::max(jbox_iolet_width(b), (layout.width + 2) * (ratio > 0 ? ratio : 1)),
           height = std::max(layout.height, present->height);
    const double rect[] { present->x, present->y, width, height };
    object_attr_setdouble_array(b, which, 4, rect);
    jpatcher_sendboxnotify(b, sym::textchanged, b->patcher);
}

static void fit_to_text_anywhere(t_jbox* b, t_symbol* which) { fit_to_text(b, which, nullptr); }

static void fit_to_text_message(t_jbox* b, t_symbol*, int32_t argc, t_atom* argv)
{
    auto* which = rect_to_fit(argc, argv);
    if (on_main_thread())
        fit_to_text(b, which, view_among(argc, argv));
    else
        follow<fit_to_text_anywhere>(b, which);
}

void jbox_bfixwidth(t_jbox* b)
{
    for (auto* which : { sym::patching_rect, sym::presentation_rect })
        fit_to_text_anywhere(b, which);
}

void jbox_fittextheight(t_jbox* b, t_symbol* which, int32_t lines)
{
    if (b->textfield && lines > 0)
        reline(b, which, lines);
}

// A box without text takes the size that its class begins with.
static void fit_to_prototype(t_jbox* b, t_symbol*, int32_t argc, t_atom* argv)
{
    auto* which = rect_to_fit(argc, argv);
    auto* prototype = dictionary_prototypefromclass(object_class(b));
    for (auto* key : { which, sym::patching_rect, sym::rect })
        if (auto rect = entry_atoms(prototype, key); rect.size() == 4 && atom_getfloat(&rect[2]) > 0) {
            auto* size = which == sym::presentation_rect ? sym::presentation_size : sym::patching_size;
            object_attr_setvalueof(b, size, 2, &rect[2]);
            return;
        }
}

// Fonts differ from one machine to the next: a text keeps the number of lines that it had where it was written. One that was given
// a place and no width, as by whoever drops an object onto a canvas, gets the width that it needs.
void jbox_firstlayout(t_jbox* b)
{
    if (!(b->boxstate & BOX_NOT_LAID_OUT))
        return;
    b->boxstate &= ~BOX_NOT_LAID_OUT;
    auto saved = saved_layout(b);
    if (object_attr_get(b, sym::boxtextinfo))
        object_deleteattr(b, sym::boxtextinfo);
    if (saved.is_width_fitted || b->patching_rect.width <= 0)
        jbox_bfixwidth(b);
    auto* name = object_classname(b);
    if (!b->growboth && (name == sym::newobj || name == sym::comment || name == sym::message))
        jbox_fittextheight(b, sym::patching_rect, saved.lines);
    if (b->presentation && (name == sym::newobj || name == sym::comment || name == sym::message))
        jbox_fittextheight(b, sym::presentation_rect, saved.presentation_lines);
    jbox_validaterects(b);
}

// ---- messages -------------------------------------------------------------------------------------------------------

void set_up_text_messages(t_class* c, int32_t flags)
{
    kiv::Members<t_jbox> box(c);
    if (flags & JBOXCLASS_TEXT)
        box.raw<reline_message>("reline")
            .on<set_text>(to_text_box::settext)
            .on<jbox_entertext>(to_text_box::enter)
            .raw<set_font_number>("bfont")
            .raw<jbox_fontchanged>("fontchanged")
            .raw<measure_text>("measuretext")
            .raw<fix_width_message>("fontfixwidth");
    if (!(flags & JBOXCLASS_FIXWIDTH))
        return;
    if (flags & JBOXCLASS_TEXT)
        box.on<fit_to_text_message>("bfixwidth");
    else
        box.on<fit_to_prototype>("bfixwidth");
}
