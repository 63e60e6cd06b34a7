#include "core/plugins/prastle.h"

#include "core/atoms/known_symbols.h"

PrastleFunctions prastle;

bool prastle_linkfunctions()
{
    constexpr struct {
        const char* name;
        t_method PrastleFunctions::*place;
    } functions[] = {
        { "exp_prastle_object_method", &PrastleFunctions::object_method },
        { "exp_prastle_object_getmethod", &PrastleFunctions::object_getmethod },
        { "exp_prastle_object_findregistered", &PrastleFunctions::object_findregistered },
        { "exp_kiv_prastle_obex_prastleob_get", &PrastleFunctions::obex_prastleob_get },
        { "exp_kiv_prastle_method_is_attr", &PrastleFunctions::method_is_attr },
        { "exp_kiv_prastle_method_is_undocumented", &PrastleFunctions::method_is_undocumented },
        { "exp_kiv_prastle_method_is_groupreference", &PrastleFunctions::method_is_groupreference },
        { "exp_kiv_prastle_obex_attrlist_get", &PrastleFunctions::obex_attrlist_get },
        { "exp_prastle_mop_ioproc_tosym", &PrastleFunctions::mop_ioproc_tosym },
        { "exp_kiv_prastle_classex_get", &PrastleFunctions::classex_get },
        { "exp_kiv_defer_method", &PrastleFunctions::defer_method },
        { "exp_kiv_prastle_usurp_method", &PrastleFunctions::usurp_method },
    };
    static std::atomic<bool> are_linked;
    if (are_linked.load(std::memory_order_acquire))
        return true;
    if (!sym::prastle->thing)
        return false;
    PrastleFunctions found;
    for (auto [function, place] : functions)
        if (!(found.*place = zgetfn(sym::prastle->thing, gensym(function))))
            return false;
    prastle = found;      // two threads that come here at once store the same
    are_linked.store(true, std::memory_order_release);
    return true;
}
