#include <kiv/post.h>

#include <algorithm>
#include <cmath>

#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/object/object_range.h"
#include "system/time/transport.h"

static t_class* source_class;
static t_itm_clocksource* internal_source;
static t_hashtab* sources;      // by name; it owns none

// ---- the internal source: the transport itself ---------------------------------------------------------------------------

static void internal_ticks(t_itm_clocksource*, t_itm* x, double* ticks)
{
    Locked lock(transport_region);
    *ticks = x->anchor.position;
    if (x->is_running)
        *ticks += (transport_now(x) - x->anchor.time) * x->anchor.ticks_per_ms;
}

static int32_t internal_state(t_itm_clocksource*, t_itm* x) { return x->is_running; }

static void internal_tempo(t_itm_clocksource*, t_itm* x, double* tempo)
{
    Locked lock(transport_region);
    *tempo = x->tempo;
}

static void internal_signature(t_itm_clocksource*, t_itm* x, int32_t* numerator, int32_t* denominator)
{
    Locked lock(transport_region);
    *numerator = x->numerator;
    *denominator = x->denominator;
}

static void internal_sample_rate(t_itm_clocksource*, t_itm*, double* samples_per_second)
{
    if (auto* engine = sym::dsp->thing; is_object(engine))
        object_method(engine, sym::getsr, samples_per_second);
}

// ---- others --------------------------------------------------------------------------------------------------------------

// Until its provider puts functions of its own in, a source stands still.
static t_itm_clocksource* make_source(t_symbol* name)
{
    auto* source = reinterpret_cast<t_itm_clocksource*>(object_alloc(source_class));
    if (!source)
        return nullptr;
    source->cs_getticks = [](t_itm_clocksource*, t_itm*, double* ticks) { *ticks = 0; };
    source->cs_getstate = [](t_itm_clocksource*, t_itm*) { return 0; };
    source->name = name;
    source->cs_gettempo = [](t_itm_clocksource*, t_itm*, double* tempo) { *tempo = 127; };
    source->cs_gettimesig = [](t_itm_clocksource*, t_itm*, int32_t* numerator, int32_t* denominator) {
        *numerator = *denominator = 4;
    };
    object_register(sym::nobox, symbol_unique(), source);
    hashtab_storeflags(sources, name, source, OBJPTR_DATA);
    return source;
}

static void free_source(t_itm_clocksource* source) { hashtab_chuckkey(sources, source->name); }

t_itm_clocksource* itm_clocksource_getnamed(t_symbol* name, int32_t create) noexcept
{
    if (!name)
        return nullptr;
    t_itm_clocksource* source = nullptr;
    hashtab_lookup(sources, name, &source);
    return source || !create ? source : make_source(name);
}

int32_t itm_getclocksources(int32_t* count, t_symbol*** names) noexcept { return hashtab_getkeys(sources, count, names); }

t_itm_clocksource* find_source(t_symbol* name)
{
    if (!name || name == sym::empty || name == sym::default_)
        return internal_source;
    auto* source = itm_clocksource_getnamed(name, 1);
    return source ? source : internal_source;
}

t_itm_clocksource* source_of(const t_itm* x)
{
    auto* source = x->source.load(std::memory_order_relaxed);
    return is_object(source) ? source : internal_source;
}

bool has_internal_source(const t_itm* x) { return source_of(x) == internal_source; }

void set_up_clock_sources()
{
    source_class =
        class_new("itm_clocksource", nullptr, reinterpret_cast<t_method>(free_source), sizeof(t_itm_clocksource), nullptr, 0);
    sources = hashtab_new(0);
    internal_source = make_source(sym::internal);
    internal_source->cs_getticks = internal_ticks;
    internal_source->cs_getstate = internal_state;
    internal_source->cs_gettempo = internal_tempo;
    internal_source->cs_gettimesig = internal_signature;
    internal_source->cs_getsr = internal_sample_rate;
}
