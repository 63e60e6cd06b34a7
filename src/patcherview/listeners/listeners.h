// The listeners that every canvas has.
#pragma once

#include <memory>

#include "patcherview/canvas/listener.h"

std::unique_ptr<PatcherComponentListener> make_assistance_listener();        // explains the port under the pointer
std::unique_ptr<PatcherComponentListener> make_sizing_listener();            // snaps boxes, and shows guides and distances
std::unique_ptr<PatcherComponentListener> make_signal_probe_listener();      // shows the values on the cord under the pointer
std::unique_ptr<PatcherComponentListener> make_patchline_listener();         // highlights that cord
std::unique_ptr<PatcherComponentListener> make_dragover_feedback_listener();      // marks boxes that would react to a drop
