#include "app/lifecycle/overdrive.h"

#include <kiv/attribute.h>
#include <kiv/menus.h>
#include <kiv/queue.h>

#include <mutex>

#include "core/atoms/atom.h"
#include "files/preferences/preferences.h"
#include "system/events/later.h"
#include "system/scheduler/systimer.h"

namespace {

struct Locks {
    int32_t total() const { return on + off; }

    int32_t on = 0;
    int32_t off = 0;
    bool users_choice = false;
};

std::mutex region;      // guards `locks`
Locks locks;

int32_t get_overdrive(int32_t* argc, t_atom** argv)
{
    t_atom value = as_atom(int32_t(is_overdrive_on()));
    return atoms_copyout(argc, argv, 1, &value);
}

int32_t choose_overdrive(int32_t argc, t_atom* argv)
{
    if (argc < 1)
        return -1;
    kiv_setoverdrive(atom_getlong(argv));
    return 0;
}

}

void overdrive_init()
{
    preferences_define("overdrive", "long", "Overdrive", "onoff", "Scheduler", 0, get_overdrive, choose_overdrive, 0);
}

// Shows overdrive in the menu. While somebody holds a lock the user can't change it.
static void show_in_menu()
{
    std::unique_lock lock(region);
    bool is_free = locks.total() == 0;
    lock.unlock();
    jmenu_command_setstate(sym::overdrive, is_overdrive_on());
    jmenu_command_enable(sym::overdrive, is_free);
}

void kiv_setoverdrive(int32_t flag)
{
    sched_setoverdrive(flag != 0);
    systhread_ismainthread() ? show_in_menu() : later<show_in_menu>();
}

void kiv_preempt(int32_t flag)
{
    if (auto* kiv = sym::kiv->thing)
        object_attr_setlong(kiv, sym::overdrive, flag != 0);
}

void kiv_lockoverdrive(int32_t flag)
{
    bool is_needed;
    {
        std::lock_guard lock(region);
        if (locks.total() == 0)
            locks.users_choice = is_overdrive_on();
        ++(flag ? locks.on : locks.off);
        is_needed = locks.on > 0;
    }
    kiv_preempt(is_needed);
}

void kiv_unlockoverdrive(int32_t flag)
{
    bool is_needed;
    {
        std::lock_guard lock(region);
        if (locks.total() == 0)
            return;
        bool takes_on = flag ? locks.on > 0 : locks.off == 0;
        --(takes_on ? locks.on : locks.off);
        is_needed = locks.total() == 0 ? locks.users_choice : locks.on > 0;
    }
    kiv_preempt(is_needed);
}

void overdrive_forgetlocks()
{
    std::unique_lock lock(region);
    if (locks.total() == 0)
        return;
    locks = { 0, 0, locks.users_choice };
    lock.unlock();
    kiv_preempt(locks.users_choice);
}
