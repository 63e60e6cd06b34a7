#include "ui/windows/window_object.h"

#include <kiv/thread.h>
#include <kiv/window.h>

#include <ranges>

#include "app/kiv/kiv_menus.h"
#include "app/services/to_shown.h"
#include "app/services/to_window.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/classes/class.h"
#include "core/object/object.h"
#include "core/object/object_range.h"
#include "core/object/watching.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "graphics/graphics.h"
#include "graphics/text/font.h"
#include "patcher/hooks.h"
#include "ui/look/look_and_feel.h"
#include "ui/ui.h"
#include "ui/widgets/tooltips.h"
#include "ui/windows/native_windows.h"

// ---- making and freeing -----------------------------------------------------------------------------------------------------

static bool read_rect(t_object* x, t_symbol* name, t_rect& rect)
{
    double values[4];
    if (object_attr_getdouble_array(x, name, 4, values) < 4)
        return false;
    rect = { values[0], values[1], values[2], values[3] };
    return true;
}

t_jwind* t_jwind::create(t_object* owner)
{
    if (!is_object(owner))
        return nullptr;
    display_init();
    auto* x = kiv::make<t_jwind>(owner);
    if (!x)
        return nullptr;
    object_register(sym::nobox, symbol_unique(), x);
    object_attach_byptr_register(x, owner, sym::nobox);
    object_attach_byptr_register(x, sym::kiv->thing, sym::nobox);      // for the user's settings
    x->window = std::make_unique<KivTopLevelWindow>(*x);
    TrackingTooltipWindow::instance();
    t_rect wanted;
    if (read_rect(owner, sym::windowrect, wanted) && wanted.width > 0 && wanted.height > 0) {
        auto area = rounded(wanted);
        bool has_place = wanted.x != 0 || wanted.y != 0;
        x->window->setArea(has_place ? area : area.withPosition(x->window->area().getPosition()));
    }
    return x;
}

t_jwind::t_jwind(t_object* owner)
    : owner(owner)
    , commandtarget(owner)
{
}

// A subpatcher's window goes while its box ends, and the music plays on until the display has answered.
void t_jwind::closed()
{
    EndingLocksLeft clocks_go_on;
    window.reset();
}

void t_jwind::invis(int32_t)
{
    EndingLocksLeft clocks_go_on;
    window->hide();
}

// ---- lists of windows ---------------------------------------------------------------------------------------------------------

t_jwind* as_jwind(juce::Component* window)
{
    auto* found = as_kiv_window(window);
    return found ? &found->object : nullptr;
}

std::vector<t_jwind*> all_windows()
{
    std::vector<t_jwind*> windows;
    for (int i = jwind_getcount(); --i >= 0;)
        if (auto* x = static_cast<t_jwind*>(jwind_getat(i)))
            windows.push_back(x);
    return windows;
}

static t_jwind* neighbour(t_jwind* window, int step)
{
    auto& desktop = juce::Desktop::getInstance();
    int count = desktop.getNumComponents(), i = 0;
    while (i < count && desktop.getComponent(i) != window->window.get())
        ++i;
    if (i == count)
        return nullptr;
    for (i += step; i >= 0 && i < count; i += step)
        if (auto* found = as_jwind(desktop.getComponent(i)))
            return found;
    return nullptr;
}

t_jwind* window_below(t_jwind* window) { return neighbour(window, -1); }
t_jwind* window_above(t_jwind* window) { return neighbour(window, 1); }

static t_object* last_window(t_jwind* (*next)(t_jwind*))
{
    auto* found = static_cast<t_jwind*>(jwind_getat(0));
    while (auto* further = found ? next(found) : nullptr)
        found = further;
    return found;
}

// Counting the windows must not start JUCE only to find that there are none.
int32_t jwind_getcount() noexcept
{
    return juce::MessageManager::getInstanceWithoutCreating() ? juce::TopLevelWindow::getNumTopLevelWindows() : 0;
}
t_object* jwind_getat(int32_t index) noexcept
{
    return index >= 0 && index < jwind_getcount() ? as_jwind(juce::TopLevelWindow::getTopLevelWindow(index)) : nullptr;
}
t_object* jwind_getactive() noexcept { return KivTopLevelWindow::activeObject(); }
t_object* jwind_gettopmost() noexcept { return last_window(window_above); }
t_object* jwind_getbottommost() noexcept { return last_window(window_below); }

t_symbol* jwind_nextuntitled() noexcept
{
    static int32_t count = 0;
    return gensym(("Untitled" + std::to_string(++count)).c_str());
}

using WindowFunction = t_word (*)(t_object* owner, void* data, t_object* window);

static t_word iterate(void*, WindowFunction function, void* data)
{
    for (auto* window : all_windows())
        if (is_object(window) && is_object(window->owner))
            if (t_word answer = function(window->owner, data, window))
                return answer;
    return 0;
}

static t_object* with_native_handle(void*, void* handle)
{
    auto windows = all_windows();
    for (auto* window : std::views::reverse(windows)) {
        if (!is_object(window))
            continue;
        void* own = window->window->getWindowHandle();
        bool owner_has_window = zgetfn(window->owner, sym::getnativewind);
        if (!is_object(window->owner))
            continue;
        if (owner_has_window)
            object_method(window->owner, sym::getnativewind, &own);
        if (own == handle)
            return window;
    }
    return nullptr;
}

// ---- messages -----------------------------------------------------------------------------------------------------------------

// A window command that was chosen from a menu brings its id, which is sent to the box that shows the menu.
static void notify_window_menu(kiv::Atoms command)
{
    if (!command.empty())
        jmenu_sendwindowmenuindex(atom_getlong(&command[0]));
}

void t_jwind::minimize(t_symbol*, kiv::Atoms command)
{
    if (!window->features().is_floating)
        window->setIconified(true);
    notify_window_menu(command);
}

void t_jwind::restore(t_symbol*, kiv::Atoms command)
{
    window->setIconified(false);
    notify_window_menu(command);
}

int32_t t_jwind::refresh(t_symbol*, kiv::Atoms)
{
    window->sendLookAndFeelChange();
    return 0;
}

void t_jwind::send_to_back_by_message(t_symbol*, kiv::Atoms command)
{
    send_to_back();
    notify_window_menu(command);
}

// The nearest window that can be seen. Hidden windows are skipped, since the user doesn't know of them, and so are minimized ones.
static t_jwind* nearest_shown(t_jwind* window, t_jwind* (*next)(t_jwind*))
{
    while (window && (!window->window->isVisible() || window->window->isIconified()))
        window = next(window);
    return window;
}

void t_jwind::previous_window(t_symbol*, kiv::Atoms)
{
    auto* next = nearest_shown(window_above(this), window_above);
    if (!next)
        next = nearest_shown(static_cast<t_jwind*>(jwind_getbottommost()), window_above);
    if (next)
        next->bring_to_front();
}

void t_jwind::next_window(t_symbol*, kiv::Atoms)
{
    auto* next = nearest_shown(window_below(this), window_below);
    send_to_back();
    if (!next || !is_object(next))
        next = nearest_shown(static_cast<t_jwind*>(jwind_gettopmost()), window_below);
    if (next)
        next->bring_to_front();
}

int32_t t_jwind::get_rect(t_rect* rect)
{
    if (!rect)
        return 0;
    auto area = window->area().toDouble();
    *rect = { area.getX(), area.getY(), area.getWidth(), area.getHeight() };
    return -1;
}

int32_t t_jwind::set_rect(const t_rect* rect)
{
    if (!rect)
        return 0;
    window->setArea(rounded(*rect));
    return -1;
}

void t_jwind::send_to_back()
{
    if (jwind_getactive() == this)
        if (auto* below = nearest_shown(window_below(this), window_below))
            below->bring_to_front();
    if (is_object(this))
        send_behind(nearest_shown(static_cast<t_jwind*>(jwind_getbottommost()), window_above));
}

void t_jwind::send_behind(t_object* other)
{
    if (auto* x = is_object(other) ? as_jwind(other) : nullptr)
        window->putBehind(*x->window);
}

void t_jwind::move_to_main_screen()
{
    auto corner = juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->userArea.getPosition();
    window->setArea(window->area().withPosition(corner.translated(100, 100)));
}

void t_jwind::canvas_to_screen(double x, double y, int32_t* screen_x, int32_t* screen_y)
{
    auto corner = window->area().getPosition();
    *screen_x = corner.x + jgraphics_round(x);
    *screen_y = corner.y + jgraphics_round(y);
}

void t_jwind::screen_to_canvas(int32_t x, int32_t y, double* canvas_x, double* canvas_y)
{
    auto corner = window->area().getPosition();
    *canvas_x = x - corner.x;
    *canvas_y = y - corner.y;
}

void t_jwind::notify(t_symbol*, t_symbol* message, t_object* sender, t_object* attribute)
{
    if (forget_freed(message, sender, owner, commandtarget))
        return;
    if (auto* name = changed_attribute(message, attribute)) {
        bool is_title = sender == owner && (name == sym::dirty || name == sym::title);
        bool is_setting = sender == sym::kiv->thing && name == sym::allwindowsactive;
        if (!systhread_ismainthread() && (is_title || is_setting))
            return m_update.set();
        if (is_title)
            update_title();
        if (is_setting)
            update_activity();
    }
}

void t_jwind::update_title()
{
    if (window && owner)
        window->updateName();
}

void t_jwind::update_activity()
{
    if (!window || !owner)
        return;
    window->updateClickOrder();
    to_shown::invalidatetoolbar(owner);
}

void t_jwind::set_up()
{
    kiv::Class<t_jwind> c("jwind", sym::nobox);
    real(c.get())->is_kept_for_senders = true;
    add_attributes(c);
    add_script_steps(c);
    c.on<&t_jwind::close_by_message>("close")
        .on<&t_jwind::minimize>("minimize")
        .on<&t_jwind::restore>("restore")
        .on<&t_jwind::do_nothing>("zoomwindow")
        .on<&t_jwind::refresh>("refresh")
        .on<&t_jwind::bring_to_front_by_message>("selectwindow")
        .on<&t_jwind::send_to_back_by_message>("sendwindowtoback")
        .on<&t_jwind::previous_window>("previouswindow")
        .on<&t_jwind::next_window>("nextwindow");
    c.on<&t_jwind::vis>(to_window::vis)
        .on<&t_jwind::invis>(to_window::invis)
        .raw<&t_jwind::update_component>("updatecomponent")
        .on<&t_jwind::get_rect>(to_window::getrect)
        .on<&t_jwind::set_rect>(to_window::setrect)
        .on<&t_jwind::set_fullscreen>(to_window::fullscreen)
        .on<&t_jwind::set_topmost>(to_window::topmost)
        .on<&t_jwind::bring_to_front>(to_window::bringtofront)
        .on<&t_jwind::send_to_back>(to_window::sendtoback)
        .raw<&t_jwind::send_behind>("sendbehind")
        .on<&t_jwind::move_to_main_screen>(to_window::movetomainscreen)
        .on<&t_jwind::move_if_off_display>(to_window::moveifoffdisplay)
        .raw<&t_jwind::canvas_to_screen>("canvastoscreen")
        .raw<&t_jwind::screen_to_canvas>("screentocanvas")
        .on<&t_jwind::scroll_to>(to_shown::scrollto)
        .raw<&t_jwind::repaint_later>("repaint")
        .on<&t_jwind::retain>(to_window::retain)
        .on<&t_jwind::retain>(to_window::imbed)
        .raw<&t_jwind::release>("release")
        .on<&t_jwind::can_close>(to_window::canclose)
        .on<&t_jwind::command_target>(to_window::getassoc)
        .on<&t_jwind::window_owner>(to_window::getowner)
        .on<&t_jwind::self>(to_shown::getwind)
        .on<&t_jwind::native_handle>(to_window::getsyswind)
        .on<&t_jwind::component_peer>(to_window::getcomponentpeer)
        .on<method_true>(to_window::focusonvis)
        .raw<method_true>("paintsbackground")
        .raw<&t_jwind::notify>("notify")
        .raw<with_native_handle>("withnativehandle")
        .raw<iterate>("iterate")
        .raw<close_all_windows>("closeall")
        .raw<&t_jwind::save>("save")
        .raw<&t_jwind::save_as>("saveas");
}

void jwind_initclass()
{
    t_jwind::set_up();
    graphics_hooks.display_started = [] {
        native_windows_init();
        juce::LookAndFeel::setDefaultLookAndFeel(&KivLookAndFeel::instance());
        jfont_cachedefaultfontname();
    };
    gensym("jwind_setdisablequitonlastwindowclosed")->thing = reinterpret_cast<t_object*>(set_disable_quit_on_last_window_closed);
    patcher_hooks.each_window = [](void (*function)(t_object*, void*), void* data) {
        for (auto* window : all_windows())
            if (is_object(window))
                function(window, data);
    };
}
