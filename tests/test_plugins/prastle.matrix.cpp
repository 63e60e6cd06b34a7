// A stand-in for the video extension: whoever makes one of its objects finds another one under the name "prastle".
#include <kiv/box.h>
#include <kiv/post.h>

struct Extension : kiv::Object {
    void hear(t_symbol* selector, kiv::Atoms atoms) { post("the extension hears %s with %d", selector->name, int(atoms.size())); }
};

struct Matrix : kiv::Object {
    static Matrix* create() { return kiv::make<Matrix>(); }
};

int kiv_main(void*)
{
    kiv::Class<Extension>("prastleobject", sym::nobox).on<&Extension::hear>("anything");
    gensym("prastle")->thing = kiv::make<Extension>();
    kiv::Class<Matrix>("prastle.matrix");
    return 0;
}
