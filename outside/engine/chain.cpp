// Building the chain from the signal boxes and their cords. Every outlet has a vector of its own, which the inlets that it
// feeds read directly; only an inlet with several cords needs another, for their sum.
#include "chain.h"

#include <kiv/cords.h>
#include <kiv/jpatchline.h>
#include <kiv/post.h>

#include <algorithm>
#include <cstdarg>
#include <utility>

#include "order.h"
#include "signal_box.h"

namespace {

bool is_signal_outlet(t_outlet* o) { return jpatchline_outlet_resolvetype(o) == sym::signal; }

int16_t as_count(size_t cords) { return int16_t(std::min<size_t>(cords, INT16_MAX)); }

// The arguments are the length, the sum's vector, the number of sources and their vectors.
t_word* add_up(t_word* w)
{
    t_word n = w[1], count = w[3];
    auto* sum = reinterpret_cast<float*>(w[2]);
    std::copy_n(reinterpret_cast<const float*>(w[4]), n, sum);
    for (t_word source = 1; source < count; ++source) {
        auto* samples = reinterpret_cast<const float*>(w[4 + source]);
        for (t_word i = 0; i < n; ++i)
            sum[i] += samples[i];
    }
    return w + 4 + count;
}

t_word* write_silence(t_word* w)
{
    reinterpret_cast<Vectors*>(w[0])->clear();
    return w + 1;
}

}

class ChainBuilder {
public:
    static inline ChainBuilder* active = nullptr;      // the builder that is sending "dsp"

    ChainBuilder(int32_t vector_size, double rate)
        : m_size(vector_size)
        , m_rate(float(rate))
    {
        m_zeros = new_vector();
    }

    std::unique_ptr<Chain> build()
    {
        list_boxes();
        for (int32_t box = 0; box < int32_t(m_nodes.size()); ++box)
            follow_cords(box);
        auto order = find_order(m_feeders);
        leave_out(order.loops);
        m_chain->m_members.reserve(order.sequence.size());
        for (int32_t box : order.sequence)
            add_box(m_nodes[box]);
        for (size_t i = 0; i < m_chain->m_steps.size(); ++i)
            m_chain->m_steps[i].words = &m_chain->m_words[m_word_places[i]];
        for (auto& node : m_nodes)
            if (!node.box->object)      // a "dsp" method has freed it
                m_chain->silence(node.object);
        return std::move(m_chain);
    }

    void add_step(t_perform routine, int32_t count, const t_word* arguments)
    {
        auto& words = m_chain->m_words;
        m_chain->m_steps.push_back({ routine, nullptr });
        m_word_places.push_back(words.size());
        words.push_back(reinterpret_cast<t_word>(m_outputs));
        words.insert(words.end(), arguments, arguments + count);
    }

private:
    struct Node {
        std::shared_ptr<SignalBox> box;
        t_dspobject* object;
        size_t first_inlet;           // in m_cords
        size_t first_outlet = 0;      // in m_outlet_cords
        int32_t outlets = 0;
        bool has_relay_loop = false;      // its signal runs in a circle of patchers' inlets and outlets
        bool is_left_out = false;
    };
    struct Port {
        int32_t box, index;
    };

    void list_boxes()
    {
        m_nodes.reserve(signal_boxes().size());
        m_inlets.reserve(signal_boxes().size());
        size_t inlet_count = 0;
        for (auto& box : signal_boxes()) {
            for (size_t i = 0; i < box->inlets.size(); ++i)
                m_inlets[box->inlets[i]] = { int32_t(m_nodes.size()), int32_t(i) };
            m_nodes.push_back({ box, box->object, inlet_count });
            inlet_count += box->inlets.size();
        }
        m_cords.resize(inlet_count);
        m_feeders.resize(m_nodes.size());
    }

    void follow_cords(int32_t box)
    {
        auto& node = m_nodes[box];
        node.first_outlet = m_outlet_cords.size();
        for (int32_t i = 0; auto* o = outlet_nth(node.object, i); ++i) {
            if (!is_signal_outlet(o))
                continue;
            m_source = { box, node.outlets++ };
            m_outlet_cords.push_back(0);
            auto add = [](void* builder, t_object* receiver) { static_cast<ChainBuilder*>(builder)->add_cord(receiver); };
            node.has_relay_loop |= outlet_eachreceiver(o, add, this) != 0;
        }
    }

    void add_cord(t_object* receiver)
    {
        auto found = m_inlets.find(receiver);
        if (found == m_inlets.end())
            return;
        auto [box, inlet] = found->second;
        m_cords[m_nodes[box].first_inlet + inlet].push_back(m_source);
        m_feeders[box].push_back(m_source.box);
        ++m_outlet_cords.back();
    }

    void leave_out(const std::vector<std::vector<int32_t>>& loops)
    {
        auto report = [](const Node& node) { object_error(node.object, "a loop of signal cords is left out"); };
        for (auto& loop : loops) {
            if (std::ranges::any_of(loop, [&](int32_t box) { return !m_nodes[box].box->was_in_loop; }))
                report(m_nodes[loop.front()]);
            for (int32_t box : loop)
                m_nodes[box].is_left_out = true;
        }
        for (auto& node : m_nodes) {
            if (!node.box->object)
                continue;
            if (node.has_relay_loop && !node.is_left_out && !node.box->was_in_loop)
                report(node);
            node.box->was_in_loop = node.is_left_out || node.has_relay_loop;
            node.box->mark_in_chain(!node.is_left_out);
        }
    }

    float* new_vector() { return (*m_chain->m_vectors.emplace_back(std::make_shared<Vectors>(1, m_size)))[0]; }

    void add_signal(float* vector, size_t cords)
    {
        m_signals.push_back({ m_size, vector, m_rate });
        m_counts.push_back(as_count(cords));
    }

    void add_inlet(const std::vector<Port>& cords)
    {
        constexpr size_t first_source = 3;
        m_arguments.assign(first_source, 0);
        for (auto [box, outlet] : cords)
            if (!m_nodes[box].is_left_out)
                m_arguments.push_back(reinterpret_cast<t_word>((*m_nodes[box].box->outputs)[outlet]));
        size_t count = m_arguments.size() - first_source;
        if (count < 2) {
            add_signal(count == 0 ? m_zeros : reinterpret_cast<float*>(m_arguments.back()), count);
            return;
        }
        auto* sum = new_vector();
        m_arguments[0] = m_size;
        m_arguments[1] = reinterpret_cast<t_word>(sum);
        m_arguments[2] = t_word(count);
        add_step(add_up, int32_t(m_arguments.size()), m_arguments.data());
        add_signal(sum, count);
    }

    void add_box(Node& node)
    {
        auto& outputs = node.box->outputs;
        if (!outputs || outputs->count() != node.outlets || outputs->length() != m_size)
            outputs = std::make_shared<Vectors>(node.outlets, m_size);
        m_chain->m_vectors.push_back(outputs);
        m_outputs = outputs.get();
        m_signals.clear();
        m_counts.clear();
        for (size_t inlet = 0; inlet < node.box->inlets.size(); ++inlet)
            add_inlet(m_cords[node.first_inlet + inlet]);
        for (int32_t outlet = 0; outlet < node.outlets; ++outlet)
            add_signal((*outputs)[outlet], m_outlet_cords[node.first_outlet + outlet]);
        size_t first_step = m_chain->m_steps.size();
        if (node.box->object)
            send_dsp(node.object);
        if (m_chain->m_steps.size() == first_step && node.outlets > 0)      // an earlier chain may have left samples there
            add_step(write_silence, 0, nullptr);
        m_chain->m_members[node.object] = { first_step, m_chain->m_steps.size(), m_outputs };
    }

    void send_dsp(t_dspobject* x)
    {
        m_records.clear();
        for (auto& signal : m_signals)
            m_records.push_back(&signal);
        auto* outer = std::exchange(active, this);
        object_method(x, sym::dsp, m_records.data(), m_counts.data());
        active = outer;
    }

    std::unique_ptr<Chain> m_chain = std::make_unique<Chain>();
    int32_t m_size;
    float m_rate;
    float* m_zeros;
    std::vector<size_t> m_word_places;      // of each step, since the words move while they grow

    std::vector<Node> m_nodes;
    std::unordered_map<void*, Port> m_inlets;
    std::vector<std::vector<Port>> m_cords;      // for each signal inlet, the outlets that feed it
    std::vector<size_t> m_outlet_cords;          // for each signal outlet, how many inlets it feeds
    std::vector<std::vector<int32_t>> m_feeders;
    Port m_source {};      // the outlet whose cords are being followed

    // These belong to the box that is being added.
    Vectors* m_outputs = nullptr;
    std::vector<t_signal> m_signals;
    std::vector<t_signal*> m_records;
    std::vector<int16_t> m_counts;
    std::vector<t_word> m_arguments;
};

std::unique_ptr<Chain> Chain::build(int32_t vector_size, double rate) { return ChainBuilder(vector_size, rate).build(); }

bool Chain::silence(t_dspobject* x)
{
    auto member = m_members.extract(x);
    if (!member)
        return false;
    for (size_t i = member.mapped().first_step; i < member.mapped().end_step; ++i)
        std::atomic_ref(m_steps[i].routine) = write_silence;
    return true;
}

const float* Chain::vector_of(t_dspobject* x, int32_t outlet) const
{
    auto member = m_members.find(x);
    if (member == m_members.end() || outlet < 0 || !is_signal_outlet(outlet_nth(x, outlet)))
        return nullptr;
    int32_t index = 0;
    for (int32_t i = 0; i < outlet; ++i)
        index += is_signal_outlet(outlet_nth(x, i));
    auto& outputs = *member->second.outputs;
    return index < outputs.count() ? outputs[index] : nullptr;
}

void dsp_addv(t_perform routine, int32_t count, const t_word* arguments) noexcept
{
    if (!ChainBuilder::active)
        error("dsp_add: only a \"dsp\" method can add a routine");
    else if (routine && count >= 0)
        ChainBuilder::active->add_step(routine, count, arguments);
}

KIV_BEGIN
void c_dsp_add(t_perform routine, int32_t count, ...) noexcept asm("dsp_add");
KIV_END

void c_dsp_add(t_perform routine, int32_t count, ...) noexcept
{
    std::vector<t_word> arguments;
    va_list words;
    va_start(words, count);
    for (int32_t i = 0; i < count; ++i)
        arguments.push_back(va_arg(words, t_word));
    va_end(words);
    dsp_addv(routine, count, arguments.data());
}
