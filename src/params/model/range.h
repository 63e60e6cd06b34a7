// The arithmetic of a numeric parameter. A linear value is what a host automates; the curved value, after the exponent, is
// what the box holds. No result is NaN: an empty range has only its low end.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

struct ParameterRange {
    double low = 0;
    double high = 127;
    double exponent = 1;
    int32_t steps = 0;
    bool is_whole = false;

    bool is_empty() const { return !(high > low); }
    double clip(double value) const { return is_empty() || !(value > low) ? low : std::min(value, high); }

    // Clips, and moves to the nearest step.
    double constrain(double value) const
    {
        if (steps <= 1 || is_empty())
            return clip(value);
        double step = (high - low) / (steps - 1);
        return low + std::round((clip(value) - low) / step) * step;
    }

    double quantise(double value) const { return rounded(constrain(value)); }
    double fraction(double value) const { return is_empty() ? 0 : (value - low) / (high - low); }
    double curved(double linear) const { return raised(linear, power()); }
    double linear(double curved) const { return raised(curved, 1 / power()); }
    double to_normalised(double curved) const { return fraction(linear(curved)); }
    double from_normalised(double part) const { return rounded(curved(low + std::clamp(part, 0.0, 1.0) * (high - low))); }

private:
    double rounded(double value) const { return is_whole ? std::round(value) : value; }
    double power() const { return std::isfinite(exponent) && exponent > 0 ? exponent : 1; }
    double raised(double value, double to) const
    {
        return to == 1 || is_empty() ? clip(value) : low + std::pow(fraction(clip(value)), to) * (high - low);
    }
};
