// The box "coll NAME": messages that are kept under a number or a word. All boxes of one name share them, and a dict can take
// them or fill them. What plays asks it for notes, so it answers at once on any thread: what it holds has a lock of its own.
#include <kiv/coll.h>
#include <kiv/memory.h>
#include <kiv/namesakes.h>
#include <kiv/post.h>
#include <kiv/util.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

namespace {

// An entry without atoms that has this index. The keys of a dict are words, so a word that spells a number is that number.
t_coll_entry index_of(const t_atom& atom)
{
    if (atom.type != ATOM_SYMBOL)
        return { 0, COLL_INDEX_INT, atom_getlong(&atom), nullptr, {} };
    int32_t number = 0;
    const char *word = atom.s->name, *end = word + std::strlen(word);
    if (auto [stop, failure] = std::from_chars(word, end, number); failure == std::errc() && stop == end)
        return { 0, COLL_INDEX_INT, number, nullptr, {} };
    return { 0, COLL_INDEX_SYMBOL, 0, atom.s, {} };
}

// Null when there is no memory for it.
t_coll_entry* new_entry(const t_coll_entry& index, std::span<const t_atom> atoms)
{
    auto* entry = static_cast<t_coll_entry*>(sysmem_newptr(sizeof(t_coll_entry) + atoms.size_bytes()));
    if (!entry)
        return nullptr;
    *entry = index;
    entry->count = int32_t(atoms.size());
    std::copy(atoms.begin(), atoms.end(), entry->atoms);
    return entry;
}

// A copy of all that is kept, in its order: the indices with the number of their atoms, and all atoms one after the other.
struct Messages {
    std::vector<t_coll_entry> indices;
    std::vector<t_atom> atoms;
    bool empty() const { return indices.empty(); }
    bool operator==(const Messages& other) const
    {
        auto same_index = [](auto& a, auto& b) { return a.name == b.name && a.index == b.index && a.count == b.count; };
        auto same_atom = [](auto& a, auto& b) {
            return a.type == b.type && (a.type == ATOM_LONG ? a.l == b.l : a.type == ATOM_FLOAT ? a.f == b.f : a.o == b.o);
        };
        return std::ranges::equal(indices, other.indices, same_index) && std::ranges::equal(atoms, other.atoms, same_atom);
    }
    size_t bytes() const { return indices.size() * sizeof(t_coll_entry) + atoms.size() * sizeof(t_atom); }
};

using SharedMessages = std::shared_ptr<const Messages>;

// It begins as t_coll_data does. Who reads `entries` from outside holds the list's lock, and so no entry goes meanwhile.
struct CollData : kiv::Object {
    explicit CollData(t_symbol* name)
        : name(name)
        , entries(linklist_new())
    {
        linklist_flags(entries, OBJPTR_MEMORY);
    }
    void closed()
    {
        if (name->thing == this)
            name->thing = nullptr;
        object_free(entries);
    }

    // The message that is kept under this index, of which only name and index count; empty when there is none.
    std::vector<t_atom> message_at(const t_coll_entry& index) const
    {
        std::lock_guard lock(m_lock);
        auto found = m_by_index.find({ index.name, index.index });
        if (found == m_by_index.end())
            return {};
        auto* entry = found->second;
        return { entry->atoms, entry->atoms + entry->count };
    }

    // In place of the one that has this index. The entry is owned from here on.
    void store(t_coll_entry* entry)
    {
        std::lock_guard lock(m_lock);
        put(entry);
    }

    void clear()
    {
        std::lock_guard lock(m_lock);
        m_copy.reset();
        m_by_index.clear();
        linklist_clear(entries);
    }

    SharedMessages messages() const
    {
        std::lock_guard lock(m_lock);
        if (auto copy = m_copy.lock())
            return copy;
        std::vector<t_coll_entry*> all(m_by_index.size());
        linklist_makearray(entries, reinterpret_cast<void**>(all.data()), int32_t(all.size()));
        auto copy = std::make_shared<Messages>();
        for (auto* entry : all) {
            copy->indices.push_back({ entry->count, entry->flags, entry->index, entry->name, {} });
            copy->atoms.insert(copy->atoms.end(), entry->atoms, entry->atoms + entry->count);
        }
        m_copy = copy;
        return copy;
    }
    void set_messages(const SharedMessages& kept)
    {
        std::lock_guard lock(m_lock);
        if (m_copy.lock() == kept)
            return;
        m_by_index.clear();
        linklist_clear(entries);
        auto* atoms = kept->atoms.data();
        for (auto& index : kept->indices) {
            if (auto* entry = new_entry(index, { atoms, size_t(index.count) }))
                put(entry);
            atoms += index.count;
        }
        m_copy = kept;
    }

    t_symbol* name;
    t_linklist* entries;

private:
    void put(t_coll_entry* entry)
    {
        m_copy.reset();
        auto& place = m_by_index[{ entry->name, entry->index }];
        if (place)
            linklist_deleteobject(entries, place);
        place = entry;
        linklist_append(entries, entry);
    }

    mutable std::mutex m_lock;      // comes before the list's
    std::map<std::pair<t_symbol*, int32_t>, t_coll_entry*> m_by_index;
    mutable std::weak_ptr<const Messages> m_copy;      // while nothing has changed since
};

class Coll : public kiv::Object {
public:
    static void set_up()
    {
        kiv::Class<CollData>("colldata", sym::nobox);
        kiv::Class<Coll> c("coll");
        c.on<&Coll::store>("store")
            .on<&Coll::store>("list")
            .on<&Coll::take_int>("int")
            .on<&Coll::recall>("symbol")
            .on<&Coll::take_word>("anything")
            .on<&Coll::clear>("clear")
            .raw<&Coll::assist>("assist");
        kiv::keep_shared_contents<s_all, &Coll::messages, &Coll::set_messages>(c);
    }

    static Coll* create(t_symbol*, kiv::Atoms arguments)
    {
        auto* name = arguments.empty() ? sym::empty : atom_getsym(&arguments[0]);
        auto* thing = name == sym::empty ? nullptr : name->thing;
        if (thing && object_class(thing) != kiv::class_of<CollData>) {
            object_error(nullptr, "%s: already in use", name->name);
            return nullptr;
        }
        return kiv::make<Coll>(name);
    }

    explicit Coll(t_symbol* name)
        : m_name(name)
        , m_data(shared_by(name))
        , m_out(outlet_new(this, nullptr))
    {
        s_all.add(this, name);
        if (name != sym::empty)
            name->thing = m_data.get();
    }
    void closed()
    {
        s_all.remove(this);
        if (!s_all.newest(m_name) && m_name->thing == m_data.get())
            m_name->thing = nullptr;
    }

    bool holds(const SharedMessages& kept) { return *messages() == *kept; }

private:
    using Data = std::shared_ptr<CollData>;

    static Data shared_by(t_symbol* name)
    {
        auto* other = s_all.newest(name);
        return other ? other->m_data : Data(kiv::make<CollData>(name), object_free);
    }
    SharedMessages messages() { return m_data->messages(); }
    void set_messages(const SharedMessages& kept) { m_data->set_messages(kept); }

    void store(t_symbol*, kiv::Atoms atoms)
    {
        if (atoms.size() < 2)
            return;
        auto* entry = new_entry(index_of(atoms[0]), atoms.subspan(1));
        if (!entry)
            return object_error(this, "out of memory");
        m_data->store(entry);
    }

    void recall(t_symbol*, kiv::Atoms index)
    {
        auto atoms = index.empty() ? std::vector<t_atom>() : m_data->message_at(index_of(index[0]));
        if (atoms.empty())
            return;
        if (atoms[0].type == ATOM_SYMBOL)
            outlet_anything(m_out, atoms[0].s, int32_t(atoms.size()) - 1, atoms.data() + 1);
        else if (atoms.size() > 1)
            outlet_list(m_out, nullptr, int32_t(atoms.size()), atoms.data());
        else if (atoms[0].type == ATOM_FLOAT)
            outlet_float(m_out, atom_getfloat(&atoms[0]));
        else
            outlet_int(m_out, atom_getlong(&atoms[0]));
    }

    void take_int(int32_t number)
    {
        t_atom index;
        atom_setlong(&index, number);
        recall(nullptr, { &index, 1 });
    }
    void take_word(t_symbol* word, kiv::Atoms)
    {
        t_atom index;
        atom_setsym(&index, word);
        recall(nullptr, { &index, 1 });
    }
    void clear(t_symbol*, kiv::Atoms) { m_data->clear(); }
    void assist(void*, int32_t kind, int32_t, char* text)
    {
        strncpy_zero(text, kind == 1 ? "An index recalls; store INDEX MESSAGE, clear" : "The message of the index", 64);
    }

    static inline kiv::Namesakes<Coll> s_all;

    t_symbol* m_name;
    const Data m_data;
    t_outlet* m_out;
};

}

int kiv_main(void*)
{
    Coll::set_up();
    return 0;
}
