// The box "sflist~ NAME [buffer size]": cues that any number of players share. A player finds it by its name, on any thread.
#include <kiv/deferred.h>
#include <kiv/post.h>
#include <kiv/util.h>

#include "wendle/cue_list.h"

namespace {

class SharedCues : public kiv::Object {
public:
    static void set_up()
    {
        kiv::Class<SharedCues> c("sflist~");
        c.on<kiv::on_main_thread<&SharedCues::open>>("open")
            .on<kiv::on_main_thread<&SharedCues::preload>>("preload")
            .on<kiv::on_main_thread<&SharedCues::clear>>("clear")
            .raw<&SharedCues::assist>("assist");
        CueList::add_messages(c);
    }

    static SharedCues* create(t_symbol* name, kiv::Optional<int32_t> buffer_size)
    {
        int64_t refill_size = refill_factor * rounded_buffer_size(buffer_size);
        if (name->thing)
            object_error(nullptr, "%s: already in use", name->name);
        else if (refill_size > INT32_MAX)
            object_error(nullptr, "out of memory");
        else
            return kiv::make<SharedCues>(name, int32_t(refill_size));
        return nullptr;
    }

    SharedCues(t_symbol* name, int32_t refill_size)
        : cues(this, refill_size)
        , m_name(name)
    {
        bind(this);
    }

    void closed()
    {
        if (m_name->thing == this)
            bind(nullptr);
        cues.close();
    }

    CueList cues;

private:
    void bind(t_object* thing)
    {
        std::lock_guard guard(cue_lock());
        m_name->thing = thing;
    }

    void open(t_symbol*, kiv::Atoms atoms)
    {
        if (auto* file = cues.open(atoms.empty() ? sym::empty : atom_getsym(&atoms[0]), false))
            cues.set_current_file(file);
    }
    void preload(t_symbol*, kiv::Atoms atoms) { cues.preload(atoms); }
    void clear(t_symbol*, kiv::Atoms atoms) { cues.clear(atoms); }
    void assist(void*, int32_t, int32_t, char* text) { strncpy_zero(text, "open, preload, clear", 64); }

    t_symbol* m_name;
};

}

int kiv_main(void*)
{
    SharedCues::set_up();
    return 0;
}
