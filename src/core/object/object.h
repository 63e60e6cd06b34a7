// Making and freeing objects: the functions that other layers use besides the exported ones.
#pragma once

#include <kiv/object.h>

#include <span>
#include <utility>

struct ClassSetup {
    const char* name;
    void (*set_up)();
};

// The object system's start-up step: the containers, the tables of names, its own classes, then those that the caller hands
// over. -1 when there is no memory for a table; a second call does nothing.
int32_t obex_init(std::span<const ClassSetup> classes);
inline bool has_object_system = false;      // set when obex_init begins

// As object_new_typed; the flag's bit 0 passes attribute arguments on to a dictionary class's "stdargs" as well.
void* object_new_typed_ex(t_symbol* name, t_symbol* name_space, int32_t argc, t_atom* argv, int32_t flag);

// Set by an object box while it makes its object: the next box object made belongs to the thing of "#B".
extern bool object_box_is_waiting;

int32_t object_frees_in_progress();

// As long as this lives the object isn't freed, whoever frees it and however often: that is made up for at the end. Unlike a reference
// it hides nothing from those who free the object, since they may count on its end.
class KeptObject {
public:
    explicit KeptObject(t_object* x);      // holds nothing when the object has ended, or can't be kept
    ~KeptObject();
    KeptObject(KeptObject&& other) noexcept
        : m_object(std::exchange(other.m_object, nullptr))
    {
    }
    KeptObject& operator=(KeptObject&&) = delete;

private:
    t_object* m_object;
};

bool has_ended(const t_object* x);      // or will end, once nobody keeps it any more

// Boxes end under the run lock of their clocks. This is a scope in which the thread is out of it, for what takes long and concerns no
// clock, such as taking a window down. The boxes that are ending still stand with all their cords then.
class [[nodiscard]] EndingLocksLeft {
public:
    EndingLocksLeft();
    ~EndingLocksLeft();
    EndingLocksLeft(const EndingLocksLeft&) = delete;
    EndingLocksLeft& operator=(const EndingLocksLeft&) = delete;

private:
    static void enter_again(const class EndingLock* lock);
    const class EndingLock* m_innermost;
};
