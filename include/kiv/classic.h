// The older way to write a plug-in: its main describes one class with setup and a line for each message, and the class is
// registered under the file's name. New plug-ins use class.h or, in C++, box.h.
#pragma once

#include <kiv/outlet.h>

KIV_BEGIN

void setup(t_messlist** ident, t_method create, t_method free, int32_t size, t_method menu, ...) noexcept;
void addmess(t_method function, const char* selector, ...) noexcept;
void addbang(t_method function) noexcept;
void addint(t_method function) noexcept;
void addfloat(t_method function) noexcept;
void addinx(t_method function, int32_t index) noexcept;
void addftx(t_method function, int32_t index) noexcept;
void class_noinlet(t_messlist** ident) noexcept;
void class_setname(const char* class_name, const char* file_name) noexcept;
t_symbol* alias(const char* name) noexcept;

void* newobject(t_messlist* messages) noexcept;
void* newinstance(t_symbol* selector, int32_t argc, t_atom* argv) noexcept;

int16_t kivversion(void) noexcept;
int32_t gettime(void) noexcept;      // in whole milliseconds
int32_t getschedtime(void) noexcept;
int32_t getexttime(void) noexcept;
int32_t clock_getextfmt(void) noexcept;
int32_t lockout_set(int32_t flag) noexcept;
int32_t evnum_get(void) noexcept;
void evnum_incr(void) noexcept;
int16_t defvolume(void) noexcept;          // the same as path_getdefault
int32_t force_install(void) noexcept;      // no longer does anything, and says so

t_outlet* intout(void* owner) noexcept;
t_outlet* floatout(void* owner) noexcept;
t_outlet* listout(void* owner) noexcept;
t_outlet* bangout(void* owner) noexcept;

void* symobject_new(t_symbol* s) noexcept;
t_word symobject_linklist_match(void* x, void* s) noexcept;

KIV_END
