// The box "seq": records MIDI bytes and plays them back.
#include <kiv/post.h>

#include "core/base/number.h"
#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"
#include "objects/sequencing/sequencer.h"

namespace {

class Seq : public Sequencer {
public:
    static Seq* create(kiv::Atoms atoms)
    {
        auto* x = kiv::make<Seq>();
        if (!atoms.empty() && atoms[0].type == ATOM_SYMBOL && !x->begin_with(atoms[0].s))
            object_post(x, "%s: can't open", atoms[0].s->name);
        return x;
    }

    static void set_up()
    {
        static constexpr Assistance texts { .inlets = { " MIDI Data In, Many Other Messages" },
            .outlets = { " MIDI Data Out When Playing", " bang When Sequence Done" } };
        kiv::Class<Seq> c("seq");
        describe(c);
        c.on<&Seq::take_int>("int")
            .on<&Seq::take_float>("float")
            .on<&Seq::tick>("tick")
            .on<&Seq::stretch>("hook")
            .raw<assist<texts>>("assist");
    }

    Seq()
        : Sequencer([](Sequencer* x, int32_t byte) { outlet_int(static_cast<Seq*>(x)->m_out, byte); },
            [](Sequencer* x) { outlet_bang(static_cast<Seq*>(x)->m_done_out); })
        , m_done_out(outlet_new(this, "bang"))
        , m_out(outlet_new(this, "int"))
    {
    }

private:
    void take_int(int32_t byte) { record_byte(uint8_t(byte)); }
    void take_float(double byte) { record_byte(uint8_t(to_int(byte))); }

    t_outlet* m_done_out;
    t_outlet* m_out;
};

}

void seq_initclass() { Seq::set_up(); }
