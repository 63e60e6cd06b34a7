#define JUCE_GUI_BASICS_INCLUDE_XHEADERS 1
#include "ui/windows/window_pictures.h"

#include <juce_gui_basics/juce_gui_basics.h>
#include <sys/shm.h>

namespace {

decltype(juce::X11Symbols::xShmAttach) attach_segment;
decltype(juce::X11Symbols::xPutImage) put_image;

// The system has a few thousand segments in all, and keeps those of a program that was killed. One that is marked as removed goes
// with its last user. JUCE marks it only when it no longer needs it.
int attach_and_mark(Display* display, XShmSegmentInfo* segment)
{
    int result = attach_segment(display, segment);
    XSync(display, False);      // a marked segment can't be attached
    shmctl(segment->shmid, IPC_RMID, nullptr);
    return result;
}

// When no segment is left, JUCE makes a picture with transparency, also for windows that have none. The X server would refuse it,
// though the pixels lie in memory alike.
void put_in_depth_of_window(Display* display, Drawable window, GC gc, XImage* image, int from_x, int from_y, int x, int y,
    unsigned width, unsigned height)
{
    if (image->depth == 32) {
        Window root;
        int ignored;
        unsigned unsigned_ignored, depth = 0;
        if (XGetGeometry(
                display, window, &root, &ignored, &ignored, &unsigned_ignored, &unsigned_ignored, &unsigned_ignored, &depth)
            && depth == 24)
            image->depth = int(depth);
    }
    put_image(display, window, gc, image, from_x, from_y, x, y, width, height);
}

}

void window_pictures_init()
{
    auto* xlib = juce::X11Symbols::getInstance();
    attach_segment = std::exchange(xlib->xShmAttach, attach_and_mark);
    put_image = std::exchange(xlib->xPutImage, put_in_depth_of_window);
}
