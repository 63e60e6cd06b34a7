// The patch cord: its connection, its points and its attributes.
#include "patcher/cords/patchline.h"

#include <algorithm>
#include <cmath>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/base/thread_rules.h"
#include "core/messages/outlet.h"
#include "core/messages/to_patcher.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcher/document/saved_attributes.h"

t_jpatchline* t_jpatchline::create(kiv::Atoms atoms)
{
    if (atoms.size() != 5 || !is_patcher(atom_getobj(&atoms[0])))
        return nullptr;
    auto box_at = [&](int i) {
        auto* x = atoms[i].type == ATOM_OBJECT ? atoms[i].o : nullptr;
        return is_box(x) ? as_box(x) : nullptr;
    };
    auto* p = static_cast<t_jpatcher*>(atoms[0].o);
    auto* l = kiv::make<t_jpatchline>(p, box_at(1), atom_getlong(&atoms[2]), box_at(3), atom_getlong(&atoms[4]));
    if (!l)
        return nullptr;
    if (l->box1 && l->box2 ? !l->connect() : !l->box1 && !l->box2) {
        object_free(l);
        return nullptr;
    }
    if (l->is_whole())
        l->sort();
    else
        p->enter_line(l);
    l->appear();
    return l;
}

t_jpatchline::t_jpatchline(t_jpatcher* patcher, t_jbox* source, int32_t outlet, t_jbox* destination, int32_t inlet)
    : patcher(patcher)
    , box1(source)
    , outletnum(outlet)
    , box2(destination)
    , inletnum(inlet)
{
}

// ---- the connection -------------------------------------------------------------------------------------------------

static void notify_objects(t_jpatchline* l, int32_t kind)
{
    auto* source = object_of(as_box(l->box1));
    auto* destination = object_of(as_box(l->box2));
    for (auto* x : { source, destination })
        if (zgetfn(x, sym::patchlineupdate))
            object_method(x, sym::patchlineupdate, l, kind, source, l->outletnum, destination, l->inletnum);
}

bool t_jpatchline::connect()
{
    if (!join())
        return false;
    patcher->enter_line(this);
    return true;
}

int32_t t_jpatchline::complete(t_object* box, int32_t number)
{
    if (is_whole() || !is_box(box) || !as_box(box)->place || as_box(box)->patcher != patcher)
        return -1;
    auto& end = box1 ? box2 : box1;
    auto& end_number = box1 ? inletnum : outletnum;
    end = box;
    end_number = number;
    if (!join()) {
        end = nullptr;
        end_number = -1;
        return -1;
    }
    as_box(box)->place->cords.push_back(this);
    sort();
    changed();
    if (wiretap_info[0] || wiretap_info[1])
        add_watchpoint(wiretap_info[0], wiretap_info[1]);
    return 0;
}

void t_jpatchline::appear() { patcher->notify_views(sym::linenotify, sym::newobject, this); }

// A watchpoint listens on the outlet's connection, and must be put on a new one again.
static void renew_watchpoint(t_jpatchline* l)
{
    if (is_object(l->wiretap))
        object_attr_setlong(l->wiretap, sym::flags, object_attr_getlong(l->wiretap, sym::flags));
}

bool t_jpatchline::join()
{
    assert_main_thread();
    auto *source = as_box(box1), *destination = as_box(box2);
    if (!jbox_canconnect(destination, source, outletnum, inletnum))
        return false;
    auto* from = static_cast<t_outlet*>(jbox_getoutlet(source, outletnum));
    auto* to = static_cast<t_object*>(jbox_getinlet(destination, inletnum));
    if (outlet_add(from, to) != 0)
        return false;
    if (disabled)
        outlet_rm(from, to);
    outlet = from;
    inlet = to;
    renew_watchpoint(this);
    notify_objects(this, CORD_MADE);
    return true;
}

void t_jpatchline::disconnect()
{
    if (!outlet)
        return;
    if (!disabled && is_object(outlet) && is_object(inlet))
        outlet_rm(outlet, inlet);
    outlet = nullptr;
    inlet = nullptr;      // the cord is no longer connected
    notify_objects(this, CORD_REMOVED);
}

void t_jpatchline::tell_moved()
{
    if (outlet)
        notify_objects(this, CORD_MOVED);
}

// While the whole patcher is being freed, a cord is neither disconnected nor reported to the views.
void t_jpatchline::closed()
{
    end_probe();
    if (is_object(wiretap))
        object_free(std::exchange(wiretap, nullptr));
    if (is_listed && !patcher->is_being_freed) {
        disconnect();
        patcher->notify_views(sym::linenotify, sym::free, this);      // they draw it once more, to let it fade
        patcher->leave_line(this);
    }
    forget_path();
}

void t_jpatchline::renumber()
{
    if (!is_whole())
        return;
    auto number_of = [](t_jbox* b, t_object* end, void* (*nth)(t_jbox*, int32_t), int32_t count) {
        int32_t i = 0;
        while (i < count && nth(b, i) != end)
            ++i;
        return i < count ? i : -1;
    };
    outletnum = number_of(as_box(box1), outlet, jbox_getoutlet, jbox_countoutlets(as_box(box1)));
    inletnum = number_of(as_box(box2), inlet, jbox_getinlet, jbox_countinlets(as_box(box2)));
}

// ---- the cord's points ----------------------------------------------------------------------------------------------

static t_pt place_of_end(t_jbox* b, int32_t index, bool is_outlet)
{
    t_rect r {};
    jbox_getioletrect(b, nullptr, index, &r, nullptr, is_outlet);
    return { b->patching_rect.x + r.x + r.width / 2, b->patching_rect.y + r.y + (is_outlet ? r.height : 0) };
}

t_pt t_jpatchline::start() const
{
    if (box1)
        return place_of_end(as_box(box1), outletnum, true);
    return midpoints.empty() ? end() : midpoints.front();
}

t_pt t_jpatchline::end() const
{
    if (box2)
        return place_of_end(as_box(box2), inletnum, false);
    return midpoints.empty() ? start() : midpoints.back();
}

// Where a box is missing, the cord ends in the corner that the user holds.
std::vector<t_pt> t_jpatchline::points() const
{
    std::vector<t_pt> all;
    if (box1 || midpoints.empty())
        all.push_back(start());
    all.insert(all.end(), midpoints.begin(), midpoints.end());
    if (box2 || all.size() < 2)
        all.push_back(end());
    return all;
}

void t_jpatchline::changed()
{
    assert_main_thread();
    forget_path();
    patcher->notify_views(sym::linenotify, sym::linechanged, this);
}

int32_t t_jpatchline::insert_segment(int32_t index, double x, double y)
{
    int32_t count = static_cast<int32_t>(midpoints.size());
    if (index > count)
        return -1;
    midpoints.insert(midpoints.begin() + (index < 0 ? count : index), { x, y });
    changed();
    return 0;
}

int32_t t_jpatchline::remove_segment(int32_t index)
{
    int32_t count = static_cast<int32_t>(midpoints.size());
    index = index < 0 ? count - 1 : index;
    if (index < 0 || index >= count)
        return -1;
    midpoints.erase(midpoints.begin() + index);
    changed();
    return 0;
}

int32_t t_jpatchline::move_segment(int32_t index, double dx, double dy)
{
    if (index < 0 || index >= static_cast<int32_t>(midpoints.size()))
        return -1;
    midpoints[index].x += dx;
    midpoints[index].y += dy;
    changed();
    return 0;
}

int32_t t_jpatchline::set_midpoint(int32_t index, t_pt point)
{
    int32_t count = static_cast<int32_t>(midpoints.size());
    index = index < 0 ? count - 1 : index;
    if (index < 0 || index >= count)
        return -1;
    midpoints[index] = point;
    auto all = points();
    size_t place = index + (box1 != nullptr);
    for (size_t neighbour : { place - 1, place + 1 }) {
        if (neighbour >= all.size())      // also before the first
            continue;
        if (std::fabs(all[neighbour].x - point.x) < straightthresh)
            midpoints[index].x = all[neighbour].x;
        if (std::fabs(all[neighbour].y - point.y) < straightthresh)
            midpoints[index].y = all[neighbour].y;
    }
    changed();
    return 0;
}

void t_jpatchline::offset_midpoints(double dx, double dy)
{
    for (auto& point : midpoints)
        point = { point.x + dx, point.y + dy };
    changed();
}

int32_t jpatchline_insertsegment(t_jpatchline* l, int32_t index, double x, double y) noexcept
{
    return l ? l->insert_segment(index, x, y) : -1;
}

int32_t jpatchline_setmidpoint_snapped(int32_t index, double x, double y, t_jpatchline* l) noexcept
{
    return l ? l->set_midpoint(index, { x, y }) : -1;
}

// The bounds include a margin for the thickest line.
void jpatchline_getbounds(t_jpatchline* l, t_rect* rect) noexcept
{
    constexpr double border = 4;
    if (!l || !rect)
        return;
    auto points = l->points();
    auto [left, right] = std::minmax_element(points.begin(), points.end(), [](auto& a, auto& b) { return a.x < b.x; });
    auto [top, bottom] = std::minmax_element(points.begin(), points.end(), [](auto& a, auto& b) { return a.y < b.y; });
    *rect = { left->x - border, top->y - border, right->x - left->x + 2 * border, bottom->y - top->y + 2 * border };
}

void jpatchline_get_endpoint(t_jpatchline* l, double* x, double* y) noexcept
{
    if (l && x && y) {
        t_pt end = l->end();
        *x = end.x;
        *y = end.y;
    }
}

// ---- attributes -----------------------------------------------------------------------------------------------------

static std::vector<double> coordinates(const std::vector<t_pt>& points)
{
    std::vector<double> numbers;
    for (auto& point : points)
        numbers.insert(numbers.end(), { point.x, point.y });
    return numbers;
}

static std::vector<double> get_all_points(t_jpatchline* l) { return coordinates(l->points()); }
static std::vector<double> get_midpoints(t_jpatchline* l) { return coordinates(l->midpoints); }
static int32_t get_midpoint_count(t_jpatchline* l) { return static_cast<int32_t>(l->midpoints.size()); }
static t_jpatchline* get_next(t_jpatchline* l) { return l->next; }

static void set_midpoints(t_jpatchline* l, kiv::Atoms numbers)
{
    l->midpoints.clear();
    for (size_t i = 0; i + 1 < numbers.size(); i += 2)
        l->midpoints.push_back({ atom_getfloat(&numbers[i]), atom_getfloat(&numbers[i + 1]) });
    l->changed();
}

static t_symbol* get_look(t_jpatchline* l)
{
    auto* type = l->look ? l->look : jpatchline_outlet_resolvetype(l->outlet);
    return type ? type : sym::empty;
}

static bool set_watchpoint(t_jpatchline* l, kiv::Atoms atoms)
{
    if (atoms.size() != 2)
        return false;
    l->add_watchpoint(atom_getlong(&atoms[0]), atom_getlong(&atoms[1]));
    return true;
}

// A disabled cord stays in the patcher, but passes no messages.
static bool set_disabled(t_jpatchline* l, kiv::Atoms atoms)
{
    char flag = is_on(atoms);
    if (flag != l->disabled && l->is_whole()) {
        if (flag)
            outlet_rm(l->outlet, l->inlet);
        else if (outlet_add(l->outlet, l->inlet) != 0)
            return false;
        l->sort();
        renew_watchpoint(l);
    }
    l->disabled = flag;
    l->changed();
    return true;
}

// "color" is empty while the cord has the default colour of its type.
static std::span<const double> get_color(t_jpatchline* l) { return std::span(l->color).first(l->has_color ? 4 : 0); }

// The setter for attributes that change the cord's look: it notifies the views.
static int32_t set_shown(t_jpatchline* l, t_attribute* a, int32_t argc, t_atom* argv)
{
    int32_t result = a->kind->set(l, a, argc, argv);
    if (a->name == sym::color)
        l->has_color = argc > 0;
    l->patcher->notify_views(sym::linenotify, a->name == sym::color || a->name == sym::hidden ? a->name : sym::linechanged, l);
    return result;
}

void t_jpatchline::look_like(t_jpatchline& other)
{
    for (auto* a : shared_attributes_of(&other)) {
        if (!object_attr_getlong(a, sym::save))
            continue;
        ReceivedAtoms value;      // empty for a cord without corners, or in the usual colour
        object_attr_getvalueof(&other, a->name, &value.argc, &value.argv);
        object_attr_setvalueof(this, a->name, value.argc, value.argv);
    }
}

void t_jpatchline::set_up()
{
    constexpr int32_t read_only = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET | ATTR_FLAG_NODICT;
    kiv::Class<t_jpatchline> c("jpatchline", sym::nobox);
    c.attribute<&t_jpatchline::box1>("box1", read_only)
        .attribute<&t_jpatchline::outletnum>("outletnum", read_only)
        .attribute<&t_jpatchline::box2>("box2", read_only)
        .attribute<&t_jpatchline::inletnum>("inletnum", read_only)
        .attribute<&t_jpatchline::color, get_color, set_shown>("color")
        .about({ .marks = "save" })
        .attribute<&t_jpatchline::hidden, set_shown>("hidden")
        .about({ .default_value = "0", .marks = "save" })
        .attribute<&t_jpatchline::disabled, set_disabled>("disabled")
        .about({ .default_value = "0", .marks = "save" })
        .attribute<&t_jpatchline::straightthresh>("straightthresh", ATTR_FLAG_NODICT)
        .attribute<&t_jpatchline::look, get_look, set_shown>("defpaintmethod", ATTR_FLAG_NODICT)
        .attribute<&t_jpatchline::wiretap>("wiretap", read_only)
        .attribute<&t_jpatchline::wiretap_info, set_watchpoint>("wiretap_info", ATTR_FLAG_NODICT)
        .attribute<get_midpoints, set_midpoints>("midpoints", 0, sym::float32)
        .about({ .marks = "save" })
        .attribute<get_midpoint_count>("nummidpoints", ATTR_FLAG_NODICT)
        .attribute<get_all_points>("allpoints", ATTR_FLAG_NODICT, sym::float32)
        .attribute<get_next>("nextline", ATTR_FLAG_NODICT)
        .raw<&t_jpatchline::paint>("paint")
        .raw<&t_jpatchline::complete>("completeconnection")
        .raw<&t_jpatchline::straighten_nearly>("straighten")
        .on<&t_jpatchline::line_up>("lineup")
        .raw<&t_jpatchline::add_watchpoint>("addwiretap")
        .on<&t_jpatchline::pulsate>(to_cord::pulsate)
        .raw<&t_jpatchline::start_probe>("startprobe")
        .raw<&t_jpatchline::read_probe>("getprobevalue")
        .raw<&t_jpatchline::end_probe>("endprobe")
        .raw<&t_jpatchline::insert_segment>("insertsegment")
        .raw<&t_jpatchline::remove_segment>("removesegment")
        .raw<&t_jpatchline::move_segment>("movesegment")
        .raw<&t_jpatchline::offset_midpoints>("offsetmidpoints")
        .raw<&t_jpatchline::get_path>("getpath")
        .on<&t_jpatchline::hit_test>("hittest")
        .on<&t_jpatchline::route>("route")
        .raw<jpatchline_getbounds>("getbounds");
}

void jpatchline_initclass()
{
    t_jpatchline::set_up();
    cordrouter_initclass();
}
