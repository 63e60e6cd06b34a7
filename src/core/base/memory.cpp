#include "core/base/memory.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>
#include <vector>

#include <kiv/post.h>

#include "core/base/critical.h"
#include "core/base/debug.h"
#include "core/base/sanitizers.h"

// Headers are out of bounds for everybody else, so that the address sanitizer sees who writes past the end of a block.
#define READS_HEADERS [[gnu::no_sanitize_address]]

namespace {

constexpr uint32_t pooled = 0x534d414c, from_heap = 0x4c415247;      // tags; that of a free block is 0

// The header in front of every block. In a free block the link to the next overlays the size, so a second free finds no
// tag, and a size that no small block has.
struct alignas(16) Header {
    union {
        size_t size;
        Header* next;
    };
    uint32_t tag;
};

constexpr size_t unit = sizeof(Header);
constexpr size_t largest_small = 32759;      // in a freed block's header a larger size is a link
constexpr size_t largest_pooled = 16368;
constexpr size_t largest_cached = 1024;

constexpr size_t chunk_size = 256 << 10;
constexpr size_t low_water = 1024;          // the next chunk is prepared when only this many bytes are left
constexpr size_t piece_size = 8 << 10;      // what a thread cuts its small blocks from
constexpr uint32_t bin_size = 64;

// Blocks are pooled by their size in units: each list has a number.
constexpr size_t list_of(size_t size) { return (size - 1) / unit; }
constexpr size_t space(size_t list) { return (list + 1) * unit; }
constexpr size_t with_header(size_t list) { return space(list) + unit; }

Header* header_of(const void* block) { return const_cast<Header*>(static_cast<const Header*>(block)) - 1; }

struct Piece {
    char* next = nullptr;
    char* end = nullptr;

    char* cut(size_t size) { return size_t(end - next) < size ? nullptr : std::exchange(next, next + size); }
};

struct Bin {
    Header* first;
    uint32_t free_slots;
};

// What a thread takes small blocks from and gives them back to without a lock. Until it is open, and once its thread is
// ending, nothing is in it and nothing fits.
struct Cache {
    Bin bins[list_of(largest_cached) + 1];
    Piece piece;
    int64_t got, freed;      // still to be added to the pool's counters
    enum { NEW, OPEN, CLOSED } state;
};

constinit thread_local Cache cache {};

class Pool {
public:
    Header* take(size_t list);
    void put(size_t list, Header* first, Header* last);

    void fill(size_t list, Bin& bin);
    void empty(size_t list, Bin& bin, uint32_t count);

    Piece take_piece(size_t least);
    void put_piece(Piece piece);

    void keep_reserve();
    void settle_counters();

    std::atomic<int64_t> got = 0, freed = 0;

private:
    char* cut(size_t size);

    CriticalRegion m_region;
    std::atomic<Header*> m_free[list_of(largest_pooled) + 1] = {};      // without the lock only compared with null
    std::vector<Piece> m_pieces;                                        // left over by threads that have ended
    Piece m_chunk;
    char* m_reserve = nullptr;
};

Pool* pool;      // null until the pools are in use; never destroyed, since threads may outlive static objects

READS_HEADERS void* heap_block(size_t size)
{
    auto* header = size > SIZE_MAX - unit ? nullptr : static_cast<Header*>(malloc(size + unit));
    if (!header) {
        cpost("sysmem_newptr: unable to allocate block of size %zu!\n", size);
        return nullptr;
    }
    header->size = size;
    header->tag = from_heap;
    return header + 1;
}

char* new_chunk()
{
    void* chunk = mmap(nullptr, chunk_size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (chunk == MAP_FAILED)
        return nullptr;
    watch_for_leaks(chunk, chunk_size);
    forbid(chunk, chunk_size);
    return static_cast<char*>(chunk);
}

READS_HEADERS Header* Pool::take(size_t list)
{
    {
        Locked lock(m_region);
        if (Header* block = m_free[list]) {
            m_free[list] = block->next;
            return block;
        }
    }
    return reinterpret_cast<Header*>(cut(with_header(list)));
}

READS_HEADERS void Pool::put(size_t list, Header* first, Header* last)
{
    Locked lock(m_region);
    last->next = m_free[list];
    m_free[list] = first;
}

// Brings what other threads have given back into an empty bin.
READS_HEADERS void Pool::fill(size_t list, Bin& bin)
{
    if (!m_free[list].load(std::memory_order_relaxed))
        return;
    Locked lock(m_region);
    Header* last = nullptr;
    for (Header* block = m_free[list]; block && bin.free_slots > bin_size / 2; block = block->next) {
        last = block;
        --bin.free_slots;
    }
    if (last) {
        bin.first = m_free[list];
        m_free[list] = last->next;
        last->next = nullptr;
    }
}

READS_HEADERS void Pool::empty(size_t list, Bin& bin, uint32_t count)
{
    if (count == 0)
        return;
    settle_counters();
    Header* first = bin.first;
    Header* last = first;
    for (uint32_t i = 1; i < count; ++i)
        last = last->next;
    bin.first = last->next;
    bin.free_slots += count;
    put(list, first, last);
}

Piece Pool::take_piece(size_t least)
{
    settle_counters();
    {
        Locked lock(m_region);
        while (!m_pieces.empty()) {
            Piece piece = m_pieces.back();
            m_pieces.pop_back();
            if (size_t(piece.end - piece.next) >= least)
                return piece;
        }
    }
    char* begin = cut(piece_size);
    return begin ? Piece { begin, begin + piece_size } : Piece {};
}

void Pool::put_piece(Piece piece)
{
    Locked lock(m_region);
    if (piece.next != piece.end)
        m_pieces.push_back(piece);
}

// Cuts bytes from the current chunk, and goes on to the reserve chunk when that is used up. The event service keeps a
// reserve ready; without one the caller waits for the system's allocator.
char* Pool::cut(size_t size)
{
    char* memory;
    char* opened = nullptr;
    bool is_low = false;
    {
        Locked lock(m_region);
        if (!m_reserve && size_t(m_chunk.end - m_chunk.next) < size + low_water)
            is_low = !(m_reserve = new_chunk());
        memory = m_chunk.cut(size);
        if (!memory && m_reserve) {
            opened = std::exchange(m_reserve, nullptr);
            m_chunk = { opened, opened + chunk_size };
            memory = m_chunk.cut(size);
        }
    }
    if (is_low)
        g_kiv_memislow = 1;
    if (is_debugging && is_low)
        post("setting g_kiv_memislow");
    if (is_debugging && opened)
        post("ate new alloc %lx", reinterpret_cast<uintptr_t>(opened));
    return memory;
}

void Pool::keep_reserve()
{
    Locked lock(m_region);
    if (!m_reserve)
        m_reserve = new_chunk();
}

void Pool::settle_counters()
{
    got += std::exchange(cache.got, 0);
    freed += std::exchange(cache.freed, 0);
}

void close_cache()
{
    for (size_t list = 0; auto& bin : cache.bins) {
        pool->empty(list++, bin, bin_size - bin.free_slots);
        bin.free_slots = 0;
    }
    pool->put_piece(std::exchange(cache.piece, {}));
    pool->settle_counters();
    cache.state = Cache::CLOSED;
}

bool open_cache()
{
    if (cache.state == Cache::NEW) {
        static thread_local struct AtThreadEnd {
            ~AtThreadEnd() { close_cache(); }
        } at_thread_end;
        (void)&at_thread_end;
        for (auto& bin : cache.bins)
            bin.free_slots = bin_size;
        cache.state = Cache::OPEN;
    }
    return cache.state == Cache::OPEN;
}

READS_HEADERS Header* take_from_bin(Bin& bin)
{
    Header* block = bin.first;
    if (block) {
        bin.first = block->next;
        ++bin.free_slots;
    }
    return block;
}

READS_HEADERS void* hand_out(Header* block, size_t size)
{
    cache.got += with_header(list_of(size));
    block->size = size;
    block->tag = pooled;
    permit(block + 1, size);
    return block + 1;
}

// Takes a block when the thread's bin is empty, or the block is too large for a bin.
Header* take_from_pool(size_t list)
{
    if (!open_cache() || list > list_of(largest_cached))
        return pool->take(list);
    auto& bin = cache.bins[list];
    pool->fill(list, bin);
    if (Header* block = take_from_bin(bin))
        return block;
    size_t size = with_header(list);
    if (size_t(cache.piece.end - cache.piece.next) < size)
        cache.piece = pool->take_piece(size);
    return reinterpret_cast<Header*>(cache.piece.cut(size));
}

// Returns a block when the thread's bin is full, or the block is too large for a bin.
READS_HEADERS void give_to_pool(size_t list, Header* block)
{
    if (!open_cache() || list > list_of(largest_cached)) {
        pool->put(list, block, block);
        return;
    }
    auto& bin = cache.bins[list];
    if (bin.free_slots == 0)
        pool->empty(list, bin, bin_size / 2);
    block->next = std::exchange(bin.first, block);
    --bin.free_slots;
}

[[gnu::noinline]] void* getbytes_slowly(t_word size)
{
    if (size < 0)
        error("getbytes: trying to alloc negative number of bytes");
    if (size <= 0)
        return nullptr;
    if (!pool || size_t(size) > largest_pooled)
        return heap_block(size);
    Header* block = take_from_pool(list_of(size));
    return block ? hand_out(block, size) : nullptr;
}

// Frees a block to where its tag says; false when the tag is not a block's.
READS_HEADERS bool give_back(Header* block)
{
    if (block->tag == pooled && block->size - 1 < largest_pooled) [[likely]] {
        size_t list = list_of(block->size);
        cache.freed += with_header(list);
        block->tag = 0;
        forbid(block + 1, space(list));
        if (list <= list_of(largest_cached) && cache.bins[list].free_slots) [[likely]] {
            auto& bin = cache.bins[list];
            block->next = bin.first;
            bin.first = block;
            --bin.free_slots;
        } else
            give_to_pool(list, block);
        return true;
    }
    if (block->tag != from_heap)
        return false;
    block->tag = 0;
    free(block);
    return true;
}

}

void utils_init()
{
    if (!pool)
        pool = new Pool;
}

void sysmem_pool_idle() noexcept
{
    if (pool)
        pool->keep_reserve();
}

void sysmem_pool_postcounters()
{
    if (pool)
        pool->settle_counters();
    post("s_util_heap_max_mem: gb %ld, fb %ld", pool ? pool->got.load() : 0, pool ? pool->freed.load() : 0);
    post("s_util_heap_max_16mem: gb %ld, fb %ld", 0L, 0L);      // the second pool is never used
}

void sysmem_pool_clearcounters()
{
    if (!pool)
        return;
    pool->settle_counters();
    pool->got = pool->freed = 0;
}

READS_HEADERS void* getbytes(t_word size) noexcept
{
    if (size_t(size) - 1 < largest_cached) [[likely]]
        if (Header* block = take_from_bin(cache.bins[list_of(size)])) [[likely]]
            return hand_out(block, size);
    return getbytes_slowly(size);
}

READS_HEADERS void freebytes(void* block, t_word) noexcept
{
    if (!block || give_back(header_of(block)))
        return;
    size_t size = header_of(block)->size;
    if (size > largest_small)
        cpost("sysmem_freeptr: trying to free bad ptr %p\n", block);
    else if (size > 0)
        cpost("freebytes: trying to free bad ptr %p\n", block);
}

void freebytes_sized(void* block, int32_t size) noexcept
{
    if (block && size != 0 && !give_back(header_of(block)))
        cpost("freebytes: trying to free bad ptr %p\n", block);
}

void* sysmem_pool_alloc(int32_t size) noexcept { return size > 0 ? sysmem_newptr(size) : nullptr; }
void sysmem_pool_free(int32_t size, void* block) noexcept { freebytes_sized(block, size); }

t_sysmem_pool* sysmem_pool_new(int32_t granularity, int32_t chunk_size, int32_t class_count, int32_t shift) noexcept
{
    constexpr int32_t kept_back = 1024;
    if (granularity <= 0 || chunk_size < kept_back || class_count <= 0)
        return nullptr;
    auto* made = static_cast<t_sysmem_pool*>(sysmem_newptrclear(sizeof(t_sysmem_pool)));
    auto* chunk = sysmem_newptr(size_t(chunk_size) + granularity);
    auto* lists = sysmem_newptrclear(sizeof(void*) * class_count);
    if (!made || !chunk || !lists) {
        sysmem_freeptr(made);
        sysmem_freeptr(chunk);
        sysmem_freeptr(lists);
        return nullptr;
    }
    auto* bump = static_cast<char*>(chunk) + granularity - reinterpret_cast<uintptr_t>(chunk) % granularity;
    *made = { bump, chunk, bump + chunk_size, bump + chunk_size - kept_back, nullptr, static_cast<void**>(lists), chunk_size,
        granularity, class_count, 1 - granularity * class_count, 0, 0, shift };
    return made;
}

void* sysmem_newptr(size_t size) noexcept { return size <= largest_small ? getbytes(size) : heap_block(size); }

void* sysmem_newptrclear(size_t size) noexcept
{
    void* block = sysmem_newptr(size);
    if (block)
        memset(block, 0, size);
    return block;
}

void* sysmem_resizeptr(void* block, size_t size) noexcept
{
    void* resized = sysmem_newptr(size);
    if (!resized && size > 0)
        return nullptr;
    sysmem_copyptr(block, resized, std::min(size, sysmem_ptrsize(block)));
    sysmem_freeptr(block);
    return resized;
}

void* sysmem_resizeptrclear(void* block, size_t size) noexcept
{
    size_t old_size = sysmem_ptrsize(block);
    auto* resized = static_cast<char*>(sysmem_resizeptr(block, size));
    if (resized && size > old_size)
        memset(resized + old_size, 0, size - old_size);
    return resized;
}

void sysmem_freeptr(void* block) noexcept
{
    if (block && !give_back(header_of(block)))
        cpost("sysmem_freeptr: trying to free bad ptr %p\n", block);
}

READS_HEADERS size_t sysmem_ptrsize(const void* block) noexcept { return block ? header_of(block)->size : 0; }

void sysmem_copyptr(const void* source, void* destination, size_t length) noexcept
{
    if (length > 0)
        memmove(destination, source, length);
}
