// The user's choice of driver, device and buffer size, the options of each driver, and the one driver object that follows from
// them. The choice is kept in a file beside the preferences. Main thread only, and only while the driver is stopped, but for
// name(), which any thread may ask, and send().
#pragma once

#include <kiv/audiodriver.h>
#include <kiv/box.h>

#include <atomic>
#include <map>
#include <utility>
#include <vector>

bool is_driver_name(t_symbol* name);                               // loads the driver's plug-in
t_audiodriver* make_driver(t_symbol* name, t_symbol* device);      // a placeholder for a null device; null when it fails

class DriverChoice {
public:
    DriverChoice();      // reads the file, and makes no driver

    t_symbol* name() const { return m_name; }
    t_symbol* device() const { return m_device; }
    int32_t buffer_size() const { return m_buffer_size; }      // 0: the driver's own

    // Another name or device makes the driver object anew, at once.
    void choose(t_symbol* name, t_symbol* device);
    void set_buffer_size(int32_t size);

    t_audiodriver* driver();      // made when it is first needed; null when its device can't be opened
    void release_driver();

    bool send(t_symbol* selector, kiv::Atoms arguments);      // to the driver; false when there is none
    void post_devices() const;

private:
    using Options = std::vector<std::pair<t_symbol*, int32_t>>;

    void read();
    void write() const;
    void restore_options();
    void keep_options();

    std::atomic<t_symbol*> m_name = gensym("ALSA");
    t_symbol* m_device = sym::empty;
    int32_t m_buffer_size = 0;
    std::map<t_symbol*, Options> m_options;      // by driver
    t_audiodriver* m_driver = nullptr;
};
