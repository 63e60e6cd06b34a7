// The patcher's lists of boxes, cords and views, its ids and names, and its end.
#include "patcher/model/patcher.h"

#include <kiv/post.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/thread_rules.h"
#include "core/messages/message_stack.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcher/classes/pvar.h"
#include "patcher/cords/patchline.h"
#include "patcher/hooks.h"
#include "patcher/model/layers.h"
#include "patcher/model/loadbang_queue.h"
#include "patcher/model/project_link.h"
#include "patcher/settings/defaults.h"
#include "system/events/main_queue.h"

t_jpatcher::t_jpatcher()
    : default_fontname(sym::Arial)
{
}

// Sends "freebang" once, also in subpatchers, while the cords that their messages leave through are still there.
void t_jpatcher::send_freebang()
{
    if (std::exchange(m_has_sent_freebang, true))
        return;
    for (auto* b : boxes()) {
        if (!is_object(b))
            continue;
        if (is_patcher(object_of(b)))
            static_cast<t_jpatcher*>(object_of(b))->send_freebang();
        else if (zgetfn(object_of(b), sym::freebang))
            object_method(object_of(b), sym::freebang);
    }
}

// The boxes are freed while the cords are still joined, so that their last messages arrive.
void t_jpatcher::closed()
{
    EventContext context(EVENTCONTEXT_UNKNOWN, this);
    loadbang_unqueueobject(this);
    std::erase(shown_patchers, this);
    send_freebang();
    if (std::exchange(tabbed, 0) && parent() && !parent()->is_being_freed)
        jpatcher_patchernotify(parent(), sym::tabschanged);

    is_being_freed = true;
    auto all = boxes();
    notify_views(sym::patchernotify, sym::free, nullptr);
    {
        Locked lock(m_boxes_lock);
        m_backmost = m_frontmost = m_foreground = nullptr;
    }
    for (auto* b : all)
        b->place->cords.clear();
    for (auto* l : lines())
        object_free(l);
    for (auto* b : all)
        if (is_object(b))
            object_free(b);
    m_first_line = m_last_line = nullptr;
    m_views.clear();
    patcher_forgetdefaults(this);
    object_free(std::exchange(m_prototype, nullptr));
    if (is_object(controller))
        object_free(controller);
    if (auto* task = m_redraw_task.exchange(nullptr))
        object_free(task);
    jpatcher_setproject(this, nullptr);
}

// ---- boxes, from back to front --------------------------------------------------------------------------------------

std::vector<t_jbox*> t_jpatcher::boxes() const
{
    Locked lock(m_boxes_lock);
    std::vector<t_jbox*> all;
    all.reserve(m_box_count);
    for (auto* b = m_backmost; b; b = b->place->before)
        all.push_back(b);
    return all;
}

int32_t t_jpatcher::background_count() const
{
    int32_t count = 0;
    Locked lock(m_boxes_lock);
    for (auto* b = m_backmost; b; b = b->place->before)
        count += b->background;
    return count;
}

void t_jpatcher::enter_box(t_jbox* b)
{
    assert_main_thread();
    if (new_boxes)
        new_boxes->push_back(b);
    Locked lock(m_boxes_lock);
    b->place = new t_boxplace { .before = m_backmost };
    enter_layer(b);
    (m_backmost ? m_backmost->place->behind : m_frontmost) = b;
    m_backmost = b;
    ++m_box_count;
}

static t_jbox* find(const BoxMap& boxes, t_symbol* key)
{
    auto found = boxes.find(key);
    return found == boxes.end() ? nullptr : found->second;
}

static void forget(BoxMap& boxes, t_symbol* key, const t_jbox* b)
{
    if (find(boxes, key) == b)
        boxes.erase(key);
}

void t_jpatcher::unlink(t_jbox* b)
{
    auto* place = b->place;
    (place->behind ? place->behind->place->before : m_backmost) = place->before;
    (place->before ? place->before->place->behind : m_frontmost) = place->behind;
    if (m_foreground == b)
        m_foreground = place->before;
}

// New boxes don't get the ids of deleted ones, by which presets and the undo history still know those.
static int32_t number_in(const t_symbol* id)
{
    int32_t number = 0;
    return std::sscanf(id->name, "obj-%8d", &number) == 1 ? number : 0;
}

void t_jpatcher::leave_box(t_jbox* b)
{
    if (!b->place)
        return;
    assert_main_thread();
    if (!is_being_freed) {
        if (new_boxes)
            std::erase(*new_boxes, b);
        notify_pvars(b, false);
        for (auto* l : std::vector(b->place->cords))
            object_free(l);
        m_last_id = std::max(m_last_id, number_in(b->id));
    }
    Locked lock(m_boxes_lock);
    if (!is_being_freed) {
        unlink(b);
        --m_box_count;
        forget(m_ids, b->id, b);
        forget_name(b);
    }
    delete std::exchange(b->place, nullptr);
}

void t_jpatcher::move_before(t_jbox* b, t_jbox* other)
{
    assert_main_thread();
    if (b == other)
        return;
    {
        Locked lock(m_boxes_lock);
        unlink(b);
        auto* behind = other ? other->place->behind : m_frontmost;
        b->place->before = other;
        b->place->behind = behind;
        (other ? other->place->behind : m_frontmost) = b;
        (behind ? behind->place->before : m_backmost) = b;
    }
    if (!m_views.empty() && is_patcher(b->object))
        static_cast<t_jpatcher*>(b->object)->tab_changed();
}

// Boxes change their layer one after the other, so each search begins where the last one ended.
t_jbox* t_jpatcher::foreground_without(const t_jbox* b)
{
    auto* first = m_foreground;
    while (first && (first == b || stands_in_background(first)))
        first = first->place->before;
    auto* previous = first ? first->place->behind : m_frontmost;
    for (; previous && (previous == b || !stands_in_background(previous)); previous = previous->place->behind)
        if (previous != b)
            first = previous;
    return m_foreground = first;
}

std::optional<std::string> t_jpatcher::exchange_new_text(t_jbox* b, std::optional<std::string> text)
{
    Locked lock(m_boxes_lock);
    return b->place ? std::exchange(b->place->new_text, std::move(text)) : std::nullopt;
}

// ---- ids and names --------------------------------------------------------------------------------------------------

t_jbox* t_jpatcher::box_by_id(t_symbol* id) const
{
    Locked lock(m_boxes_lock);
    return find(m_ids, id);
}

t_jbox* t_jpatcher::box_by_name(t_symbol* name) const
{
    Locked lock(m_boxes_lock);
    return find(m_names, name);
}

t_symbol* t_jpatcher::new_id()
{
    char text[32];
    for (;;) {
        std::snprintf(text, sizeof text, "obj-%d", ++m_last_id);
        if (auto* id = gensym(text); !box_by_id(id))
            return id;
    }
}

void t_jpatcher::set_id(t_jbox* b, t_symbol* wanted)
{
    bool is_taken = wanted == sym::empty || box_by_id(wanted);
    auto* id = is_taken ? new_id() : wanted;
    {
        Locked lock(m_boxes_lock);
        forget(m_ids, b->id, b);
        b->id = id;
        m_ids[id] = b;
    }
    if (is_taken && wanted != sym::empty)
        translate(wanted, b->id);
}

// "knob[3]" is "knob" and 3. A name without a number has 0.
static std::pair<std::string, int32_t> stem_and_number(const t_symbol* name)
{
    std::string stem = name->name;
    auto bracket = stem.rfind('[');
    if (!stem.ends_with(']') || bracket == stem.npos)
        return { stem, 0 };
    int32_t number = std::atoi(stem.c_str() + bracket + 1);
    stem.resize(bracket);
    return { stem, number };
}

// The wanted name, or else the first that is accepted with a number, which takes the place of one that it has.
template<class Accept> t_symbol* t_jpatcher::first_accepted(t_symbol* wanted, const t_symbol* present, Accept accepts) const
{
    if (accepts(wanted))
        return wanted;
    auto stem = stem_and_number(wanted).first;
    auto [own_stem, own_number] = stem_and_number(present);
    int32_t number = 1;
    {
        Locked lock(m_boxes_lock);
        if (auto known = m_free_numbers.find(stem); known != m_free_numbers.end())
            number = known->second;
    }
    if (own_stem == stem && own_number > 0)
        number = std::min(number, own_number);
    for (;; ++number)
        if (auto* name = gensym((stem + '[' + std::to_string(number) + ']').c_str()); accepts(name)) {
            Locked lock(m_boxes_lock);
            m_free_numbers[stem] = number;
            return name;
        }
}

t_symbol* t_jpatcher::unique_name(t_symbol* wanted) const
{
    return first_accepted(wanted, sym::empty, [this](t_symbol* name) { return !box_by_name(name); });
}

// The caller holds the lock.
void t_jpatcher::forget_name(const t_jbox* b)
{
    if (find(m_names, b->varname) != b)
        return;
    m_names.erase(b->varname);
    if (m_free_numbers.empty())
        return;
    auto [stem, number] = stem_and_number(b->varname);
    if (auto known = m_free_numbers.find(stem); number > 0 && known != m_free_numbers.end())
        known->second = std::min(known->second, number);
}

// Another thread may want the same name, so finding it free and taking it is one step.
bool t_jpatcher::take_name(t_jbox* b, t_symbol* name)
{
    Locked lock(m_boxes_lock);
    if (auto* holder = find(m_names, name); holder && holder != b)
        return false;
    forget_name(b);
    b->varname = name;
    if (name != sym::empty && b->place)      // the main thread may just have freed the box
        m_names[name] = b;
    return true;
}

bool t_jpatcher::set_name(t_jbox* b, t_symbol* wanted)
{
    auto* before = b->varname;
    auto* name =
        wanted == before ? before : first_accepted(wanted, before, [=, this](t_symbol* name) { return take_name(b, name); });
    if (name == before)
        return false;
    if (b->boxstate & BOX_READY)
        follow<&t_jpatcher::names_changed>(this);
    else if (name != wanted)      // the box is still being made, and has no outlets yet: jbox_ready reports it
        translate(wanted, name);
    return true;
}

void t_jpatcher::names_changed(t_symbol*)
{
    for (auto* pvar : std::vector(m_pvars))
        pvar_findtarget(pvar);
}

void t_jpatcher::notify_pvars(const t_jbox* b, bool is_there)
{
    if (b->varname == sym::empty || is_being_freed || m_pvars.empty())
        return;
    for (auto* pvar : std::vector(m_pvars))
        (is_there ? pvar_boxnamed : pvar_boxunnamed)(pvar, b->varname);
}

// ---- cords ----------------------------------------------------------------------------------------------------------

std::vector<t_jpatchline*> t_jpatcher::lines() const
{
    std::vector<t_jpatchline*> all;
    for (auto* l = m_first_line; l; l = l->next)
        all.push_back(l);
    return all;
}

t_object* t_jpatcher::first_line() const { return m_first_line; }

void t_jpatcher::enter_line(t_jpatchline* l)
{
    assert_main_thread();
    l->is_listed = true;
    l->previous = std::exchange(m_last_line, l);
    (l->previous ? l->previous->next : m_first_line) = l;
    for (auto* end : { l->box1, l->box2 })
        if (end)
            as_box(end)->place->cords.push_back(l);
}

// A hub loses its thousands of cords one by one, from either end.
static void erase_cord(std::vector<t_jpatchline*>& cords, const t_jpatchline* l)
{
    for (size_t i = 0, size = cords.size(); i < size; ++i)
        for (size_t place : { size - 1 - i, i })
            if (cords[place] == l) {
                cords.erase(cords.begin() + std::ptrdiff_t(place));
                return;
            }
}

void t_jpatcher::leave_line(t_jpatchline* l)
{
    assert_main_thread();
    (l->previous ? l->previous->next : m_first_line) = l->next;
    (l->next ? l->next->previous : m_last_line) = l->previous;
    for (auto* end : { l->box1, l->box2 })
        if (auto* place = end ? as_box(end)->place : nullptr)
            erase_cord(place->cords, l);
}

void t_jpatcher::cords_moved(t_jbox* b)
{
    if (b->place->cords.empty() || (gathered && !gathered->m_boxes.empty() && gathered->m_boxes.back() == b))
        return;
    GatheredChanges changes(this);
    changes.m_boxes.push_back(b);
}

void t_jpatcher::cord_joined(t_outlet* o)
{
    if (gathered)
        gathered->m_outlets.push_back(o);
    else
        jbox_sortconnections(o);
}

void t_jpatcher::iolet_moved(t_jbox* iolet_box)
{
    if (gathered)
        gathered->m_moved_iolets[object_classname(iolet_box) == sym::outlet] = iolet_box;
    else
        sort_iolet(iolet_box);
}

GatheredChanges::GatheredChanges(t_jpatcher* p)
    : m_patcher(p)
    , m_outer(std::exchange(p->gathered, this))
{
}

void GatheredChanges::hand_over(GatheredChanges& outer)
{
    outer.m_boxes.insert(outer.m_boxes.end(), m_boxes.begin(), m_boxes.end());
    outer.m_outlets.insert(outer.m_outlets.end(), m_outlets.begin(), m_outlets.end());
    for (int i = 0; i < 2; ++i)
        if (m_moved_iolets[i])
            outer.m_moved_iolets[i] = m_moved_iolets[i];
}

void GatheredChanges::sort_iolets()
{
    for (auto*& moved : m_moved_iolets)
        if (auto* b = std::exchange(moved, nullptr); is_object(b))
            sort_iolet(b);
}

GatheredChanges::~GatheredChanges()
{
    if (!is_object(m_patcher))
        return;
    m_patcher->gathered = m_outer;
    if (m_patcher->is_being_freed)
        return;
    if (m_outer) {
        hand_over(*m_outer);
        return;
    }
    sort_iolets();
    std::vector<std::pair<t_jpatchline*, bool>> cords;      // and whether the end where it enters has moved
    std::unordered_map<t_jpatchline*, size_t> places;
    for (auto* b : m_boxes)
        if (is_object(b) && b->place)
            for (auto* l : b->place->cords) {
                auto [place, is_new] = places.try_emplace(l, cords.size());
                if (is_new)
                    cords.emplace_back(l, false);
                cords[place->second].second |= l->box2 == b;
            }
    for (auto [l, has_moved_end] : cords)
        if (has_moved_end)
            m_outlets.push_back(l->outlet);
    std::sort(m_outlets.begin(), m_outlets.end());
    m_outlets.erase(std::unique(m_outlets.begin(), m_outlets.end()), m_outlets.end());
    for (auto* o : m_outlets)
        jbox_sortconnections(o);
    for (auto [l, has_moved_end] : cords) {
        if (is_object(l) && has_moved_end)
            l->tell_moved();
        if (is_object(l))
            l->changed();
    }
}

// ---- surroundings ---------------------------------------------------------------------------------------------------

t_jpatcher* t_jpatcher::parent() const
{
    if (box)
        return as_box(box)->patcher;
    if (!owner || !zgetfn(owner, sym::parentpatcher))
        return nullptr;
    auto* above = reinterpret_cast<t_object*>(object_method(owner, sym::parentpatcher));
    return as_patcher(above);
}

t_jpatcher* t_jpatcher::top()
{
    auto* p = this;
    while (auto* above = p->parent())
        p = above;
    return p;
}

t_jpatcher* innermost_patcher(t_object* x) { return as_patcher(is_patcher(x) ? x : patcher_around(x)); }
t_jpatcher* top_patcher_of(const void* x) { return jpatcher_get_toppatcher(as_patcher(patcher_around(x))); }

// The patcher becomes what a box holds: its inlet and outlet boxes give that box its inlets and outlets.
void t_jpatcher::imbed(t_jbox* holder)
{
    box = holder;
    object_obex_storeflags(this, sym::hash_B, holder, OBJPTR_KEEP);
    object_obex_storeflags(this, sym::hash_P, holder->patcher, OBJPTR_KEEP);
    holder->drawfirstin = 0;
    refresh_iolets(holder);
    jpatcher_patchernotify(this, sym::imbed);
    tab_changed();
}

// ---- tabs -----------------------------------------------------------------------------------------------------------

t_symbol* t_jpatcher::usual_toolbar() { return sym::patcherwindow; }

std::vector<t_jpatcher*> t_jpatcher::tabs()
{
    std::vector<t_jpatcher*> found;
    for (auto* b = m_backmost; b; b = b->place->before)
        if (auto* p = as_patcher(b->object); p && p->tabbed && isnewex(b))
            found.push_back(p);
    if (!found.empty() && showrootpatcherontab)
        found.insert(found.begin(), this);
    return found;
}

void t_jpatcher::tab_changed()
{
    if (tabbed && parent())
        jpatcher_patchernotify(parent(), sym::tabschanged);
}

// ---- views ----------------------------------------------------------------------------------------------------------

void t_jpatcher::add_view(t_object* view)
{
    m_views.push_back(view);
    if (!m_redraw_task)
        m_redraw_task = static_cast<t_object*>(object_new(sym::nobox, sym::sysqelem, this, redraw));
}

void t_jpatcher::ask_redraw()
{
    if (auto* task = m_redraw_task.load(std::memory_order_acquire))
        sysqelem_set(task);
}

void t_jpatcher::redraw(void* x, void*)
{
    auto* p = static_cast<t_jpatcher*>(static_cast<t_object*>(x));
    if (!jpatcher_hasvisibleview(p))
        return;
    for (auto* b : p->boxes())
        if (char state = is_object(b) ? std::atomic_ref(b->redrawstate).exchange(0) : 0)
            p->notify_views(sym::boxnotify, state == 2 ? sym::redraw : sym::redrawcontents, b);
}

// A patcher that nobody has looked at yet gets its first view.
void t_jpatcher::vis()
{
    if (!box && !owner && std::find(shown_patchers.begin(), shown_patchers.end(), this) == shown_patchers.end()) {
        shown_patchers.push_back(this);
        if (name == sym::empty && title == sym::empty)
            object_attr_setsym(this, sym::name, patcher_hooks.next_untitled());
    }
    if (m_views.empty()) {
        t_atom patcher = as_atom(static_cast<t_object*>(this));
        object_new_typed(sym::nobox, sym::patcherview, 1, &patcher);
    }
    if (!m_views.empty())
        for (auto& words : std::exchange(m_window_messages, {}))
            window(sym::window, words);
    jpatcher_patchernotify(this, sym::vis);
}

void t_jpatcher::remove_view(t_object* view)
{
    if (!is_being_freed)
        std::erase(m_views, view);
}

int32_t t_jpatcher::window_view_count() const
{
    return static_cast<int32_t>(std::count_if(m_views.begin(), m_views.end(),
        [](auto* view) { return object_attr_get(view, sym::viewownswindow) && object_attr_getlong(view, sym::viewownswindow); }));
}

void t_jpatcher::notify_box_listeners(t_symbol* message, t_jbox* b)
{
    for (auto* x : std::vector(box_listeners))
        if (is_object(x) && zgetfn(x, message))
            object_method(x, message, b);
}

t_object* t_jpatcher::nth_view(int32_t index) const { return index >= 0 && index < view_count() ? m_views[index] : nullptr; }

void t_jpatcher::notify_views(t_symbol* kind, t_symbol* message, t_object* x)
{
    assert_main_thread();
    if (m_views.empty())
        return;
    for (auto* view : std::vector(m_views))
        if (is_object(view)) {
            auto atoms = atoms_of(message, x);
            object_method_typed(view, kind, x ? 2 : 1, atoms.data(), nullptr);
        }
}

static void patcher_changed(t_jpatcher* p, t_symbol* message) { p->notify_views(sym::patchernotify, message, nullptr); }
static void box_changed(t_jbox* b, t_symbol* message) { b->patcher->notify_views(sym::boxnotify, message, b); }

int32_t jpatcher_patchernotify(t_jpatcher* p, t_symbol* message) noexcept
{
    if (!p)
        return -1;
    follow<patcher_changed>(p, message);
    return 0;
}

int32_t jpatcher_sendboxnotify(t_jbox* b, t_symbol* message, t_jpatcher* p) noexcept
{
    if (!b || !p)
        return -1;
    follow<box_changed>(b, message);
    return 0;
}

// ---- the interface's functions --------------------------------------------------------------------------------------

t_jpatcher* jpatcher_get_toppatcher(t_jpatcher* p) noexcept { return p ? p->top() : nullptr; }
t_jpatcher* jpatcher_findparentpatcher(t_jpatcher* p) noexcept { return p ? p->parent() : nullptr; }
t_object* jpatcher_get_firstview(t_jpatcher* p) noexcept { return p ? p->first_view() : nullptr; }
int32_t jpatcher_is_boxnamespace(t_jpatcher* p) noexcept { return !p || !p->class_space || p->class_space == sym::box; }

// A patcher shown inside others is visible where the outermost of them is.
int32_t jpatcher_hasvisibleview(t_jpatcher* p) noexcept
{
    while (p && p->box && isbpatcher(p->box))
        p = as_box(p->box)->patcher;
    for (int32_t i = 0; p && i < p->view_count(); ++i)
        if (object_attr_getchar(p->nth_view(i), sym::visible))
            return 1;
    return 0;
}

// Documents with other classes have a type of their own: the first letters of the namespace.
uint32_t jpatcher_get_filetypecode(t_jpatcher* p) noexcept
{
    if (jpatcher_is_boxnamespace(p))
        return kiv::file_type("JSON");
    std::string letters = p->class_space->name;
    letters.resize(4, ' ');
    uint32_t type = 0;
    for (unsigned char letter : letters)
        type = type << 8 | letter;
    return type;
}

void jpatcher_getboxdescription(t_jpatcher* p, char* text) noexcept
{
    constexpr size_t capacity = 512;
    *text = 0;
    auto* holder = p && p->box ? as_box(p->box) : nullptr;
    if (!holder)
        return;
    if (!isnewex(holder)) {
        std::snprintf(text, capacity, "%s %s", object_classname(holder)->name, p->filename->name);
    } else if (p->is_abstraction) {
        std::snprintf(text, capacity, "abstraction %s", p->filename->name);
    } else {
        auto words = box_text(holder);
        auto first = words.find(' ');
        std::snprintf(text, capacity, "subpatcher %s", first == words.npos ? "" : words.c_str() + first + 1);
    }
}

int32_t jpatcher_check_debuggeruse(t_jpatcher* p) noexcept
{
    for (auto* b : p ? p->boxes() : std::vector<t_jbox*>())
        if (msg_stack_contains(object_of(b))) {
            error("patcher cannot be closed because objects are in use by debugger");
            return 1;
        }
    return 0;
}

t_symbol* jpatcher_get_displaytitle(int32_t* has_title, t_jpatcher* p) noexcept
{
    bool is_titled = p && p->title && p->title != sym::empty;
    if (has_title)
        *has_title = is_titled;
    return is_titled ? p->title : p && p->name ? p->name : sym::empty;
}

void jpatcher_get_defrect(t_rect* rect, t_jpatcher* p) noexcept
{
    if (rect && p)
        *rect = { p->defrect[0], p->defrect[1], p->defrect[2], p->defrect[3] };
}

void jpatcher_get_gridsize(t_jpatcher* p, double* x, double* y) noexcept
{
    if (p && x && y) {
        *x = p->gridsize[0];
        *y = p->gridsize[1];
    }
}

void jpatcher_snaptogrid(double* x, t_jpatcher* p, double* y) noexcept
{
    double width = 0, height = 0;
    jpatcher_get_gridsize(p, &width, &height);
    if (x && width > 0)
        *x = std::round(*x / width) * width;
    if (y && height > 0)
        *y = std::round(*y / height) * height;
}

int32_t jpatcher_set_title(t_jpatcher* p, t_symbol* title) noexcept { return p ? object_attr_setsym(p, sym::title, title) : -1; }
int32_t jpatcher_set_dirty(t_jpatcher* p, int32_t flag) noexcept { return p ? object_attr_setlong(p, sym::dirty, flag) : -1; }

int32_t jpatcher_set_bgcolor(t_jpatcher* p, const t_jrgba* color) noexcept
{
    return p && color ? object_attr_setjrgba(p, sym::bgcolor, color) : -1;
}

void jpatcher_endtransaction(void* listener, t_jpatcher* p) noexcept
{
    if (listener)
        object_notify(listener, sym::endtransaction, nullptr);
    else if (p)
        for (int32_t i = 0; auto* view = p->nth_view(i); ++i)
            object_notify(view, sym::endtransaction, nullptr);
}

t_jpatcher* whole_file_of(t_jpatcher* p)
{
    while (p->parent() && (!p->filepath || p->filepath == sym::empty))
        p = p->parent();
    return p;
}

void jpatcher_dirty_propagate(t_jpatcher* p) noexcept
{
    for (auto* last = p ? whole_file_of(p) : nullptr; p; p = p == last ? nullptr : p->parent())
        jpatcher_set_dirty(p, 1);
}

t_jbox* jpatcher_resolvebox(t_jpatcher* p, t_symbol* name) noexcept { return p ? p->box_by_name(name) : nullptr; }
t_jbox* jpatcher_getboxbyid(t_symbol* id, t_jpatcher* p) noexcept { return p ? p->box_by_id(id) : nullptr; }

t_jbox* jpatcher_resolvebox_boxpath(t_jpatcher* p, t_symbol* path) noexcept
{
    auto find = [&](t_symbol* name) {
        auto* b = jpatcher_resolvebox(p, name);
        return b ? b : jpatcher_getboxbyid(name, p);
    };
    if (auto* b = find(path))
        return b;
    std::string_view rest = path->name;
    for (;;) {
        auto end = rest.find("::");
        auto* b = find(gensym(std::string(rest.substr(0, end)).c_str()));
        if (!b || end == rest.npos)
            return b;
        int32_t first = 0;
        p = object_subpatcher(object_of(b), &first, nullptr);
        rest.remove_prefix(end + 2);
    }
}

int32_t jpatcher_uniqueboxname(t_jpatcher* p, t_symbol** name) noexcept
{
    if (!p || !name || !*name)
        return 0;
    auto* unique = p->unique_name(*name);
    return std::exchange(*name, unique) != unique;
}

int32_t patcher_boxname(t_jpatcher*, t_jbox* b, t_symbol** name) noexcept
{
    if (!b || !name)
        return -1;
    *name = b->varname;
    return 0;
}
