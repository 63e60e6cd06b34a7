// A patcher that runs as a device of the host, and the two objects through which its boxes and its hub reach the host:
// "pluginterface" and the plug device "ostrinowner". What they hear waits in a bounded queue until the host asks for it, since a
// hub reports on any thread.
#pragma once

#include <kiv/box.h>
#include <kiv/jpatcher.h>
#include <kiv/parameter.h>
#include <kiv/path.h>

#include <mutex>
#include <vector>

// Something that the device has reported.
struct Report {
    t_symbol* what;
    int32_t index = -1;      // of a parameter
    float value = 0;
    t_symbol* name = nullptr;      // stands in the place of the index
};

// The automation buffer.
class ReportQueue : public kiv::Object {
public:
    ReportQueue() { m_reports.reserve(capacity); }
    bool add(const Report& report);      // false when the queue is full
    std::vector<Report> take_all();
    int32_t write(int32_t, int32_t, const t_automation_record* record);

private:
    static constexpr size_t capacity = 1024;
    std::mutex m_lock;
    std::vector<Report> m_reports;
};

class Device {
public:
    static void set_up_classes();

    Device() = default;
    Device(const Device&) = delete;
    bool open(const char* file, t_pathid folder, uint32_t type);      // a patcher's document, or the file of a device
    void close();
    void forget(void* freed);      // the patcher may free itself, or lose its view

    bool is_open() const { return m_hub != nullptr; }
    t_object* hub() const { return m_hub; }
    std::vector<Report> take_reports() { return m_reports->take_all(); }

    int32_t index_of(t_symbol* name) const;      // -1 when no automated parameter has the name
    t_symbol* name_of(int32_t index) const;
    double time() const;

    // Shows the device inside the window of another view, at a rectangle of that view's patcher.
    void show_in(t_object* host_view, const t_rect& place);

private:
    void load(t_dictionary* contents, t_symbol* project_name);
    void apply_initial_values();

    t_jpatcher* m_patcher = nullptr;
    t_object* m_hub = nullptr;
    t_object* m_view = nullptr;
    ReportQueue* m_reports = nullptr;
    t_object* m_interface = nullptr;
    t_object* m_owner = nullptr;
};

t_object* color_registry();
