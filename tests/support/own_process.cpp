#include "support/own_process.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

bool has_run_in_own_process()
{
    auto* tests = testing::UnitTest::GetInstance();
    if (tests->test_to_run_count() == 1)
        return false;
    auto* test = tests->current_test_info();
    auto command = "/proc/" + std::to_string(getpid()) + "/exe --gtest_brief=1 --gtest_filter=" + test->test_suite_name() + '.'
        + test->name();
    EXPECT_EQ(std::system(command.c_str()), 0) << "It has failed in its own process";
    return true;
}
