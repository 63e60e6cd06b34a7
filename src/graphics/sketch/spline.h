// The curve of a stroke: points of several channels each, and a uniform B-spline through every channel that varies. All such
// channels have the same order; the others keep the value of the first point. Samples are computed when they are asked for.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

class Spline {
public:
    static constexpr int32_t highest_order = 64;

    // The values that the first point starts from; the first `varying` channels vary.
    Spline(std::vector<double> values, size_t varying);

    void add_point();      // a copy of the current values
    bool has_points() const { return !m_points.empty(); }
    void let_vary(size_t first, size_t count);
    bool varies(size_t channel) const { return m_varies[channel]; }

    // Each span has both its ends, so where two meet the same sample occurs twice.
    int64_t sample_count() const;
    double sample(size_t channel, int64_t index) const;

    std::vector<double> current;
    int32_t order = 3;
    int32_t segments = 20;      // of each span
    bool is_closed = false;

private:
    int64_t point_count() const { return int64_t(m_points.size() / current.size()); }
    int64_t span_count() const;
    double evaluate(size_t channel, int64_t span, double fraction) const;

    std::vector<double> m_points;
    std::vector<bool> m_varies;
};
