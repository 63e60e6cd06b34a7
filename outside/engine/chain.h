// The chain: the routines of all signal boxes, in the order of their cords. It is built on the main thread and run on the audio
// thread. Once built it never changes, except that a box can be silenced and an outlet probed.
#pragma once

#include <kiv/dsp.h>

#include <atomic>
#include <memory>
#include <unordered_map>
#include <vector>

#include "vectors.h"

class Chain {
public:
    // Sends "dsp" to every signal box that lies in no loop, and posts a line for each new loop.
    static std::unique_ptr<Chain> build(int32_t vector_size, double rate);

    void run() const
    {
        for (auto& step : m_steps)
            std::atomic_ref(step.routine).load()(step.words);
    }

    // From the next run on, the box's outlets carry zeros and its routines aren't called. False when it has none here.
    bool silence(t_dspobject* x);

    const float* vector_of(t_dspobject* x, int32_t outlet) const;      // null when that outlet has no signal here

    std::atomic<const float*> probed = nullptr;

private:
    friend class ChainBuilder;

    struct Step {
        mutable t_perform routine;
        t_word* words;      // the first is the box's output vectors, the arguments follow
    };
    struct Member {
        size_t first_step, end_step;
        Vectors* outputs;
    };

    std::vector<Step> m_steps;
    std::vector<t_word> m_words;
    std::vector<std::shared_ptr<Vectors>> m_vectors;      // keeps alive what the routines read and write
    std::unordered_map<t_dspobject*, Member> m_members;
};
