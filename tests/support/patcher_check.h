// What holds in every patcher at any time, whatever a user, a script or a document has done to it. Tests that edit at random and fuzz
// targets look for it after each step.
#pragma once

#include <string>

#include "patcher/model/patcher.h"

// Walks the patcher and those in its boxes: the order of boxes, their ids and names, and both ends of each cord. Answers the first
// fault in words, or an empty text.
std::string check(t_jpatcher& p);
