// The set-up of the documentation's classes.
#pragma once

void docwindow_initclass();         // the window that shows pages, and the preferences that keep its places
void refbarwindow_initclass();      // the sidebar's Reference tab
void refbar_initclass();            // the list of operators in that tab
void querykind_initclass();
void querylist_initclass();
void rolodex_initclass();
void helpover_initclass();      // also the box "helpoverui"
