// The steps by which the room of patcher views starts.
#pragma once

void patcherview_initclass();
void boxlayer_initclass();
