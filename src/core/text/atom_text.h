// Message text inside the program: read atom by atom, and written so that reading it gives the same atoms again. Lost are
// only objects, infinite floats, and now and then a float's decimals behind the fourth.
#pragma once

#include <kiv/atomtext.h>
#include <kiv/memory.h>

#include <span>
#include <string>
#include <string_view>
#include <vector>

// The text of some boxes keeps these characters in its symbols. Whoever writes it gives the flags that its reader has.
enum { KEEP_COMMAS = 1, KEEP_SEMICOLONS = 2 };

class AtomReader {
public:
    explicit AtomReader(std::string_view text, int flags = 0, size_t position = 0);

    bool next(t_atom& atom);      // false at the end
    size_t position() const { return m_position; }
    std::string_view token() const { return m_token; }      // what the last atom was made from; empty for a separator

private:
    bool collect_plain();
    bool collect();
    void collect_with_quotes();
    t_symbol* symbol(std::string_view name) const;

    std::string_view m_text;
    size_t m_position;
    int m_separators;
    bool m_keeps_quotes;
    std::string_view m_token;
    std::string m_collected;      // a token that does not stand so in the text
};

std::vector<t_atom> atoms_parsetext(std::string_view text, int flags = 0);

// The whole text as one number, if it is one.
bool read_number(std::string_view text, t_atom& number);

// On this thread, readers made from now on follow the rules of old patcher files, where quotes stay around a single word
// and no quotes hold a separator. Answers what was selected before.
bool readatom_selectcompat(bool is_selected);

// They do so while one of these lives.
class OldPatcherRules {
public:
    OldPatcherRules() = default;
    ~OldPatcherRules() { readatom_selectcompat(m_usual); }
    OldPatcherRules(const OldPatcherRules&) = delete;
    OldPatcherRules& operator=(const OldPatcherRules&) = delete;

private:
    bool m_usual = readatom_selectcompat(true);
};

std::string message_text(std::span<const t_atom> atoms, int flags = 0);
int32_t message_text_into(t_handle text, int32_t* size, std::span<const t_atom> atoms, int flags = 0);

// Single words of message text, for those who store them as symbols: only with backslashes, never between quotes.
std::string escaped_symbol(const t_symbol* s, int flags = 0);
std::string escaped_dollar_symbol(const t_symbol* s, int flags = 0);

// Symbols that were typed, or stored by the two above, as the separators, arguments and plain texts that they stand for.
void unescape_symbols(std::span<t_atom> atoms);

std::string atoms_text(std::span<const t_atom> atoms, int flags = 0);      // as atom_gettext, with its flags

// Appends the atom and a space as the console shows them. Separators add nothing.
void atom_formattext(std::string& text, const t_atom& atom);
