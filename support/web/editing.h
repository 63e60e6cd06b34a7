// What the user does with a page: the edit commands, finding, the context menus, and the keys that the page leaves to KivRT.
#pragma once

#include <webkit2/webkit2.h>

#include <cstdint>
#include <string>

void set_up_editing(WebKitWebView* view);
void yield_input(bool flag);                                      // all keys and clicks go to KivRT meanwhile
void run_edit_command(WebKitWebView* view, int32_t command);      // a web::EditCommand
void find_text(WebKitWebView* view, const std::string& text, bool is_forward);
