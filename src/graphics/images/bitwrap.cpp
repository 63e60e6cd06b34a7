#include <kiv/bitwrap.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <vector>

#include "core/base/post.h"

namespace {

constexpr struct {
    t_bitwrap_filter filter;
    double support;
} known_filters[] = {
    { bitwrap_box_filter, 0.5 },
    { bitwrap_triangle_filter, 1 },
    { bitwrap_bell_filter, 1.5 },
    { bitwrap_bspline_filter, 2 },
    { bitwrap_mitchell_filter, 2 },
    { bitwrap_lanczos3_filter, 3 },
    { bitwrap_filter_filter, 1 },
};

using Channels = std::array<double, 4>;

struct Share {
    int32_t index;
    double weight;
};

// The weights with which the pixels of a row or column go into one of a different length.
class Resampling {
public:
    Resampling(int32_t source, int32_t destination, t_bitwrap_filter filter, double support)
        : m_length(source)
        , m_filter(filter)
    {
        // The ends lie upon each other. A single pixel stands for all others, or shows all of them.
        if (destination == 1) {
            m_scale = 1.0 / source;
            m_first = (source - 1) * 0.5;
        } else if (source > 1) {
            m_scale = (destination - 1.0) / (source - 1.0);
            m_step = 1 / m_scale;
        }
        m_shrinking = std::min(m_scale, 1.0);
        m_reach = support / m_shrinking;
    }

    std::vector<Share> shares_of(int32_t destination) const
    {
        std::vector<Share> shares;
        double center = m_first + destination * m_step;
        for (double at = std::ceil(center - m_reach); at <= center + m_reach; at++)
            shares.push_back({ mirrored(at), m_filter((center - at) * m_shrinking) * m_shrinking });
        return shares;
    }

private:
    int32_t mirrored(double at) const
    {
        if (at < 0)
            at = -at;
        else if (at >= m_length)
            at = 2.0 * m_length - at - 1;
        return static_cast<int32_t>(std::clamp(at, 0.0, m_length - 1.0));
    }

    int32_t m_length;
    t_bitwrap_filter m_filter;
    double m_scale = 1;
    double m_first = 0;
    double m_step = 0;
    double m_shrinking;
    double m_reach;
};

uint8_t* pixel(const t_sketch_bitmap& bitmap, int32_t x, int32_t y)
{
    return static_cast<uint8_t*>(bitmap.pixels) + ptrdiff_t(y) * bitmap.rowbytes + ptrdiff_t(x) * 4;
}

template<class Pixel> Channels sum(const std::vector<Share>& shares, Pixel pixel_at)
{
    Channels sum = {};
    for (auto& share : shares) {
        auto* from = pixel_at(share.index);
        for (size_t i = 0; i < sum.size(); i++)
            sum[i] += share.weight * from[i];
    }
    return sum;
}

bool can_be_resampled(const t_sketch_bitmap& a, const t_sketch_bitmap& b)
{
    return a.pixelsize == 4 && b.pixelsize == 4 && a.depth == b.depth && a.pixels && b.pixels
        && std::min({ a.width, a.height, b.width, b.height }) > 0;
}

}

int32_t bitwrap_interp(
    const t_sketch_bitmap* source, const t_sketch_bitmap* destination, t_bitwrap_filter filter, double support) noexcept
{
    for (auto& known : known_filters)
        if (known.filter == filter)
            support = known.support;
    if (!can_be_resampled(*source, *destination) || !filter || !(support > 0 && support < 1000))
        return -1;

    Resampling across(source->width, destination->width, filter, support);
    Resampling down(source->height, destination->height, filter, support);
    std::vector<std::vector<Share>> rows;
    for (int32_t y = 0; y < destination->height; y++)
        rows.push_back(down.shares_of(y));

    std::vector<std::array<float, 4>> column(static_cast<size_t>(source->height));
    for (int32_t x = 0; x < destination->width; x++) {
        auto shares = across.shares_of(x);
        for (int32_t y = 0; y < source->height; y++) {
            auto mean = sum(shares, [&](int32_t from) { return pixel(*source, from, y); });
            std::copy(mean.begin(), mean.end(), column[size_t(y)].begin());
        }
        for (int32_t y = 0; y < destination->height; y++) {
            auto mean = sum(rows[size_t(y)], [&](int32_t from) { return column[size_t(from)].data(); });
            std::transform(mean.begin(), mean.end(), pixel(*destination, x, y),
                [](double channel) { return static_cast<uint8_t>(std::clamp(channel + 0.5, 0.0, 255.0)); });
        }
    }
    return 0;
}

double bitwrap_box_filter(double x) noexcept { return x > -0.5 && x <= 0.5 ? 1 : 0; }
double bitwrap_triangle_filter(double x) noexcept { return std::max(0.0, 1 - std::abs(x)); }

double bitwrap_bell_filter(double x) noexcept
{
    x = std::abs(x);
    if (x < 0.5)
        return 0.75 - x * x;
    return x < 1.5 ? 0.5 * (x - 1.5) * (x - 1.5) : 0;
}

double bitwrap_bspline_filter(double x) noexcept
{
    x = std::abs(x);
    if (x < 1)
        return (0.5 * x - 1) * x * x + 2.0 / 3;
    return x < 2 ? std::pow(2 - x, 3) / 6 : 0;
}

double bitwrap_mitchell_filter(double x) noexcept
{
    x = std::abs(x);
    if (x < 1)
        return ((7 * x - 12) * x * x + 16.0 / 3) / 6;
    return x < 2 ? (((-7.0 / 3 * x + 12) * x - 20) * x + 32.0 / 3) / 6 : 0;
}

double bitwrap_lanczos3_filter(double x) noexcept
{
    auto sinc = [](double t) { return t == 0 ? 1 : std::sin(std::numbers::pi * t) / (std::numbers::pi * t); };
    return std::abs(x) < 3 ? sinc(x) * sinc(x / 3) : 0;
}

double bitwrap_filter_filter(double x) noexcept
{
    x = std::abs(x);
    return x < 1 ? (2 * x - 3) * x * x + 1 : 0;
}

t_bitwrap_filter bitwrap_filter_default() noexcept { return bitwrap_mitchell_filter; }

int32_t bitwrap_wrap_gworld() noexcept
{
    post_bug("bitwrap_wrap_gworld: no longer supported on windows");
    return -1;
}
