// How the program's ports are linked to those of other programs, and how the user wants them to be. A link that goes together with
// the other port is still wanted, and made again when that port is back. Only one that is taken off while both are there is given
// up. Meanwhile another port may stand in, so that something is heard.
//
// A sound server first tells that a link has gone, then that its port has.
#pragma once

#include <chrono>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace devices {

class PortLinks {
public:
    using Names = std::vector<std::string>;
    using Time = std::chrono::steady_clock::time_point;

    // When the program's ports are made anew. Links hold for one device.
    void begin(const std::string& device);
    Names wanted(const std::string& port) const;
    bool wants_none(const std::string& port) const;      // the user has taken them off

    // What happens to them.
    void made(const std::string& port, const std::string& other, bool is_stand_in = false);
    void gone(const std::string& port, const std::string& other, Time now);
    bool port_gone(const std::string& other, Time now);      // whether a link went with it
    void server_gone();                                      // ports that want no link get their usual ones at the next server

    bool has_any(const std::string& port) const;
    Names ports_that_miss(const std::string& other) const;
    std::vector<std::pair<std::string, std::string>> missing();      // a port and the other
    Names stand_ins(const std::string& port) const;
    bool had_stand_in(const std::string& port) const;      // since the program's ports were made

private:
    enum State { THERE, MISSING, TAKEN_OFF };
    struct Link {
        std::string port, other;
        bool is_stand_in = false;
        State state = THERE;
        Time change {};
    };
    template<class Test> Names others(const std::string& port, Test test) const;

    mutable std::mutex m_mutex;
    std::string m_device;
    std::vector<Link> m_links;
};

}
