// The start-up steps of the ui layer. None of them makes anything that can wait for the first window.
#pragma once

void jwind_initclass();
void patchermenus_init();
void jpopupholder_initclass();
void jed_initclass();
void codebox_initclass();
void jgraphics_tester_initclass();
