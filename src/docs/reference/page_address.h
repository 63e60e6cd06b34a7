// From the name of a page to the address that a browser is given.
#pragma once

#include <kiv/symbol.h>

#include <string>

// An address stays as it is; a file is looked for in the search path. A reference page may be named after its class as a box
// shows it: "+.kivref.xml". Null when there is no such page.
t_symbol* address_of_page(const std::string& name);

t_symbol* address_of_file(const std::string& name);      // null when the file isn't found
