// The steps by which the room of patcher views starts.
#pragma once

void patcherview_initclass();
void jpatchercontroller_initclass();
void jundo_initclass();
void clipboard_initclass();
void boxlayer_initclass();
