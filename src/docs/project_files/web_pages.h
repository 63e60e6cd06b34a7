// A web page finds its pictures, sheets and scripts beside it. Whoever sorts files keeps them together.
#pragma once

#include <string>
#include <unordered_map>
#include <vector>

// For each of these files of a folder that a page there names: that page. A page is the file of no other one.
std::unordered_map<std::string, std::string> pages_by_their_files(
    const std::string& folder, const std::vector<std::string>& files);
