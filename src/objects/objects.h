// The boxes that the program brings. Each family of classes has one set-up function, which reads like its reference page;
// objects.cpp lists them.
#pragma once

void internals_initclass();      // earlier than in its turn when a patcher needs them

void operators_initclass();
void numbers_initclass();      // int, float, accum, abs, change
void gates_initclass();        // gate, switch, bangbang, active
void bag_initclass();
void error_initclass();
void trigger_initclass();      // trigger, unpack
void pack_initclass();
void route_initclass();            // route, messfilt, select
void sendreceive_initclass();      // send, receive, value
void grab_initclass();
void patchercontrol_initclass();
void pairs_initclass();      // swap, stripnote
void random_initclass();
void print_initclass();
void key_initclass();
void keyup_initclass();
void setclock_initclass();
void opened_initclass();
void expr_initclass();
void if_initclass();
void seq_initclass();
void follow_initclass();
void picture_initclass();
void jpreset_initclass();
void midiin_initclass();         // notein, polyin, ctlin, pgmin, touchin, bendin, midiin, sysexin, rtin
void midiout_initclass();        // noteout, polyout, ctlout, pgmout, touchout, bendout, midiout
void midibytes_initclass();      // midiparse, midiformat
