// Searches the documentation, and writes what was found as a page. That page may send messages to the kiv object, so every text
// from a file or from the user is escaped in it. Main thread only.
#pragma once

#include <string>
#include <string_view>

// The full name of the page, which lies below the temporary folder; empty when the search or the writing has failed.
std::string write_search_page(const std::string& wanted);

// About 150 characters of a text from near the first hit on, as HTML in which the hits are emphasised.
std::string search_excerpt(std::string text, std::string_view wanted);
