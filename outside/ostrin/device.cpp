// Loading a patcher as a device, and answering what it asks of its host.
#include "device.h"

#include <kiv/attrargs.h>
#include <kiv/clock.h>
#include <kiv/dictionary.h>
#include <kiv/dictobj.h>
#include <kiv/linklist.h>
#include <kiv/loader.h>
#include <kiv/midi.h>
#include <kiv/patcherview.h>
#include <kiv/project.h>
#include <kiv/scheduler.h>
#include <kiv/translation.h>

#include <fstream>
#include <set>
#include <sstream>
#include <string>
#include <utility>

bool ReportQueue::add(const Report& report)
{
    std::lock_guard hold(m_lock);
    if (m_reports.size() == capacity)
        return false;
    m_reports.push_back(report);
    return true;
}

std::vector<Report> ReportQueue::take_all()
{
    std::lock_guard hold(m_lock);
    auto taken = m_reports;
    m_reports.clear();
    return taken;
}

int32_t ReportQueue::write(int32_t, int32_t, const t_automation_record* record)
{
    static auto *gesture = gensym("gesture"), *automation = gensym("automation");
    return add({ record->index == AUTOMATION_GESTURE_INDEX ? gesture : automation, record->index, record->value });
}

namespace {

int32_t open_devices = 0;

void count_device(int32_t change)
{
    open_devices += change;
    gensym("##is_host_Ostrin9##")->thing = reinterpret_cast<t_object*>(t_word(open_devices > 0));
}

struct PlugInterface : kiv::Object {
    explicit PlugInterface(ReportQueue* reports)
        : reports(reports)
    {
    }

    // The device's MIDI boxes use the machine's first ports.
    template<int32_t IsInput> t_object* midi_port()
    {
        bool has_port = (IsInput ? sysmidi_numinports() : sysmidi_numoutports()) > 0;
        return has_port ? sysmidi_nametoport(sysmidi_indextoname(0, IsInput), IsInput) : nullptr;
    }

    t_object* automation_output() { return reports; }
    t_object* audio_buffer() { return this; }      // this host has no sound: it only answers for the time
    void get_time(double* time) { scheduler_gettime(nullptr, time); }

    ReportQueue* reports;
    int32_t plugcontext = 1;
};

// The plug device. Its one menu item marks a parameter as overridden, which is its automation state.
struct PlugDevice : kiv::Object {
    PlugDevice(Device* device, ReportQueue* reports)
        : device(device)
        , reports(reports)
    {
    }

    void notify(t_symbol*, t_symbol* message, void* sender, void*)
    {
        if (message == sym::free)
            device->forget(sender);
    }

    void begin_gesture()
    {
        if (device->is_open())
            object_method(device->hub(), gensym("begingesture"));
    }

    void note_blob() { reports->add({ gensym("blob_changed") }); }
    void note_selection() { reports->add({ gensym("deviceselected") }); }
    void note_focus(int32_t index) { reports->add({ gensym("focus"), index }); }
    void note_send(t_symbol* name) { reports->add({ .what = gensym("sent"), .name = name }); }

    void note_file(t_symbol* what, kiv::Atoms names)
    {
        if (!names.empty())
            reports->add({ .what = what, .name = atom_getsym(&names[0]) });
    }

    int32_t get_device_state(t_symbol*, kiv::Atoms, t_atom* answer) { return atom_setlong(answer, 1); }      // always switched on

    int32_t get_parameter_state(t_symbol*, kiv::Atoms index, t_atom* answer)
    {
        return atom_setlong(answer, !index.empty() && overridden.contains(atom_getlong(&index[0])));
    }

    void get_learning_color(t_jrgba* color, int32_t* mode)
    {
        object_parameter_color_get(this, gensym("midi_assignment"), color);
        *mode = 0;      // this host never learns controllers
    }

    void get_menu_items(int32_t index, int32_t* count, t_symbol** items, char* checks, int32_t capacity)
    {
        if (capacity < 1)
            return;
        *count = 1;
        items[0] = gensym_tr("Override Automation");
        checks[0] = overridden.contains(index);
    }

    void choose_menu_item(int32_t index, int32_t)
    {
        bool is_on = overridden.erase(index) == 0;
        if (is_on)
            overridden.insert(index);
        if (device->is_open())
            object_method(device->hub(), gensym("paramautomationstate"), index, 1, is_on);
        reports->add({ gensym("override"), index, float(is_on) });
    }

    Device* device;
    ReportQueue* reports;
    std::set<int32_t> overridden;
};

}

void Device::set_up_classes()
{
    kiv::Class<ReportQueue>("parambuffer", sym::nobox).raw<&ReportQueue::write>("write");
    kiv::Class<PlugInterface>("pluginterface", sym::nobox)
        .raw<&PlugInterface::midi_port<1>>("midiinport")
        .raw<&PlugInterface::midi_port<0>>("midioutport")
        .raw<&PlugInterface::automation_output>("automationoutput")
        .raw<&PlugInterface::audio_buffer>("audiobuffer")
        .raw<&PlugInterface::get_time>("server_getschedtime")
        .attribute<&PlugInterface::plugcontext>("plugcontext", ATTR_FLAG_NOSET);
    kiv::Class<PlugDevice>("ostrinowner", sym::nobox)
        .raw<&PlugDevice::notify>("notify")
        .raw<&PlugDevice::begin_gesture>("begingesture")
        .raw<&PlugDevice::note_blob>("blob_changed")
        .raw<&PlugDevice::note_selection>("deviceselected")
        .raw<&PlugDevice::note_focus>("focus")
        .raw<&PlugDevice::note_send>("handlesend")
        .on<&PlugDevice::note_file>("fileref_changed")
        .on<&PlugDevice::get_device_state>("getdevicestate")
        .on<&PlugDevice::get_parameter_state>("getparameterstate")
        .raw<&PlugDevice::get_learning_color>("getlearningcolor")
        .raw<&PlugDevice::get_menu_items>("contextmenu_items")
        .raw<&PlugDevice::choose_menu_item>("contextmenu_action");
}

t_object* color_registry() { return gensym("param_global_instance")->thing; }

// ---- opening and closing --------------------------------------------------------------------------------------------

// The file of a device is a row of chunks, each with a name and a size before it; "ptch" holds the patcher.
static t_dictionary* read_device_file(const char* file, t_pathid folder)
{
    char name[2048];
    if (path_toabsolutesystempath(folder, file, name) != 0)
        return nullptr;
    std::ostringstream whole;
    whole << std::ifstream(name, std::ios::binary).rdbuf();
    t_dictionary* document = nullptr;
    for (auto rest = whole.view(); rest.size() >= 8;) {
        size_t size = 0;
        for (size_t i = 7; i >= 4; --i)
            size = size << 8 | uint8_t(rest[i]);
        auto data = rest.substr(8, size);
        if (rest.starts_with("ptch"))
            return dictobj_dictionaryfromstring(&document, std::string(data).c_str(), 1, nullptr) == 0 ? document : nullptr;
        rest.remove_prefix(8 + data.size());
    }
    return nullptr;
}

bool Device::open(const char* file, t_pathid folder, uint32_t type)
{
    bool is_device_file = type == kiv::file_type("akvd");
    t_dictionary *document = is_device_file ? read_device_file(file, folder) : nullptr, *contents = nullptr;
    if (!is_device_file)
        dictionary_read(file, folder, &document);
    if (document && dictionary_getdictionary(document, sym::patcher, &contents) == 0) {
        count_device(1);
        m_patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        attr_dictionary_process(m_patcher, contents);
        object_attr_setsym(m_patcher, sym::name, gensym(file));
        object_attr_setlong(m_patcher, sym::vol, folder);
        object_obex_storeflags(m_patcher, gensym("##devicename##"), gensym(file), OBJPTR_DATA);
        load(contents, is_device_file ? gensym(file) : nullptr);
        if (is_open())
            apply_initial_values();
    }
    object_free(document);
    return is_open();
}

// The entries must be in the patcher before its boxes are made, since those look them up at once.
// A patcher that brings no project gets an empty one, when a name for that is given.
void Device::load(t_dictionary* contents, t_symbol* project_name)
{
    m_reports = kiv::make<ReportQueue>();
    m_interface = kiv::make<PlugInterface>(m_reports);
    m_owner = kiv::make<PlugDevice>(this, m_reports);
    object_attach_byptr_register(m_owner, m_patcher, sym::nobox);
    auto* defaults = reinterpret_cast<t_object*>(object_method(color_registry(), gensym("getdefaults")));
    object_obex_storeflags(m_patcher, gensym("##pluginterface##"), m_interface, OBJPTR_DATA);
    object_obex_storeflags(m_patcher, gensym("##plugdevice##"), m_owner, OBJPTR_DATA);
    object_obex_storeflags(m_patcher, sym::defaults, defaults, OBJPTR_DATA);
    object_attach_byptr(m_patcher, defaults);

    auto* hub = param_hub_get(m_patcher, 1);
    if (t_dictionary* names = nullptr; dictionary_getdictionary(contents, gensym("parameters"), &names) == 0)
        object_method(hub, gensym("restorefromdictionary"), names);
    if (project_name && !dictionary_hasentry(contents, gensym("project")))
        project_newfromdevice(project_name, m_patcher);
    loadbang_suspend();      // its abstractions start once they are in their boxes
    jpatcher_loadcontents(m_patcher, contents);
    loadbang_resume();
    object_method(m_patcher, sym::loadbang);
    object_method(hub, gensym("gather"), 0);
    object_method(hub, sym::swap);
    m_hub = m_patcher ? hub : nullptr;
}

void Device::apply_initial_values()
{
    int32_t count = 0;
    object_method(m_hub, gensym("getparamcount"), &count);
    object_method(m_hub, gensym("beginrestore"));
    for (int32_t index = 0; index < count; ++index) {
        t_object* parameter = nullptr;
        float value = 0;
        int32_t has_default = 0;
        object_method(m_hub, gensym("getnamedparameter"), name_of(index), &parameter);
        object_method(m_hub, gensym("getparamdefault"), index, &value, &has_default);
        if (has_default && object_attr_getlong(parameter, gensym("parameter_initial_enable")))
            object_method(m_hub, gensym("setautomationvalue"), index, value, time(), 0.0, 0);
    }
    object_method(m_hub, gensym("endrestore"));
}

void Device::close()
{
    if (!m_owner)
        return;
    for (void* x : std::initializer_list<void*> { m_patcher, std::exchange(m_owner, nullptr), m_interface, m_reports })
        object_free(x);
}

void Device::forget(void* freed)
{
    m_view = nullptr;
    if (freed != m_patcher)
        return;
    m_patcher = nullptr;
    m_hub = nullptr;
    count_device(-1);
}

// ---- parameters -----------------------------------------------------------------------------------------------------

int32_t Device::index_of(t_symbol* name) const
{
    t_object* parameter = nullptr;
    object_method(m_hub, gensym("getnamedparameter"), name, &parameter);
    return parameter ? object_attr_getlong(parameter, gensym("parameter_index")) : -1;
}

t_symbol* Device::name_of(int32_t index) const
{
    const char* name = nullptr;
    object_method(m_hub, gensym("getparamname"), index, &name);
    return name ? gensym(name) : nullptr;
}

double Device::time() const
{
    double now = 0;
    scheduler_gettime(reinterpret_cast<t_scheduler*>(object_method(m_hub, gensym("getscheduler"))), &now);
    return now;
}

// ---- the window -----------------------------------------------------------------------------------------------------

void Device::show_in(t_object* host_view, const t_rect& place)
{
    if (!m_view) {
        t_atom arguments[2];
        atom_setobj(&arguments[0], m_patcher);
        atom_setsym(&arguments[1], gensym("ostrinwind"));
        m_view = static_cast<t_object*>(object_new_typed(sym::nobox, sym::patcherview, 2, arguments));
        object_attach_byptr_register(m_owner, m_view, sym::nobox);
    }
    auto* window = reinterpret_cast<t_object*>(object_method(m_view, sym::getwind));
    auto move_to = [&](int32_t x, int32_t y) {
        int32_t width = int32_t(place.width), height = int32_t(place.height),
                rects[] = { x, y, width, height, 0, 0, width, height };
        object_attr_setlong_array(window, sym::devicerects, int32_t(std::size(rects)), rects);
    };
    object_attr_setobj(window, gensym("windowhandle"), reinterpret_cast<void*>(object_method(host_view, sym::getsyswind)));
    move_to(0, 0);
    object_method(m_view, sym::vis);

    // At 0, 0 the device finds the corner of the host's window, which has bars around its canvas.
    int32_t corner_x = 0, corner_y = 0, x = 0, y = 0;
    object_method(window, sym::canvastoscreen, 0.0, 0.0, &corner_x, &corner_y);
    patcherview_canvas_to_screen(host_view, place.x, place.y, &x, &y);
    move_to(x - corner_x, y - corner_y);
}
