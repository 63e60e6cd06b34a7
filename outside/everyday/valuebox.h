// The base of boxes that hold a number: a number that comes in is kept, shown and sent on; "set" keeps it quietly. Presets
// and parameters read and write the same number. A class derives from ValueBox<itself> and may hide these:
//
//     Number fit(Number value) const;      // what the box makes of a number before it keeps it
//     void send();                         // what leaves the outlets
//     void kept();                         // called after a number was kept, whether it changed or not
//     bool is_stored() const;              // whether presets take notice of it
//     void describe_parameter();           // gives a new parameter its range or items, unless the document has them
//     void attribute_changed(t_symbol*);   // called in numeric parameter mode
//     void items_changed();                // the same, for the items of an Enum parameter
//
// It must have `static constexpr std::array assistance { … }`, which tells what the inlet and then each outlet are for.
#pragma once

#include <kiv/contents.h>
#include <kiv/linklist.h>
#include <kiv/parameter.h>
#include <kiv/preset.h>
#include <kiv/translation.h>
#include <kiv/uibox.h>

#include <array>
#include <cmath>
#include <cstdio>
#include <utility>

#include "look.h"

template<class Self, class Number = int32_t> class ValueBox : public kiv::Box {
protected:
    static constexpr bool is_whole = std::is_same_v<Number, int32_t>;

public:
    static constexpr int32_t parameter_type = is_whole ? PARAMETER_INT : PARAMETER_FLOAT;      // that it starts with
    static constexpr const char* outlet_type = is_whole ? "int" : "float";

    void build(t_dictionary* d)
    {
        m_out = outlet_new(this, Self::outlet_type);
        m_is_described = has_saved_description(d);
    }

    void ready()
    {
        m_is_ready = true;
        follow_parameter();
    }

    void describe_parameter() { }
    void attribute_changed(t_symbol*) { }
    void items_changed() { }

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
            .template raw<&ValueBox::set_value_of>("setvalueof")
            .template raw<&ValueBox::notify>("notify");
        kiv::keep_contents<&ValueBox::value, &ValueBox::bring_back>(c);
        class_extra_storeflags(c.get(), gensym("paramtype"), const_cast<int32_t*>(&Self::parameter_type), OBJPTR_DATA);
    }

    Number value() const { return m_value; }
    void keep(Number value)
    {
        if (!box_starts_again(this))
            store(self().fit(m_is_numeric_parameter ? through_parameter(self().fit(value)) : value));
    }
    void bring_back(Number value)      // as it was, also when the parameter would round it once more
    {
        if (m_is_numeric_parameter)
            through_parameter(value);
        store(value);
    }
    void store(Number value)
    {
        m_value = value;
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

    // ---- as a parameter ---------------------------------------------------------------------------------------------

    bool is_numeric_parameter() const { return m_is_numeric_parameter; }
    void want_focus() { object_parameter_wants_focus(this); }      // for each press

    int32_t parameter_setting(int32_t code)      // -1 while the mode is off
    {
        t_atom atom, *argv = &atom;
        int32_t argc = 1;
        return object_parameter_getinfo(this, code, &argc, &argv) == 0 ? atom_getlong(&atom) : -1;
    }

    void set_parameter_setting(const char* name, kiv::Atoms atoms)
    {
        object_attr_setvalueof(object_attr_get(this, gensym("valueof")), gensym(name), int32_t(atoms.size()), atoms.data());
    }

    void describe_as_switch()
    {
        t_atom items[2];
        atom_setsym(&items[0], gensym("off"));
        atom_setsym(&items[1], gensym("on"));
        set_parameter_setting("parameter_enum", items);
    }

    kiv::Whole<Number> m_value = 0;      // a host may ask on another thread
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
            atom_setlong(*argv, value());
        else
            atom_setfloat(*argv, value());
        return 0;
    }
    int32_t set_value_of(int32_t argc, t_atom* argv)
    {
        if (argc < 1 || !argv)
            return -1;
        take(m_is_numeric_parameter ? number_from_parameter(*argv) : number_in(*argv));
        return 0;
    }

    // ---- following the parameter --------------------------------------------------------------------------------------

    static bool has_saved_description(t_dictionary* d)
    {
        static auto* marks = gensym("saved_attribute_attributes");
        if (dictionary_getdictionary(d, marks, &d) != 0 || dictionary_getdictionary(d, gensym("valueof"), &d) != 0)
            return false;
        for (auto* key : { "parameter_type", "parameter_mmin", "parameter_mmax", "parameter_enum" })
            if (dictionary_hasentry(d, gensym(key)))
                return true;
        return false;
    }

    // A host keeps the value before the exponent, in single precision. So 440 may come back as 439.9999, which must not be
    // truncated.
    static Number number_from_parameter(t_atom atom)
    {
        constexpr double tolerance = 0.01;
        if (is_whole && atom.type == ATOM_FLOAT && std::abs(atom.f - std::round(atom.f)) < tolerance)
            atom.f = std::round(atom.f);
        return number_in(atom);
    }

    // The parameter's range and steps hold for every change. It doesn't call back, so the box sends the value once.
    Number through_parameter(Number wanted)
    {
        t_parameter_value value { double(wanted) };
        if (object_parameter_value_set(this, PARAMETER_SET_VALUE_FROM_BOX, nullptr, &value, 1) != 0)
            return wanted;
        t_atom atom;
        atom_setfloat(&atom, value.value);
        return number_from_parameter(atom);
    }

    void follow_parameter()
    {
        int32_t type = parameter_setting(PARAMETER_INFO_TYPE);
        if (type >= 0 && !std::exchange(m_is_described, true)) {
            m_is_ready = false;      // or a range that is half set would clip the value
            self().describe_parameter();
            m_is_ready = true;
        }
        bool is_numeric = type >= 0 && type < PARAMETER_BLOB;
        if (is_numeric == m_is_numeric_parameter)
            return;
        m_is_numeric_parameter = is_numeric;
        keep(m_value);      // the range holds from now on
    }

    void notify(t_symbol* name, t_symbol* message, void* sender, void* data)
    {
        static auto *type = gensym("parameter_type"), *items = gensym("parameter_enum");
        jbox_notify(this, name, message, sender, data);
        if (sender != this && object_parameter_notify(this, name, message, sender, data, nullptr))
            jbox_redraw(this);
        if (message != sym::attr_modified || !m_is_ready)
            return;
        auto* attribute = reinterpret_cast<t_symbol*>(object_method(data, sym::getname));
        if (attribute == sym::parameter_enable || attribute == type)
            follow_parameter();
        else if (sender == this && m_is_numeric_parameter)
            self().attribute_changed(attribute);
        else if (attribute == items && m_is_numeric_parameter)
            self().items_changed();
    }

    bool m_is_ready = false;      // to follow its parameter: all the attributes of its dictionary are set
    bool m_is_described = false;
    bool m_is_numeric_parameter = false;
};
