// Where a jweb box has been: each address once, with its title and the count of its visits, and the list that "back" and
// "forward" walk. Main thread only.
#pragma once

#include <kiv/box.h>

#include <optional>
#include <string>
#include <vector>

struct t_jweb_history : kiv::Object {
    t_symbol* url = sym::empty;
    t_symbol* title = sym::empty;
    int32_t views = 0;
    int32_t last_access = 0;      // seconds since 1904, which have wrapped to a negative number
};

class WebHistory {
public:
    enum Direction { BACK = -1, FORWARD = 1 };

    // What Undo brings back.
    struct Kept {
        struct Entry {
            t_symbol *url, *title;
            int32_t views, last_access;
        };
        std::vector<Entry> entries;
        std::vector<std::string> trail;
        size_t position;
        size_t bytes() const { return entries.size() * sizeof(Entry) + trail.size() * sizeof(std::string); }
    };
    Kept state() const;
    void set_state(const Kept& kept);

    void clear();                                                  // when the box is closed
    void record(const std::string& address, t_symbol* title);      // a page has loaded; the address is the browser's own

    // A step counts from the one before it at once, but the list's position moves only when its page has loaded.
    bool can_step(Direction direction) const;
    std::optional<std::string> step(Direction direction);
    void cancel_step() { m_wanted.reset(); }

    std::vector<t_jweb_history*> newest_first() const { return { m_entries.rbegin(), m_entries.rend() }; }
    void write(t_object* box, t_symbol* name) const;      // without a name the user is asked for one

private:
    bool count_visit(t_symbol* url, t_symbol* title);

    std::vector<t_jweb_history*> m_entries;      // the newest is the last, here and in the next list
    std::vector<std::string> m_trail;
    size_t m_position = 0;
    std::optional<size_t> m_wanted;
};
