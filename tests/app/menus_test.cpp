// Commands and the menus that show them, from a file and from code; what choosing them sends, and to whom.
#include <gtest/gtest.h>
#include <kiv/hashtab.h>

#include <filesystem>
#include <map>
#include <set>
#include <string>

#include "app/keys/accelerators.h"
#include "app/menus/menu_dispatch.h"
#include "app/menus/menu_filling.h"
#include "support/file_tree.h"
#include "support/support.h"

namespace {

// An object that receives commands and fills menus, and logs both.
struct Receiver : kiv::Object {
    static inline std::string log;

    static Receiver* make(const char* name)
    {
        if (!kiv::class_of<Receiver>)
            kiv::Class<Receiver>("menureceiver", sym::nobox)
                .on<&Receiver::anything>("anything")
                .raw<&Receiver::updatecommand>("updatecommand")
                .raw<&Receiver::getassoc>("getassoc")
                .raw<&Receiver::getwind>("getwind")
                .raw<&Receiver::listfruit>("listfruit");
        auto* x = kiv::make<Receiver>();
        x->name = name;
        return x;
    }
    void anything(t_symbol* s, kiv::Atoms atoms)
    {
        log += name + ": " + s->name;
        for (auto& a : atoms)
            log += ' ' + (a.type == ATOM_SYMBOL ? std::string(a.s->name) : a.l >= 4096 ? "id" : std::to_string(a.l));
        log += '\n';
    }
    t_word updatecommand(t_symbol* command, int32_t*)
    {
        auto found = answers.find(command->name);
        return found == answers.end() ? -1 : found->second;
    }
    t_object* getassoc() { return owner; }
    t_object* getwind() { return this; }
    void listfruit(t_jmenu* menu, t_jcommand* command)
    {
        auto next = [](int32_t index, void* fruit, char* text, t_word* data) -> t_word {
            auto& all = *static_cast<std::vector<std::string>*>(fruit);
            if (size_t(index) == all.size())
                return 0;
            std::snprintf(text, 512, "%s", all[size_t(index)].c_str());
            *data = index + 1;
            return 1;
        };
        jmenu_enumerate_data(menu, command, 0, next, &fruit, nullptr);
    }

    std::string name;
    t_object* owner = nullptr;
    std::map<std::string, int> answers;
    std::vector<std::string> fruit { "Fig", "Rock & Rye", "Fig" };
};

std::string taken_log() { return std::exchange(Receiver::log, {}); }

std::string text(const t_jmenu* menu)
{
    std::string all;
    for (auto& item : menu->native->items) {
        all += item.is_separator ? "-" : item.text;
        all += item.is_checked ? "*" : "";
        all += item.is_enabled ? "" : "?";
        if (auto submenu = item.submenu.lock())
            all += "(" + text(menu_fromnative(submenu.get())) + ")";
        all += '|';
    }
    return all;
}

t_jmenuitem* entry(const char* menu, size_t position) { return jmenu_lookup(gensym(menu))->items.at(position - 1); }

class MenuFile : public testing::Test {
protected:
    MenuFile()
    {
        start_core();
        receiver = Receiver::make("receiver");
        owner = Receiver::make("owner");
        window = Receiver::make("window");
        gensym("mt_receiver")->thing = receiver;
        window->owner = owner;
        tree.write("menus.json", R"({"interface": {
            "commands": [
                {"message": "mt_plain", "label": "Plain", "target": "mt_receiver", "shortcut": "cmd+shift+z", "navkey": "l"},
                {"message": "mt_option", "label_windows": "Option", "target": "mt_receiver", "flags": 17, "shortcut": "shift+F5"},
                {"message": "mt_two", "label": "Show", "invlabel": "Hide", "invmsg": "mt_hide", "target": "mt_receiver"},
                {"message": "mt_fruit", "label": "Fruit", "target": "mt_receiver", "enumtarget": "mt_receiver", "enummsg": "listfruit",
                    "attributes": [{"name": "chosen", "type": "name"}, {"name": "place", "type": "index"}]},
                {"message": "mt_basket", "label": "Basket", "target": "mt_receiver", "enumtarget": "mt_receiver", "enummsg": "listfruit",
                    "flags_windows": 8},
                {"message": "mt_owner", "label": "Owner's", "target": "owner"},
                {"message": "mt_window", "label": "Window's", "target": "window"},
                {"message": "mt_unfilled", "enumtarget": "mt_nobody", "enummsg": "list"},
                {"message": "mt_kiv", "target": 5}, "no command", {"label": "Nameless"}
            ],
            "menus": [
                {"id": "mt_sub", "label": "More", "enabler": "mt_owner", "commands": ["mt_owner", "mt_kiv"]},
                {"id": "mt_menu", "label": "&Test", "navkey": "T", "commands": ["mt_kiv"],
                    "commands_runtime": ["mt_plain", "mt_option", "-", "mt_two", "mt_missing", 7, "mt_sub"]},
                {"id": "mt_lists", "commands": ["mt_fruit", "mt_basket", "mt_unfilled"]},
                {"id": "mt_baskets", "commands": ["mt_basket"]}
            ],
            "menubar": {"menus": ["mt_menu", "mt_nowhere"]},
            "toolbars": [{"id": "mt_bar", "commands": ["mt_two", "mt_menu", "-"]}, {"id": "mt_empty", "commands": []}]
        }})");
        jmenu_interface_fromfile("menus.json", tree.path(""));
        complaints = posted();
        taken_log();
    }
    ~MenuFile()
    {
        for (auto* x : { receiver, owner, window })
            object_free(x);
    }

    Receiver *receiver, *owner, *window;
    FileTree tree;
    std::vector<std::string> complaints;
};

TEST_F(MenuFile, DefinesWhatIsShown)
{
    EXPECT_EQ(complaints, std::vector<std::string> { "jmenu: mt_missing: reference to undefined command or submenu" });
    EXPECT_EQ(text(jmenu_lookup(gensym("mt_menu"))), "P&lain\tCtrl+Shift+z|Option\tShift+F5*|-|Show|More(Owner's||)|");
    EXPECT_EQ(text(jmenu_lookup(gensym("mt_lists"))), "Fig|Rock && Rye|Fig|Basket(Fig|Rock && Rye|Fig|)|standin|");
    EXPECT_EQ(jcommand_lookup(gensym("mt_kiv"))->target, sym::kiv);
    EXPECT_EQ(jmenu_lookup(gensym("mt_menu"))->default_command, gensym("mt_plain"));

    auto* toolbar = jtoolbar_lookup(gensym("mt_bar"));
    ASSERT_EQ(toolbar->items.size(), 3u);
    EXPECT_EQ(toolbar->items[0]->command, jcommand_lookup(gensym("mt_two")));
    EXPECT_EQ(toolbar->items[1]->command, jcommand_lookup(gensym("mt_plain")));
    EXPECT_EQ(toolbar->items[2]->command, nullptr);
    EXPECT_EQ(jtoolbar_lookup(gensym("mt_empty")), nullptr);

    EXPECT_EQ(jmenu_interface_fromfile("none.json", tree.path("")), -1);
}

TEST_F(MenuFile, SendsWhatIsChosenToWhomItIsFor)
{
    auto choose = [&](const char* menu, size_t position) {
        int32_t result = jmenu_process(entry(menu, position)->id, window);
        return taken_log() + (result == 0 ? "" : "nobody");
    };
    EXPECT_EQ(choose("mt_menu", 1), "receiver: mt_plain id\n");
    EXPECT_EQ(choose("mt_menu", 2), "receiver: mt_option 0\n");
    EXPECT_EQ(choose("mt_menu", 2), "receiver: mt_option 0\n") << "the receiver didn't change it";
    jmenu_command_setstate(gensym("mt_option"), 0);
    EXPECT_EQ(choose("mt_menu", 2), "receiver: mt_option 1\n");
    EXPECT_EQ(choose("mt_menu", 4), "receiver: mt_two id\n");
    jmenu_command_invert(gensym("mt_two"), 1);
    EXPECT_EQ(choose("mt_menu", 4), "receiver: mt_hide id\n");
    EXPECT_EQ(choose("mt_lists", 2), "receiver: mt_fruit Rock & Rye id 2\n");
    EXPECT_EQ(choose("mt_lists", 3), "receiver: mt_fruit Fig id 3\n");
    EXPECT_EQ(choose("mt_sub", 1), "owner: mt_owner id\n");
    EXPECT_EQ(jcommand_dispatch(jcommand_lookup(gensym("mt_window")), 0, window), 0);
    EXPECT_EQ(taken_log(), "window: mt_window 0\n");

    window->owner = nullptr;
    EXPECT_EQ(choose("mt_sub", 1), "nobody");
    EXPECT_EQ(jmenu_process(3, window), -1);
    EXPECT_EQ(MenuTarget::window(), nullptr);
}

TEST_F(MenuFile, ShowsWhatCanBeChosen)
{
    auto* menu = jmenu_lookup(gensym("mt_menu"));
    receiver->answers = { { "mt_plain", 0 }, { "mt_two", 1 } };
    owner->answers = { { "mt_owner", 0 } };
    jmenu_command_settext(gensym("mt_plain"), "Elsewhere");
    jmenu_command_enable(gensym("mt_two"), 0);
    EXPECT_EQ(text(menu), "E&lsewhere\tCtrl+Shift+z|Option\tShift+F5*|-|Show?|More(Owner's||)|");
    jmenu_update(menu, owner);
    EXPECT_EQ(text(menu), "P&lain\tCtrl+Shift+z?|Option\tShift+F5*|-|Show|More?(Owner's||)|");

    jmenu_command_enableall_fortarget(gensym("mt_receiver"), 0);
    EXPECT_FALSE(is_enabled(*entry("mt_menu", 2)));
    EXPECT_TRUE(is_enabled(*entry("mt_sub", 2)));
    EXPECT_EQ(jmenu_command_enable(gensym("mt_missing"), 1), -1);
}

TEST_F(MenuFile, ChecksTheEntryOfAValue)
{
    auto* command = jcommand_lookup(gensym("mt_fruit"));
    auto shown = [] { return text(jmenu_lookup(gensym("mt_lists"))).substr(0, 24); };
    object_attr_setsym(command, gensym("chosen"), gensym("Rock & Rye"));
    EXPECT_EQ(shown(), "Fig|Rock && Rye*|Fig|Bas");
    object_attr_setsym(command, gensym("chosen"), gensym("None"));
    object_attr_setlong(command, gensym("place"), 2);
    EXPECT_EQ(shown(), "Fig|Rock && Rye|Fig*|Bas");
}

// Entries come and go each time that a menu opens, so their ids must come back.
TEST_F(MenuFile, FillsItsListsAgain)
{
    auto* lists = jmenu_lookup(gensym("mt_lists"));
    std::set<int32_t> ids;
    for (int i = 0; i < 30; ++i) {
        refill_command(jcommand_lookup(gensym("mt_fruit")));
        for (auto* item : lists->items)
            ids.insert(item->id);
    }
    EXPECT_LT(ids.size(), 20u);
    EXPECT_EQ(text(lists), "Basket(Fig|Rock && Rye|Fig|)|standin|Fig|Rock && Rye|Fig|");
    EXPECT_EQ(jmenu_process(entry("mt_lists", 5)->id, nullptr), 0);
    EXPECT_NE(taken_log().find("mt_fruit Fig id 3"), std::string::npos);

    receiver->fruit = { "Plum" };
    jmenu_command_invalidate(gensym("mt_basket"), nullptr, nullptr);
    EXPECT_EQ(text(jmenu_lookup(gensym("mt_baskets"))), "Basket(Plum|)|");
    EXPECT_EQ(text(lists).substr(0, 14), "Basket(Plum|)|");
    EXPECT_EQ(text(lists).substr(14), "standin|Fig|Rock && Rye|Fig|");
}

TEST_F(MenuFile, ForgetsWhatIsReplacedOrGone)
{
    auto make = [](const char* word) {
        t_atom a;
        atom_setsym(&a, gensym(word));
        return jmenu_new(gensym("mt_again"), gensym("Again"), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 1, &a);
    };
    auto *first = make("mt_plain"), *second = make("mt_two");
    int32_t id = first->items[0]->id;
    jmenu_addsubmenu(second, first, nullptr);
    EXPECT_EQ(jmenu_addsubmenu(first, second, nullptr), nullptr) << "it would open itself";
    object_free(first);
    EXPECT_EQ(jmenu_lookup(gensym("mt_again")), second);
    EXPECT_EQ(jcommand_menuitem_fromid(id), nullptr);
    EXPECT_EQ(text(second), "Show|Again|");
    object_free(second);
    EXPECT_EQ(jmenu_lookup(gensym("mt_again")), nullptr);
    EXPECT_EQ(jcommand_lookup(gensym("mt_two"))->menus.size(), 1u);
}

TEST_F(MenuFile, AsksInAMenuOfItsOwn)
{
    std::vector<t_symbol*> words { gensym("A&B"), gensym("-"), gensym("(b"), gensym("c"), gensym("c") };
    static std::string shown;
    static size_t choice;
    auto usual_hooks = sysmenu_hooks;
    sysmenu_hooks.show = [](const t_sysmenu& menu, int32_t x, int32_t y, int32_t) {
        shown = text(menu_fromnative(const_cast<t_sysmenu*>(&menu))) + std::to_string(x) + ' ' + std::to_string(y);
        return menu.items[choice].id;
    };
    for (size_t i : { 0, 3, 4 }) {
        choice = i;
        EXPECT_EQ(jmenu_proxy_popup(int32_t(words.size()), words.data(), window, 7, 9), int32_t(i));
    }
    EXPECT_EQ(shown, "A&&B|-|b?|c|c|7 9");
    sysmenu_hooks.show = [](const t_sysmenu&, int32_t, int32_t, int32_t) { return 0; };
    EXPECT_EQ(jmenu_proxy_popup(int32_t(words.size()), words.data(), window, 7, 9), -1);
    EXPECT_EQ(jmenu_proxy_popup(int32_t(words.size()), words.data(), nullptr, 7, 9), -1);
    sysmenu_hooks = usual_hooks;
}

TEST_F(MenuFile, ListsTheFilesOfAFolder)
{
    for (auto* file : { "x/b.kivpat", "x/.hidden.kivpat", "x/notes.pdf", "x/more/c.kivpat", "x/more/x/d.kivpat" })
        tree.write(file, "{\"patcher\": {}}");
    std::filesystem::create_directory_symlink(tree.name + "/x", tree.name + "/x/more/back");
    std::filesystem::create_directory_symlink("/", tree.name + "/x/more/all");
    auto* command = jcommand_new({ .name = gensym("mt_files"), .enumeration_message = gensym("list") });
    auto* menu = jmenu_new(gensym("mt_folder"), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0, nullptr);
    auto* table = hashtab_new(0);
    jmenu_enumerate_path(menu, command, tree.path("x"), JMENU_PATH_SUBFOLDERS | JMENU_PATH_STRIP, nullptr, 1, table);
    EXPECT_EQ(text(menu), "b|more(c|x(d|)|)|");
    char name[512];
    uint32_t type;
    int16_t path;
    EXPECT_EQ(jmenu_enumerate_getfile(table, menu->items[0]->id, &type, name, &path, nullptr), 0);
    EXPECT_STREQ(name, "b.kivpat");
    EXPECT_EQ(path, tree.path("x"));
    EXPECT_EQ(jmenu_enumerate_getfile(table, 1, &type, name, &path, nullptr), -1);

    jmenu_enumerate_path(menu, command, tree.path("x"), JMENU_PATH_DOTS, nullptr, 1, nullptr);
    EXPECT_EQ(text(menu), "b.kivpat...|");
    object_free(table);
    object_free(menu);
    object_free(command);
}

TEST(Shortcuts, AreReadShownAndPressed)
{
    struct Case {
        const char *text, *shown;
        PressedKey key;
        bool is_pressed;
    };
    start_core();
    sysmenu_menubar_clear();
    constexpr int shift = JSHORTCUT_SHIFT, alt = JSHORTCUT_ALT, control = JSHORTCUT_CONTROL;
    for (auto& c :
        { Case { "cmd+z", "\tCtrl+z", { 'Z', 0, control }, true }, { "cmd+z", "\tCtrl+z", { 'z', 0, control | shift }, false },
            { "cmd+shift+z", "\tCtrl+Shift+z", { 'Z', 0, control | shift }, true }, { "z", "\tCtrl+z", { 'z' }, false },
            { "cmd++", "\tCtrl++", { '+', 0, control | shift }, true },
            { "opt+,", "\tCtrl+Alt+,", { ',', 0, control | alt }, true }, { "shift+F5", "\tShift+F5", { 0, 5, shift }, true },
            { "F5", "\tF5", { 0, 6 }, false }, { "Fx", "", { 'x', 0, control }, false },
            { "cmd+F", "\tCtrl+F", { 'f', 0, control }, true }, { "del", "\tDel", { JSHORTCUT_KEY_DELETE, 0, control }, true },
            { "", "", {}, false } }) {
        EXPECT_EQ(shortcut_text(jcommand_parseshortcut(c.text)), c.shown);
        auto* command = jcommand_new({ .name = gensym("mt_key"), .shortcut_text = gensym(c.text) });
        auto* menu = jmenu_new(gensym("mt_keys"), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0, nullptr);
        jmenu_appendcommand(command, menu);
        sysmenu_insert(menu->native, 0);
        jcommand_buildaccelerators();
        auto* found = accelerated_entry(c.key);
        EXPECT_EQ(found && found->command == command, c.is_pressed) << c.text;
        object_free(menu);
        object_free(command);
    }
}

}
