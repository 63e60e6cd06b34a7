// The object "kiv": who gets the messages that are for the whole program, from patchers, texts and menus.
#pragma once

void kiv_initclass();       // and makes the one object

void kiv_requestquit();     // on the main thread
