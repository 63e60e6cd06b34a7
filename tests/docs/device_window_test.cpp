// A patcher view in a device window, without a host's window to go into.
#include <gtest/gtest.h>
#include <kiv/geometry.h>

#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "patcher/model/patcher.h"
#include "support/support.h"

namespace {

struct CloseCounter : kiv::Object {
    static CloseCounter* create() { return kiv::make<CloseCounter>(); }
    void count() { ++closebangs; }
    int32_t closebangs = 0;
};

TEST(DeviceWindow, LaysOutHidesWithoutClosebangAndForgetsItsView)
{
    start_core();
    kiv::Class<CloseCounter>("close.counter").raw<&CloseCounter::count>("closebang");
    auto* patcher = kiv::make<t_jpatcher>();
    auto* counter = static_cast<CloseCounter*>(static_cast<t_jbox*>(newobject_fromboxtext("close.counter", patcher))->object);
    auto arguments = atoms_of(static_cast<t_object*>(patcher), sym::ostrinwind);
    auto* view = static_cast<t_object*>(object_new_typed(sym::nobox, sym::patcherview, 2, arguments.data()));
    auto* window = reinterpret_cast<t_object*>(object_method(view, sym::getwind));
    ASSERT_EQ(object_classname(window), sym::ostrinwind);
    EXPECT_EQ(object_method(window, sym::getsyswind), 0);

    int32_t rects[] = { 10, 20, 500, 400, 3, 4, 200, 100 }, too_few[] = { 1, 1, 1, 1 };
    object_attr_setlong_array(window, sym::devicerects, 8, rects);
    object_method(view, sym::vis);
    object_attr_setlong_array(window, sym::devicerects, 4, too_few);
    t_rect rect {};
    object_method(window, sym::getrect, &rect);
    EXPECT_EQ(std::vector({ rect.x, rect.y, rect.width, rect.height }), std::vector({ 13.0, 24.0, 200.0, 100.0 }));
    object_method(view, sym::invis);
    EXPECT_EQ(counter->closebangs, 0);

    auto* second = object_new_typed(sym::nobox, sym::ostrinwind, 1, atoms_of(view).data());
    auto is_view = +[](t_object* visited, void* wanted, t_object*) -> t_word { return visited == wanted; };
    EXPECT_EQ(object_method(second, sym::iterate, is_view, view), 1);
    object_free(patcher);
    EXPECT_FALSE(is_object(window));
    EXPECT_EQ(object_method(second, sym::getassoc), 0);
    EXPECT_EQ(object_method(second, sym::iterate, is_view, view), 0);
    object_free(second);
}

}
