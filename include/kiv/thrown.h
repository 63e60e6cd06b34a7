// What becomes of an exception that leaves a method: the program ends, and its last line names the class and what was thrown.
#pragma once

#include <kiv/api.h>

KIV_BEGIN
// Ends the program. The text says what was thrown.
void method_threw(const t_symbol* class_name, const char* text) noexcept __attribute__((noreturn));
KIV_END

#ifdef __cpp_exceptions
#include <exception>

namespace kiv {

// Called where the exception was caught. It stands by itself, so that methods stay short.
[[noreturn, gnu::cold, gnu::noinline]] inline void end_after_exception(const t_symbol* class_name) noexcept
{
    try {
        throw;
    } catch (const std::exception& e) {
        method_threw(class_name, e.what());
    } catch (const char* text) {
        method_threw(class_name, text);
    } catch (...) {
        method_threw(class_name, "something that is no std::exception");
    }
}

// Calls code that must not throw. `whose` answers the name of its class, and is only asked when it did.
template<class Whose, class Call> [[gnu::always_inline]] inline decltype(auto) call_watched(Whose whose, Call call)
{
    try {
        return call();
    } catch (...) {
        end_after_exception(whose());
    }
}

}
#else
namespace kiv {
template<class Whose, class Call> inline decltype(auto) call_watched(Whose, Call call) { return call(); }
}
#endif
