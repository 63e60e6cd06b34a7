// What a user sends along with a question: the program's version, the machine and the settings that matter most, as the
// dictionary "#kiv:supportinfo".
#pragma once

void kiv_supportinfo_init();
void kiv_copysupportinfotoclipboard();      // as JSON text
