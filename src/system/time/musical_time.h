// Bars, beats and units against ticks: plain arithmetic that knows no transport. A duration counts bars and beats from 0; a
// position counts them from 1, and from where the transport last restarted its count; before that place it counts from the
// start of the piece. There the same bar and beat can stand for two places, of which the later one is found.
#pragma once

#include <cstdint>

struct BarBeatUnits {
    int32_t bars;
    int32_t beats;
    double units;
};

// A time signature with the number of ticks in a quarter note. Numbers below 1 count as 1.
class Meter {
public:
    Meter(int32_t numerator, int32_t denominator, double resolution);

    int32_t numerator() const { return m_numerator; }
    double beat() const { return m_beat; }      // both in ticks
    double bar() const { return m_numerator * m_beat; }

private:
    int32_t m_numerator;
    double m_beat;
};

// Where bars are counted from, in ticks, and what is counted there.
struct BarOrigin {
    double position = 0;
    BarBeatUnits at = { 1, 1, 0 };
};

BarBeatUnits duration_from_ticks(const Meter& meter, double ticks);
double ticks_from_duration(const Meter& meter, const BarBeatUnits& duration);

BarBeatUnits position_from_ticks(const Meter& meter, double ticks);
double ticks_from_position(const Meter& meter, const BarBeatUnits& position);

BarBeatUnits position_from_ticks(const Meter& meter, const BarOrigin& origin, double ticks);
double ticks_from_position(const Meter& meter, const BarOrigin& origin, const BarBeatUnits& position);

double ticks_to_next(double position, double unit);      // until the next multiple of the unit; 0 on one, and for no unit
