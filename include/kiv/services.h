// Ready answers for boxes of older plug-ins, and calls that only they still make.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

// The method "inletinfo" of most classes: every inlet but the first is cold.
void stdinletinfo(void* x, void* box, int32_t index, char* is_cold) noexcept;

// A plug-in's string list holds its assistance texts, numbered from 1. A list takes the place of the one with the same number.
void assist_register(int32_t list, int32_t count, const char* const* texts) noexcept;
int32_t assist_lookup(char* text, int32_t list, int32_t number) noexcept;      // 256 bytes; empty and -1 when there is none

// Writes the text that the plug-in's string list has for an inlet (kind 1) or outlet. What follows fills it in.
void assist_string(
    int32_t list, int32_t kind, int32_t index, int32_t first_inlet, int32_t first_outlet, char* text, ...) noexcept;

// Kept for old plug-ins; they do nothing.
void appbuilder_keyword(void) noexcept;
void appbuilder_register(void) noexcept;
void finder_addclass(void) noexcept;
void startup_loadhook(void) noexcept;
int32_t recent_add(void) noexcept;
int32_t kivdebug_setvalue(t_symbol* counter, const char* format, ...) noexcept;

KIV_END
