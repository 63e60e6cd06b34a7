// Overdrive: the scheduler ticks on a thread of its own instead of the main one. The user chooses; whoever needs it one way
// or the other while it works takes a lock and gives it back, and after the last lock the user's choice holds again. While
// several hold one, overdrive is on when any of them needs it on. From any thread.
#pragma once

#include <cstdint>

void overdrive_init();      // the user's preference "overdrive"; once the kiv object's class is there

void kiv_setoverdrive(int32_t flag);
void kiv_preempt(int32_t flag);      // as the user would: through the preference, so whoever shows that hears it

void kiv_lockoverdrive(int32_t flag);
void kiv_unlockoverdrive(int32_t flag);      // takes a lock of that kind, or else one of the other
void overdrive_forgetlocks();                // before the settings are saved: the choice is kept, not what a lock needs
