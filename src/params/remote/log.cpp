#include "params/remote/log.h"

#include <kiv/post.h>

#include "core/text/formatted_text.h"

void kivremote_log(int level, const char* format, ...)
{
    if (!is_remote_log_on)
        return;
    FORMATTED(message, 2048, format);
    cpost("KIV (%d.%6d): %*s%s", 0, 0, 2 * level, "", message.text);
}
