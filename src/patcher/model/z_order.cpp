// The place of a box between back and front. Boxes of the background lie behind all others, whatever moves.
#include "core/atoms/known_symbols.h"
#include "patcher/box/box.h"
#include "patcher/model/layers.h"

// Right behind the other box, or in front of all; where the other layer begins it stops.
static void move(t_jbox* b, t_jbox* other)
{
    if (stands_in_background(b) != (other && stands_in_background(other)))
        other = b->patcher->foreground_without(b);
    b->patcher->move_before(b, other);
    jpatcher_sendboxnotify(b, sym::zorder, b->patcher);
}

// What lies right in front of the box in its own layer, or right behind it; null at the end of the layer.
static t_jbox* next_in_layer(t_jbox* b)
{
    auto* next = b->place->before;
    return next && stands_in_background(next) == stands_in_background(b) ? next : nullptr;
}
static t_jbox* previous_in_layer(t_jbox* b)
{
    auto* previous = b->place->behind;
    return previous && stands_in_background(previous) == stands_in_background(b) ? previous : nullptr;
}

void jbox_bringtofront(t_jbox* b)
{
    if (b->place)
        move(b, nullptr);
}

void jbox_sendtoback(t_jbox* b)
{
    if (b->place)
        move(b, stands_in_background(b) ? b->patcher->first_box() : b->patcher->foreground_without(b));
}

static void bring_forward(t_jbox* b)
{
    if (auto* next = next_in_layer(b))
        move(b, next->place->before);
}

static void send_backward(t_jbox* b)
{
    if (auto* previous = previous_in_layer(b))
        move(b, previous);
}

int32_t jbox_orderbefore(t_jbox* b, t_jbox* other)
{
    if (!other) {
        jbox_bringtofront(b);
        return 0;
    }
    if (other->patcher != b->patcher || other == b)
        return -1;
    move(b, other);
    return 0;
}

static int32_t order_after(t_jbox* b, t_jbox* other)
{
    if (!other) {
        jbox_sendtoback(b);
        return 0;
    }
    if (other->patcher != b->patcher || other == b)
        return -1;
    move(b, other->place->before);
    return 0;
}

static int32_t order_increment(t_jbox* b) { return b->place->before ? order_after(b, b->place->before) : -1; }
static int32_t order_decrement(t_jbox* b) { return b->place->behind ? jbox_orderbefore(b, b->place->behind) : -1; }
static bool can_move_forward(t_jbox* b) { return next_in_layer(b) != nullptr; }
static bool can_move_backward(t_jbox* b) { return previous_in_layer(b) != nullptr; }

void set_up_order_messages(t_class* c)
{
    kiv::Members<t_jbox>(c)
        .raw<order_after>("orderafter")
        .raw<jbox_orderbefore>("orderbefore")
        .raw<order_increment>("orderincrement")
        .raw<order_decrement>("orderdecrement")
        .raw<jbox_bringtofront>("bringtofront")
        .raw<bring_forward>("bringforward")
        .raw<jbox_sendtoback>("sendtoback")
        .raw<send_backward>("sendbackward")
        .raw<can_move_forward>("canmoveforward")
        .raw<can_move_backward>("canmovebackward");
}
