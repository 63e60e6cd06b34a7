// A name that is put together when it is used: "$1-take.wav" in a message, "#1list" in an abstraction, "kit%02d/kick.wav" for a sprintf.
#pragma once

#include <string>
#include <string_view>
#include <vector>

class NamePattern {
public:
    explicit NamePattern(std::string_view text);

    bool has_gaps() const { return m_parts.size() > 1; }      // else it is a name as it stands, or says nothing of any
    bool fits(std::string_view name) const;

private:
    std::vector<std::string> m_parts;      // between the gaps, which may hold anything
};
