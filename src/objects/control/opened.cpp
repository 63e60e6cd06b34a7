#include "objects/control/opened.h"

#include <kiv/post.h>
#include <kiv/queue.h>

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <string>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "files/formats/file_types.h"
#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"
#include "patcher/hooks.h"

namespace {

constexpr uint32_t any_type = kiv::file_type("----");

class Opened : public kiv::Object {
public:
    static Opened* create(kiv::Optional<t_symbol*> type, kiv::Optional<t_symbol*> patcher)
    {
        return kiv::make<Opened>(type.value, patcher.value);
    }
    Opened(t_symbol* type, t_symbol* patcher)
        : m_type_out(outlet_new(this, nullptr))
        , m_name_out(outlet_new(this, nullptr))
        , m_path_out(outlet_new(this, nullptr))
        , m_wanted(type_of(type))
        , m_patcher(patcher)
    {
        all.push_back(this);
    }
    void closed() { std::erase(all, this); }

    void bang()
    {
        send(m_type_out, m_type);
        send(m_name_out, m_name);
        send(m_path_out, m_path);
    }

    bool waits_for(uint32_t type) const { return m_wanted == type || m_wanted == any_type; }
    void take_file(const char* name, t_pathid path, uint32_t type)
    {
        char full_name[2048] = "";
        path_topotentialname(path, name, full_name, 0);
        const char characters[] { char(type >> 24), char(type >> 16), char(type >> 8), char(type), 0 };
        m_name = gensym(name);
        m_path = gensym(full_name);
        m_type = gensym(characters);
        m_report.set();
        if (m_patcher != sym::empty)
            open_patcher();
    }

    static constexpr Assistance texts {
        .inlets = { " bang Reports Opened Filename and Type" },
        .outlets = { " Pathname", " Filename", " Four-character Type Code" },
    };
    static inline std::vector<Opened*> all;      // the newest last

private:
    static uint32_t type_of(t_symbol* name)
    {
        std::string characters = name->name;
        characters.resize(4);
        uint32_t type = 0;
        for (char c : characters)
            type = type << 8 | uint8_t(c);
        return name == sym::empty ? any_type : type;
    }
    static void send(t_outlet* o, t_symbol* text)
    {
        t_atom atom = as_atom(text);
        send_message(o, sym::symbol, { &atom, 1 });
    }
    void open_patcher()
    {
        constexpr uint32_t types[] { old_patcher_type, kiv::file_type("TEXT") };
        char name[2048];
        t_pathid path = 0;
        uint32_t type = 0;
        std::snprintf(name, sizeof name, "%s", m_patcher->name);
        if (kiv::locate_file(name, &path, &type, types) != 0)
            object_error(this, "can't open %s", m_patcher->name);
        else if (auto* patcher = patcher_hooks.load_file(name, path))
            object_method(patcher, sym::front);
    }

    kiv::QueueElement m_report { this, kiv::method<&Opened::bang> };
    t_outlet* m_type_out;
    t_outlet* m_name_out;
    t_outlet* m_path_out;
    t_symbol* m_path = sym::empty;
    t_symbol* m_name = sym::empty;
    t_symbol* m_type = sym::empty;
    uint32_t m_wanted;
    t_symbol* m_patcher;
};

}

// Hands the file to the waiting boxes. A patcher that opens meanwhile may make and free other "opened" boxes.
bool opened_notifyfile(const char* name, t_pathid path, uint32_t type)
{
    std::vector<Opened*> waiting;
    std::copy_if(
        Opened::all.rbegin(), Opened::all.rend(), std::back_inserter(waiting), [=](auto* x) { return x->waits_for(type); });
    for (auto* x : waiting)
        if (is_object(x) && std::count(Opened::all.begin(), Opened::all.end(), x))
            x->take_file(name, path, type);
    return !waiting.empty();
}

void opened_initclass() { kiv::Class<Opened>("opened").on<&Opened::bang>("bang").raw<assist<Opened::texts>>("assist"); }
