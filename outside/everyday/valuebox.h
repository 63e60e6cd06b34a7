// The base of boxes that hold a number: a number that comes in is kept, shown and sent on; "set" keeps it quietly. Presets
// and parameters read and write the same number. A class derives from ValueBox<itself> and may hide these:
//
//     Number fit(Number value) const;      // what the box makes of a number before it keeps it
//     void send();                         // what leaves the outlets
//     void kept();                         // called after a number was kept, whether it changed or not
//     bool is_stored() const;              // whether presets take notice of it
//
// It must have `static constexpr std::array assistance { … }`, which tells what the inlet and then each outlet are for.
#pragma once

#include <kiv/preset.h>
#include <kiv/translation.h>
#include <kiv/uibox.h>

#include <array>
#include <cstdio>
#include <utility>

#include "look.h"

template<class Self, class Number = int32_t> class ValueBox : public kiv::Box {
protected:
    static constexpr bool is_whole = std::is_same_v<Number, int32_t>;

public:
    void build(t_dictionary*) { m_out = outlet_new(this, is_whole ? "int" : "float"); }

    Number fit(Number value) const { return value; }
    void kept() { }
    bool is_stored() const { return true; }
    void send()
    {
        if constexpr (is_whole)
            outlet_int(m_out, m_value);
        else
            outlet_float(m_out, m_value);
    }

protected:
    // "bang" is the class's own, since some do more than send.
    static void add_value_messages(kiv::BoxClass<Self>& c)
    {
        c.template on<&ValueBox::take_int>("int")
            .template on<&ValueBox::take_float>("float")
            .template on<&ValueBox::set>("set")
            .template on<&ValueBox::store_preset>("preset")
            .template raw<&ValueBox::assist>("assist")
            .template raw<&ValueBox::value_of>("getvalueof")
            .template raw<&ValueBox::set_value_of>("setvalueof");
    }

    void keep(Number value)
    {
        m_value = self().fit(value);
        self().kept();
        object_notify(this, sym::modified, nullptr);
        jbox_redraw(this);
    }
    void take(Number value)
    {
        keep(value);
        self().send();
    }
    void take_int(int32_t value) { take(Number(value)); }
    void take_float(double value)
    {
        t_atom a;
        atom_setfloat(&a, value);
        take(number_in(a));
    }

    Number m_value = 0;
    t_outlet* m_out = nullptr;

private:
    Self& self() { return static_cast<Self&>(*this); }

    static Number number_in(const t_atom& a)      // truncates for boxes of integers
    {
        if constexpr (is_whole)
            return atom_getlong(&a);
        else
            return Number(atom_getfloat(&a));
    }

    void set(t_symbol*, kiv::Atoms atoms)
    {
        if (!atoms.empty())
            keep(number_in(atoms[0]));
    }

    void store_preset()
    {
        if (!self().is_stored())
            return;
        if constexpr (is_whole)
            preset_int(this, m_value);
        else
            preset_store("ossf", this, object_classname(this), sym::float_, double(m_value));
    }

    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        constexpr size_t capacity = 256;
        enum { INLET = 1 };
        auto place = kind == INLET ? 0 : size_t(index) + 1;
        if (place < Self::assistance.size())
            std::snprintf(text, capacity, "%s", str_tr(Self::assistance[place]));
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
        take(number_in(*argv));
        return 0;
    }
};
