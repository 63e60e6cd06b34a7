#include "objects/data/regex.h"

#include <kiv/atomarray.h>
#include <kiv/box.h>
#include <kiv/post.h>
#include <kiv/string.h>

#include <pcre.h>

#include <algorithm>
#include <array>
#include <bitset>
#include <chrono>
#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/atoms/symbol.h"
#include "core/text/atom_text.h"

namespace {

// What was matched: the whole, then each group. A group that took no part is empty.
using Match = std::vector<std::string_view>;

class Pattern {
public:
    bool compile(const char* text, t_object* x);
    explicit operator bool() const { return m_code != nullptr; }
    int find_all(std::string_view subject, std::vector<Match>& matches, t_object* x) const;

private:
    static constexpr int most_groups = 256;      // the whole match counts as one

    using Time = std::chrono::steady_clock::time_point;

    void note_beginnings(const char* text, unsigned long options);
    int match(std::string_view subject, int start, int options, int* offsets) const;
    int find(std::string_view subject, int start, int options, int* offsets, Time deadline) const;
    int next_start(std::string_view subject, int start) const;

    struct Free {
        void operator()(pcre* code) const { pcre_free(code); }
        void operator()(pcre_extra* study) const { pcre_free_study(study); }
    };
    std::unique_ptr<pcre, Free> m_code;
    std::unique_ptr<pcre_extra, Free> m_study;
    int m_group_count = 1;
    bool m_has_long_newlines = false;      // the pair CR LF is one
    bool m_begins_anywhere = false;        // and not only where the text or a line begins
    std::bitset<256> m_first_bytes;        // with which a match may begin
};

bool Pattern::compile(const char* text, t_object* x)
{
    const char* complaint = nullptr;
    int place;
    std::unique_ptr<pcre, Free> code(pcre_compile(text, PCRE_UTF8, &complaint, &place, nullptr));
    if (!code) {
        object_error(x, "PCRE compile error %s", complaint);
        return false;
    }
    std::unique_ptr<pcre_extra, Free> study(pcre_study(code.get(), 0, &complaint));
    if (complaint) {
        object_error(x, "PCRE study error %s", complaint);
        return false;
    }

    pcre_fullinfo(code.get(), study.get(), PCRE_INFO_CAPTURECOUNT, &m_group_count);
    ++m_group_count;
    unsigned long options = 0;
    pcre_fullinfo(code.get(), study.get(), PCRE_INFO_OPTIONS, &options);
    options &= PCRE_NEWLINE_CR | PCRE_NEWLINE_LF | PCRE_NEWLINE_CRLF | PCRE_NEWLINE_ANY | PCRE_NEWLINE_ANYCRLF;
    int standard = 0;
    if (options == 0)
        pcre_config(PCRE_CONFIG_NEWLINE, &standard);
    m_has_long_newlines = options == PCRE_NEWLINE_CRLF || options == PCRE_NEWLINE_ANY || options == PCRE_NEWLINE_ANYCRLF
        || standard == ('\r' << 8 | '\n') || standard < 0;
    m_code = std::move(code);
    m_study = std::move(study);
    pcre_fullinfo(m_code.get(), m_study.get(), PCRE_INFO_OPTIONS, &options);
    note_beginnings(text, options);
    return true;
}

void Pattern::note_beginnings(const char* text, unsigned long options)
{
    int kind = 0;      // 1: a fixed letter, 2: only where lines begin
    pcre_fullinfo(m_code.get(), m_study.get(), PCRE_INFO_FIRSTCHARACTERFLAGS, &kind);
    m_begins_anywhere = !(options & PCRE_ANCHORED) && kind != 2 && !std::strstr(text, "(*");      // verbs may end a search
    const unsigned char* table = nullptr;
    pcre_fullinfo(m_code.get(), m_study.get(), PCRE_INFO_FIRSTTABLE, &table);
    uint32_t letter = 0;
    if (kind == 1)
        pcre_fullinfo(m_code.get(), m_study.get(), PCRE_INFO_FIRSTCHARACTER, &letter);
    m_first_bytes.reset();
    for (size_t i = 0; i < 256; ++i)
        m_first_bytes[i] = kind == 1 && letter < 0x80 ? (i | 0x20) == (letter | 0x20) : !table || (table[i / 8] >> i % 8 & 1);
}

// The limits keep a pattern from running for hours, and its recursion within a thread's stack.
int Pattern::match(std::string_view subject, int start, int options, int* offsets) const
{
    pcre_extra extra = m_study ? *m_study : pcre_extra {};
    extra.flags |= PCRE_EXTRA_MATCH_LIMIT | PCRE_EXTRA_MATCH_LIMIT_RECURSION;
    extra.match_limit = std::clamp<unsigned long>(100'000'000 / (subject.size() + 1), 100'000, 1'000'000);
    extra.match_limit_recursion = 5000;
    return pcre_exec(m_code.get(), &extra, subject.data(), int(subject.size()), start, options, offsets, 3 * most_groups);
}

// PCRE counts its limit anew at each place where a match may begin, so a long text is searched place by place, until the deadline.
int Pattern::find(std::string_view subject, int start, int options, int* offsets, Time deadline) const
{
    constexpr size_t many = 1000;
    if (subject.size() < many || !m_begins_anywhere || (options & PCRE_ANCHORED))
        return match(subject, start, options, offsets);
    for (;; start = next_start(subject, start)) {
        while (start < int(subject.size()) && !m_first_bytes[uint8_t(subject[size_t(start)])])
            ++start;
        if (start > int(subject.size()))
            return PCRE_ERROR_NOMATCH;
        if (int count = match(subject, start, options | PCRE_ANCHORED, offsets); count != PCRE_ERROR_NOMATCH)
            return count;
        options |= PCRE_NO_UTF8_CHECK;
        if (std::chrono::steady_clock::now() > deadline)
            return PCRE_ERROR_MATCHLIMIT;
    }
}

int Pattern::next_start(std::string_view subject, int start) const
{
    auto rest = subject.substr(size_t(start));
    if (m_has_long_newlines && rest.starts_with("\r\n"))
        return start + 2;
    size_t length = 1;
    while (length < rest.size() && (rest[length] & 0xC0) == 0x80)
        ++length;
    return start + int(length);
}

// Finds all matches. After an empty match the next may begin there, but must not be empty. Returns 0, or PCRE's error.
int Pattern::find_all(std::string_view subject, std::vector<Match>& matches, t_object* x) const
{
    constexpr size_t most_text = 1 << 26;      // groups may hold the same text again and again
    constexpr std::chrono::seconds longest { 10 };
    auto deadline = std::chrono::steady_clock::now() + longest;
    int offsets[3 * most_groups];
    int start = 0, options = 0;
    size_t length = 0;
    while (start <= int(subject.size())) {
        int count = find(subject, start, options, offsets, deadline);
        if (count == PCRE_ERROR_NOMATCH) {
            if (options == 0 || start == int(subject.size()))
                break;
            start = next_start(subject, start);
            options = PCRE_NO_UTF8_CHECK;
            if (start > int(subject.size()))
                break;
            count = find(subject, start, options, offsets, deadline);
            if (count == PCRE_ERROR_NOMATCH)
                break;
        }
        if (count < 0)
            return count;
        if (count == 0)
            object_error(x, "too many substrings, max: %d\n", most_groups - 1);

        bool is_empty = offsets[0] == offsets[1];
        if (is_empty && offsets[0] == int(subject.size()))
            break;
        auto& match = matches.emplace_back();
        for (int i = 0; i < std::min(m_group_count, most_groups); ++i) {
            int begin = offsets[2 * i], end = std::max(offsets[2 * i + 1], begin);
            match.push_back(begin < 0 ? std::string_view() : subject.substr(size_t(begin), size_t(end - begin)));
            length += match.back().size();
        }
        if (length > most_text)
            return PCRE_ERROR_NOMEMORY;
        start = offsets[1];
        options = PCRE_NO_UTF8_CHECK | (is_empty ? PCRE_NOTEMPTY_ATSTART | PCRE_ANCHORED : 0);
    }
    return matches.empty() ? PCRE_ERROR_NOMATCH : 0;
}

class Kivpcre : public kiv::Object {
public:
    static Kivpcre* create(const char* pattern, const char* substitution)
    {
        auto* x = kiv::make<Kivpcre>();
        if (pattern)
            x->set(pattern);
        x->set_substitution(substitution);
        return x;
    }

    void set(const char* pattern) { m_pattern.compile(pattern, this); }
    void set_substitution(const char* text)
    {
        m_substitution.reset();
        if (text)
            m_substitution = text;
    }
    int execute(const char* subject, t_atomarray** found, t_string** replaced);

private:
    bool append_replacement(std::string& text, const Match& match) const;

    Pattern m_pattern;
    std::optional<std::string> m_substitution;
};

t_atom atom_of(std::string_view text)
{
    t_atom atom;
    return read_number(text, atom) ? atom : as_atom(gensym(text));
}

t_atomarray* array_of(const std::vector<Match>& matches)
{
    auto* all = atomarray_new(0, nullptr);
    atomarray_flags(all, ATOMARRAY_FLAG_OWNER);
    for (auto& match : matches) {
        auto whole = atom_of(match[0]);
        atomarray_appendatom(all, &whole);
        if (match.size() == 1)
            continue;
        std::vector<t_atom> groups;
        std::transform(match.begin() + 1, match.end(), std::back_inserter(groups), atom_of);
        auto array = as_atom(reinterpret_cast<t_object*>(atomarray_new(int32_t(groups.size()), groups.data())));
        atomarray_appendatom(all, &array);
    }
    return all;
}

int Kivpcre::execute(const char* subject, t_atomarray** found, t_string** replaced)
{
    *found = nullptr;
    if (replaced)
        *replaced = nullptr;
    if (!m_pattern)
        return -1;
    std::vector<Match> matches;
    if (int result = m_pattern.find_all(subject, matches, this); result != 0)
        return result;

    if (m_substitution && replaced) {
        std::string text;
        const char* rest = subject;
        for (auto& match : matches) {
            text.append(rest, match[0].data());
            if (!append_replacement(text, match))
                return -1;
            rest = match[0].data() + match[0].size();
        }
        text += rest;
        *replaced = string_new(text.c_str());
    }
    *found = array_of(matches);
    return 0;
}

// Appends the substitution text for one match. "%%" is no reference, and stays as it is.
bool Kivpcre::append_replacement(std::string& text, const Match& match) const
{
    std::string_view given = *m_substitution;
    for (size_t i = 0; i < given.size(); ++i) {
        bool is_reference = given[i] == '%' && i + 1 < given.size() && is_digit(given[i + 1]) && (i == 0 || given[i - 1] != '%');
        if (!is_reference) {
            text += given[i];
            continue;
        }
        size_t group = size_t(given[++i] - '0');
        if (group >= match.size()) {
            error("only %d backreferences in result\n", int(match.size()) - 1);
            return false;
        }
        if (group > 0)
            text += match[group];
    }
    return true;
}

}

int kivpcre_execute(t_object* expression, const char* subject, t_atomarray** found, t_string** replaced)
{
    return static_cast<Kivpcre*>(expression)->execute(subject, found, replaced);
}

void kivpcre_init()
{
    kiv::Class<Kivpcre>("kivpcre", sym::nobox)
        .raw<&Kivpcre::set>("set")
        .raw<&Kivpcre::set_substitution>("set_substitution_string")
        .raw<&Kivpcre::execute>("execute");
}
