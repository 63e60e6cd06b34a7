// A number that is shown, and sent on whenever a new one comes in. "set" changes it quietly.
#pragma once

#include <kiv/preset.h>
#include <kiv/uibox.h>

template<class Number> class NumberBox : public kiv::Box {
    static constexpr bool is_whole = std::is_same_v<Number, int32_t>;

public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN;

    static void set_up(const char* name)
    {
        kiv::BoxClass<NumberBox>(name, JBOXCLASS_FONT)
            .template on<&NumberBox::send>("bang")
            .template on<&NumberBox::take_int>("int")
            .template on<&NumberBox::take_float>("float")
            .template on<&NumberBox::set>("set")
            .template on<&NumberBox::store_preset>("preset")
            .template raw<&NumberBox::value_of>("getvalueof")
            .template raw<&NumberBox::set_value_of>("setvalueof")
            .about("patching_rect", { .default_value = "0. 0. 50. 22." });
    }

    void build(t_dictionary*) { m_out = outlet_new(this, is_whole ? "int" : "float"); }

private:
    void send()
    {
        if constexpr (is_whole)
            outlet_int(m_out, m_value);
        else
            outlet_float(m_out, m_value);
    }
    void show(Number value)
    {
        m_value = value;
        object_notify(this, sym::modified, nullptr);
        jbox_redraw(this);
    }
    void take(const t_atom& a) { show(is_whole ? Number(atom_getlong(&a)) : Number(atom_getfloat(&a))); }

    void take_int(int32_t value)
    {
        show(Number(value));
        send();
    }
    void take_float(double value)
    {
        t_atom a;      // which makes a whole number of any other
        atom_setfloat(&a, value);
        take(a);
        send();
    }
    void set(t_symbol*, kiv::Atoms atoms)
    {
        if (!atoms.empty())
            take(atoms[0]);
    }

    void store_preset()
    {
        if constexpr (is_whole)
            preset_int(this, m_value);
        else
            preset_store("ossf", this, object_classname(this), sym::float_, double(m_value));
    }

    int32_t value_of(int32_t* argc, t_atom** argv)
    {
        char is_new;
        if (atom_alloc(argc, argv, &is_new) != 0)
            return -1;
        if constexpr (is_whole)
            atom_setlong(*argv, m_value);
        else
            atom_setfloat(*argv, m_value);
        return 0;
    }
    int32_t set_value_of(int32_t argc, t_atom* argv)
    {
        if (argc < 1 || !argv)
            return -1;
        take(*argv);
        send();
        return 0;
    }

    Number m_value = 0;
    t_outlet* m_out = nullptr;
};
