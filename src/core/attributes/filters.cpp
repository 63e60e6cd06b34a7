// Filters: objects that see an attribute's values on their way in or out, and change them in place.
#include <kiv/convenience.h>

#include "core/atoms/atom.h"
#include "core/attributes/attribute.h"

static constexpr int32_t most_filtered = 256;      // atoms beyond are dropped

static void filter(t_object* filter, int32_t argc, t_atom* argv, void* x, t_attribute* a)
{
    object_method(filter, sym::filter, sym::filter, argc, argv, x, a);
}

int32_t get_filtered(void* x, t_attribute* a, int32_t* argc, t_atom** argv)
{
    if (!a || !a->get_filter)
        return -2;
    int32_t result = a->getter(x, a, argc, argv);
    filter(a->get_filter, *argv ? *argc : 0, *argv, x, a);      // a getter that fails may leave no atoms
    return result;
}

int32_t set_filtered(void* x, t_attribute* a, int32_t argc, t_atom* argv)
{
    if (!a || !a->set_filter)
        return -2;
    AtomList atoms(std::min(argc, most_filtered), argv);
    filter(a->set_filter, atoms.size(), atoms.data(), x, a);
    return a->setter(x, a, atoms.size(), atoms.data());
}

namespace {

class FunctionFilter : public kiv::Object {
public:
    static FunctionFilter* create(t_attribute_filter function) { return kiv::make<FunctionFilter>(function); }
    explicit FunctionFilter(t_attribute_filter function)
        : m_function(function)
    {
    }

    static void set_up()
    {
        kiv::Class<FunctionFilter>("attr_filter_proc", sym::nobox)
            .raw<&FunctionFilter::filter>("filter")
            .raw<&FunctionFilter::set_function>("setproc")
            .raw<&FunctionFilter::function>("getproc")
            .raw<clone_object<FunctionFilter>>("object_clone");
    }

private:
    int32_t filter(t_symbol*, int32_t argc, t_atom* argv, void* x, t_attribute* a)
    {
        return m_function && x && a ? m_function(x, a, argc, argv) : -2;
    }
    void set_function(t_attribute_filter function) { m_function = function; }
    t_attribute_filter function() { return m_function; }

    t_attribute_filter m_function;
};

struct ClipFilter : kiv::Object {
    static ClipFilter* create() { return kiv::make<ClipFilter>(); }
    static void set_up()
    {
        kiv::Class<ClipFilter>("attr_filter_clip", sym::nobox)
            .raw<&ClipFilter::filter>("filter")
            .raw<clone_object<ClipFilter>>("object_clone")
            .attribute<&ClipFilter::type>("type")
            .attribute<&ClipFilter::scale>("scale")
            .attribute<&ClipFilter::min>("min")
            .attribute<&ClipFilter::max>("max")
            .attribute<&ClipFilter::use_scale>("usescale")
            .attribute<&ClipFilter::use_min>("usemin")
            .attribute<&ClipFilter::use_max>("usemax");
    }

    int32_t filter(t_symbol*, int32_t argc, t_atom* argv, void*, t_attribute*)
    {
        auto element = element_of(type);
        bool is_integer = element == Element::CHAR || element == Element::LONG;
        if (!is_integer && element != Element::FLOAT32 && element != Element::FLOAT64)
            return 0;
        for (int32_t i = 0; i < argc; ++i)
            argv[i] = is_integer ? as_atom(to_int(clipped(argv[i]))) : as_atom(clipped(argv[i]));
        return 0;
    }

    double clipped(const t_atom& a) const
    {
        double value = a.type == ATOM_LONG ? double(a.l) : atom_getfloat(&a);      // a float can't hold every integer
        if (use_scale)
            value *= scale;
        if (use_min && !(value >= min))      // or NaN
            value = min;
        if (use_max && !(value <= max))
            value = max;
        return value;
    }

    t_symbol* type = sym::float64;
    double scale = 1;
    double min = 0;
    double max = 1;
    char use_scale = 0;
    char use_min = 1;
    char use_max = 1;
};

ClipFilter* clip_filter_for(t_attribute* a, double min, double max, int32_t use_min, int32_t use_max)
{
    auto* filter = a ? kiv::make<ClipFilter>() : nullptr;
    if (!filter)
        return nullptr;
    filter->type = a->type;
    filter->min = min;
    filter->max = max;
    filter->use_min = use_min != 0;
    filter->use_max = use_max != 0;
    return filter;
}

ClipFilter* scale_filter_for(t_attribute* a, double scale, double min, double max, int32_t use_min, int32_t use_max)
{
    auto* filter = clip_filter_for(a, min, max, use_min, use_max);
    if (!filter)
        return nullptr;
    filter->scale = scale;
    filter->use_scale = 1;
    return filter;
}

// An attribute leaves the filter that it had before to whoever made it.
int32_t install(t_attribute* a, t_object* t_attribute::*place, t_object* filter)
{
    if (!a || !filter)
        return -1;
    a->*place = filter;
    return 0;
}

}

void make_filter_classes()
{
    ClipFilter::set_up();
    FunctionFilter::set_up();
}

void* attr_filter_proc_new(t_attribute_filter function) noexcept { return kiv::make<FunctionFilter>(function); }
void* attr_filter_clip_new() noexcept { return kiv::make<ClipFilter>(); }

int32_t attr_addfilterset_proc(t_attribute* a, t_attribute_filter function) noexcept
{
    return install(a, &t_attribute::set_filter, a ? kiv::make<FunctionFilter>(function) : nullptr);
}

int32_t attr_addfilterget_proc(t_attribute* a, t_attribute_filter function) noexcept
{
    return install(a, &t_attribute::get_filter, a ? kiv::make<FunctionFilter>(function) : nullptr);
}

int32_t attr_addfilterset_clip(t_attribute* a, double min, double max, int32_t use_min, int32_t use_max) noexcept
{
    return install(a, &t_attribute::set_filter, clip_filter_for(a, min, max, use_min, use_max));
}

int32_t attr_addfilterget_clip(t_attribute* a, double min, double max, int32_t use_min, int32_t use_max) noexcept
{
    return install(a, &t_attribute::get_filter, clip_filter_for(a, min, max, use_min, use_max));
}

int32_t attr_addfilterset_clip_scale(
    t_attribute* a, double scale, double min, double max, int32_t use_min, int32_t use_max) noexcept
{
    return install(a, &t_attribute::set_filter, scale_filter_for(a, scale, min, max, use_min, use_max));
}

int32_t attr_addfilterget_clip_scale(
    t_attribute* a, double scale, double min, double max, int32_t use_min, int32_t use_max) noexcept
{
    return install(a, &t_attribute::get_filter, scale_filter_for(a, scale, min, max, use_min, use_max));
}

int32_t attr_addfilter_clip(t_attribute* a, double min, double max, int32_t use_min, int32_t use_max) noexcept
{
    return attr_addfilterset_clip(a, min, max, use_min, use_max);
}

int32_t attr_addfilter_clip_scale(t_attribute* a, double scale, double min, double max, int32_t use_min, int32_t use_max) noexcept
{
    if (int32_t error = attr_addfilterset_clip_scale(a, scale, min, max, use_min, use_max))
        return error;
    return attr_addfilterget_clip_scale(a, 1 / scale, 0, 0, 0, 0);
}
