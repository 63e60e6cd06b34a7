// What the parts of the engine ask of the object "dsp". Any thread may ask; the main thread acts.
#pragma once

void request_audio(bool is_on);
void request_new_chain();      // a signal box or cord has come or gone
void request_reset();          // stops audio and starts it again with fresh settings, if it is on
