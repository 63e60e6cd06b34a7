// The web view's step of the start.
#pragma once

void jweb_initclass();
