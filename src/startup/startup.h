// The start-up sequence: one table that names every room's steps in their order. A step that fails ends the start.
#pragma once

bool start_up();
