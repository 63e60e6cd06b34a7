// The start-up and teardown steps of parameters.
#pragma once

void param_object_initclass();      // before the first box class with a value is registered
void parameter_colors_free();
