#include "files/preferences/shortcuts.h"

#include <map>

#include "core/text/atom_text.h"

static auto& shortcuts = *new std::map<std::string, std::string>;

static std::string text_of_key(const t_atom& key) { return atoms_text({ &key, 1 }, ATOM_TEXT_PLAIN); }

void shortcut_add(const t_atom& key, kiv::Atoms message) { shortcuts[text_of_key(key)] = atoms_text(message, ATOM_TEXT_PLAIN); }

std::string shortcut_message(const t_atom& key)
{
    auto found = shortcuts.find(text_of_key(key));
    return found == shortcuts.end() ? std::string() : found->second;
}
