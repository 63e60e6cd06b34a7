// The plug-in of tools/every-message. Its box "everymessage" makes each kind of box that the file "boxes" names, and sends it each of
// its messages from a clock, which with Overdrive runs on the scheduler's thread, and then from the main thread.
//
// A line on the standard error tells each step before it is taken: "= BOX MESSAGE". So the last one tells what ended the program. Steps
// that the file "fatal" names are left out. "late BOX MESSAGE" tells that the main thread gets the answer at once, and the clock doesn't.
#include <kiv/box.h>
#include <kiv/clock.h>
#include <kiv/convenience.h>
#include <kiv/dictionary.h>
#include <kiv/jbox.h>
#include <kiv/queue.h>
#include <kiv/thread.h>

#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <fstream>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace {

constexpr unsigned longest_seconds = 60;      // for one box; then the program is ended, as by a crash
constexpr double settling_time = 12;          // in milliseconds, for what a message has put off

// Messages that end the program on purpose, or reach beyond the run's own folders.
const std::set<std::string> left_out { "crash", "debugbreak", "end", "hidecursor", "launchbrowser", "lockoverdrive", "overdrive",
    "preempt", "quit", "quitnow", "runtime", "savewindow", "setmirrortoconsole", "startkivserver", "testing_dialogsuppress" };

// What some boxes must hold to have an answer.
const std::pair<const char*, const char*> fillings[] { { "store", "1 5" }, { "store", "red 6" }, { "set", "red 7" },
    { "items", "one two red" } };

const char* const values[] = { "", "1", "-3", "300", "1.75", "red", "7 9", "0.1 0.2 0.3 0.4", "a 2", "2147483647 1e20" };

std::set<std::string> lines_of(const char* file)
{
    std::set<std::string> lines;
    std::ifstream in(file);
    for (std::string line; std::getline(in, line);)
        lines.insert(line);
    return lines;
}

void send(void* x, const char* message, const char* text)
{
    int32_t count = 0;
    t_atom* atoms = nullptr;
    atom_setparse(&count, &atoms, text);
    object_method_typed(x, gensym(message), count, atoms, nullptr);
    sysmem_freeptr(atoms);
}

const t_messlist* user_message(t_object* x, const std::string& name)
{
    auto* entry = object_class(x) ? class_mess(object_class(x), gensym(name.c_str())) : nullptr;
    return entry && entry->types[0] != ATOM_CANT ? entry : nullptr;
}

// Hears what the box answers, and counts it while a message is being sent and afterwards. What a clock of the box's own answers on
// another thread meanwhile comes afterwards, too.
thread_local bool is_sending = false;
std::atomic<int> answers_at_once = 0, answers_later = 0;

class Listener : public kiv::Object {
public:
    static Listener* create() { return kiv::make<Listener>(); }
    void hear() { ++(is_sending ? answers_at_once : answers_later); }
    void hear_int(int32_t) { hear(); }
    void hear_float(double) { hear(); }
    void hear_words(t_symbol*, kiv::Atoms) { hear(); }
};

// A patcher in a window, with one box in it, whose outlets lead to a listener.
struct Trial {
    Trial(const std::string& name, bool is_shown)
        : patcher(static_cast<t_object*>(object_new_typed(gensym("nobox"), gensym("jpatcher"), 0, nullptr)))
    {
        auto* c = class_findbyname(gensym("box"), gensym(name.c_str()));
        auto* form = c && class_is_ui(c) ? "@kivclass %s @varname tried @patching_rect 10 10 60 20"
                                         : "@kivclass newobj @text \"%s\" @varname tried @patching_rect 10 10 60 20";
        auto* box = static_cast<t_object*>(newobject_sprintf(patcher, form, name.c_str()));
        newobject_sprintf(patcher, "@kivclass newobj @text everymessage.listener @varname listener @patching_rect 10 110 60 20");
        for (int outlet = 0; outlet < 6; ++outlet)
            send(patcher, "script", ("connect tried " + std::to_string(outlet) + " listener 0").c_str());
        if (is_shown)
            send(patcher, "front", "");
        object = box ? jbox_get_object(reinterpret_cast<t_jbox*>(box)) : nullptr;
    }
    ~Trial() { object_free(patcher); }

    t_object* patcher;
    t_object* object;
};

class EveryMessage : public kiv::Object {
public:
    static EveryMessage* create() { return kiv::make<EveryMessage>(); }
    void run()
    {
        send(gensym("kiv")->thing, "testing_dialogsuppress", "1");
        for (auto& name : lines_of("boxes"))
            m_boxes.push_back(name);
        m_clock.delay(1);
    }

private:
    // On the main thread: what the message before has answered here, and a new box when all messages of the last one were sent.
    void prepare()
    {
        if (m_is_sent && !m_messages.empty()) {
            int from_clock = answers_at_once, later = answers_later;
            if (send_all() && from_clock < answers_at_once && later > 0)
                tell("late", m_messages.back());
            m_messages.pop_back();
        }
        while (m_messages.empty())
            take_next_box();
        if (!object_class(m_receiver)
            || m_name == "closed-patcher")      // the message before has ended it, or may have opened it
            make_box();
        if (m_receiver != m_trial->patcher)
            for (auto& [message, text] : fillings)
                if (user_message(m_receiver, message))
                    send(m_receiver, message, text);
        m_is_sent = false;
        m_clock.delay(1);
    }
    void take_next_box()
    {
        alarm(longest_seconds);
        if (m_boxes.empty()) {
            tell("=", "all done");
            _exit(0);
        }
        m_name = m_boxes.back();
        m_boxes.pop_back();
        make_box();
        static const auto names = lines_of("names"), fatal = lines_of("fatal");
        for (auto& message : names)
            if (auto step = m_name + ' ' + message;
                user_message(m_receiver, message) && !left_out.contains(message) && !fatal.contains(step))
                m_messages.push_back(step);
    }

    void make_box()
    {
        bool is_closed = m_name == "closed-patcher", is_patcher = is_closed || m_name == "patcher";
        m_trial.reset();
        m_trial.emplace(is_patcher ? "button" : m_name, !is_closed);
        m_receiver = is_patcher ? m_trial->patcher : m_trial->object;
    }

    void tick()
    {
        if (systhread_ismainthread())
            std::abort();      // Overdrive is off
        if (!m_messages.empty() && !m_is_sent) {
            tell("=", m_messages.back());
            send_all();
            m_is_sent = true;
            return m_clock.delay(settling_time);
        }
        m_queue.set();
    }

    // False when no message before has left anybody to send it to.
    bool send_all()
    {
        auto message = m_messages.back().substr(m_messages.back().find(' ') + 1);
        answers_at_once = answers_later = 0;
        for (auto* text : values) {
            if (!object_class(m_receiver))
                return false;
            is_sending = true;
            send(m_receiver, message.c_str(), text);
            is_sending = false;
        }
        return true;
    }
    static void tell(const char* kind, const std::string& step)
    {
        auto line = std::string(kind) + ' ' + step + '\n';
        [[maybe_unused]] auto written = write(STDERR_FILENO, line.data(), line.size());
    }

    std::vector<std::string> m_boxes, m_messages;      // those that are left; a message stands behind its box
    bool m_is_sent = false;
    std::string m_name;
    std::optional<Trial> m_trial;
    t_object* m_receiver = nullptr;
    kiv::Clock m_clock { this, kiv::method<&EveryMessage::tick> };
    kiv::QueueElement m_queue { this, kiv::method<&EveryMessage::prepare> };
};

}

int kiv_main(void*)
{
    kiv::Class<Listener>("everymessage.listener")
        .on<&Listener::hear>("bang")
        .on<&Listener::hear_int>("int")
        .on<&Listener::hear_float>("float")
        .on<&Listener::hear_words>("list")
        .on<&Listener::hear_words>("anything");
    kiv::Class<EveryMessage>("everymessage").on<&EveryMessage::run>("loadbang");
    return 0;
}
