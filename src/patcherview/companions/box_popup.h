// The bubble in which an object shows a text beside its box.
#pragma once

#include <kiv/object.h>

#include <memory>

// The holder is the caller's: resetting it removes the bubble, which also goes by itself after a while.
void popupcomponent_showforobject(std::shared_ptr<void>& holder, t_object* box, t_object* view, const char* text);
