#include "app/menus/menubar_script.h"

#include <kiv/atomtext.h>
#include <kiv/post.h>

#include <algorithm>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/text/atom_text.h"

static constexpr int32_t most_menus = 64;

MenubarItem::MenubarItem(int32_t number, std::string words, bool is_appended)
    : number(number)
    , is_enabled(!words.starts_with('('))
    , is_appended(is_appended)
{
    text = words.substr(!is_enabled);
    if (size_t size = text.size(); size >= 3 && text[size - 2] == '/' && text[size - 1] > ' ' && text[size - 1] < 127) {
        shortcut = text.substr(size - 1);
        text.resize(size - 2);
    }
}

std::string MenubarItem::words() const { return (is_enabled ? "" : "(") + text + (shortcut.empty() ? "" : "/" + shortcut); }

// ---- reading --------------------------------------------------------------------------------------------------------

static std::string rest(kiv::Atoms atoms, size_t first) { return atoms_text(atoms.subspan(first), ATOM_TEXT_PLAIN); }

MenubarScript::MenubarScript(int32_t menus, int32_t flags)
    : m_menus(size_t(std::clamp(menus, int32_t(FIRST_OWN_MENU), most_menus)))
    , m_flags(flags)
{
    reset_script();
}

void MenubarScript::reset_script()
{
    m_about = "About Kiv";
    m_open_item = m_new_item = m_saveas_item = 0;
    m_can_close = true;
    constexpr const char* titles[] { "Help", "File", "Edit", "Windows" };
    for (size_t i = 0; i < m_menus.size(); ++i)
        m_menus[i] = { i < FIRST_OWN_MENU, i < FIRST_OWN_MENU ? titles[i] : "", {} };
}

void MenubarScript::complain(t_symbol* s) { object_error(this, "%s: bad or missing arguments", s->name); }

bool MenubarScript::is_reading(t_symbol* s)
{
    if (!m_is_reading)
        object_error(this, "%s: not reading a script", s->name);
    return m_is_reading;
}

bool MenubarScript::names_item(t_symbol* s, kiv::Atoms atoms)
{
    bool is_right = atoms.size() >= 3 && (atoms[0].type == ATOM_LONG || atoms[1].type == ATOM_LONG);
    if (!is_right)
        complain(s);
    return is_right;
}

void MenubarScript::about(t_symbol* s, kiv::Atoms atoms)
{
    m_is_reading = true;
    if (atoms.empty())
        return complain(s);
    m_about = rest(atoms, 0);
}

void MenubarScript::add_to_fixed_menu(t_symbol* s, kiv::Atoms atoms)
{
    if (!is_reading(s))
        return;
    if (atoms.size() < 2 || atoms[0].type != ATOM_LONG)
        return complain(s);
    m_menus[s == sym::file ? FILE_MENU : EDIT_MENU].items.emplace_back(atoms[0].l, rest(atoms, 1), false);
}

MenubarMenu* MenubarScript::define_menu(t_symbol* s, kiv::Atoms atoms)
{
    if (!is_reading(s))
        return nullptr;
    if (atoms.size() < 2 || atoms[0].type != ATOM_LONG) {
        complain(s);
        return nullptr;
    }
    int32_t n = atoms[0].l;
    if (!is_own(n)) {
        if (n <= FIRST_OWN_MENU)
            object_error(this, "menutitle: index must be >= 5 (was %d)", n);
        else
            object_error(this, "menutitle: index must be <= %d (was %d)", count(), n);
        return nullptr;
    }
    auto& menu = m_menus[size_t(n) - 1];
    menu.is_defined = true;
    menu.title = rest(atoms, 1);
    return &menu;
}

void MenubarScript::item(t_symbol* s, kiv::Atoms atoms)
{
    if (!is_reading(s) || !names_item(s, atoms))
        return;
    int32_t n = atom_getlong(&atoms[0]);
    if (!is_own(n))
        return object_error(this, "item: %d illegal as item number", n);
    if (!m_menus[size_t(n) - 1].is_defined)
        return object_error(this, "item: menu %d not initialized with menutitle message", n);
    m_menus[size_t(n) - 1].items.emplace_back(atom_getlong(&atoms[1]), rest(atoms, 2), false);
}

MenubarMenu* MenubarScript::append_item(t_symbol* s, kiv::Atoms atoms)
{
    if (!names_item(s, atoms))
        return nullptr;
    int32_t n = atom_getlong(&atoms[0]);
    auto* menu = is_own(n) ? &m_menus[size_t(n) - 1] : nullptr;
    if (!menu)
        object_error(this, "append: %d illegal as item number", n);
    else if (!menu->is_defined)
        object_error(this, "append: menu %d not initialized", n);
    if (!menu || !menu->is_defined)
        return nullptr;
    menu->items.emplace_back(atom_getlong(&atoms[1]), rest(atoms, 2), true);
    return menu;
}

// ---- writing --------------------------------------------------------------------------------------------------------

static void write(t_binbuf* script, const char* word, std::initializer_list<int32_t> numbers, const std::string& text = {})
{
    AtomList atoms;
    atoms.append(as_atom(sym::hash_X));
    atoms.append(as_atom(gensym(word)));
    atoms.append(int32_t(numbers.size()), numbers.begin());
    auto words = atoms_parsetext(text, KEEP_COMMAS | KEEP_SEMICOLONS);
    atoms.append(int32_t(words.size()), words.data());
    binbuf_insert(script, nullptr, atoms.size(), atoms.data());
}

void MenubarScript::write_to(t_binbuf* script) const
{
    write(script, "about", {}, m_about);
    for (auto& [word, number] : { std::pair("open", m_open_item), { "newitem", m_new_item }, { "saveas", m_saveas_item } })
        if (number)
            write(script, word, { number });
    if (m_can_close)
        write(script, "closeitem", {});
    for (auto& item : m_menus[FILE_MENU].items)
        write(script, "file", { item.number }, item.words());
    for (auto& item : m_menus[EDIT_MENU].items)
        write(script, "edit", { item.number }, item.words());
    for (int32_t n = FIRST_OWN_MENU + 1; n <= count(); ++n) {
        auto& menu = m_menus[size_t(n) - 1];
        if (!menu.is_defined)
            continue;
        write(script, "menutitle", { n }, menu.title);
        for (auto& item : menu.items)
            write(script, "item", { n, item.number }, item.words());
    }
    write(script, "end", {});
}

void MenubarScript::save(t_binbuf* script)
{
    auto atoms = atoms_of(sym::hash_N, sym::menubar, count(), m_flags);
    binbuf_insert(script, nullptr, int32_t(atoms.size()), atoms.data());
    write_to(script);
}

std::string MenubarScript::script_for_user() const
{
    auto* messages = binbuf_new();
    auto text = sysmem_newhandle(0);
    int32_t size = 0;
    write_to(messages);
    binbuf_totext(messages, text, &size);
    std::string script(text->data, size_t(size));
    sysmem_freehandle(text);
    object_free(messages);
    return script;
}
