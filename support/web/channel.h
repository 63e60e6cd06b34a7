// The socket to KivRT. The page program lives as long as it is open.
#pragma once

#include <functional>

#include "docs/web/protocol.h"

void listen_to_commands(std::function<void(const web::Packet&)> obey);

// Waits while KivRT is behind with reading, which holds back a page that sends without end.
void send_event(web::Kind kind, int32_t value = 0, std::string text = {});
