// Text windows. Each has an object of the class "jed" in "nobox", which may have an owner: the object whose text is edited.
//
//     t_object* editor = jed_new(me, JED_HIDDEN);
//     object_method(editor, gensym("settext"), text, gensym("utf-8"));
//     object_attr_setsym(editor, gensym("title"), gensym("Script"));
//     object_attr_setchar(editor, gensym("visible"), 1);
//
// The owner answers what it has methods for, sent with bare words:
//
//     void edclose(t_handle text, int32_t length, t_object* editor)      the window is gone, and the editor is freed
//     int32_t edsave(t_handle text, int32_t length, const char* name, t_pathid path)      1: taken, no file is written
//     void getsyntax(t_symbol** syntax, t_object* editor)                ".js", ".lua" …; null leaves it to the file's name
//     void okclose(const char* question, int16_t* answer)                before it closes with changes: 3 lets it, 4 refuses
//
// The first time the user saves, the editor asks for the file's name before it tells the owner. An editor outlives its owner as a
// document of its own, so that nothing typed is lost: an owner that goes leaves it alone, or takes its text ("gettext", char** text) and
// frees it. One whose attribute "scratch" is set holds no document, and closes without asking. All of this is for the main thread.
#pragma once

#include <kiv/binbuf.h>
#include <kiv/path.h>

enum { JED_HIDDEN = 1 };

KIV_BEGIN

t_object* jed_new(void* owner, int32_t flags) noexcept;

// These functions open files in new editors, and post an error for a file that can't be read.
void jed_openfile(const char* name, t_pathid path) noexcept;
void jed_edit_binbuf(t_binbuf* text) noexcept;
void jed_opendialog(void) noexcept;      // asks the user for the file

// Adds a function's name to the syntax colouring of ".js", ".lua" or ".expr": as the language's own, or as a user's.
void syntax_addtoken(t_symbol* syntax, const char* word, int32_t is_users) noexcept;

KIV_END
