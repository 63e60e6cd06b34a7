// The box "ostrin.host NAME": a small host that runs the patcher NAME as a device, and plays its parameters by their long names.
// NAME may also be the file of a device (".akvd"), which has a project of its own.
// Values are linear ones, before a parameter's exponent.
//
//     value NAME VALUE [RAMP]            modulate NAME AMOUNT [RAMP]
//     totext NAME VALUE                  answers "text NAME TEXT"
//     fromtext NAME WORDS...             answers "number NAME VALUE"
//     save                               answers "saved JSON", and keeps it
//     restore [JSON]                     without a text, what was saved last
//     theme COLOR RED GREEN BLUE [ALPHA]
//     show_window                        the parameters window
//     show [X Y WIDTH HEIGHT]            the device, inside the window of this box's patcher
//
// What the device reports leaves the outlet too, as in "automation NAME VALUE", "gesture 1", "focus NAME" and "blob_changed".
#include <kiv/atomtext.h>
#include <kiv/clock.h>
#include <kiv/contents.h>
#include <kiv/deferred.h>
#include <kiv/dictionary.h>
#include <kiv/fileformat.h>
#include <kiv/post.h>
#include <kiv/queue.h>
#include <kiv/translation.h>

#include <atomic>
#include <cstdio>
#include <string>
#include <utility>

#include "device.h"

namespace {

constexpr double tick_interval = 10;      // milliseconds

t_atom atom_of(double number)
{
    t_atom atom;
    atom_setfloat(&atom, number);
    return atom;
}

t_atom atom_of(t_symbol* symbol)
{
    t_atom atom;
    atom_setsym(&atom, symbol);
    return atom;
}

double number_at(kiv::Atoms atoms, size_t index) { return index < atoms.size() ? atom_getfloat(&atoms[index]) : 0; }

std::string text_of(kiv::Atoms atoms)
{
    int32_t size = 0;
    char* made = nullptr;
    atom_gettext(int32_t(atoms.size()), atoms.data(), &size, &made, ATOM_TEXT_PLAIN);
    std::string text = made ? made : "";
    sysmem_freeptr(made);
    return text;
}

class Host : public kiv::Object {
public:
    static Host* create(t_symbol* name) { return kiv::make<Host>(name); }

    static void set_up()
    {
        kiv::Class<Host> c("ostrin.host");
        c.on<&Host::set_value>("value")
            .on<&Host::set_value>("modulate")
            .on<&Host::on_main_thread<&Host::send_text>>("totext")
            .on<&Host::on_main_thread<&Host::send_number>>("fromtext")
            .on<&Host::on_main_thread<&Host::save>>("save")
            .on<&Host::on_main_thread<&Host::restore>>("restore")
            .on<&Host::on_main_thread<&Host::set_theme>>("theme")
            .on<&Host::on_main_thread<&Host::show_window>>("show_window")
            .on<&Host::on_main_thread<&Host::show>>("show")
            .raw<&Host::loadbang>("loadbang")
            .raw<&Host::assist>("assist");
        kiv::keep_contents<&Host::state, &Host::set_state>(c);
    }

    // The file is looked for at once, while this patcher's folder is searched. It is loaded when this patcher's own load is over.
    explicit Host(t_symbol* name)
        : m_out(outlet_new(this, nullptr))
    {
        char file[2048];
        std::snprintf(file, sizeof file, "%s", name->name);
        uint32_t types[] = { kiv::file_type("JSON"), kiv::file_type("akvd") };
        if (kiv::locate_file(file, &m_folder, &m_type, types) != 0) {
            object_error(this, "can't find %s", name->name);
            return;
        }
        m_file = file;
        m_will_open = true;
        m_opening.set();
    }

    void closed() { m_device.close(); }

private:
    // A device is no part of what comes back with its box: it starts by itself, when that is over.
    void loadbang()
    {
        if (!box_starts_again(this))
            open();
    }
    void open()
    {
        static bool is_opening = false;      // a device that hosts itself would never end
        auto file = std::exchange(m_file, {});
        if (file.empty())
            return;
        if (std::exchange(is_opening, true)) {
            object_error(this, "a device can't be a host");
            m_will_open = false;
            return;
        }
        if (m_device.open(file.c_str(), m_folder, m_type))
            begin();
        else
            object_error(this, "%s is no patcher", file.c_str());
        m_will_open = false;
        is_opening = false;
    }

    void begin()
    {
        m_clock.delay(tick_interval);
        if (auto text = std::exchange(m_former_device, {}); !text.empty())
            object_method(m_device.hub(), gensym("restoreparamsfromjson"), text.c_str());
    }

    // A device that was deleted runs no more. Undo begins another one, with what the first would have saved.
    struct Kept {
        std::string device, saved;
        size_t bytes() const { return device.size() + saved.size(); }
    };
    Kept state() { return { m_device.is_open() ? device_as_text() : m_former_device, m_saved }; }
    void set_state(const Kept& kept)
    {
        m_former_device = kept.device;
        m_saved = kept.saved;
    }

    void assist(void*, int32_t kind, int32_t, char* text)
    {
        enum { INLET = 1 };
        std::snprintf(
            text, 256, "%s", str_tr(kind == INLET ? "value, modulate, save, restore, show" : "What the Device Reports"));
    }

    template<void (Host::*Method)(kiv::Atoms)> void on_main_thread(t_symbol*, kiv::Atoms atoms)
    {
        auto call = [](void* x, t_symbol*, int32_t argc, t_atom* argv) {
            auto* host = static_cast<Host*>(static_cast<t_object*>(x));
            host->open();      // a loadbang may come before this box's own
            if (host->m_device.is_open())
                (host->*Method)({ argv, size_t(argc) });
        };
        defer(this, call, nullptr, int32_t(atoms.size()), atoms.data());
    }

    template<class... Values> void send(t_symbol* selector, Values... values)
    {
        std::vector<t_atom> atoms { atom_of(values)... };
        outlet_anything(m_out, selector, int32_t(atoms.size()), atoms.data());
    }

    // ---- values -----------------------------------------------------------------------------------------------------

    int32_t index_in(kiv::Atoms atoms)      // of the parameter that the first atom names; -1 is posted
    {
        auto* name = atom_getsym(atoms.empty() ? nullptr : &atoms[0]);
        int32_t index = m_device.is_open() ? m_device.index_of(name) : -1;
        if (index < 0)
            object_error(this, "no automated parameter is called \"%s\"", name->name);
        return index;
    }

    void set_value(t_symbol* selector, kiv::Atoms atoms)
    {
        static auto *modulate = gensym("modulate"), *modulation = gensym("setmodulationvalue");
        static auto* automation = gensym("setautomationvalue");
        if (m_will_open && !systhread_ismainthread())      // a clock has begun while this patcher loads
            return kiv::in_order<&Host::set_value>(this, selector, int32_t(atoms.size()), atoms.data());
        if (systhread_ismainthread())
            open();
        if (int32_t index = index_in(atoms); index >= 0)
            object_method(m_device.hub(), selector == modulate ? modulation : automation, index, number_at(atoms, 1),
                m_device.time(), number_at(atoms, 2), 0);
    }

    void send_text(kiv::Atoms atoms)
    {
        const char* text = nullptr;
        if (object_method(m_device.hub(), gensym("getparamvaluestring"), index_in(atoms), number_at(atoms, 1), &text) == 0)
            send(sym::text, atom_getsym(&atoms[0]), gensym(text));
    }

    void send_number(kiv::Atoms atoms)
    {
        float value = 0;
        if (int32_t index = index_in(atoms); index >= 0) {
            object_method(m_device.hub(), gensym("getstringparamvalue"), index, &value, text_of(atoms.subspan(1)).c_str());
            send(sym::number, atom_getsym(&atoms[0]), value);
        }
    }

    void tick()
    {
        if (!m_device.is_open())
            return;
        m_clock.delay(tick_interval);
        object_method(m_device.hub(), sym::tick);
        for (auto& report : m_device.is_open() ? m_device.take_reports() : std::vector<Report>())
            if (m_device.is_open())      // a message may free this box
                send_report(report);
    }

    void send_report(const Report& report)
    {
        static auto *gesture = gensym("gesture"), *automation = gensym("automation"), *override = gensym("override");
        auto* name = report.name ? report.name : m_device.name_of(report.index);
        if (report.what == gesture)
            send(report.what, report.value);
        else if (name && (report.what == automation || report.what == override))
            send(report.what, name, report.value);
        else if (name)
            send(report.what, name);
        else if (report.index < 0)
            send(report.what);
    }

    // ---- the whole device -------------------------------------------------------------------------------------------

    std::string device_as_text()      // empty when it can't be had
    {
        t_handle text = nullptr;
        if (object_method(m_device.hub(), gensym("saveparamstojson"), &text) != 0)
            return {};
        std::string saved = text->data;
        sysmem_freehandle(text);
        return saved;
    }

    void save(kiv::Atoms)
    {
        auto text = device_as_text();
        if (text.empty())
            return;
        m_saved = text;
        send(gensym("saved"), gensym(text.c_str()));
    }

    void restore(kiv::Atoms atoms)
    {
        auto text = atoms.empty() ? m_saved : text_of(atoms);
        if (text.empty())
            object_error(this, "nothing was saved");
        else if (object_method(m_device.hub(), gensym("restoreparamsfromjson"), text.c_str()) != 0)
            object_error(this, "the text to restore is no JSON dictionary");
    }

    void set_theme(kiv::Atoms atoms)
    {
        if (atoms.empty())
            return;
        auto* colors = dictionary_new();
        dictionary_appendatoms(colors, atom_getsym(&atoms[0]), int32_t(atoms.size()) - 1, atoms.data() + 1);
        object_method(color_registry(), gensym("colors_changed"), colors);
        object_free(colors);
    }

    void show_window(kiv::Atoms) { object_method(m_device.hub(), gensym("show_window")); }

    void show(kiv::Atoms atoms)
    {
        t_jpatcher* patcher = nullptr;
        object_obex_lookup(this, sym::hash_P, &patcher);
        t_rect place { 0, 0, 400, 200 };
        if (atoms.size() >= 4)
            place = { number_at(atoms, 0), number_at(atoms, 1), number_at(atoms, 2), number_at(atoms, 3) };
        if (auto* view = jpatcher_get_firstview(patcher))
            m_device.show_in(view, place);
        else
            object_error(this, "this patcher has no window to show the device in");
    }

    t_outlet* m_out;
    std::string m_file;      // until it is opened
    std::atomic<bool> m_will_open = false;
    t_pathid m_folder = 0;
    uint32_t m_type = 0;
    std::string m_saved;
    std::string m_former_device;      // until the device is open
    Device m_device;
    kiv::QueueElement m_opening { this, kiv::method<&Host::open> };
    kiv::Clock m_clock { this, kiv::method<&Host::tick> };
};

}

int kiv_main(void*)
{
    Device::set_up_classes();
    Host::set_up();
    return 0;
}
