#include "core/atoms/symbol.h"

#include <kiv/atomtext.h>
#include <kiv/util.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/base/address_range.h"
#include "core/base/debug.h"
#include "core/base/post.h"
#include "core/base/thread_state.h"
#include "core/containers/key_number.h"
#include "core/hooks.h"
#include "core/object/object_range.h"

t_symbol kiv_static_symbols[532] = {
#define S(name, text) { text, nullptr },
#include <kiv/static_symbols.def>
#undef S
};
static_assert(sym::place::count == std::size(kiv_static_symbols));

t_symbol* kiv_common_symbols[1455];

namespace {

constexpr size_t longest_name = 32767;

// A symbol made while the program runs, with its text right behind it, so that a look-up touches little memory.
struct Record {
    t_symbol symbol;
    uint32_t number;      // in the order of making
    uint32_t length : 31;
    uint32_t is_plain : 1;
    char text[];
};

bool is_plain(std::string_view text)
{
    constexpr std::string_view leaders = "-.$0123456789", marks = " \t\n\v\f\r,;\\\"";
    return !text.empty() && leaders.find(text[0]) == text.npos && text.find_first_of(marks) == text.npos;
}

// All symbols by their texts: open addressing in a power of two that is at most half full. A slot holds the upper half of
// the text's hash and the symbol's place plus 1, so a look-up reads one slot and one record, and needs no lock. Only who
// holds the lock writes: the record first, the slot last.
class SymbolTable {
public:
    t_symbol* find(std::string_view text, uint64_t hash) const
    {
        const auto* slots = m_slots.load(std::memory_order_acquire);
        for (size_t i = hash & slots->mask;; i = (i + 1) & slots->mask) {
            uint64_t slot = slots->at[i].load(std::memory_order_acquire);
            if (slot == 0)
                return nullptr;
            if (slot >> 32 == hash >> 32 && text_at(uint32_t(slot) - 1) == text)
                return symbol_at(uint32_t(slot) - 1);
        }
    }

    t_symbol* add(std::string_view text, uint64_t hash)
    {
        size_t size = (sizeof(Record) + text.size() + 1 + unit - 1) / unit * unit;
        if (m_left < size && !open_records(size))
            return nullptr;
        auto* record = reinterpret_cast<Record*>(m_next);
        record->number = uint32_t(m_count);
        record->length = uint32_t(text.size());
        record->is_plain = is_plain(text);
        std::memcpy(record->text, text.data(), text.size());
        record->symbol.name = record->text;
        m_next += size;
        m_left -= size;
        enter(static_count + m_records.offset(record) / unit, hash);
        return &record->symbol;
    }

    bool build()
    {
        m_slots.store(make_slots(8192));
        for (size_t i = 0; i < static_count; ++i)
            enter(i, hash_of(kiv_static_symbols[i].name));
        return m_records.reserve(size_t(64) << 30);
    }

    // The symbol's number, or -1 for an address that is none.
    ptrdiff_t number(const void* word) const
    {
        if (m_records.contains(word) && m_records.offset(word) % unit == 0)
            return static_cast<const Record*>(word)->number;
        auto distance = reinterpret_cast<uintptr_t>(word) - reinterpret_cast<uintptr_t>(kiv_static_symbols);
        return distance < sizeof kiv_static_symbols ? distance / sizeof(t_symbol) : -1;
    }

    std::string_view plain_text(const t_symbol* s) const
    {
        if (!m_records.contains(s))
            return is_plain(s->name) ? s->name : std::string_view();
        auto* record = reinterpret_cast<const Record*>(s);
        return { record->text, record->is_plain ? record->length : 0 };
    }

    size_t count() const { return m_count; }

    static uint64_t hash_of(std::string_view whole)
    {
        constexpr uint64_t factor = 0x9e3779b97f4a7c15;
        const char* text = whole.data();
        size_t length = whole.size();
        uint64_t h = length * factor;
        for (; length >= 8; text += 8, length -= 8)
            h = std::rotl((h ^ load<uint64_t>(text)) * factor, 29);
        h = (h ^ last_word(text, length)) * factor;
        return h ^ (h >> 29);
    }

private:
    struct Slots {
        size_t mask;
        std::unique_ptr<std::atomic<uint64_t>[]> at;
    };

    static constexpr size_t static_count = std::size(kiv_static_symbols);
    static constexpr size_t unit = 32;      // half a cache line: short names share it with their record

    // Places count the compiled-in symbols, then the records by their distance from the first.
    Record* record_at(size_t place) const { return reinterpret_cast<Record*>(m_records.begin() + (place - static_count) * unit); }
    t_symbol* symbol_at(size_t place) const
    {
        return place < static_count ? &kiv_static_symbols[place] : &record_at(place)->symbol;
    }
    std::string_view text_at(size_t place) const
    {
        if (place < static_count)
            return kiv_static_symbols[place].name;
        auto* record = record_at(place);
        return { record->text, record->length };
    }

    template<class T> static uint64_t load(const char* text)
    {
        T word;
        std::memcpy(&word, text, sizeof word);
        return word;
    }

    // Up to seven bytes, read without a loop: the two loads overlap.
    static uint64_t last_word(const char* text, size_t length)
    {
        if (length >= 4)
            return load<uint32_t>(text) | load<uint32_t>(text + length - 4) << 32;
        auto byte = [&](size_t i) { return uint64_t(uint8_t(text[i])); };
        return length == 0 ? 0 : byte(0) | byte(length / 2) << 8 | byte(length - 1) << 16;
    }

    Slots* make_slots(size_t count)
    {
        m_all_slots.push_back(std::make_unique<Slots>(Slots { count - 1, std::make_unique<std::atomic<uint64_t>[]>(count) }));
        return m_all_slots.back().get();
    }

    static void put(Slots& slots, size_t place, uint64_t hash)
    {
        size_t i = hash & slots.mask;
        while (slots.at[i].load(std::memory_order_relaxed) != 0)
            i = (i + 1) & slots.mask;
        slots.at[i].store((hash >> 32 << 32) | (place + 1), std::memory_order_release);
    }

    void enter(size_t place, uint64_t hash)
    {
        auto* slots = m_slots.load();
        if (m_count * 2 >= slots->mask) {      // a reader of the old slots misses only what it will look for under the lock
            auto* larger = make_slots((slots->mask + 1) * 2);
            for (size_t i = 0; i <= slots->mask; ++i)
                if (size_t known = uint32_t(slots->at[i].load()))
                    put(*larger, known - 1, hash_of(text_at(known - 1)));
            m_slots.store(larger, std::memory_order_release);
            slots = larger;
        }
        put(*slots, place, hash);
        ++m_count;
    }

    bool open_records(size_t size)
    {
        m_left = std::max<size_t>(size, 1 << 18);
        m_next = m_records.open(m_left);
        if (!m_next)
            m_left = 0;
        return m_next;
    }

    std::atomic<Slots*> m_slots = nullptr;
    std::vector<std::unique_ptr<Slots>> m_all_slots;
    size_t m_count = 0;
    Range m_records;
    char* m_next = nullptr;
    size_t m_left = 0;
};

SymbolTable& table = *new SymbolTable;      // symbols outlive everything
std::mutex table_lock;

std::atomic<bool> uses_context;
std::atomic<int32_t> context;

std::mutex released_lock;
std::deque<t_symbol*>& released = *new std::deque<t_symbol*>;

bool wants_context(std::string_view text)
{
    return uses_context.load(std::memory_order_relaxed) && text.starts_with("---") && !text.starts_with("----");
}

std::string in_context(std::string_view text)
{
    int32_t n = context;
    return std::string { char('0' + n / 100 % 10), char('0' + n / 10 % 10), char('0' + n % 10) }.append(text.substr(3));
}

t_symbol* intern(std::string_view text)
{
    uint64_t hash = SymbolTable::hash_of(text);
    if (auto* known = table.find(text, hash))
        return known;
    std::lock_guard lock(table_lock);
    if (auto* known = table.find(text, hash))
        return known;
    return table.add(text, hash);
}

}

void mess_init()
{
    std::lock_guard lock(table_lock);
    if (table.count() != 0)
        return;
    if (!table.build()) {
        cpost("there is no room for the symbol table\n");
        std::abort();
    }
    auto make = [](const char* text) {
        uint64_t hash = SymbolTable::hash_of(text);
        auto* known = table.find(text, hash);
        return known ? known : table.add(text, hash);
    };
    kiv_common_symbols[0] = reinterpret_cast<t_symbol*>(500);
#define C(slot, name, text) kiv_common_symbols[slot] = make(text);
#define T(slot, text) C(slot, , text)
#include <kiv/common_symbols.def>
#undef C
#undef T
#define P(name, text) sym::name = make(text);
#include "core/atoms/program_symbols.def"
#undef P
}

t_symbol* gensym(std::string_view text)
{
    std::string own;
    if (wants_context(text))
        text = own = in_context(text);
    text = text.substr(0, longest_name);
    return intern(text);
}

t_symbol* gensym(const char* text) noexcept
{
    std::string_view whole = text;
    if (wants_context(whole) || whole.size() > longest_name) [[unlikely]]
        return gensym(whole);
    return intern(whole);
}

std::string_view plain_text_of(const t_symbol* s) { return s ? table.plain_text(s) : std::string_view(); }

void symbol_table_lock() noexcept { table_lock.lock(); }
void symbol_table_unlock() noexcept { table_lock.unlock(); }

t_symbol* gensym_lookup(const char* text, int32_t* bucket) noexcept
{
    std::string_view cut(text, strnlen(text, longest_name));
    uint64_t hash = SymbolTable::hash_of(cut);
    auto* known = table.find(cut, hash);
    if (!known)
        *bucket = int32_t(hash);
    return known;
}

t_symbol* gensym_add(const char* text, int32_t) noexcept
{
    std::string_view cut(text, strnlen(text, longest_name));
    return table.add(cut, SymbolTable::hash_of(cut));
}

static t_symbol* take_released_name()
{
    std::lock_guard lock(released_lock);
    if (released.size() <= 10000)
        return nullptr;
    auto* name = released.front();
    released.pop_front();
    return name;
}

t_symbol* symbol_unique() noexcept
{
    if (auto* name = take_released_name()) {
        if (is_debugging)
            post("symbol_unique: reusing %s", name->name);
        return name;
    }
    static std::atomic<int32_t> count;
    char text[32];
    std::snprintf(text, sizeof text, "u%03d%06d", rerand() % 1000, ++count);
    return gensym(text);
}

void release_unique_name(t_symbol* name)
{
    std::string_view text = name->name;
    auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    if (text.size() != 10 || text[0] != 'u' || !std::all_of(text.begin() + 1, text.end(), is_digit))
        return;
    if (is_debugging)
        post("object_unregister: slating unique sym %s for reuse", name->name);
    std::lock_guard lock(released_lock);
    released.push_back(name);
}

int32_t symbol_count() noexcept
{
    post("%d static symbols", int(std::size(kiv_static_symbols)));
    std::lock_guard lock(table_lock);
    return int32_t(table.count());
}

int32_t symbolarray_sort(int32_t count, t_symbol** symbols) noexcept
{
    std::sort(symbols, symbols + count, [](t_symbol* a, t_symbol* b) { return std::strcmp(a->name, b->name) < 0; });
    return 0;
}

int32_t utils_usecontext(int16_t flag) noexcept { return uses_context.exchange(flag != 0); }
void utils_setcontext(t_word, int32_t number) noexcept { context = number; }

t_symbol** common_symbols_gettable() noexcept { return kiv_common_symbols; }

t_symbol* symbol_expanddollar(int32_t argc, const t_atom* argv, t_symbol* s)
{
    int place = s->name[0] - '0';
    if (argc <= 0 || place < 0 || place > argc)
        return nullptr;
    return gensym((std::string(atom_string(&argv[place])) + (s->name + 1)).c_str());
}

static void post_name(t_object* x, t_symbol* s, t_word, t_atom*) { object_post(x, "%s", s->name); }
static void error_name(t_object* x, t_symbol* s, t_word, t_atom*) { object_error(x, "%s", s->name); }

static void on_main_thread_call(void* x, t_symbol* s, void (*function)(t_object*, t_symbol*, t_word, t_atom*))
{
    if (on_main_thread())
        function(static_cast<t_object*>(x), s, 0, nullptr);
    else
        hooks.call_later(static_cast<t_object*>(x), reinterpret_cast<t_method>(function), s, 0, nullptr);
}

void post_sym(void* x, t_symbol* s) noexcept { on_main_thread_call(x, s, post_name); }
void error_sym(void* x, t_symbol* s) noexcept { on_main_thread_call(x, s, error_name); }

size_t key_number(const void* key)
{
    if (object_range.contains(key))
        return object_range.offset(key) / 16;
    if (auto number = table.number(key); number >= 0)
        return size_t(number);
    auto word = reinterpret_cast<t_word>(key);
    return word == int32_t(word) ? uint32_t(word) : size_t(word);      // an integer counts as 32 bits without a sign
}
