#include "system/time/musical_time.h"

#include <algorithm>
#include <cmath>

#include "core/base/number.h"

Meter::Meter(int32_t numerator, int32_t denominator, double resolution)
    : m_numerator(std::max(numerator, 1))
    , m_beat(resolution * 4 / std::max(denominator, 1))
{
}

// What lies beyond the last whole beat, in whole ticks.
static double whole_units(const Meter& meter, double ticks)
{
    double beat = std::trunc(meter.beat());
    return beat > 0 ? std::fmod(std::trunc(std::abs(ticks)), beat) : 0;
}

// Before 0 the beats of a bar still count upwards, from `first` on.
static BarBeatUnits split(const Meter& meter, double ticks, int32_t first)
{
    double bars = std::trunc(ticks / meter.bar());
    double units = whole_units(meter, ticks);
    if (!(ticks < 0))
        return { to_int(bars) + first, to_int((ticks - bars * meter.bar()) / meter.beat()) + first, units };
    double beats = meter.numerator() + first - (bars * meter.bar() - ticks) / meter.beat();
    return { to_int(bars) - first, to_int(beats), units == 0 ? 0 : meter.beat() - units };
}

BarBeatUnits duration_from_ticks(const Meter& meter, double ticks) { return split(meter, ticks, 0); }
BarBeatUnits position_from_ticks(const Meter& meter, double ticks) { return split(meter, ticks, 1); }

static double ticks_before_zero(const Meter& meter, int32_t whole_bars, const BarBeatUnits& place)
{
    double beats_left = std::max(double(meter.numerator()) - place.beats, 0.0);
    return whole_bars * meter.bar() - beats_left * meter.beat() + place.units;
}

double ticks_from_duration(const Meter& meter, const BarBeatUnits& duration)
{
    if (duration.bars < 0)
        return ticks_before_zero(meter, duration.bars, duration);
    return duration.bars * meter.bar() + duration.beats * meter.beat() + duration.units;
}

// The bar before 0 is -1. A bar or beat 0 is taken for the first.
double ticks_from_position(const Meter& meter, const BarBeatUnits& position)
{
    BarBeatUnits place = { position.bars, position.beats == 0 ? 0 : position.beats - 1, position.units };
    if (position.bars < 0)
        return ticks_before_zero(meter, position.bars + 1, place);
    place.bars = std::max(position.bars - 1, 0);
    return ticks_from_duration(meter, place);
}

// ---- from an origin ------------------------------------------------------------------------------------------------------

static BarBeatUnits position_before_origin(const Meter& meter, double ticks)
{
    auto result = position_from_ticks(meter, std::floor(ticks));
    result.units += ticks - std::floor(ticks);
    return result;
}

BarBeatUnits position_from_ticks(const Meter& meter, const BarOrigin& origin, double ticks)
{
    double distance = ticks - origin.position;
    if (distance < 0)
        return position_before_origin(meter, ticks);
    auto result = duration_from_ticks(meter, distance);
    result.units += distance - std::trunc(distance) + origin.at.units;
    if (result.units >= meter.beat()) {
        result.units -= meter.beat();
        ++result.beats;
    }
    result.beats += origin.at.beats;
    if (result.beats > meter.numerator()) {
        result.beats -= meter.numerator();
        ++result.bars;
    }
    result.bars += origin.at.bars;
    return result;
}

double ticks_from_position(const Meter& meter, const BarOrigin& origin, const BarBeatUnits& position)
{
    auto& from = origin.at;
    BarBeatUnits distance = { position.bars - from.bars, position.beats - from.beats, position.units - from.units };
    if (distance.bars >= 0) {
        if (distance.units < 0) {
            distance.units += meter.beat();
            --distance.beats;
        }
        if (distance.beats < 0) {
            distance.beats += meter.numerator();
            --distance.bars;
        }
        double ticks = ticks_from_duration(meter, distance);
        if (ticks >= 0)
            return origin.position + ticks;
    }
    return ticks_from_position(meter, position);
}

double ticks_to_next(double position, double unit)
{
    if (!(unit > 0))
        return 0;
    double count = position / unit;
    return count == std::trunc(count) ? 0 : (std::trunc(count) + 1) * unit - position;
}
