// Expressions from anywhere: compiling ends, and what compiles can be evaluated.
#include <algorithm>

#include "objects/math/expression.h"
#include "support/support.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    start_core();
    Expression e;
    if (e.compile({ reinterpret_cast<const char*>(data), std::min(size, longest_expression) }, nullptr)) {
        e.set_input(0, 3);
        e.set_input(1, 1e30);
        e.evaluate(nullptr);
    }
    posted();
    return 0;
}
