#include "graphics/sketch/spline.h"

#include <algorithm>

Spline::Spline(std::vector<double> values, size_t varying)
    : current(std::move(values))
    , m_varies(current.size())
{
    let_vary(0, varying);
}

void Spline::add_point() { m_points.insert(m_points.end(), current.begin(), current.end()); }
void Spline::let_vary(size_t first, size_t count) { std::fill_n(m_varies.begin() + ptrdiff_t(first), count, true); }

int64_t Spline::span_count() const
{
    if (point_count() < 2)
        return 0;
    return is_closed ? point_count() : point_count() - 1;
}

int64_t Spline::sample_count() const { return span_count() * (int64_t(segments) + 1); }

double Spline::sample(size_t channel, int64_t index) const
{
    if (!varies(channel))
        return m_points[channel];
    int64_t span = index / (int64_t(segments) + 1), step = index % (int64_t(segments) + 1);
    // Where two spans meet, both samples come from the earlier one. A difference in their rounding would give a ribbon a
    // direction of its own there.
    if (step == 0 && order > 1 && (span > 0 || is_closed))
        return evaluate(channel, (span > 0 ? span : span_count()) - 1, 1);
    return evaluate(channel, span, double(step) / segments);
}

// De Boor's algorithm. The knots are the whole numbers; an open spline has its first and last ones repeated, and its last point.
double Spline::evaluate(size_t channel, int64_t span, double fraction) const
{
    int64_t last = point_count() - 1;
    auto knot = [&](int64_t at) { return double(is_closed ? at : std::clamp<int64_t>(at, 0, last)); };
    double values[highest_order];
    for (int64_t i = 0; i < order; i++) {
        int64_t point = is_closed ? (span + i) % point_count() : std::min(span + i, last);
        values[i] = m_points[size_t(point) * current.size() + channel];
    }
    for (int64_t level = 1; level < order; level++)
        for (int64_t i = order - 1; i >= level; i--) {
            double from = knot(span + i - order + 1), to = knot(span + i - level + 1);
            values[i] = values[i - 1] + (double(span) + fraction - from) / (to - from) * (values[i] - values[i - 1]);
        }
    return values[order - 1];
}
