// The audio engine, a library that comes from outside, and the folder beside the program in which it lies.
#pragma once

void main_initsupportfolder();      // programs in it are found by their names
void ad_load();
void stop_engine();      // before the scheduler, which it may be driving
