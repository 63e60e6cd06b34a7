// A plug-in that needs a library.
#include <kiv/plugin.h>
#include <kiv/post.h>

extern "C" [[gnu::visibility("default")]] int lent_number();

int kiv_main(void*)
{
    post("borrowed %d", lent_number());
    return 0;
}
