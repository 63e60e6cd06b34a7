// The text of a web page, of its sheets and scripts, and the addresses in it, read as a browser reads them.
#pragma once

#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

// Its characters: of any set, and without the entities that stand for some.
std::string page_text(std::string bytes);

// As in src="my sound.wav", url(my\ cover.png) and src=cover.png. Much else is among them, which names no file.
std::unordered_set<std::string> addresses_in(std::string_view page_text);

// Where the page's other addresses begin, as in <base href="my pictures/">; empty when it doesn't say.
std::string base_address_in(std::string_view page_text);

// The names that an address may stand for, from the folder in which it begins or from the root.
std::vector<std::string> names_in(std::string address);
