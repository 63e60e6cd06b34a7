// The menu of what a box understands, opened at one of its inlets. A choice makes a box that sends it, connected to that inlet.
#pragma once

#include <kiv/jbox.h>
#include <kiv/surface.h>

#include <memory>
#include <string>
#include <vector>

// What is listed, and how.
enum {
    QUICKREF_READ_ONLY = 0x1,      // also attributes that can't be set
    QUICKREF_GAPS = 0x2,           // an empty item before each header
    QUICKREF_QUOTED = 0x4,         // symbols in values stand between quotes
    QUICKREF_BOX_ATTRIBUTES = 0x8,
    QUICKREF_HEADERS = 0x10,
    QUICKREF_MESSAGES = 0x20,
    QUICKREF_ATTRIBUTES = 0x40,
    QUICKREF_ICONS = 0x80,      // a check box or a swatch for the attributes of those styles
    QUICKREF_TYPES = 0x100
};

struct QuickrefItem {
    enum Kind { GAP, HEADER, ATTRIBUTE, MESSAGE };

    Kind kind;
    std::string text;
    t_symbol* name = nullptr;      // of the attribute or message
    t_object* object = nullptr;
    std::shared_ptr<t_jsurface> icon;
};

std::vector<QuickrefItem> jbox_quickref_listitems(t_object* x, int32_t flags);      // at most 512

enum { QUICKREF_WITH_BOX = 1, QUICKREF_WITH_READ_ONLY = 2 };      // flags for the two below

std::vector<QuickrefItem> quickref_items_for_box(t_jbox* b, int32_t flags);
bool quickref_fits_inlet(t_jbox* b, int32_t inlet, const QuickrefItem& item);
void jbox_quickref_popup(int32_t flags, t_jbox* b, t_object* view, int32_t inlet);

t_jbox* jbox_quickref_makebox(t_jbox* b, t_object* view, int32_t inlet, t_symbol* name);      // null when none was made
