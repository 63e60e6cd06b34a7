// A box with a clock that beats every 5 ms. "listen 50" posts "all beats are in time" as soon as none of a whole second's beats in a row
// was more than 50 ms late. The time that the program's threads, or the X server, have waited for a processor doesn't count. What else a
// busy machine holds up passes, so whoever waits for the line waits in vain only when the program itself holds up the beats. "say" has
// the next beat send the messages of a text, as a message box does that a clock plays. The box is reached under the name "beat".
#include <kiv/atombuf.h>
#include <kiv/box.h>
#include <kiv/clock.h>
#include <kiv/post.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <utility>

namespace {

double now() { return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch()).count(); }

// Whoever answers at the display's socket.
std::string x_server()
{
    sockaddr_un address { AF_UNIX, "/tmp/.X11-unix/X" };
    std::strcat(address.sun_path, std::to_string(std::atoi(std::getenv("DISPLAY") + 1)).c_str());
    int connection = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    ucred peer {};
    socklen_t size = sizeof peer;
    if (connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0)
        getsockopt(connection, SOL_SOCKET, SO_PEERCRED, &peer, &size);
    close(connection);
    return std::to_string(peer.pid);
}

// In milliseconds.
double waited_for_processor()
{
    static const std::string server = x_server();
    double sum = 0;
    for (auto& process : { std::string("self"), server })
        for (std::error_code failure; auto& thread : std::filesystem::directory_iterator("/proc/" + process + "/task", failure)) {
            double running = 0, waiting = 0;
            std::ifstream(thread.path() / "schedstat") >> running >> waiting;
            sum += waiting / 1e6;
        }
    return sum;
}

class Beat : public kiv::Object {
public:
    static Beat* create() { return kiv::make<Beat>(); }
    Beat()
    {
        gensym("beat")->thing = this;
        m_clock.delay(period);
    }
    void closed() { gensym("beat")->thing = nullptr; }

    void listen(int32_t latest)
    {
        m_latest = latest;
        m_left = beats_in_a_second;
    }
    void say(t_symbol* text) { m_text = text; }

private:
    static constexpr int32_t period = 5, beats_in_a_second = 200;

    void beat()
    {
        double time = now() - waited_for_processor();
        double late = time - std::exchange(m_last, time) - period;
        m_clock.delay(period);
        if (auto* text = m_text.exchange(nullptr))
            send(text->name);
        if (m_left == 0)
            return;
        m_left = late <= m_latest ? m_left - 1 : beats_in_a_second;
        if (m_left == 0)
            post("all beats are in time");
    }

    static void send(std::string text)
    {
        t_atombuf* messages = atombuf_new(0, nullptr);
        char* begin = text.data();
        atombuf_text(&messages, &begin, int32_t(text.size()));
        atombuf_eval(messages, 0, nullptr, nullptr);
        atombuf_free(messages);
    }

    std::atomic<t_symbol*> m_text = nullptr;
    double m_last = now() - waited_for_processor();
    int32_t m_latest = 0;
    int32_t m_left = 0;
    kiv::Clock m_clock { this, kiv::method<&Beat::beat> };
};

}

int kiv_main(void*)
{
    kiv::Class<Beat>("beat").on<&Beat::listen>("listen").on<&Beat::say>("say");
    return 0;
}
