#include "core/text/evaluate.h"

#include <kiv/atomtext.h>
#include <kiv/object.h>
#include <kiv/post.h>

#include <algorithm>
#include <atomic>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/string.h"
#include "core/atoms/symbol.h"
#include "core/hooks.h"
#include "core/messages/audience.h"
#include "core/messages/outlet.h"
#include "core/messages/working_for.h"
#include "core/object/object.h"
#include "core/object/object_range.h"

std::array<t_atom, 10> argpad(std::span<const t_atom> arguments)
{
    static std::atomic<int32_t> number = 1000;
    std::array<t_atom, 10> padded;
    padded[0] = as_atom(number.fetch_add(1, std::memory_order_relaxed));
    auto given = arguments.first(std::min<size_t>(arguments.size(), 9));
    auto missing = std::copy(given.begin(), given.end(), padded.begin() + 1);
    std::fill(missing, padded.end(), as_atom(0));
    return padded;
}

namespace {

constexpr size_t longest_message = 4096;

bool ends_message(const t_atom& a) { return a.type == ATOM_SEMICOLON || a.type == ATOM_COMMA; }

// "#f1" and "#i1" hold the place of a number.
bool is_typed_place(const char* name)
{
    return name[0] == '#' && (name[1] == 'f' || name[1] == 'i') && name[2] >= '1' && name[2] <= '9';
}

class Evaluation {
public:
    Evaluation(std::span<const t_atom> arguments, void* receiver, bool is_binbuf)
        : m_arguments(arguments)
        , m_sender(static_cast<t_object*>(receiver))
        , m_receiver(receiver)
        , m_is_binbuf(is_binbuf)
    {
    }

    // `buffer` has as many atoms as the text. Each message is put together at its own place there.
    t_word run(std::span<const t_atom> text, t_atom* buffer)
    {
        for (size_t i = 0; i < text.size();) {
            if (ends_message(text[i])) {
                if (text[i].type == ATOM_SEMICOLON)
                    m_receiver = nullptr;
                ++i;
                continue;
            }
            if (!m_receiver) {
                work_for_sender();
                m_name = name_in(text[i++]);
            }
            if (waits_for_main_thread(text.subspan(i))) {
                go_on_later(text.subspan(i));
                return 0;
            }
            if (!m_receiver)
                m_receiver = receiver_under(m_name);
            size_t first = i;
            bool can_send = m_receiver;
            for (; i < text.size() && !ends_message(text[i]); ++i)
                can_send = can_send && make_sendable(text[i], buffer[i]);
            if (!can_send || i == first)
                continue;
            if (i < text.size() && text.data() != buffer) {      // the message may change or free what follows it
                std::copy(text.begin() + i, text.end(), buffer + i);
                text = { buffer, text.size() };
            }
            send({ buffer + first, i - first });
            while (i < text.size() && text[i].type != ATOM_SEMICOLON && !is_object(m_receiver))
                ++i;      // the receiver is gone: skip the rest of its messages
        }
        return m_result;
    }

private:
    // Names of files in the text mean those beside the patcher in which it stands, whoever has set it off.
    void work_for_sender()
    {
        if (auto* owner = m_sender ? owner_of_receiver(m_sender) : nullptr; owner && owner != m_sender && !m_work)
            m_work.emplace(owner);
    }

    bool waits_for_main_thread(std::span<const t_atom> message) const
    {
        return !on_main_thread() && m_name && hooks.is_for_main_thread(m_name, message);
    }
    void go_on_later(std::span<const t_atom> rest) const;

    const t_atom* argument(int32_t place) const
    {
        return place >= 1 && size_t(place) < m_arguments.size() ? &m_arguments[size_t(place)] : nullptr;
    }

    t_symbol* expanded(t_symbol* s) const
    {
        size_t place = size_t(name_of(s)[0] - '0');
        return place < m_arguments.size() ? symbol_expanddollar(int32_t(m_arguments.size()), m_arguments.data(), s) : nullptr;
    }

    const char* text_of(const t_atom& a) const { return m_is_binbuf && a.type == ATOM_FLOAT ? "?" : atom_string(&a); }

    t_symbol* name_in(const t_atom& a) const
    {
        t_atom name = a;
        if (a.type == ATOM_DOLLAR) {
            auto* given = argument(a.l);
            if (!given) {
                error("%s: argument out of range", text_of(a));
                return nullptr;
            }
            name = *given;
        } else if (a.type == ATOM_DOLLARSYMBOL) {
            name = as_atom(expanded(a.s));
            if (!name.s) {
                error("%s: argument out of range", text_of(a));
                return nullptr;
            }
        }
        if (name.type != ATOM_SYMBOL) {
            error("%s: not a symbol", text_of(name));
            return nullptr;
        }
        return name.s ? name.s : sym::empty;
    }

    static t_object* receiver_under(t_symbol* name)
    {
        if (!name)
            return nullptr;
        auto* thing = std::atomic_ref(name->thing).load();      // another thread may just be clearing it
        if (thing && !(is_object(thing) && has_ended(thing)))
            return thing;
        error("%s: no such object", name->name);
        return nullptr;
    }

    void send(std::span<t_atom> message)
    {
        if (m_is_binbuf && message.size() > longest_message)
            return hooks.alert("Message stack overflow");
        auto* selector = atom_getsym(&message[0]);
        switch (message[0].type) {
        case ATOM_SYMBOL: message = message.subspan(1); break;
        case ATOM_LONG: selector = message.size() == 1 ? sym::int_ : sym::list; break;
        case ATOM_FLOAT: selector = message.size() == 1 ? sym::float_ : sym::list; break;
        default: return error("badly formed message");
        }
        if (!m_name || is_reached(static_cast<t_object*>(m_receiver)))
            m_result = typedmess(m_receiver, selector, int32_t(message.size()), message.data());
    }

    // An atom that can't be sent drops its message. An argument that is missing leaves its placeholder as a symbol.
    bool make_sendable(const t_atom& a, t_atom& sent) const
    {
        switch (a.type) {
        case ATOM_LONG:
        case ATOM_FLOAT: sent = a; return true;
        case ATOM_SYMBOL:
            sent = a;
            if (!m_is_binbuf && is_typed_place(name_of(a.s)))
                sent = a.s->name[1] == 'f' ? as_atom(0.0) : as_atom(0);
            return true;
        case ATOM_DOLLAR:
            if (auto* given = argument(a.l))
                sent = *given;
            else
                sent = missing(a);
            return true;
        case ATOM_DOLLARSYMBOL: {
            auto* s = expanded(a.s);
            if (!s)
                error(m_is_binbuf ? "\"$\" variable out of range" : "\"$\" symbol variable out of range");
            sent = as_atom(s ? s : a.s);
            return true;
        }
        default:
            if (m_is_binbuf)
                error("%s: bad argument", text_of(a));
            else
                error("bad argument (%d)", a.type);
            return false;
        }
    }

    t_atom missing(const t_atom& a) const
    {
        if (m_is_binbuf)
            error("\"$\" variable out of range");
        else
            error("\"$\" variable out of range (%d)", a.l);
        return as_atom(gensym(atom_string(&a)));
    }

    std::span<const t_atom> m_arguments;
    t_object* m_sender;      // an outlet, or whoever gets the first messages; null when the text names all receivers
    std::optional<WorkingFor> m_work;      // for the outlet's owner
    void* m_receiver;
    t_symbol* m_name = nullptr;      // of the receiver, if the text has named it
    bool m_is_binbuf;
    t_word m_result = 0;
};

t_word evaluate(std::span<const t_atom> text, std::span<const t_atom> arguments, void* receiver, bool is_binbuf)
{
    constexpr int32_t few = 128;
    t_atom fixed[few];
    auto* buffer = atom_dynamic_start(fixed, few, int32_t(text.size()));
    if (!buffer)
        return 0;
    t_word result = Evaluation(arguments, receiver, is_binbuf).run(text, buffer);
    atom_dynamic_end(fixed, buffer);
    return result;
}

// The atoms are a number, as many arguments, and the text.
template<bool is_binbuf> void evaluate_rest(void*, t_symbol*, int32_t argc, t_atom* argv)
{
    std::span<const t_atom> atoms(argv + 1, size_t(argc - 1));
    auto argument_count = size_t(argv->l);
    evaluate(atoms.subspan(argument_count), atoms.first(argument_count), nullptr, is_binbuf);
}

void Evaluation::go_on_later(std::span<const t_atom> rest) const
{
    std::vector<t_atom> atoms { as_atom(int32_t(m_arguments.size())) };
    atoms.insert(atoms.end(), m_arguments.begin(), m_arguments.end());
    atoms.push_back(as_atom(m_name));
    atoms.insert(atoms.end(), rest.begin(), rest.end());
    auto* go_on = m_is_binbuf ? evaluate_rest<true> : evaluate_rest<false>;
    hooks.call_later(nullptr, reinterpret_cast<t_method>(go_on), nullptr, int32_t(atoms.size()), atoms.data());
}

}

t_word atoms_eval(std::span<const t_atom> text, std::span<const t_atom> arguments, void* receiver)
{
    return evaluate(text, arguments, receiver, false);
}

t_word binbuf_eval_atoms(std::span<const t_atom> text, std::span<const t_atom> arguments, void* receiver)
{
    return evaluate(text, arguments, receiver, true);
}

// ---- arguments in single atoms -----------------------------------------------------------------------------------
bool atom_substpoundarg(t_atom& atom, std::span<const t_atom> arguments, char marker, bool keep_unmatched, bool keep_object)
{
    auto* string = atomisstring(&atom) ? static_cast<t_string*>(atom.o) : nullptr;
    std::string name;      // from the digit on
    if (string || atom.type == ATOM_SYMBOL) {
        std::string_view text = string ? string->c_str() : name_of(atom.s);
        if (text.starts_with(marker))
            name = text.substr(1);
    } else if (marker == '$' && atom.type == ATOM_DOLLAR) {
        name = std::to_string(atom.l);
    } else if (marker == '$' && atom.type == ATOM_DOLLARSYMBOL) {
        name = name_of(atom.s);
    }
    if (name.empty() || !is_digit(name[0]))
        return false;

    size_t place = size_t(name[0] - '0');
    auto value = as_atom(0);
    if (place < arguments.size())
        value = arguments[place];
    else if (keep_unmatched)
        value = as_atom(gensym(("#" + name.substr(0, 1)).c_str()));

    if (name.size() == 1) {
        atom = value;
    } else {
        name.replace(0, 1, atom_string(&value));
        if (string)
            atom_setobj(&atom, string_new(name.c_str()));
        else
            atom_setsym(&atom, gensym(name.c_str()));
    }
    if (string && !keep_object)
        freeobject(string);
    return true;
}
