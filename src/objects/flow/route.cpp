// Boxes that look at a message and choose an outlet for it. route and messfilt pass on what follows the match, route to
// all who match; select bangs the first one only. The last outlet has what nobody wanted.
#include <kiv/atomtext.h>
#include <kiv/contents.h>
#include <kiv/services.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/base/critical.h"
#include "core/messages/proxy.h"
#include "files/search/to_documented.h"
#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"
#include "patcher/box/to_box.h"

namespace {

// For what the boxes match, which any thread may change. Messages are compared without it: an atom that is half written matches
// nothing.
CriticalRegion& match_region = *new CriticalRegion;

// The base of the matching boxes, with an outlet for each argument and one more.
class Matcher : public kiv::Object {
public:
    void closed() { free_proxies(this); }

    std::vector<t_atom> matches()
    {
        Locked lock(match_region);
        std::vector<t_atom> atoms;
        for (auto& match : m_matches)
            atoms.push_back(match.atom);
        return atoms;
    }
    void set_matches(const std::vector<t_atom>& atoms)
    {
        for (size_t i = 0; i < std::min(atoms.size(), m_matches.size()); ++i)
            set_match(i, atoms[i]);
    }

protected:
    struct Match {
        t_atom atom;
        t_outlet* out;
    };

    Matcher(kiv::Atoms atoms, const char* type)
        : m_matches(atoms.size())
        , m_rejected(outlet_new(this, nullptr))
    {
        for (size_t i = atoms.size(); i-- > 0;)
            m_matches[i] = { atoms[i], outlet_new(this, type) };
    }
    // The inlets behind the first change what is matched.
    void make_inlets()
    {
        for (size_t i = m_matches.size(); i > 0; --i)
            proxy_new(this, int32_t(i), nullptr);
    }
    bool changes_match(const t_atom& atom)
    {
        int32_t inlet = proxy_getinlet(this);
        if (inlet > 0)
            set_match(size_t(inlet) - 1, atom);
        return inlet > 0;
    }
    void set_match(size_t index, const t_atom& atom)
    {
        Locked lock(match_region);
        m_matches[index].atom = atom;
    }

    bool is_match(int32_t outlet) const { return outlet >= 0 && outlet < int32_t(m_matches.size()); }
    const char* text_of(int32_t index) const
    {
        if (!is_match(index))
            return "";
        t_atom match;
        {
            Locked lock(match_region);
            match = m_matches[index].atom;
        }
        return atom_string(&match);
    }

    std::vector<Match> m_matches;
    t_outlet* m_rejected;
};

// ---- route --------------------------------------------------------------------------------------------------------------------

class Route : public Matcher {
public:
    static Route* create(t_symbol* name, kiv::Atoms arguments)
    {
        auto zero = atoms_of(0);
        return kiv::make<Route>(name == sym::routepass, arguments.empty() ? kiv::Atoms(zero) : arguments);
    }
    Route(bool passes_all, kiv::Atoms arguments)
        : Matcher(arguments, nullptr)
        , m_passes_all(passes_all)
    {
        make_inlets();
    }

    void bang() { anything(sym::bang, {}); }
    void take_int(int32_t value)
    {
        take_number(as_atom(value), sym::int_, [=](t_outlet* o) { outlet_int(o, value); });
    }
    void take_float(double value)
    {
        take_number(as_atom(value), sym::float_, [=](t_outlet* o) { outlet_float(o, value); });
    }
    void take_list(t_symbol*, kiv::Atoms atoms)
    {
        if (atoms.empty() || changes_match(atoms[0]))
            return;
        auto fits = [first = atoms[0]](const t_atom& match) {
            if (match.type == ATOM_LONG && first.type == ATOM_LONG) [[likely]]
                return match.l == first.l ? REST : NOT;
            if (is_same(match, first))
                return REST;
            return is_symbol(match, sym::list) && is_number(first) ? WHOLE : NOT;
        };
        pass(
            fits, [=](t_outlet* o) { send_list(o, atoms); }, [=](t_outlet* o) { send_atoms(o, atoms.subspan(1)); });
    }
    void anything(t_symbol* selector, kiv::Atoms atoms)
    {
        if (changes_match(as_atom(selector)))
            return;
        pass([=](const t_atom& match) { return is_symbol(match, selector) ? REST : NOT; },
            [=](t_outlet* o) { send_message(o, selector, atoms); }, [=](t_outlet* o) { send_atoms(o, atoms); });
    }

    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        if (kind == ASSIST_INLET && index == 0)
            write_assistance(text, "Number or list to be Routed");
        else if (kind == ASSIST_INLET)
            write_assistance(text, "Change Selector for Match %s", text_of(index - 1));
        else if (is_match(index))
            write_assistance(text, "Outputs if Input Matches %s", text_of(index));
        else
            write_assistance(text, "Input if Input Doesn't Match");
    }
    void get_help_name(char* text) { std::strcpy(text, m_passes_all ? "routepass" : "route"); }

private:
    enum Fit { NOT, REST, WHOLE };      // what is passed on

    template<class Fits, class SendWhole, class SendRest> void pass(Fits fits, SendWhole send_whole, SendRest send_rest)
    {
        bool is_wanted = false;
        for (auto& match : m_matches) {
            Fit fit = fits(match.atom);
            if (fit == NOT)
                continue;
            is_wanted = true;
            if (fit == WHOLE || m_passes_all)
                send_whole(match.out);
            else
                send_rest(match.out);
        }
        if (!is_wanted)
            send_whole(m_rejected);
    }

    // Alone, a number matches only those of its own type; at the head of a list any that is equal.
    template<class Send> void take_number(t_atom value, t_symbol* type, Send send)
    {
        if (changes_match(value))
            return;
        auto fits = [=](const t_atom& match) {
            if (is_symbol(match, type))
                return WHOLE;
            return match.type == value.type && is_same(match, value) ? REST : NOT;
        };
        pass(fits, send, outlet_bang);
    }
    static bool is_same(const t_atom& a, const t_atom& b)
    {
        if (a.type == ATOM_LONG && b.type == ATOM_LONG)
            return a.l == b.l;
        if (a.type == ATOM_SYMBOL && b.type == ATOM_SYMBOL)
            return a.s == b.s;
        return is_number(a) && is_number(b) && float_from(a) == float_from(b);
    }

    bool m_passes_all;
};

// ---- messfilt -----------------------------------------------------------------------------------------------------------------

class Messfilt : public Matcher {
public:
    static Messfilt* create(kiv::Atoms arguments)
    {
        return kiv::make<Messfilt>(arguments.first(std::min<size_t>(arguments.size(), 10)));
    }
    explicit Messfilt(kiv::Atoms arguments)
        : Matcher(arguments, nullptr)
    {
    }

    void bang() { pass(sym::bang, outlet_bang, outlet_bang); }
    void take_int(int32_t value)
    {
        auto send = [=](t_outlet* o) { outlet_int(o, value); };
        pass(sym::int_, send, send);
    }
    void take_float(double value)
    {
        auto send = [=](t_outlet* o) { outlet_float(o, value); };
        pass(sym::float_, send, send);
    }
    void take_list(t_symbol*, kiv::Atoms atoms)
    {
        auto send = [=](t_outlet* o) { send_list(o, atoms); };
        pass(sym::list, send, send);
    }
    void anything(t_symbol* selector, kiv::Atoms atoms)
    {
        pass(
            selector, [=](t_outlet* o) { send_atoms(o, atoms); }, [=](t_outlet* o) { send_message(o, selector, atoms); });
    }

    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        if (kind == ASSIST_INLET)
            write_assistance(text, "Message to be Routed");
        else if (is_match(index))
            write_assistance(text, "Message Arguments if Message is %s", text_of(index));
        else
            write_assistance(text, "Input Message if Message Doesn\u2019t Match");
    }

private:
    template<class SendOn, class Reject> void pass(t_symbol* selector, SendOn send_on, Reject reject)
    {
        bool is_wanted = false;
        for (size_t i = m_matches.size(); i-- > 0;)
            if (is_symbol(m_matches[i].atom, selector)) {
                is_wanted = true;
                send_on(m_matches[i].out);
            }
        if (!is_wanted)
            reject(m_rejected);
    }
};

// ---- select -------------------------------------------------------------------------------------------------------------------

class Select : public Matcher {
public:
    static Select* create(kiv::Atoms arguments)
    {
        auto zero = atoms_of(0);
        return kiv::make<Select>(arguments.empty(), arguments.empty() ? kiv::Atoms(zero) : arguments);
    }
    Select(bool is_loose, kiv::Atoms arguments)
        : Matcher(arguments, "bang")
        , m_is_loose(is_loose)
    {
        make_inlets();
    }

    void bang() { take_symbol({ sym::bang }); }
    void take_int(int32_t value)
    {
        if (changes_number(as_atom(value)))
            return;
        auto fits = [=, this](const t_atom& match) {
            return match.type == ATOM_LONG ? match.l == value
                                           : match.type == ATOM_FLOAT && m_is_loose && to_int(match.f) == value;
        };
        if (!bang_first(fits))
            outlet_int(m_rejected, value);
    }
    void take_float(double value)
    {
        if (changes_number(as_atom(value)))
            return;
        auto fits = [=, this](const t_atom& match) {
            if (match.type == ATOM_FLOAT && match.f == float(value))
                return true;
            return (match.type == ATOM_LONG || (match.type == ATOM_FLOAT && m_is_loose)) && int_from(match) == to_int(value);
        };
        if (!bang_first(fits))
            outlet_float(m_rejected, value);
    }
    void take_symbol(kiv::Optional<t_symbol*> symbol)
    {
        t_atom value = as_atom(symbol.value);
        if (!changes_match(value) && !bang_first([=](const t_atom& match) { return is_symbol(match, value.s); }))
            send_message(m_rejected, sym::symbol, { &value, 1 });
    }
    void anything(t_symbol* selector, kiv::Atoms atoms)
    {
        if (!changes_match(as_atom(selector)) && !bang_first([=](const t_atom& match) { return is_symbol(match, selector); }))
            send_message(m_rejected, selector, atoms);
    }
    void take_list(t_symbol*, kiv::Atoms atoms)
    {
        if (atoms.empty() || proxy_getinlet(this) != 0)
            return;
        if (m_is_loose && atoms.size() > 1)
            set_first(atoms[1]);
        if (atoms[0].type == ATOM_LONG)
            take_int(atoms[0].l);
        else if (atoms[0].type == ATOM_FLOAT)
            take_float(atoms[0].f);
        else
            anything(symbol_from(atoms[0]), {});
    }
    void set_first_int(int32_t value) { set_first(as_atom(value)); }

    struct Kept {
        std::vector<t_atom> matches;
        bool is_loose;
        size_t bytes() const { return kiv::bytes_of(matches); }
    };
    Kept state() { return { matches(), m_is_loose }; }
    void set_state(const Kept& kept)
    {
        set_matches(kept.matches);
        m_is_loose = kept.is_loose;
    }

    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        if (kind == ASSIST_INLET && index == 0)
            write_assistance(text, "Value to be Tested");
        else if (kind == ASSIST_INLET)
            write_assistance(text, "Set Value (%s) to Match", text_of(index - 1));
        else if (is_match(index))
            write_assistance(text, "bang if Input Matches %s", text_of(index));
        else
            write_assistance(text, "Input if Input Doesn't Match");
    }

private:
    template<class Fits> bool bang_first(Fits fits)
    {
        for (auto& match : m_matches)
            if (fits(match.atom)) {
                outlet_bang(match.out);
                return true;
            }
        return false;
    }
    bool changes_number(t_atom value)
    {
        bool is_changed = changes_match(value);
        if (is_changed)
            m_is_loose = true;
        return is_changed;
    }
    void set_first(t_atom value) { set_match(0, value); }

    kiv::Whole<bool> m_is_loose;      // numbers match when their whole parts do; once that is so, it stays
};

}

void route_initclass()
{
    kiv::Class<Route> route("route");
    route.on<&Route::bang>("bang")
        .on<&Route::take_int>("int")
        .on<&Route::take_float>("float")
        .on<&Route::take_list>("list")
        .on<&Route::anything>("anything")
        .raw<&Route::assist>("assist")
        .on<&Route::get_help_name>(to_documented::helpname);
    kiv::keep_contents<&Route::matches, &Route::set_matches>(route);
    kiv::Class<Messfilt>("messfilt")
        .on<&Messfilt::bang>("bang")
        .on<&Messfilt::take_int>("int")
        .on<&Messfilt::take_float>("float")
        .on<&Messfilt::take_list>("list")
        .on<&Messfilt::anything>("anything")
        .raw<&Messfilt::assist>("assist");
    kiv::Class<Select> select("select");
    select.on<&Select::bang>("bang")
        .on<&Select::take_int>("int")
        .on<&Select::set_first_int>("in1")
        .on<&Select::take_float>("float")
        .on<&Select::take_list>("list")
        .on<&Select::anything>("anything")
        .on<&Select::take_symbol>("symbol")
        .raw<&Select::assist>("assist")
        .on<stdinletinfo>(to_box::inletinfo);
    kiv::keep_contents<&Select::state, &Select::set_state>(select);
}
