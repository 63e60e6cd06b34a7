// Text fields: objects of the class "textfield" in "nobox", which hold the text of a box and how it is shown and edited.
// A box gets one from jbox_new with JBOX_TEXTFIELD; jbox_get_textfield finds it. These functions read and set its
// attributes; without a field setting answers -1. All of it belongs to the main thread.
#pragma once

#include <kiv/geometry.h>

KIV_BEGIN

t_object* textfield_get_owner(void* field) noexcept;
t_symbol* textfield_get_emptytext(void* field) noexcept;      // stands in grey where there is no text
int32_t textfield_set_emptytext(void* field, t_symbol* text) noexcept;

// The space between the box's edge and the text.
int32_t textfield_get_textmargins(void* field, double* left, double* top, double* right, double* bottom) noexcept;
int32_t textfield_set_textmargins(void* field, double left, double top, double right, double bottom) noexcept;

int32_t textfield_get_textcolor(void* field, t_jrgba* color) noexcept;
int32_t textfield_set_textcolor(void* field, const t_jrgba* color) noexcept;
int32_t textfield_get_bgcolor(void* field, t_jrgba* color) noexcept;      // -1: fields have no background of their own
int32_t textfield_set_bgcolor(void* field, const t_jrgba* color) noexcept;

char textfield_get_wordwrap(void* field) noexcept;
int32_t textfield_set_wordwrap(void* field, char flag) noexcept;
char textfield_get_useellipsis(void* field) noexcept;
int32_t textfield_set_useellipsis(void* field, char flag) noexcept;
char textfield_get_justification(void* field) noexcept;      // JUSTIFY_… of textlayout.h
int32_t textfield_set_justification(void* field, char justification) noexcept;
char textfield_get_underline(void* field) noexcept;
int32_t textfield_set_underline(void* field, char flag) noexcept;
char textfield_get_autofixwidth(void* field) noexcept;
int32_t textfield_set_autofixwidth(void* field, char flag) noexcept;
char textfield_get_autoscroll(void* field) noexcept;
int32_t textfield_set_autoscroll(void* field, char flag) noexcept;

char textfield_get_editonclick(void* field) noexcept;
int32_t textfield_set_editonclick(void* field, char flag) noexcept;
char textfield_get_selectallonedit(void* field) noexcept;
int32_t textfield_set_selectallonedit(void* field, char flag) noexcept;
char textfield_get_noactivate(void* field) noexcept;
int32_t textfield_set_noactivate(void* field, char flag) noexcept;
char textfield_get_readonly(void* field) noexcept;
int32_t textfield_set_readonly(void* field, char flag) noexcept;
char textfield_get_wantsreturn(void* field) noexcept;
int32_t textfield_set_wantsreturn(void* field, char flag) noexcept;
char textfield_get_wantstab(void* field) noexcept;
int32_t textfield_set_wantstab(void* field, char flag) noexcept;

// Sets the field up as those of object, message and comment boxes are: its text is a part of the patcher, typed while that is
// unlocked and undone like other edits. The box grows with the text, and Return ends the edit.
void textfield_edit_when_unlocked(void* field) noexcept;

KIV_END
