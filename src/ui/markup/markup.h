// The markup language of short rich texts, and how it is written into a MarkupComponent. A text is XML without a root:
//
//     <b> <i> <u> <br/>                                 styles and line breaks, in either case
//     <font face="Arial" size="20" color="#ff0000">     what is left out is inherited
//     <a href="foo 1 2" title="a tip">                  a link with the action "foo 1 2"
//     <link id="3">                                     a link with the action "link id 3"
//
// Other elements mean what a table of user elements says, or nothing. Whitespace counts as one space, and each piece of text
// between two tags, each action and each tip is cut to 2047 bytes.
//
// C++ code calls markup_layout. By message the same is done with an object of the nobox class "layout": "setcomponent",
// "setjustification", "setinitialfont", "setlinkstyle", "setbgcolor", then "initparsing" (text, elements) and "parse".
#pragma once

#include <kiv/geometry.h>
#include <kiv/hashtab.h>

#include <optional>
#include <string>
#include <string_view>

class MarkupComponent;

// An element that a client defines. Tables of them are hash tables from the name, in lower case, to the record.
struct t_markup_element {
    t_symbol* name;
    t_symbol* format;      // a link's action: the first "%s" stands for the element's text
    int32_t link, bold, underline, italic;
    t_jrgba color;      // all 0: the element has the colour of links
};

// A new element in a block of sysmem_newptr, for a table that takes it with OBJPTR_MEMORY. The colour may be null.
t_markup_element* markup_newrun(
    const t_jrgba* color, t_symbol* name, t_symbol* format, int32_t link, int32_t bold, int32_t italic, int32_t underline);

struct MarkupStyle {
    t_symbol* face = nullptr;
    int32_t size = 0;
    t_jrgba color {};
    bool link_is_bold = false;
    bool link_is_underlined = false;
    t_jrgba link_color {};
};

struct MarkupError {
    int line;
    const char* reason;      // Expat's
};

// Replaces what the component shows by the text. Where the text isn't well-formed, what came before the error is shown.
// Without a component the text is only checked. The table of elements may be null. Main thread only.
std::optional<MarkupError> markup_layout(
    MarkupComponent* component, std::string_view text, const MarkupStyle& style, t_hashtab* elements);

void markup_setjustification(MarkupComponent& component, int32_t justification);      // 1: centred, 2: right, else left

std::string markup_escape(std::string_view text);        // as markup that shows exactly this text
std::string markup_document(std::string_view text);      // inside the root element with which Expat gets it
t_jrgba markup_readcolor(std::string_view text);         // "#rrggbb"; black for a text of another length

void layout_initclass();
void markup_initclass();      // the box "markup", and the class "layout"
