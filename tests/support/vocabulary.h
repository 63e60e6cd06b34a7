// What users can say to a box, in random words: the messages of its class, and its attributes with values that fit them. What
// would ask the user for a file or take the patcher away is left out.
#pragma once

#include <kiv/jbox.h>

#include <random>
#include <vector>

struct Message {
    t_symbol* selector;
    std::vector<t_atom> atoms;
};

using Random = std::mt19937;
inline int32_t below(Random& random, size_t limit) { return int32_t(random() % limit); }
std::vector<t_atom> any_atoms(Random& random, size_t most);

class Vocabulary {
public:
    explicit Vocabulary(t_jbox* b);      // holds for every box of the same kind, also when this one has gone
    Message any(Random& random) const;

    struct Attribute {
        t_symbol* name;
        t_symbol* type;
        int32_t size;
        bool is_of_holder;      // of the box around the object
    };

private:
    void learn_messages(t_object* x);
    void learn_attributes(t_object* x, bool is_of_holder);

    std::vector<const t_messlist*> m_messages;
    std::vector<Attribute> m_attributes;
};
