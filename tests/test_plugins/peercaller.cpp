// A plug-in that calls its twin in another process.
#include <kiv/box.h>
#include <kiv/dictionary.h>
#include <kiv/plugin.h>
#include <kiv/post.h>
#include <kiv/remote.h>
#include <kiv/thread.h>
#include <unistd.h>

#include <string>

class PeerCaller : public kiv::Object {
public:
    static PeerCaller* create() { return kiv::make<PeerCaller>(); }
    static void set_up()
    {
        kiv::Class<PeerCaller>("peercaller", sym::nobox).on<&PeerCaller::call>("call").on<&PeerCaller::describe>("describe");
    }

private:
    // Takes a URL and the name of a file. Waits until the file is there, then answers what the peer's twin describes.
    int32_t call(t_symbol*, kiv::Atoms atoms, t_atom* result)
    {
        cpost("calling\n");
        while (access(atom_getsym(&atoms[1])->name, F_OK) != 0)
            systhread_sleep(5);
        auto* twin =
            remote_object_new_typed(atom_getsym(&atoms[0])->name, sym::nobox, gensym("peercaller"), 0, nullptr, 0, nullptr);
        int32_t error = remote_object_method_typed(twin, gensym("describe"), 0, nullptr, result, 0, nullptr);
        object_free(twin);
        return error;
    }

    // A dictionary with the process's id, padded by as many bytes as the first atom says.
    int32_t describe(t_symbol*, kiv::Atoms atoms, t_atom* result)
    {
        auto* d = dictionary_new();
        dictionary_appendlong(d, gensym("process"), getpid());
        if (!atoms.empty())
            dictionary_appendstring(d, gensym("padding"), std::string(size_t(atom_getlong(&atoms[0])), 'p').c_str());
        return atom_setobj(result, d);
    }
};

int kiv_main(void*)
{
    PeerCaller::set_up();
    return 0;
}
