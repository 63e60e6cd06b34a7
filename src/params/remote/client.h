// The class "remoteobject": the proxies behind the functions of kiv/remote.h.
#pragma once

#include <kiv/remote.h>

t_remoteobject* remoteobject_new(const char* url);      // with the id 0, which stands for nothing

void remoteobject_initclass();
