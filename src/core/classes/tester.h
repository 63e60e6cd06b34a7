// The classes "obex_tester" and "obex_tester_subclass", for trying the object system out from a patcher or a test.
#pragma once

void obex_tester_initclass();
