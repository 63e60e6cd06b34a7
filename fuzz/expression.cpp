// Expressions from anywhere: compiling ends, and what compiles can be evaluated. There is a table "t".
#include <kiv/box.h>
#include <kiv/memory.h>

#include <algorithm>

#include "core/atoms/known_symbols.h"
#include "objects/math/expression.h"
#include "support/support.h"

struct Table : kiv::Object {
    void get_handle(t_handle* h) { *h = integers; }
    void get_size(int32_t* size) { *size = 4; }
    t_handle integers = sysmem_newhandle(4 * sizeof(int32_t));
};

static t_object* make_table()
{
    kiv::Class<Table>("tabledata", sym::nobox).raw<&Table::get_handle>("gettabhandle").raw<&Table::get_size>("getsize");
    return kiv::make<Table>();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    start_core();
    [[maybe_unused]] static auto* table = gensym("t")->thing = make_table();
    Expression e;
    if (e.compile({ reinterpret_cast<const char*>(data), std::min(size, longest_expression) }, nullptr)) {
        e.set_input(0, 3);
        e.set_input(1, 1e30);
        e.evaluate(nullptr);
    }
    posted();
    return 0;
}
