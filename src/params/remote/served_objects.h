// The objects that a server's clients know by their ids. An id stands for a symbol, and its object is whatever is bound to
// that symbol at the moment; ids are never used again. Main thread only.
#pragma once

#include <kiv/object.h>

#include <unordered_map>

struct t_serverobject;

class ServedObjects {
public:
    ServedObjects() = default;
    ~ServedObjects();      // leaves the objects alive
    ServedObjects(const ServedObjects&) = delete;
    ServedObjects& operator=(const ServedObjects&) = delete;

    // Both answer the new id, or 0 when memory is out.
    int32_t add_owned(t_object* x);
    int32_t add_named(t_symbol* name);

    bool remove(int32_t id);      // frees an owned object, whose end may free this table
    t_object* kivserver_getobjectfromid(int32_t id) const;

private:
    std::unordered_map<int32_t, t_serverobject*> m_entries;
    int32_t m_next_id = 1;
};

void served_objects_initclasses();
