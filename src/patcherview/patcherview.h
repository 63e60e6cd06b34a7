// The start-up steps of the patcher view layer.
#pragma once

void patcherview_initclass();
void jpatchercontroller_initclass();
void jundo_initclass();
void clipboard_initclass();
void patcher_text_initclass();
void boxlayer_initclass();
void jpatcherholder_initclass();
void magnifier_init();
