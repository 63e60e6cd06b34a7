// Kinds of characters in the texts of files and documents, whatever the locale.
#pragma once

constexpr bool is_space(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }
constexpr bool continues_character(char c) { return (c & 0xc0) == 0x80; }      // any byte of UTF-8 but a character's first
