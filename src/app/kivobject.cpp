#include "app/kivobject.h"

#include <kiv/box.h>
#include <kiv/queue.h>
#include <kiv/thread.h>

#include "core/post.h"
#include "core/symbols.h"
#include "files/preferences.h"

namespace {

class KivObject : public kiv::Object {
public:
    void quit(t_symbol*, kiv::Atoms)
    {
        if (systhread_ismainthread())
            kiv_requestquit();
        else
            defer_low(this, [](void*, t_symbol*, int32_t, t_atom*) { kiv_requestquit(); }, nullptr, 0, nullptr);
    }
    void mirror(int32_t flag) { is_console_mirrored = flag != 0; }

    int32_t eventinterval = 2;
};

}

void kiv_requestquit()
{
    if (auto* application = sym::kivapplication->thing)
        object_method(application, sym::quit, 1);
}

void kiv_initclass()
{
    kiv::Class<KivObject>("kiv", sym::nobox)
        .on<&KivObject::quit>("quit")
        .on<&KivObject::mirror>("setmirrortoconsole")
        .attribute<&KivObject::eventinterval>("eventinterval");
    preferences_definecore(kiv::class_of<KivObject>);
    sym::kiv->thing = kiv::make<KivObject>();
}
