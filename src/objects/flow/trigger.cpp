// trigger sends one message out of all its outlets, each in its own form; unpack sends the items of a list, one out of each.
// Both begin at the right.
#include <kiv/contents.h>

#include <algorithm>
#include <string_view>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"

namespace {

class Trigger : public kiv::Object {
public:
    static Trigger* create(kiv::Atoms arguments) { return kiv::make<Trigger>(arguments); }
    explicit Trigger(kiv::Atoms arguments)
    {
        if (arguments.empty())
            m_elements = { { INT, {}, nullptr }, { INT, {}, nullptr } };
        for (auto& argument : arguments)
            if (is_number(argument) || argument.type == ATOM_SYMBOL)
                m_elements.push_back({ kind_of(argument), argument, type_of(argument) });
        for (size_t i = m_elements.size(); i-- > 0;)
            m_elements[i].out = outlet_alloc(this, m_elements[i].type);
    }

    void bang()
    {
        send([](auto& element) { element.send_message(sym::bang, {}); });
    }
    void take_int(int32_t value)
    {
        send([value](auto& element) {
            if (element.kind == FLOAT)
                outlet_float(element.out, float(value));
            else if (element.kind == SYMBOL)
                send_message(element.out, sym::empty);
            else
                outlet_int(element.out, value);
        });
    }
    void take_float(double given)
    {
        send([value = float(given)](auto& element) {
            if (element.kind == INT)
                outlet_int(element.out, to_int(value));
            else if (element.kind == SYMBOL)
                send_message(element.out, sym::empty);
            else
                outlet_float(element.out, value);
        });
    }
    void take_list(t_symbol*, kiv::Atoms atoms)
    {
        if (atoms.empty())
            return;
        send([atoms](auto& element) {
            auto& first = atoms[0];
            if (element.kind == INT)
                outlet_int(element.out, int_from(first));
            else if (element.kind == FLOAT)
                outlet_float(element.out, float_from(first));
            else if (element.kind == LIST)
                send_list(element.out, atoms);
            else if (element.kind == ANYTHING && is_number(first))
                send_atoms(element.out, atoms.first(1));
            else
                send_message(element.out, sym::empty, atoms);
        });
    }
    void anything(t_symbol* selector, kiv::Atoms atoms)
    {
        send([=](auto& element) { element.send_message(selector, atoms); });
    }

    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        if (kind == ASSIST_INLET)
            return write_assistance(text, "Message to be Fanned to Multiple Outputs");
        constexpr const char* names[] { "bang", "int", "float", "list", "symbol", "anything" };
        int32_t count = int32_t(m_elements.size());
        Element element = index >= 0 && index < count ? m_elements[index] : Element { BANG, {}, nullptr };
        auto& constant = element.constant;
        if (element.kind != CONSTANT)
            write_assistance(text, "Output Order %d (%s)", count - index, names[element.kind]);
        else if (constant.type == ATOM_LONG)
            write_assistance(text, "Output Order %d (%d)", count - index, constant.l);
        else if (constant.type == ATOM_FLOAT)
            write_assistance(text, "Output Order %d (%f)", count - index, double(constant.f));
        else
            write_assistance(text, "Output Order %d (%s)", count - index, symbol_from(constant)->name);
    }

private:
    enum Kind { BANG, INT, FLOAT, LIST, SYMBOL, ANYTHING, CONSTANT };

    struct Element {
        void send_message(t_symbol* selector, kiv::Atoms atoms) const
        {
            if (kind == INT)
                outlet_int(out, 0);
            else if (kind == FLOAT)
                outlet_float(out, 0);
            else
                ::send_message(out, selector, atoms);
        }

        Kind kind;
        t_atom constant;
        t_symbol* type;
        t_outlet* out = nullptr;
    };

    // An argument that no patcher filled in lets everything pass.
    static bool is_placeholder(std::string_view text) { return text.size() > 1 && text[0] == '#' && is_digit(text[1]); }

    static Kind kind_of(const t_atom& argument)
    {
        auto* s = symbol_from(argument);
        if (argument.type != ATOM_SYMBOL)
            return CONSTANT;
        if (s == sym::b)
            return BANG;
        if (s == sym::i)
            return INT;
        if (s == sym::f)
            return FLOAT;
        if (s == sym::l)
            return LIST;
        if (s == sym::s)
            return SYMBOL;
        return is_placeholder(s->name) ? ANYTHING : CONSTANT;
    }
    static t_symbol* type_of(const t_atom& argument)
    {
        switch (kind_of(argument)) {
        case BANG: return sym::bang;
        case INT: return sym::int_;
        case FLOAT: return sym::float_;
        case CONSTANT: break;
        default: return nullptr;
        }
        if (is_number(argument))
            return argument.type == ATOM_LONG ? sym::int_ : sym::float_;
        return std::string_view(symbol_from(argument)->name).starts_with("get") ? nullptr : symbol_from(argument);
    }

    template<class Send> void send(Send send)
    {
        for (size_t i = m_elements.size(); i-- > 0;) {
            auto& element = m_elements[i];
            t_atom constant = element.constant;
            if (element.kind == BANG)
                outlet_bang(element.out);
            else if (element.kind == CONSTANT)
                outlet_atoms(element.out, 1, &constant);
            else
                send(element);
        }
    }

    std::vector<Element> m_elements;
};

class Unpack : public kiv::Object {
public:
    static Unpack* create(kiv::Atoms arguments) { return kiv::make<Unpack>(arguments); }
    explicit Unpack(kiv::Atoms arguments)
    {
        auto two_ints = atoms_of(0, 0);
        for (auto& argument : arguments.empty() ? kiv::Atoms(two_ints) : arguments) {
            if (is_symbol(argument, sym::i))
                m_elements.push_back({ as_atom(0) });
            else if (is_symbol(argument, sym::f))
                m_elements.push_back({ as_atom(0.0) });
            else
                m_elements.push_back({ is_number(argument) ? argument : as_atom(symbol_in(argument)) });
        }
        for (size_t i = m_elements.size(); i-- > 0;) {
            auto& [value, out] = m_elements[i];
            out = outlet_new(this, value.type == ATOM_LONG ? "int" : value.type == ATOM_FLOAT ? "float" : nullptr);
        }
    }

    void bang()
    {
        for (size_t i = m_elements.size(); i-- > 0;)
            send(m_elements[i]);
    }
    void take_int(int32_t value) { take(0, as_atom(value)); }
    void take_float(double value) { take(0, as_atom(value)); }
    void take_list(t_symbol*, kiv::Atoms atoms)
    {
        for (size_t i = std::min(atoms.size(), m_elements.size()); i-- > 0;)
            take(i, atoms[i]);
    }
    void anything(t_symbol* selector, kiv::Atoms atoms)
    {
        for (size_t i = std::min(atoms.size(), m_elements.size() - 1); i-- > 0;)
            take(i + 1, atoms[i]);
        take(0, as_atom(selector));
    }

    std::vector<t_atom> values()
    {
        std::vector<t_atom> all;
        for (auto& element : m_elements)
            all.push_back(held_value(element.value));
        return all;
    }
    void set_values(const std::vector<t_atom>& values)
    {
        for (size_t i = 0; i < std::min(values.size(), m_elements.size()); ++i)
            hold_value(m_elements[i].value, values[i]);
    }

    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        if (kind == ASSIST_INLET)
            write_assistance(text, "List to be Unpacked");
        else
            write_assistance(text, "Element %d of List", index + 1);
    }

private:
    struct Element {
        t_atom value;
        t_outlet* out = nullptr;
    };
    static t_symbol* symbol_in(const t_atom& a) { return a.type == ATOM_SYMBOL ? symbol_from(a) : nullptr; }

    void take(size_t index, t_atom given)
    {
        auto& value = m_elements[index].value;
        hold_value(value, value.type == ATOM_SYMBOL ? as_atom(symbol_in(given)) : converted(given, value.type));
        send(m_elements[index]);
    }
    static void send(const Element& element)
    {
        auto value = held_value(element.value);
        if (value.type == ATOM_LONG)
            outlet_int(element.out, value.l);
        else if (value.type == ATOM_FLOAT)
            outlet_float(element.out, value.f);
        else if (auto* word = value.s)
            send_message(element.out, word);
    }

    std::vector<Element> m_elements;
};

}

void trigger_initclass()
{
    kiv::Class<Trigger>("trigger")
        .on<&Trigger::bang>("bang")
        .on<&Trigger::take_int>("int")
        .on<&Trigger::take_float>("float")
        .on<&Trigger::take_list>("list")
        .on<&Trigger::anything>("anything")
        .raw<&Trigger::assist>("assist");
    kiv::Class<Unpack> unpack("unpack");
    unpack.on<&Unpack::bang>("bang")
        .on<&Unpack::take_int>("int")
        .on<&Unpack::take_float>("float")
        .on<&Unpack::take_list>("list")
        .on<&Unpack::anything>("anything")
        .raw<&Unpack::assist>("assist");
    kiv::keep_contents<&Unpack::values, &Unpack::set_values>(unpack);
}
