// JUCE asks other programs for the desktop's settings, at the start and whenever a screen comes or goes.
#include <gtest/gtest.h>

#include <cerrno>

#include <juce_core/juce_core.h>

TEST(ChildProcesses, CloseTheirPipeOnce)
{
    auto process = std::make_unique<juce::ChildProcess>();
    ASSERT_TRUE(process->start("echo dark"));
    EXPECT_EQ(process->readAllProcessOutput(), "dark\n");
    errno = 0;
    process.reset();
    EXPECT_EQ(errno, 0) << "A second close may hit a file that another thread has just opened";
}
