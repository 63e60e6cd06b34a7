// Names under which objects are bound, and those who wait for them.
#include <gtest/gtest.h>
#include <kiv/auxtable.h>
#include <kiv/box.h>
#include <kiv/globalsymbol.h>

#include <string>

#include "support/support.h"

namespace {

std::string heard;

struct Listener : kiv::Object {
    void notify(t_symbol*, t_symbol* message, void*, void* data)
    {
        heard += std::string(message->name).substr(13) + "=" + (data == first ? "first " : data == second ? "second " : "? ");
    }
    static inline void *first, *second;
};
struct Buffer : kiv::Object {
    static Buffer* create() { return kiv::make<Buffer>(); }
};
struct Other : kiv::Object { };

class GlobalSymbols : public testing::Test {
protected:
    GlobalSymbols()
    {
        start_core();
        if (!kiv::class_of<Listener>) {
            kiv::Class<Listener>("test.listener", sym::nobox).raw<&Listener::notify>("notify");
            kiv::Class<Buffer>("Test.Buffer");
            kiv::Class<Other>("test.Buffer_b", sym::nobox);
        }
        x = kiv::make<Listener>();
        Listener::first = kiv::make<Buffer>();
        Listener::second = kiv::make<Buffer>();
        take_heard();
    }
    ~GlobalSymbols()
    {
        for (void* each : { static_cast<void*>(x), Listener::first, Listener::second })
            object_free(each);
    }
    static std::string take_heard() { return std::exchange(heard, {}); }

    static constexpr const char* kind = "Test.Buffer";
    Listener* x;
};

TEST_F(GlobalSymbols, TellWhoComesAndGoes)
{
    auto *first = Listener::first, *second = Listener::second;
    EXPECT_EQ(nullptr, globalsymbol_reference(x, "drums", kind));
    EXPECT_EQ(nullptr, globalsymbol_reference(x, "drums", kind));
    EXPECT_EQ(0, globalsymbol_bind(first, "drums", 0));
    EXPECT_EQ("binding=first ", take_heard());
    auto* late = kiv::make<Listener>();
    EXPECT_EQ(first, globalsymbol_reference(late, "drums", kind));
    object_free(late);
    globalsymbol_bind(second, "drums", 0);
    globalsymbol_unbind(first, "drums", 0);      // has lost the name already
    EXPECT_EQ("binding=second ", take_heard());
    globalsymbol_dereference(x, "drums", kind);
    globalsymbol_notify(second, "drums", gensym("globalsymbol_changed"), second);
    EXPECT_EQ("changed=second ", take_heard());      // one reference is left
    globalsymbol_unbind(second, "drums", 0);
    EXPECT_EQ("unbinding=second ", take_heard());
    globalsymbol_dereference(x, "drums", kind);
    globalsymbol_dereference(x, "drums", kind);
    globalsymbol_bind(second, "drums", 0);
    EXPECT_EQ("", take_heard());
    object_free(second);      // without a word
    Listener::second = nullptr;
    EXPECT_EQ(nullptr, globalsymbol_reference(x, "drums", kind));
    globalsymbol_dereference(x, "drums", kind);
}

TEST_F(GlobalSymbols, BelongToOneClass)
{
    auto* other = kiv::make<Other>();
    globalsymbol_bind(other, "a", 0);
    EXPECT_EQ(nullptr, globalsymbol_reference(x, "a_test.Buffer", "b"));      // not the same name in other words
    EXPECT_EQ(nullptr, globalsymbol_reference(x, "a", kind));
    EXPECT_EQ(other, globalsymbol_reference(x, "a", "test.Buffer_b"));
    EXPECT_EQ(nullptr, globalsymbol_reference(x, "", kind));
    EXPECT_EQ(-1, globalsymbol_bind(other, "", 0));
    globalsymbol_unbind(other, "a", 0);
    object_free(other);
}

TEST_F(GlobalSymbols, BoxClassesAreFoundWhateverTheirCase)
{
    auto* made = auxtable_newobject("test.BUFFER", 0, nullptr);
    EXPECT_EQ(gensym("Test.Buffer"), object_classname(made));
    object_free(made);
    EXPECT_EQ(nullptr, auxtable_newobject("test.nothing", 0, nullptr));
    EXPECT_EQ(object_class(Listener::first), auxtable_checksym(gensym("TEST.BUFFER")));
}

}
