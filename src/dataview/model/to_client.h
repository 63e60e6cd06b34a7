// What a data view asks its client, and tells it. A client answers what it likes: without an answer a cell is empty, or looks as
// the data view's own fields say. A row is the id that the client gave it.
#pragma once

#include <kiv/dataview.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_client {

using kiv::Message;
using kiv::UnnamedMessage;

// ---- what stands in a cell
inline constexpr Message<void(t_symbol* column, void* row, char* text, int32_t size)> getcelltext { sym::getcelltext };
inline constexpr Message<void(t_symbol* column, void* row, int32_t* length)> getcelltextlength { sym::getcelltextlength };
inline constexpr Message<void(t_symbol* column, void* row, int32_t* count, t_atom* value)> getcellvalue { sym::getcellvalue };
inline constexpr Message<void(t_symbol* column, void* row, int32_t* count, t_atom* items, char** enabled, int32_t* ticked)>
    getcellmenu { sym::getcellmenu };
inline constexpr Message<void(t_symbol* column, void* row, char* text)> getcellunits { sym::getcellunits };      // of unit_size
inline constexpr int32_t unit_size = 256;
inline constexpr Message<void(t_symbol* column, void* row, int32_t* count, t_atom** units)> getcellunitsyms {
    sym::getcellunitsyms
};
inline constexpr Message<void(t_symbol* column, void* row, int32_t* count, uint32_t** types, char* must_free)> getcellfiletypes {
    sym::getcellfiletypes
};
inline constexpr Message<void(t_symbol* column, void* row, char* text)> getcelldescription { sym::getcelldescription };
inline constexpr Message<t_symbol*(t_symbol* column, void* row)> getcellfilterval { sym::getcellfilterval };
inline constexpr Message<bool(t_symbol* column, void* row)> getcelleditable { sym::getcelleditable };
inline constexpr Message<void(int32_t* count, t_atom** targets, t_object** client)> getfonttarget { sym::getfonttarget };

// ---- how it looks
inline constexpr Message<void(t_symbol* column, void* row, t_jsurface** icon)> getcellicon { sym::getcellicon };
inline constexpr Message<int32_t(t_symbol* column, void* row)> getcellindentlevel { sym::getcellindentlevel };
inline constexpr Message<void(t_symbol* column, void* row, int32_t is_odd, t_jrgba* color)> getcellcolor { sym::getcellcolor };
inline constexpr Message<void(void* row, int32_t is_odd, t_jrgba* color)> getrowcolor { sym::getrowcolor };
inline constexpr Message<void(t_symbol* column, void* row, const t_rect* cell, char* text, int32_t size)> getcelltooltip {
    sym::getcelltooltip
};

// ---- what the user does
inline constexpr Message<t_word(t_symbol* column, void* row)> selected { sym::selected };
inline constexpr Message<void(t_symbol* column, void* row)> doubleclick { sym::doubleclick };
inline constexpr Message<void(t_symbol* column, void* row)> contextualclick { sym::contextualclick };
inline constexpr Message<void(void* row)> selectedrow { sym::selectedrow };
inline constexpr Message<t_object*(void* row)> getrowobject { sym::getrowobject };
inline constexpr Message<void(t_symbol* column, t_jdataview_sort* sort)> sortdata { sym::sortdata };

// ---- what a client names itself, for each column
inline constexpr UnnamedMessage<void(t_symbol* column, void* row, int32_t* kind, int32_t* flags)> rowcomponent;
inline constexpr UnnamedMessage<void(t_symbol* column, void* row, int32_t count, t_atom* value)> setvalue;
inline constexpr UnnamedMessage<void(t_symbol* column, void* row)> beginchange, endchange;
inline constexpr UnnamedMessage<void(
    t_object* view, t_symbol* column, void* row, double width, double height, int32_t is_selected)>
    custompaint;
inline constexpr UnnamedMessage<void(t_symbol* column, void* row, t_jrgba* color)> textcolor;
inline constexpr UnnamedMessage<void(t_symbol* column, void* row, int32_t* style, int32_t* justification)> textstyle;
inline constexpr UnnamedMessage<void(t_symbol* column, void* row, int32_t* count, t_atom** items, char** ticks)> cellmenu;
inline constexpr UnnamedMessage<void(t_symbol* column, void* row, int32_t chosen)> cellmenuresult;
inline constexpr UnnamedMessage<void(
    t_symbol* column, void* row, const char** first, const char** second, char* is_name, char* is_annotation)>
    cellclue;
inline constexpr UnnamedMessage<void(
    t_symbol* column, const char** first, const char** second, char* is_name, char* is_annotation)>
    columnclue;

}

// The box that holds the data view, when the canvas around it has another size: whether it has found its own.
namespace to_box {

inline constexpr kiv::Message<int32_t(
    double width, double height, double* own_width, double* own_height, int32_t fills_width, int32_t fills_height)>
    containersizechange { sym::containersizechange };

}

// What "getrowobject" has answered. An object that doesn't answer can be dragged.
namespace to_row_object {

inline constexpr kiv::Message<bool()> candrag { sym::candrag };

}
