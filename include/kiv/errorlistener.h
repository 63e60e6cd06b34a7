// Objects that hear every error that is posted, as the message "error": the class of who posted it with a colon, if it was
// an object, then the words of the text. It comes on the thread that posts, so also while a patcher runs.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

void error_subscribe(void* x) noexcept;        // an object hears each error once for each subscription
void error_unsubscribe(void* x) noexcept;      // ends one subscription; call it before the object is freed

KIV_END
