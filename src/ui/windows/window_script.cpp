// The messages "window" of patchers: words that are collected until "exec" applies them all, limits, which apply at once, and
// questions, which the box that sends the message answers. A window's state is saved as such messages.
#include <kiv/outlet.h>
#include <kiv/post.h>

#include "app/services/to_window.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "ui/windows/window_object.h"

struct Word {
    t_symbol* name;
    int32_t value;
    std::vector<t_symbol*> attributes;      // that get it
};

static const Word* find_word(t_symbol* name)
{
    static const std::vector<t_symbol*> grow { sym::hasgrow, sym::hashorizscroll, sym::hasvertscroll };
    // clang-format off
    static const Word words[] = {
        { sym::grow, 1, grow }, { sym::nogrow, 0, grow },
        { sym::float_, 1, { sym::floating } }, { sym::nofloat, 0, { sym::floating } },
        { sym::title, 1, { sym::hastitlebar } }, { sym::notitle, 0, { sym::hastitlebar } },
        { sym::zoom, 1, { sym::haszoom } }, { sym::nozoom, 0, { sym::haszoom } },
        { sym::close, 1, { sym::hasclose } }, { sym::noclose, 0, { sym::hasclose } },
        { sym::minimize, 1, { sym::hasminimize } }, { sym::nominimize, 0, { sym::hasminimize } },
        { sym::hud, 1, { sym::ishud } }, { sym::nohud, 0, { sym::ishud } },
        { sym::menu, 1, { sym::hasmenu } }, { sym::nomenu, 0, { sym::hasmenu } },
        { sym::maximize, 1, { sym::zoomed } }, { sym::restore, 0, { sym::zoomed } },
    };
    // clang-format on
    auto* found = std::find_if(std::begin(words), std::end(words), [=](auto& word) { return word.name == name; });
    return found != std::end(words) ? found : nullptr;
}

int32_t t_jwind::script(t_symbol*, int32_t argc, t_atom* argv)
{
    if (!window)
        return 0;
    if (argc < 1 || argv[0].type != ATOM_SYMBOL) {
        error("patcher: window: bad arguments");
        return 0;
    }
    auto step = "jw_" + std::string(argv[0].s->name);
    return int32_t(object_method(this, gensym(step.c_str()), argv[0].s, argc - 1, argv + 1));
}

// ---- collecting -----------------------------------------------------------------------------------------------------------

void t_jwind::add_word(t_symbol* word)
{
    constexpr size_t most_words = 20;
    if (pendingwords.size() < most_words)
        pendingwords.push_back(word);
}

void t_jwind::add_own_word(t_symbol* word, int32_t, t_atom*) { add_word(word); }

void t_jwind::add_flags(t_symbol*, int32_t argc, t_atom* argv)
{
    for (int32_t i = 0; i < argc && argv[i].type == ATOM_SYMBOL; ++i)
        add_word(argv[i].s);
}

void t_jwind::add_zoom(t_symbol*, int32_t argc, t_atom* argv)
{
    add_word(argc > 0 && atom_getlong(argv) ? sym::maximize : sym::restore);
}

// Scripts write left, top, right and bottom.
void t_jwind::keep_rect(t_symbol* name, int32_t argc, t_atom* argv)
{
    if (argc != 4)
        return;
    auto side = [&](int32_t i) { return atom_getlong(argv + i); };
    pendingrect = { argv[0], argv[1], as_atom(side(2) - side(0)), as_atom(side(3) - side(1)) };
    pendingrectname = name == sym::size ? sym::rect : sym::windowrect;
}

static std::array<int32_t, 4> read_limits(int32_t argc, const t_atom* argv)
{
    constexpr int32_t least = 50, most = 32768;
    std::array<int32_t, 4> limits { least, least, most, most };
    for (int32_t i = 0; i < 4; ++i) {
        atom_arg_getlong(&limits[i], i, argc, argv);
        limits[i] = std::clamp(limits[i], i < 2 ? least : limits[i - 2], most);
    }
    return limits;
}

void t_jwind::constrain(t_symbol*, int32_t argc, t_atom* argv)
{
    auto [width, height, most_width, most_height] = read_limits(argc, argv);
    contentlimits = {};
    window->setLimits(width, height, most_width, most_height);
}

void t_jwind::constrain_content(t_symbol*, int32_t argc, t_atom* argv)
{
    contentlimits = read_limits(argc, argv);
    auto [width, height, most_width, most_height] = contentlimits;
    auto frame = window->frame();
    int x = frame.getLeftAndRight(), y = frame.getTopAndBottom();
    window->setLimits(width + x, height + y, most_width + x, most_height + y);
    window->fitIntoLimits({ width, height }, { most_width, most_height });
}

void t_jwind::execute(t_symbol*, int32_t, t_atom*)
{
    if (auto* name = std::exchange(pendingrectname, nullptr))
        object_attr_setvalueof(owner, name, 4, pendingrect.data());
    auto words = std::exchange(pendingwords, {});
    if (!window)
        return;
    window->beginBatch();
    for (auto* name : words)
        if (auto* word = find_word(name))
            for (auto* attribute : word->attributes)
                if (window)
                    object_attr_setchar(this, attribute, char(word->value));
    if (window)
        window->endBatch();
}

// ---- replies ---------------------------------------------------------------------------------------------------------------

// Sends a reply through the box that is passing a message to its patcher.
static void reply(std::initializer_list<t_atom> atoms)
{
    auto* slot = reinterpret_cast<t_outlet**>(sym::g_thispatcher_out->thing);
    if (!slot || !*slot)
        return;
    AtomList message(int32_t(atoms.size()), atoms.begin());
    outlet_anything(*slot, sym::window, message.size(), message.data());
}

// A rectangle of the owner as its sides, in whole numbers.
static bool read_sides(t_object* owner, t_symbol* name, int32_t (&sides)[4])
{
    double rect[4];
    if (object_attr_getdouble_array(owner, name, 4, rect) < 4)
        return false;
    std::transform(std::begin(rect), std::end(rect), sides, to_int);
    sides[2] += sides[0];
    sides[3] += sides[1];
    return true;
}

int32_t t_jwind::reply_flags(t_symbol*, int32_t, t_atom*)
{
    using W = KivTopLevelWindow;
    int style = window->style();
    auto word = [=](int bit, t_symbol* has, t_symbol* lacks) { return as_atom(style & bit ? has : lacks); };
    reply({ as_atom(sym::flags), word(W::RESIZABLE, sym::grow, sym::nogrow), word(W::CLOSE_BUTTON, sym::close, sym::noclose),
        word(W::ZOOM_BUTTON, sym::zoom, sym::nozoom), word(W::FLOATING, sym::float_, sym::nofloat),
        word(W::MINIMIZE_BUTTON, sym::minimize, sym::nominimize) });
    return 0;
}

int32_t t_jwind::reply_title(t_symbol*, int32_t, t_atom*)
{
    reply({ as_atom(window->style() & KivTopLevelWindow::NO_TITLE ? sym::notitle : sym::title) });
    return 0;
}

int32_t t_jwind::reply_rect(t_symbol* word, t_symbol* attribute)
{
    int32_t sides[4];
    if (!read_sides(owner, attribute, sides))
        return -1;
    const char* question = word->name;      // "getsize"
    reply({ as_atom(gensym(question + 3)), as_atom(sides[0]), as_atom(sides[1]), as_atom(sides[2]), as_atom(sides[3]) });
    return 0;
}

int32_t t_jwind::reply_size(t_symbol* word, int32_t, t_atom*) { return reply_rect(word, sym::rect); }
int32_t t_jwind::reply_window_rect(t_symbol* word, int32_t, t_atom*) { return reply_rect(word, sym::windowrect); }
int32_t t_jwind::reply_visible_rect(t_symbol* word, int32_t, t_atom*) { return reply_rect(word, sym::visiblecanvasrect); }

void t_jwind::save_window(t_binbuf* text, t_symbol* receiver)
{
    if (!window)
        return;
    auto write = [&](t_symbol* word, std::initializer_list<t_atom> values = {}) {
        AtomList message;
        for (auto* s : { receiver, sym::window, word })
            message.append(as_atom(s));
        for (auto& value : values)
            message.append(value);
        binbuf_insert(text, nullptr, message.size(), message.data());
    };
    auto word = [&](t_symbol* attribute, t_symbol* has, t_symbol* lacks) {
        return as_atom(object_attr_getchar(this, attribute) ? has : lacks);
    };
    write(sym::flags,
        { word(sym::hasgrow, sym::grow, sym::nogrow), word(sym::hasclose, sym::close, sym::noclose),
            word(sym::haszoom, sym::zoom, sym::nozoom), word(sym::floating, sym::float_, sym::nofloat),
            word(sym::hasmenu, sym::menu, sym::nomenu), word(sym::hasminimize, sym::minimize, sym::nominimize) });

    auto write_four = [&](t_symbol* name, const auto& n) {
        write(name, { as_atom(n[0]), as_atom(n[1]), as_atom(n[2]), as_atom(n[3]) });
    };
    auto& limits = window->limits();
    if (contentlimits != decltype(contentlimits) {})
        write_four(sym::constraincontent, contentlimits);
    else
        write_four(sym::constrain,
            std::array {
                limits.getMinimumWidth(), limits.getMinimumHeight(), limits.getMaximumWidth(), limits.getMaximumHeight() });

    int32_t sides[4];
    if (!is_object(owner) || !read_sides(owner, sym::rect, sides))
        read_sides(this, sym::rect, sides);
    write_four(sym::size, sides);
    write(object_attr_getchar(this, sym::hastitlebar) ? sym::title : sym::notitle);
    write(sym::exec);
}

void t_jwind::add_script_steps(kiv::Class<t_jwind>& c)
{
    c.on<&t_jwind::script>(to_window::window)
        .on<&t_jwind::save_window>(to_window::savewindow)
        .raw<&t_jwind::add_flags>("jw_flags")
        .raw<&t_jwind::add_own_word>("jw_title")
        .raw<&t_jwind::add_own_word>("jw_notitle")
        .raw<&t_jwind::add_own_word>("jw_menu")
        .raw<&t_jwind::add_own_word>("jw_nomenu")
        .raw<&t_jwind::add_zoom>("jw_zoom")
        .raw<&t_jwind::keep_rect>("jw_size")
        .raw<&t_jwind::keep_rect>("jw_windowrect")
        .raw<&t_jwind::constrain>("jw_constrain")
        .raw<&t_jwind::constrain_content>("jw_constraincontent")
        .raw<&t_jwind::execute>("jw_exec")
        .raw<&t_jwind::reply_flags>("jw_getflags")
        .raw<&t_jwind::reply_title>("jw_gettitle")
        .raw<&t_jwind::reply_size>("jw_getsize")
        .raw<&t_jwind::reply_window_rect>("jw_getwindowrect")
        .raw<&t_jwind::reply_visible_rect>("jw_getvisiblecanvasrect");
}
