// Tarjan's search for strongly connected components, with its path on the heap since a chain may be deeper than the stack.
#include "order.h"

#include <algorithm>
#include <limits>

namespace {

class Search {
public:
    explicit Search(const std::vector<std::vector<int32_t>>& feeders)
        : m_feeders(feeders)
        , m_lowest(feeders.size(), unseen)
    {
    }

    Order run()
    {
        for (int32_t box = 0; box < int32_t(m_feeders.size()); ++box) {
            if (m_lowest[box] == unseen)
                enter(box);
            while (!m_path.empty())
                step();
        }
        return std::move(m_order);
    }

private:
    static constexpr int32_t unseen = -1, placed = std::numeric_limits<int32_t>::max();

    struct Visit {
        int32_t box;
        int32_t depth;      // the box's index in m_waiting
        size_t next_feeder = 0;
    };

    void enter(int32_t box)
    {
        m_lowest[box] = int32_t(m_waiting.size());
        m_path.push_back({ box, m_lowest[box] });
        m_waiting.push_back(box);
    }

    void step()
    {
        auto& visit = m_path.back();
        auto& feeders = m_feeders[visit.box];
        if (visit.next_feeder == feeders.size()) {
            if (m_lowest[visit.box] == visit.depth)
                place(visit.box, visit.depth);
            m_path.pop_back();
        } else if (int32_t feeder = feeders[visit.next_feeder]; m_lowest[feeder] == unseen) {
            enter(feeder);
        } else {
            m_lowest[visit.box] = std::min(m_lowest[visit.box], m_lowest[feeder]);
            ++visit.next_feeder;
        }
    }

    // Places a box together with those that wait behind it, which form a loop with it.
    void place(int32_t box, int32_t depth)
    {
        auto first = m_waiting.begin() + depth;
        if (m_waiting.back() != box || std::ranges::count(m_feeders[box], box) > 0)
            m_order.loops.emplace_back(first, m_waiting.end());
        else
            m_order.sequence.push_back(box);
        std::for_each(first, m_waiting.end(), [&](int32_t each) { m_lowest[each] = placed; });
        m_waiting.erase(first, m_waiting.end());
    }

    const std::vector<std::vector<int32_t>>& m_feeders;
    std::vector<int32_t> m_lowest;      // the least depth that can be reached from each box
    std::vector<int32_t> m_waiting;
    std::vector<Visit> m_path;
    Order m_order;
};

}

Order find_order(const std::vector<std::vector<int32_t>>& feeders) { return Search(feeders).run(); }
