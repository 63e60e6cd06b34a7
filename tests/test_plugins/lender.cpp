// A library with a main of its own, which must not be taken for that of a plug-in that needs the library.
#include <kiv/post.h>

extern "C" __attribute__((visibility("default"))) int lend() { return 1; }

int kiv_main(void*)
{
    post("the wrong main");
    return 0;
}
