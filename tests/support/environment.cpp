#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <map>
#include <string>

// What one test does to the environment doesn't reach the next.
struct UsualEnvironment : testing::EmptyTestEventListener {
    using Variables = std::map<std::string, std::string>;

    static Variables variables()
    {
        Variables all;
        for (char** entry = environ; *entry; ++entry) {
            std::string text = *entry;
            all[text.substr(0, text.find('='))] = text.substr(text.find('=') + 1);
        }
        return all;
    }
    void OnTestStart(const testing::TestInfo&) override { usual = variables(); }
    void OnTestEnd(const testing::TestInfo&) override
    {
        auto now = variables();
        if (now == usual)
            return;
        for (auto& [name, value] : now)
            if (!usual.contains(name))
                unsetenv(name.c_str());
        for (auto& [name, value] : usual)
            setenv(name.c_str(), value.c_str(), 1);
    }

    Variables usual;
};
[[maybe_unused]] static const bool is_listening =
    (testing::UnitTest::GetInstance()->listeners().Append(new UsualEnvironment), true);
