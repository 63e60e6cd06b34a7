// The server's side of brellik's channel, which a test turns by hand, and a brellik with folders and a device name of its own.
#pragma once

#include <kiv/attribute.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <thread>
#include <vector>

#include "brellik/driver.h"
#include "support/file_tree.h"
#include "support/support.h"

struct ScriptedMixer {
    using Codes = std::vector<int32_t>;

    explicit ScriptedMixer(const std::string& name)
        : base(name)
    {
        link.create(base);
        transport.create(base + "mc2");
        outgoing.create(base + "mc5");
        transport->rate = 48000;
        transport->sync = {};
        outgoing->capacity = brellik::EventRing::size;
        link.client_slot.reset(1);
        link.commands_waiting.reset(0);
        link.answers_waiting.reset(0);
        link.words->server = 7;
    }

    bool wait_for_client(bool is_there = true)
    {
        for (int i = 0; i < 10000 && (link.words->client == 7) != is_there; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        if (is_there && layout.open(base + "mc1"))
            incoming.open(base + "mc6");
        return (link.words->client == 7) == is_there;
    }

    // One wake-up of the client. Answers its answers, or -1 when it stays silent.
    Codes round(const Codes& commands = {})
    {
        for (int32_t command : commands)
            link.commands->append(command);
        link.commands_waiting.post();
        if (!link.answers_waiting.wait(10000))
            return { -1 };
        Codes answers;
        link.answers->drain([&](int32_t answer) { answers.push_back(answer); });
        return answers;
    }

    // Keeps waking the client while the caller starts or stops it, and answers all its answers.
    template<class Action> Codes during(Action action)
    {
        Codes answers;
        std::jthread waker([&](std::stop_token token) {
            for (; !token.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(1)))
                std::ranges::copy(round(), std::back_inserter(answers));
        });
        action();
        waker.request_stop();
        waker.join();
        return answers;
    }

    std::string base;
    brellik::LinkObjects link;
    brellik::Block<brellik::TransportBlock> transport;
    brellik::Block<brellik::EventRing> outgoing, incoming;
    brellik::Block<brellik::AudioLayout> layout;
};

// Registers the class. While this lives, the plug-in's folder and the preferences lie in `files`.
class BrellikHome {
public:
    BrellikHome()
    {
        start_core();
        if (!kiv::class_of<brellik::Driver>)
            brellik::Driver::set_up();
        files.write("plugins/yrmrewire.config", "name=\"" + device + '"');
        class_setpath(kiv::class_of<brellik::Driver>, files.path("plugins"));
        setenv("XDG_CONFIG_HOME", files.name.c_str(), 1);
    }
    ~BrellikHome()
    {
        setenv("XDG_CONFIG_HOME", m_settings.c_str(), 1);
        brellik::Driver::panel = {};
    }

    const std::string device = "../Test " + std::to_string(getpid());
    FileTree files;

private:
    std::string m_settings = std::getenv("XDG_CONFIG_HOME");
};
