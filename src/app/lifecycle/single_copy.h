// The program runs once for each home folder and program file. A later start hands its arguments to the copy that runs, and ends; but a start
// on a display is not served by a copy that has none. While the user is asked whether to quit, later starts wait for the answer.
// They meet at a socket that only this user can reach; where none can be made every start runs by itself.
#pragma once

#include <optional>
#include <string>
#include <vector>

using Arguments = std::vector<std::string>;

// The status to end with when another copy runs; none when this is the one.
std::optional<int> hand_to_running_copy(const Arguments& arguments);

// Call this once the event loop can run. Until then later starts wait.
void listen_to_later_starts(void (*take)(const Arguments& arguments));
void quit_was_cancelled();
void stop_listening();      // later starts wait for the end of this one, and then run
