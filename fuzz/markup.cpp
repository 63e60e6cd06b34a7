// Markup from anywhere: it is laid out and painted, and its links name only tokens that exist.
#include "ui/markup/markup.h"

#include <cstdlib>

#include "support/support.h"
#include "ui/markup/markup_component.h"

static t_hashtab* make_elements()
{
    auto* elements = hashtab_new(0);
    for (auto [name, is_link] : { std::pair("o", 1), { "m", 0 } })
        hashtab_storeflags(elements, gensym(name), markup_newrun(nullptr, gensym(name), gensym("object %s %n"), is_link, 1, 1, 1),
            OBJPTR_MEMORY);
    return elements;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    start_core();
    static auto* elements = make_elements();
    MarkupComponent component(nullptr, size % 2 == 0);
    component.setSize(120, 80);
    markup_setjustification(component, int32_t(size % 3));
    markup_layout(&component, { reinterpret_cast<const char*>(data), size }, { .face = gensym("Arial"), .size = 12 }, elements);
    component.createComponentSnapshot(component.getLocalBounds());
    auto& hypertext = component.getHypertext();
    for (auto& link : hypertext.getLinks())
        if (link.firstToken < 0 || link.lastToken >= hypertext.getTextLayout().size())
            std::abort();
    posted();
    return 0;
}
