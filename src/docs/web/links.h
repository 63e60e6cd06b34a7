// Addresses as a jweb box takes and reports them, and the links that are messages: "kivmessage:play/1/2.5" out of the outlet,
// "kiv:showdoc/gate" to the kiv object. Every page may use the first kind, only a trusted one the second.
#pragma once

#include <kiv/atom.h>
#include <kiv/jpatcher.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// A name without a scheme is a file in the search path, or else a server.
std::string completed_address(const char* name);

// What comes before a file's name in its address, without percent escapes. Empty for a name that is an address, or a full one.
std::string named_from(std::string_view name, std::string_view address);

// The address without its percent escapes; with them where they stand for no text.
std::string readable_address(std::string_view address);

struct MessageLink {
    enum { TO_OUTLET, TO_KIV, SEARCH } target;
    std::vector<t_atom> atoms;
    std::string query;      // of a search in the documentation
};

std::optional<MessageLink> read_link(std::string_view address);      // nothing for another scheme, or for bytes that are no text
bool is_allowed(const MessageLink& link, int32_t flags);             // web::LinkFlags

// What a page of the documentation names is the program's own, whichever patcher shows it: such names become full ones.
void name_own_files(MessageLink& link, std::string_view page);

// Whose pages are trusted in a box of this patcher, as web::Kind::TRUST has it: the documentation's, those beside the patcher, and
// those of its project, when that is open or lists the patcher.
std::string trusted_folders(t_jpatcher* patcher);

// Searches the documentation, and returns the address under which the page shows the results; empty for a page that is no file.
std::string search_documentation(std::string_view page, const std::string& query);
