// The start-up sequence and its counterpart: tables that name every layer's steps in their order. No step ends the sequence;
// one that fails says so itself.
#pragma once

void start_up(void (*before_step)(const char* name) = [](const char*) {});
void tear_down();
