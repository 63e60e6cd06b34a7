// Blocks, their pools on several threads, and handles.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <random>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "core/base/memory.h"
#include "support/own_process.h"
#include "support/support.h"

namespace {

// What freeing writes to the debugger output.
template<typename Free> std::string complaint(Free free_block)
{
    testing::internal::CaptureStderr();
    free_block();
    return testing::internal::GetCapturedStderr();
}

std::string text_of(t_handle h) { return { h->data, h->length }; }

}

TEST(Memory, BlocksOfAnySize)
{
    start_core();
    posted();
    EXPECT_EQ(getbytes(0), nullptr);
    EXPECT_EQ(sysmem_newptr(0), nullptr);
    EXPECT_TRUE(posted().empty());
    EXPECT_EQ(getbytes(-1), nullptr);
    EXPECT_EQ(posted(), std::vector<std::string> { "getbytes: trying to alloc negative number of bytes" });

    for (size_t size : { 1, 5, 16, 17, 1024, 1025, 16368, 16369, 32759, 32760, 65536 + 8, 10 << 20 }) {
        SCOPED_TRACE(size);
        auto* block = static_cast<char*>(getbytes(size));
        ASSERT_NE(block, nullptr);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 16, 0u);
        EXPECT_EQ(sysmem_ptrsize(block), size);
        memset(block, 'x', size);
        void* neighbour = sysmem_newptrclear(size);
        EXPECT_EQ(std::count(block, block + size, 'x'), ptrdiff_t(size));
        sysmem_freeptr(neighbour);
        freebytes(block, 0);
        if (size <= 16368) {
            EXPECT_EQ(sysmem_newptr(size), block);      // used again first
            sysmem_freeptr(block);
        }
    }
}

TEST(Memory, ResizingKeepsTheContents)
{
    start_core();
    auto* block = static_cast<char*>(sysmem_resizeptr(nullptr, 3));
    memcpy(block, "abc", 3);
    for (size_t size : { 20, 40000, 80000, 6 }) {
        block = static_cast<char*>(sysmem_resizeptrclear(block, size));
        EXPECT_EQ(std::string(block, 6), std::string("abc\0\0\0", 6)) << size;
        EXPECT_EQ(std::count(block, block + size, 0), ptrdiff_t(size - 3));
    }
    EXPECT_EQ(sysmem_resizeptr(block, size_t(-1) / 2), nullptr);
    EXPECT_STREQ(block, "abc");      // still there
    EXPECT_EQ(sysmem_resizeptr(block, 0), nullptr);
}

TEST(Memory, BadPointersAreLeftAlone)
{
    if (has_run_in_own_process())      // nothing of a certain size may have been free before
        return;
    start_core();
    const char *freeptr = "sysmem_freeptr: trying to free bad ptr", *freebytes_ = "freebytes: trying to free bad ptr";

    void* first = getbytes(999);
    void* second = getbytes(999);
    freebytes(first, 999);
    EXPECT_EQ(complaint([&] { freebytes(first, 999); }), "");
    EXPECT_TRUE(complaint([&] { sysmem_freeptr(first); }).starts_with(freeptr));
    freebytes(second, 999);
    EXPECT_TRUE(complaint([&] { freebytes(second, 999); }).starts_with(freeptr));
    EXPECT_TRUE(complaint([&] { sysmem_freeptr(second); }).starts_with(freeptr));
    EXPECT_EQ(getbytes(999), second);
    EXPECT_EQ(getbytes(999), first);
    EXPECT_NE(getbytes(999), first);

    alignas(16) size_t foreign[4] = { 5, 0x12345678 };
    EXPECT_TRUE(complaint([&] { freebytes(foreign + 2, 5); }).starts_with(freebytes_));
    EXPECT_TRUE(complaint([&] { sysmem_freeptr(foreign + 2); }).starts_with(freeptr));
    EXPECT_EQ(foreign[1], 0x12345678u);
}

// Blocks are freed by other threads than those that made them, and every thread ends several times.
TEST(Memory, BlocksTravelBetweenThreads)
{
    start_core();
    std::mutex lock;
    std::vector<std::vector<unsigned char*>> shelves(4);
    std::atomic<int> damaged = 0;
    auto trade = [&](unsigned seed) {
        std::minstd_rand random(seed);
        for (int i = 0; i < 5000; ++i) {
            size_t size = random() % (i % 50 ? 300 : 20000) + 1;
            auto* made = static_cast<unsigned char*>(getbytes(size));
            memset(made, size % 251, size);
            unsigned char* taken = nullptr;
            {
                std::lock_guard guard(lock);
                auto& shelf = shelves[random() % shelves.size()];
                shelf.push_back(made);
                if (shelf.size() > 100) {
                    std::swap(shelf[random() % shelf.size()], shelf.back());
                    taken = shelf.back();
                    shelf.pop_back();
                }
            }
            if (taken) {
                size = sysmem_ptrsize(taken);
                damaged += std::count(taken, taken + size, size % 251) != ptrdiff_t(size);
                sysmem_freeptr(taken);
            }
        }
    };
    for (unsigned round = 0; round < 5; ++round) {
        std::vector<std::jthread> traders;
        for (unsigned i = 0; i < 4; ++i)
            traders.emplace_back(trade, round * 4 + i);
    }
    EXPECT_EQ(damaged, 0);
    for (auto& shelf : shelves)
        for (auto* block : shelf)
            sysmem_freeptr(block);
}

TEST(Memory, EndedThreadsLeaveTheirBlocksToOthers)
{
    start_core();
    std::set<void*> blocks;
    std::set<uintptr_t> pages;
    for (int i = 0; i < 500; ++i)
        std::thread([&] { blocks.insert(getbytes(400)); }).join();
    for (void* block : blocks)
        pages.insert(reinterpret_cast<uintptr_t>(block) / 4096);
    EXPECT_EQ(blocks.size(), 500u);
    EXPECT_LT(pages.size(), 100u);
}

TEST(Memory, PoolsCountWhatTheyGive)
{
    start_core();
    posted();
    void* kept = getbytes(100);
    sysmem_pool_clearcounters();
    freebytes(kept, 100);
    std::thread([] { freebytes(getbytes(2000), 2000); }).join();
    sysmem_pool_postcounters();
    std::vector<std::string> lines { "s_util_heap_max_mem: gb 2016, fb 2144", "s_util_heap_max_16mem: gb 0, fb 0" };
    EXPECT_EQ(posted(), lines);
}

TEST(Memory, HandlesGrow)
{
    start_core();
    auto h = sysmem_newhandleclear(3);
    EXPECT_EQ(h->capacity, 16u);
    for (auto [length, capacity] : { std::pair<size_t, size_t> { 20, 32 }, { 100, 128 }, { 3, 128 } }) {
        EXPECT_EQ(sysmem_resizehandle(h, length), 0);
        EXPECT_EQ(sysmem_handlesize(h), length);
        EXPECT_EQ(h->capacity, capacity);
    }
    EXPECT_EQ(sysmem_resizehandle(h, size_t(-1)), -1);
    EXPECT_EQ(sysmem_resizehandle(h, size_t(-1) / 4), -1);      // more than the machine has
    EXPECT_EQ(text_of(h), std::string(3, '\0'));
    EXPECT_EQ(sysmem_lockhandle(h, 1), 0);
    EXPECT_EQ(sysmem_lockhandle(h, 0), 128);
    sysmem_freehandle(h);

    h = sysmem_newhandle(0);
    EXPECT_EQ(sysmem_nullterminatehandle(h), 0);
    EXPECT_EQ(text_of(h), std::string(1, '\0'));
    EXPECT_EQ(sysmem_appendtexttohandle("xy", h), 0);
    EXPECT_EQ(sysmem_appendtexttohandle("ab", h), 0);
    EXPECT_EQ(sysmem_nullterminatehandle(h), 0);
    EXPECT_EQ(text_of(h), std::string("xyab\0", 5));
    EXPECT_EQ(sysmem_ptrbeforehand("a long beginning, ", h, 18), 0);
    EXPECT_EQ(sysmem_ptrandhand("end", h, 3), 0);
    for (size_t length : { size_t(-1), size_t(-4) }) {
        EXPECT_EQ(sysmem_ptrandhand("end", h, length), -1);
        EXPECT_EQ(sysmem_ptrbeforehand("end", h, length), -1);
    }
    EXPECT_EQ(text_of(h), std::string("a long beginning, xyab\0end", 26));
    sysmem_freehandle(h);
}
