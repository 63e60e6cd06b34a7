// Patchers: the boxes of one document or subpatcher, and the cords between them. A patcher is made from a dictionary
// and reached through its attributes and messages; these functions stand for the ones that are used most. All of it
// belongs to the main thread, but finding boxes, jpatcher_patchernotify and jpatcher_sendboxnotify.
#pragma once

#include <kiv/jbox.h>

typedef int32_t (*t_patcher_function)(t_jpatcher* patcher, void* data);

KIV_BEGIN

t_jpatcher* jpatcher_get_toppatcher(t_jpatcher* p) noexcept;
t_jpatcher* jpatcher_findparentpatcher(t_jpatcher* p) noexcept;      // null at the top
t_object* jpatcher_get_firstview(t_jpatcher* p) noexcept;
int32_t jpatcher_hasvisibleview(t_jpatcher* p) noexcept;
int32_t jpatcher_is_boxnamespace(t_jpatcher* p) noexcept;
t_symbol* jpatcher_get_displaytitle(int32_t* has_title, t_jpatcher* p) noexcept;
void jpatcher_get_defrect(t_rect* rect, t_jpatcher* p) noexcept;
uint32_t jpatcher_get_filetypecode(t_jpatcher* p) noexcept;
void jpatcher_getboxdescription(t_jpatcher* p, char* text) noexcept;      // describes the patcher's box, in a buffer of 512 bytes
int32_t jpatcher_check_debuggeruse(t_jpatcher* p) noexcept;      // not 0, with a message, when the debugger holds an object in it
void jpatcher_get_gridsize(t_jpatcher* p, double* x, double* y) noexcept;
void jpatcher_snaptogrid(double* x, t_jpatcher* p, double* y) noexcept;

int32_t jpatcher_set_title(t_jpatcher* p, t_symbol* title) noexcept;
int32_t jpatcher_set_bgcolor(t_jpatcher* p, const t_jrgba* color) noexcept;
int32_t jpatcher_set_dirty(t_jpatcher* p, int32_t flag) noexcept;
void jpatcher_dirty_propagate(t_jpatcher* p) noexcept;      // up to the patcher that has a file

// An error that the user must see, in the window of this patcher or of the first one around it that has a window; without
// one it is posted. The owner hears "errordismissed" with the parameter when the user has read it; it and the link may be
// null. The oldest error is shown, and what jpatcher_geterror finds; each of its places may be null, and is cleared when there
// is no error.
void jpatcher_adderror(t_jpatcher* p, void* x, const char* text, void* owner, int32_t parameter, const char* link) noexcept;
void jpatcher_geterror(
    t_jpatcher* p, t_object** x, const char** text, t_object** owner, int32_t* parameter, const char** link) noexcept;
void jpatcher_dismisserror(t_jpatcher* p) noexcept;

// What else a document needs: names with the types of their files. -1 when an entry is there already, or is missing.
int32_t jpatcher_adddependency(t_jpatcher* p, t_symbol* name, uint32_t type) noexcept;
int32_t jpatcher_removedependency(t_symbol* name, uint32_t type, t_jpatcher* p) noexcept;      // type 0: any
int32_t jpatcher_setdependency(t_jpatcher* p, int32_t index, t_symbol* name, uint32_t type) noexcept;
int32_t jpatcher_getdependency(t_jpatcher* p, int32_t index, uint32_t* type, t_symbol** name) noexcept;
int32_t jpatcher_appenddependencies(t_jpatcher* p, t_dictionary* d) noexcept;
int32_t jpatcher_readdependencies(t_jpatcher* p, t_dictionary* d) noexcept;

// Boxes by name, by id, and by the path that jbox_get_boxpath writes.
t_jbox* jpatcher_resolvebox(t_jpatcher* p, t_symbol* name) noexcept;
t_jbox* jpatcher_getboxbyid(t_symbol* id, t_jpatcher* p) noexcept;
t_jbox* jpatcher_resolvebox_boxpath(t_jpatcher* p, t_symbol* path) noexcept;
int32_t jpatcher_uniqueboxname(t_jpatcher* p, t_symbol** name) noexcept;      // not 0 when it was changed
int32_t patcher_boxname(t_jpatcher* p, t_jbox* b, t_symbol** name) noexcept;

// Makes a cord, unless there is one; -1 when these can't be joined. The color is an index, or -1.
int32_t jpatcher_connectboxes(
    t_jbox* source, t_jpatcher* p, int32_t outlet, t_jbox* destination, int32_t inlet, int32_t color, int32_t hidden) noexcept;
int32_t jpatcher_loadcontents(t_jpatcher* p, t_dictionary* d) noexcept;      // adds the dictionary's boxes and cords

// Notifies the patcher's views. A notification about a box from another thread reaches them on the main thread.
int32_t jpatcher_patchernotify(t_jpatcher* p, t_symbol* message) noexcept;
int32_t jpatcher_sendboxnotify(t_jbox* b, t_symbol* message, t_jpatcher* p) noexcept;
void jpatcher_endtransaction(void* listener, t_jpatcher* p) noexcept;      // "endtransaction"; null: to all views

// ---- kinds of objects, and walks ------------------------------------------------------------------------------------
int16_t isnewex(const void* x) noexcept;      // an object box
int16_t ispatcher(const void* x) noexcept;
int16_t isbpatcher(const void* x) noexcept;
int16_t newex_knows(void* x, t_symbol* selector) noexcept;      // -1 when the object in an object box has the method

// Number *index of the patchers in an object, or null; the index then stands at the next one.
t_jpatcher* object_subpatcher(void* x, int32_t* index, void* argument) noexcept;
// Every patcher that can be reached from a window, once. The function ends the walk through a window by not answering
// 0.
void patcher_eachdo(t_patcher_function function, void* data) noexcept;

// ---- values that plug-ins keep for a patcher and all those within it ------------------------------------------------
// The patcher may also be the word -1, for all patchers. The getter's array must hold as many atoms as were set.
int32_t patcher_setdefault(t_object* patcher, t_symbol* key, int32_t count, const t_atom* atoms) noexcept;
int32_t patcher_getdefault(t_object* patcher, t_symbol* key, int32_t* count, t_atom* atoms) noexcept;
int32_t patcher_removedefault(t_object* patcher, t_symbol* key) noexcept;

// ---- patchers that wait for their "loadbang" ------------------------------------------------------------------------
void loadbang_queueobject(void* x) noexcept;      // it answers "getnextloadbang" and "setnextloadbang"
void loadbang_dequeue(void) noexcept;

KIV_END
