#include <kiv/usergesture.h>

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

struct t_usergesture {
    using Subscriber = std::pair<void (*)(void*), void*>;

    t_word value;
    std::vector<Subscriber> subscribers;
};

static thread_local std::unique_ptr<t_usergesture> current;

t_usergesture* usergesture_begin(t_word value) noexcept
{
    current.reset(new t_usergesture { value, {} });
    return current.get();
}

void usergesture_end() noexcept
{
    auto ended = std::exchange(current, nullptr);      // the callback may begin another gesture
    if (ended)
        for (auto [function, argument] : ended->subscribers)
            function(argument);
}

int32_t usergesture_add_live_undo_subscriber(void (*function)(void* argument), void* argument) noexcept
{
    t_usergesture::Subscriber given(function, argument);
    if (!current || std::find(current->subscribers.begin(), current->subscribers.end(), given) != current->subscribers.end())
        return 0;
    current->subscribers.push_back(given);
    return 1;
}
