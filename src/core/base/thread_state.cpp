#include "core/base/thread_state.h"

constinit thread_local ThreadState this_thread {};

static constinit thread_local bool is_main_thread = false;

void remember_main_thread() { is_main_thread = true; }
bool on_main_thread() { return is_main_thread; }
