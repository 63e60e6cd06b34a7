// Opening files as patchers: the current documents, and older ones, which are texts of messages. What is loaded is the
// patcher, or whatever object the messages made; null when nothing came of it, and the reason is posted. A patcher gets its
// "loadbang" when the outermost load is over, and stands in no window before it was sent "vis". Only the main thread loads.
#pragma once

#include <kiv/jpatcher.h>
#include <kiv/path.h>

KIV_BEGIN

// The arguments of a patcher are always ten atoms. An abstraction gets a number that no other has and then its own nine; a
// document gets "#0" to "#9", so that the places for arguments stay in it. The second answers the end of its ten.
void argpad(int32_t argc, const t_atom* argv, int32_t* padded_argc, t_atom* padded) noexcept;
t_atom* crosshatch(t_atom* atoms) noexcept;

// ---- documents, from a folder that becomes the one where names are looked for first ---------------------------------
t_object* fileload(const char* name, t_pathid path) noexcept;
t_object* fileload_type(const char* name, t_pathid path, uint32_t type) noexcept;
t_object* onecopy_fileload(const char* name, t_pathid path) noexcept;      // shows the document, and reuses an open one
t_object* fileload_extended(const char* name, t_pathid path, uint32_t type, int32_t argc, const t_atom* argv,
    int32_t* flags) noexcept;      // type 0: the file's own

// ---- with arguments for an abstraction ------------------------------------------------------------------------------
t_object* intload(const char* name, t_pathid path, t_word unused, int32_t argc, const t_atom* argv, int32_t shows_text) noexcept;

// ---- by a name in the search path -----------------------------------------------------------------------------------
t_object* stringload(const char* name) noexcept;      // also shows the patcher
t_object* nameload(const char* name, int32_t argc, const t_atom* argv, int32_t show) noexcept;
t_object* nameload_unique(const char* name, int32_t argc, const t_atom* argv, int32_t show, int32_t reuse) noexcept;
t_object* nameload_unique_internal(
    const char* name, t_pathid path, uint32_t type, int32_t argc, const t_atom* argv, int32_t show, int32_t reuse) noexcept;

// Spares the search for the next object that is made by its name: its file has this type and lies there. Answers the type.
uint32_t loader_setpath(uint32_t type, t_pathid path) noexcept;

// ---- current documents alone: a dictionary with a "patcher" in it ---------------------------------------------------
// The arguments are set as they are given. The namespace is the one that the classes of the boxes are in.
t_object* jpatcher_load(const char* name, t_pathid path, int32_t argc, const t_atom* argv) noexcept;
t_object* jpatcher_load_namespace(
    const char* name, t_pathid path, int32_t argc, const t_atom* argv, t_symbol* name_space) noexcept;
t_object* jpatcher_load_frombuffer(
    const char* name, t_pathid path, const char* text, int32_t length, int32_t argc, const t_atom* argv) noexcept;
t_object* jpatcher_load_frombuffer_namespace(const char* name, t_pathid path, const char* text, int32_t length, int32_t argc,
    const t_atom* argv, t_symbol* name_space) noexcept;
t_object* jpatcher_load_fromdictionary(const char* name, t_pathid path, void* owner, int32_t argc, const t_atom* argv) noexcept;
t_object* jpatcher_load_fromdictionary_namespace(
    const char* name, t_pathid path, void* owner, int32_t argc, const t_atom* argv, t_symbol* name_space) noexcept;

// A whole load from a text in memory, with its "loadbang".
t_object* lowload_jpatcher_frombuffer(const char* text, int32_t length) noexcept;
// The same; each box object of this load begins with the entries of a hash table in its obex. They stay the caller's.
t_object* lowload_jpatcher_frombuffer_withobexprototype(const char* text, int32_t length, void* prototype) noexcept;

// Patchers that are loaded between these two calls get their "loadbang" together, at the second.
void loadbang_suspend(void) noexcept;
void loadbang_resume(void) noexcept;

// Holding Ctrl and Shift while a patcher loads keeps its loadbang back, unless this flag is set.
int32_t noloadbangdisable_get(void) noexcept;
int32_t noloadbangdisable_set(int32_t value) noexcept;

KIV_END
