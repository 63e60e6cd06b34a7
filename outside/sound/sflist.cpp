// The box "sflist~ NAME [buffer size]": cues that any number of players share, and all boxes of one name. A player finds the newest
// of these by its name, on any thread.
#include <kiv/deferred.h>
#include <kiv/namesakes.h>
#include <kiv/post.h>
#include <kiv/util.h>

#include <memory>
#include <vector>

#include "wendle/cue_list.h"

namespace {

using Cues = std::shared_ptr<CueList>;

class SharedCues : public kiv::Object {
public:
    static void set_up()
    {
        kiv::Class<SharedCues> c("sflist~");
        c.on<kiv::asks_for_file<&SharedCues::open>>("open")
            .on<kiv::on_main_thread<&SharedCues::preload>>("preload")
            .on<kiv::on_main_thread<&SharedCues::clear>>("clear")
            .raw<&SharedCues::assist>("assist");
        CueList::add_messages(c);
        kiv::keep_shared_contents<s_all, &SharedCues::state, &SharedCues::set_state>(c);
    }

    static SharedCues* create(t_symbol* name, kiv::Optional<int32_t> buffer_size)
    {
        int64_t refill_size = refill_factor * rounded_buffer_size(buffer_size);
        if (name->thing && object_class(name->thing) != kiv::class_of<SharedCues>)
            object_error(nullptr, "%s: already in use", name->name);
        else if (refill_size > INT32_MAX)
            object_error(nullptr, "out of memory");
        else
            return kiv::make<SharedCues>(name, int32_t(refill_size));
        return nullptr;
    }

    SharedCues(t_symbol* name, int32_t refill_size)
        : m_name(name)
    {
        auto* other = s_all.newest(name);
        s_all.add(this, name);
        speak_for(other ? other->cues : Cues(new CueList(this, refill_size), end));
    }

    void closed()
    {
        s_all.remove(this);
        if (auto* next = s_all.newest(m_name))
            next->speak_for(cues);
        else
            bind(nullptr);
        cues.reset();
    }

    bool holds(const KeptCues& kept) { return state().is_like(kept); }

    Cues cues;

private:
    static void end(CueList* list)
    {
        list->close();
        delete list;
    }

    void bind(t_object* thing)
    {
        std::lock_guard guard(cue_lock());
        if (m_name != sym::empty)
            m_name->thing = thing;
    }
    void speak_for(Cues shared)
    {
        shared->set_owner(this);
        {
            std::lock_guard guard(cue_lock());
            cues.swap(shared);
        }
        bind(this);
    }

    KeptCues state() { return cues->state(); }
    void set_state(const KeptCues& former) { cues->begin_with(former); }

    // The list finds its open files by their names. Once boxes share it, another document may have opened one of the same name, so the
    // file is named with its folder.
    t_symbol* file_meant(t_symbol* name)
    {
        char found[2048], full_name[2048];
        t_pathid path;
        uint32_t type;
        strncpy_zero(found, name->name, sizeof found);
        bool is_found = s_all.newest(m_name, this) && name != sym::empty
            && locatefile_extended(found, &path, &type, nullptr, 0) == 0
            && path_toabsolutesystempath(path, found, full_name) == 0;
        return is_found ? gensym(full_name) : name;
    }

    void open(t_symbol*, kiv::Atoms atoms)
    {
        if (auto* file = cues->open(atoms.empty() ? sym::empty : file_meant(atom_getsym(&atoms[0])), false))
            cues->set_current_file(file);
    }
    void preload(t_symbol*, kiv::Atoms atoms)
    {
        std::vector<t_atom> words(atoms.begin(), atoms.end());
        if (words.size() > 1 && words[1].type == ATOM_SYMBOL)
            words[1].s = file_meant(words[1].s);
        cues->preload(words);
    }
    void clear(t_symbol*, kiv::Atoms atoms) { cues->clear(atoms); }
    void assist(void*, int32_t, int32_t, char* text) { strncpy_zero(text, "open, preload, clear", 64); }

    static inline kiv::Namesakes<SharedCues> s_all;

    t_symbol* m_name;
};

}

int kiv_main(void*)
{
    SharedCues::set_up();
    return 0;
}
