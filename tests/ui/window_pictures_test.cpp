// How the pictures of windows get to the display, with shared memory and without.
#define JUCE_GUI_BASICS_INCLUDE_XHEADERS 1
#include "ui/windows/window_pictures.h"

#include <gtest/gtest.h>
#include <juce_gui_basics/juce_gui_basics.h>
#include <sys/shm.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "graphics/drawing/display.h"
#include "support/support.h"

static std::vector<int> segments;
static bool is_system_full = false;

// JUCE calls this one, as it is linked into the same program.
int shmget(key_t key, size_t size, int flags) noexcept
{
    if (is_system_full) {
        errno = ENOSPC;
        return -1;
    }
    return segments.emplace_back(int(syscall(SYS_shmget, key, size, flags)));
}

static unsigned long pixel_on_screen(int x, int y)
{
    auto* display = juce::XWindowSystem::getInstance()->getDisplay();
    auto* image = XGetImage(display, DefaultRootWindow(display), x, y, 1, 1, AllPlanes, ZPixmap);
    auto pixel = XGetPixel(image, 0, 0) & 0xffffff;
    XDestroyImage(image);
    return pixel;
}

TEST(DisplayedWindows, AreDrawnWithAndWithoutSharedMemory)
{
    start_core();
    display_init();
    if (!has_display())
        GTEST_SKIP() << "no display";
    struct Sheet : juce::Component {
        void paint(juce::Graphics& g) override { g.fillAll(colour); }
        juce::Colour colour { 0xffff0000 };
    } sheet;
    auto is_seen = [&] {
        for (int i = 0; i < 500 && pixel_on_screen(60, 60) != (sheet.colour.getARGB() & 0xffffff); ++i)
            juce::MessageManager::getInstance()->runDispatchLoopUntil(10);
        return pixel_on_screen(60, 60) == (sheet.colour.getARGB() & 0xffffff);
    };
    sheet.setOpaque(true);      // or its window has the depth of a picture with transparency
    sheet.setBounds(50, 50, 40, 40);
    sheet.addToDesktop(juce::ComponentPeer::windowIsTemporary);
    sheet.setVisible(true);
    EXPECT_TRUE(is_seen());
    EXPECT_FALSE(segments.empty());
    for (int id : segments) {
        shmid_ds state;
        EXPECT_TRUE(shmctl(id, IPC_STAT, &state) != 0 || state.shm_perm.mode & SHM_DEST) << "it would outlive a crash";
    }

    is_system_full = true;
    sheet.colour = juce::Colour(0xff0000ff);
    sheet.setSize(80, 80);
    sheet.repaint();
    EXPECT_TRUE(is_seen());
    is_system_full = false;
}
