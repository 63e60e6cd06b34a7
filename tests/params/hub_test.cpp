// The hub as its host sees it: names, indexes, saving and restoring, the window, the theme, and a host on a thread of its own.
#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <thread>
#include <utility>
#include <vector>

#include "core/base/collector.h"
#include "core/containers/hashtab.h"
#include "dataview/model/dataview.h"
#include "params/model/parameter.h"
#include "params/window/cells.h"
#include "support/events.h"
#include "support/parameters.h"

namespace {

// Both of a host's objects in one. It writes down what it hears.
struct TestHost : kiv::Object {
    t_object* buffer() { return this; }
    int32_t write(int32_t, int32_t, const t_automation_record* record)
    {
        heard += std::to_string(record->index) + '=' + std::to_string(int(record->value)) + ' ';
        return 1;
    }
    void note_blob() { heard += "blob "; }
    void note_file(t_symbol*, kiv::Atoms words) { heard += atoms_text(words) + ' '; }
    void run(int32_t) { action(); }

    int32_t plugcontext = 1;
    std::string heard;
    std::function<void()> action;
};

struct Remote : kiv::Object {
    static Remote* create() { return kiv::make<Remote>(); }
    void set_index(int32_t index) { lastindex = index; }
    void relink() { ++relinks; }
    int32_t lastindex = -1, relinks = 0;
};

// Follows a parameter's automation, as plug-ins do.
struct Follower : kiv::Object {
    void notify(t_symbol*, t_symbol* message, void*, t_automation_notice* notice)
    {
        if (message == sym::param_automate)
            heard += std::to_string(int(notice->value)) + ' ';
    }
    std::string heard;
};

class Hub : public testing::Test, protected ParameterPatcher {
protected:
    Hub()
    {
        if (!kiv::class_of<TestHost>) {
            kiv::Class<TestHost>("test.host")
                .raw<&TestHost::buffer>("automationoutput")
                .raw<&TestHost::write>("write")
                .raw<&TestHost::note_blob>("blob_changed")
                .on<&TestHost::note_file>("fileref_changed")
                .on<&TestHost::run>("int")
                .attribute<&TestHost::plugcontext>("plugcontext");
            kiv::Class<Remote>("ostrin.remote~")
                .raw<&Remote::set_index>("index")
                .raw<&Remote::relink>("relink")
                .attribute<&Remote::lastindex>("lastindex");
        }
        host = kiv::make<TestHost>();
        host->action = [] {};
    }
    ~Hub() override { object_free(host); }

    void plug_in()
    {
        for (auto* key : { sym::pluginterface, sym::plugdevice })
            object_obex_storeflags(patcher, key, host, OBJPTR_DATA);
    }
    std::string heard()
    {
        milf_idle();
        return std::exchange(host->heard, {});
    }
    std::string names()
    {
        std::string all;
        int32_t count = 0;
        ask("getparamcount", &count);
        for (int32_t i = 0; i < count; ++i) {
            const char* name = nullptr;
            ask("getparamname", i, &name);
            all += std::string(i ? " " : "") + (name ? name : "-");
        }
        return all;
    }
    std::string saved(const char* message = "saveparamstojson")
    {
        t_handle text = nullptr;
        EXPECT_EQ(ask(message, &text), 0);
        std::string json = text->data;
        sysmem_freehandle(text);
        return json;
    }
    static void set(void* x, int32_t value) { object_method_long(x, sym::int_, value, nullptr); }

    TestHost* host;
};

TEST_F(Hub, NamesAreUniqueAndOnlyAutomatedParametersGetAnIndex)
{
    for (auto* name : { "a", "a", "a[1]", "a" })
        add("number", std::string("@parameter_longname ") + name);
    add("slider", "@parameter_order -1");
    add("slider", "@parameter_invisible 1");
    auto* last = add("toggle", "@parameter_order 1 @parameter_mapping_index 9");
    patcher->loadbang();
    EXPECT_EQ(names(), "slider a a[1] a[2] a[3] toggle");      // counting gathers

    object_attr_setsym(last, gensym("_parameter_longname"), sym::a);
    milf_idle();
    EXPECT_EQ(names(), "slider a a[1] a[2] a[3] a[4]");
    int32_t type = 0, indexes[3];
    EXPECT_EQ(ask("getparamtype", 6, &type), -1);
    EXPECT_EQ(type, -1);
    ask("getautomappingindices", 8, 3, -1, &indexes[0]);
    EXPECT_EQ(std::vector(indexes, indexes + 3), std::vector({ -1, 5, -1 }));

    auto* d = dictionary_new();
    patcher->write(d);
    t_dictionary* written = nullptr;
    ASSERT_EQ(dictionary_getdictionary(d, sym::parameters, &written), 0);
    EXPECT_EQ(atoms_text(entry_atoms(written, last->id)), "a[4] toggle 1");
    object_free(d);
}

// So the program knows whether the text that was saved is what is there.
TEST_F(Hub, ADocumentThatHasntChangedHasTheSameTextAgain)
{
    load();
    for (auto* name : { "a", "b" })
        add("slider", std::string("@parameter_longname ") + name);
    milf_idle();
    auto written_names = [&] {
        auto* d = dictionary_new();
        patcher->write(d);
        std::string all;
        DictionaryWalk walk(dictionary_in(d, sym::parameters));
        while (auto* entry = walk.next())
            all += entry->key->name + std::string(" ");
        object_free(d);
        return all;
    };
    auto first = written_names();
    EXPECT_NE(first, "");
    EXPECT_EQ(written_names(), first);
}

// The document holds the names of all parameters within it, so it has changed when one is renamed.
TEST_F(Hub, ARenamedParameterChangesTheDocument)
{
    add("number", "");
    auto* outer = patcher;
    auto* holder = static_cast<t_jbox*>(newobject_fromboxtext("p inner", patcher));
    patcher = static_cast<t_jpatcher*>(holder->object);
    auto* inner = add("slider", "@parameter_longname Level");
    patcher = outer;
    load();
    milf_idle();
    for (bool is_abstraction : { false, true }) {
        SCOPED_TRACE(is_abstraction);
        auto* p = static_cast<t_param_object*>(parameter_object(inner));
        p->in_abstraction = is_abstraction;
        object_attr_setchar(patcher, sym::dirty, 0);
        object_attr_setsym(p, sym::parameter_longname, gensym(is_abstraction ? "Low" : "High"));
        EXPECT_TRUE(object_attr_getchar(patcher, sym::dirty));
    }
}

// Whoever counts or writes the parameters meanwhile clears the placeholders away.
TEST_F(Hub, ARenamedParameterOfAnAbstractionKeepsItsNameAfterUndo)
{
    auto* slider = add("slider @id obj-9", "@parameter_longname Level");
    load();
    auto* p = static_cast<t_param_object*>(parameter_object(slider));
    p->in_abstraction = true;
    object_attr_setsym(p, gensym("parameter_longname"), gensym("Mine"));
    milf_idle();
    object_free(slider);
    load();
    slider = add("slider @id obj-9", "@parameter_longname Level");
    load();
    EXPECT_EQ(attribute_text(parameter_object(slider), "parameter_longname"), "Mine");
}

TEST_F(Hub, ABoxThatComesBackTakesThePlaceOfItsPlaceholder)
{
    add("number", "@parameter_longname a");
    auto* slider = add("slider @id obj-9", "@parameter_longname b");
    load();
    object_attr_setparse(slider, gensym("_parameter_range"), "10 20");
    automate(1, 20, 100);
    object_free(slider);
    ask("tick");
    slider = add("slider @id obj-9");
    milf_idle();
    EXPECT_EQ(names(), "a b");
    EXPECT_EQ(attribute_text(slider, "_parameter_range"), "10 20");
    automate(1, 15);
    EXPECT_EQ(attribute_text(slider, "valueof"), "15.");
    object_free(slider);
    load();
    EXPECT_EQ(names(), "a");
}

TEST_F(Hub, TheHostHearsChangesOfBoxesButNotItsOwn)
{
    plug_in();
    auto* slider = add("slider", "@parameter_initial_enable 1 @parameter_initial 7");
    auto* stored = add("number", "@parameter_invisible 1");
    set(slider, 100);
    load();
    float value = 0;
    ask("getparamvalue", 0, &value);
    EXPECT_EQ(value, 100);      // the initial value is the host's to apply
    set(slider, 1);
    set(slider, 2);
    wait(5);
    automate(0, 3);
    EXPECT_EQ(heard(), "0=1 0=2 ");
    set(stored, 5);
    EXPECT_EQ(heard(), "blob ");

    ask("beginrestore");
    set(slider, 50);
    automate(0, 60);
    ask("endrestorepreset_invalid");
    EXPECT_EQ(attribute_text(slider, "valueof"), "3.");
    EXPECT_EQ(heard(), "");
}

TEST_F(Hub, AWholeNumberBehindAnExponentIsRestoredExactly)
{
    plug_in();
    auto* slider =
        add("slider @range 20 20000", "@parameter_type 0 @parameter_mmin 20 @parameter_mmax 20000 @parameter_exponent 3");
    load();
    for (int32_t value : { 21, 55, 110, 220, 440, 880, 1000, 5000, 12345, 19999 }) {
        set(slider, value);
        auto json = saved();
        set(slider, 20);
        ask("restoreparamsfromjson", json.c_str());
        EXPECT_EQ(object_attr_getlong(slider, sym::valueof), value);
    }
}

TEST_F(Hub, WhatWasSavedComesBackAndBadTextChangesNothing)
{
    plug_in();
    auto *slider = add("slider", "@parameter_longname s"),
         *stored = add("number", "@parameter_longname n @parameter_invisible 1");
    auto *dict = object_of(add_object("dict @parameter_enable 1")),
         *file = object_of(add_object("param_tester @parameter_enable 1"));
    object_attr_setlong(parameter_object(file), sym::parameter_type, PARAMETER_FILE);
    load();
    auto change = [&](int32_t n) {
        set(slider, n);
        set(stored, n + 1);
        object_method_parse(dict, sym::set, ("key " + std::to_string(n)).c_str(), nullptr);
        ask("openfileref", gensym("param_tester"), sym::name, sym::folder, gensym(("file" + std::to_string(n)).c_str()));
        wait(5);
    };
    change(10);
    EXPECT_NE(heard().find("param_tester file10"), std::string::npos);
    auto first = saved();
    change(20);
    auto second = saved();
    ASSERT_NE(first, second);
    for (auto* text : { "", "{\"s\": 1,", "[1]", "{\"s\": \"x\", \"blob\": 3, \"fileref\": []}" })
        ask("restoreparamsfromjson", text);
    ask("setblob", "{\"n\": [", 7);
    EXPECT_EQ(saved(), second);

    wait(5);
    EXPECT_EQ(ask("restoreparamsfromjson", first.c_str()), 0);
    EXPECT_EQ(
        attribute_text(slider, "valueof") + attribute_text(stored, "valueof") + attribute_text(file, "valueof"), "10.11.file10");
    int32_t key = 0;
    dictionary_getlong(static_cast<t_dictionary*>(object_attr_getobj(dict, sym::valueof)), sym::key, &key);
    EXPECT_EQ(key, 10);
    wait(5);
    ask("setblob", "{\"n\": [2.5]}", 12);
    EXPECT_EQ(attribute_text(stored, "valueof"), "3.");
}

TEST_F(Hub, ABoxMayFreeItsPatcherInATickOrARestore)
{
    for (bool restores : { false, true }) {
        ParameterPatcher p;
        for (auto* name : { "@parameter_longname a", "@parameter_longname b" })
            outlet_add(outlet_nth(p.add("slider", name), 0), host);
        p.load();
        int calls = 0;
        host->action = [&] {
            ++calls;
            object_free(p.patcher);
        };
        if (restores) {
            p.ask("restoreparamsfromjson", R"({"a": 1, "b": 2})");
        } else {
            p.automate(0, 100, 10);
            p.automate(1, 100, 10);
            p.ask("tick");
        }
        EXPECT_EQ(calls, 1);
        object_collect();
    }
}

TEST_F(Hub, RemotesKeepTheirOrder)
{
    auto* table = hashtab_new(0);
    hashtab_flags(table, OBJPTR_DATA);
    object_obex_store(patcher, sym::_remote_hash, table);
    t_jbox* boxes[] = { add_object("ostrin.remote~"), add_object("ostrin.remote~") };
    for (auto* box : boxes)
        hashtab_store(table, box->id, box->object);
    int32_t count = 0, index = 0;
    ask("getremotecount", &count);
    ASSERT_EQ(count, 2);
    for (int32_t wanted : { 0, 1 }) {
        auto text = "{\"obj-1\": " + std::to_string(wanted * 9) + ", \"obj-2\": 5}";
        ask("restoreremotesfromjson", text.c_str());
        ask("getremoteindex", boxes[0]->id, &index);
        EXPECT_EQ(index, wanted);
    }
    hashtab_chuckkey(table, boxes[1]->id);
    object_free(boxes[1]);
    ask("resendremotes");
    EXPECT_EQ(static_cast<Remote*>(boxes[0]->object)->relinks, 1);
    EXPECT_EQ(saved("saveremotestojson").find("obj-2"), std::string::npos);
}

TEST_F(Hub, AThemeBecomesTheDefaultOfRegisteredColours)
{
    auto* registry = sym::param_global_instance->thing;
    t_jrgba color {};
    EXPECT_EQ(object_parameter_color_get(nullptr, gensym("nothing"), &color), -1);
    EXPECT_EQ(object_method(registry, gensym("colorname_to_index"), gensym("led_bg")), 23);
    auto* theme = dictionary_fromtext("@value_bar 0.25 0.5 0.75 1.");
    object_method(registry, gensym("colors_changed"), theme);
    object_free(theme);
    object_obex_storeflags(
        patcher, sym::defaults, reinterpret_cast<void*>(object_method(registry, gensym("getdefaults"))), OBJPTR_DATA);
    EXPECT_EQ(attribute_text(newobject_sprintf(patcher, "@kivclass preset"), "clicked1"), "0.25 0.5 0.75 1.");
}

// The text of a cell is what the user edits, so it reads back as it was.
TEST_F(Hub, WhatIsTypedIntoTheWindowChangesNoMoreThanItSays)
{
    auto* level = add("slider", "@parameter_longname Level @parameter_type 0");
    auto* shape = add("slider", "@parameter_longname Shape @parameter_type 2 @parameter_enum Sine \"Band Noise\"");
    auto* dict = add_object("dict @parameter_enable 1");
    load();
    auto parameter = [](t_jbox* box) { return static_cast<t_param_object*>(parameter_object(object_of(box))); };
    auto type = [&](t_jbox* box, const char* column, const std::string& text) {
        auto atoms = atoms_parsetext(text);
        set_cell(parameter(box), gensym(column), atoms);
        return cell_text(parameter(box), gensym(column));
    };
    EXPECT_EQ(type(level, "parameter_mval", "44."), "44.");
    EXPECT_EQ(type(level, "parameter_mval", "abc"), "44.");
    EXPECT_EQ(type(level, "parameter_exponent", "steep"), "1.");
    EXPECT_EQ(type(shape, "parameter_range", "Sine \"Band Noise\" Saw"), "Sine \"Band Noise\" Saw");
    EXPECT_EQ(type(shape, "parameter_mval", "saw"), "2.");
    EXPECT_EQ(type(shape, "parameter_mval", "Square"), "2.");
    EXPECT_EQ(type(shape, "parameter_initial", "\"Band Noise\""), "1");
    EXPECT_EQ(type(shape, "parameter_longname", "Wave Shape"), "Wave Shape");
    object_attr_setlong(parameter(dict), sym::parameter_initial_enable, 1);
    EXPECT_FALSE(is_cell_editable(parameter(dict), sym::parameter_initial));
    EXPECT_TRUE(is_cell_editable(parameter(level), sym::parameter_initial));
}

TEST_F(Hub, TheWindowFollowsTheParameters)
{
    object_attr_setsym(patcher, sym::name, gensym("a\" @locked 0"));
    auto* slider = add("slider", "@parameter_longname Level");
    auto* dict = add_object("dict @parameter_enable 1");
    load();
    ask("show_window");
    auto* window = shown_patchers.back();
    EXPECT_STREQ(window->title->name, "Parameter Objects in a\" @locked 0");
    auto* table = window->first_box();
    auto* rows = static_cast<t_jdataview*>(object_attr_getobj(table, gensym("dv")));
    auto text = [&](t_jbox* box, const char* column) {
        char cell[256];
        object_method(table, sym::getcelltext, gensym(column), parameter_object(object_of(box)), &cell[0], 256);
        return std::string(cell);
    };
    EXPECT_EQ(text(dict, "parameter_type") + '|' + text(dict, "parameter_range") + '|' + text(dict, "parameter_mval"),
        "Blob||0 entries");
    auto choice = atoms_of(gensym("Float"));
    object_method(table, gensym("type_setvalue"), sym::parameter_type, parameter_object(slider), 1, choice.data());
    EXPECT_EQ(text(slider, "parameter_range"), "0. 127.");
    posted();
    t_atom item = as_atom(5);
    object_method(table, gensym("tool_setvalue"), gensym("tool"), parameter_object(slider), 1, &item);
    EXPECT_EQ(posted(), std::vector<std::string> { "reinherit: not yet implemented" });

    auto can_set_to_initial = [&](t_jbox* box) {
        int32_t count = 8, ticked = -1;
        t_atom items[8];
        char* enabled = nullptr;
        object_method(table, gensym("getcellmenu"), gensym("tool"), parameter_object(box), &count, items, &enabled, &ticked);
        bool result = count == 4 && enabled[2];
        sysmem_freeptr(enabled);
        return result;
    };
    object_attr_setparse(slider, gensym("_parameter_initial"), "7");
    EXPECT_FALSE(can_set_to_initial(slider));      // the value isn't in use
    object_attr_setparse(slider, gensym("_parameter_initial_enable"), "1");
    EXPECT_TRUE(can_set_to_initial(slider));

    add("toggle");
    milf_idle();
    milf_idle();      // the window is renewed once, when all have come
    EXPECT_EQ(jdataview_getnumrows(rows), 3);
    object_free(dict);
    load();
    EXPECT_EQ(jdataview_getnumrows(rows), 2);
    object_free(patcher);
    EXPECT_FALSE(is_object(window));
}

TEST_F(Hub, WhoFollowsAParameterHearsOfTheHostsValuesTheUsersAndAPlugIns)
{
    if (!kiv::class_of<Follower>)
        kiv::Class<Follower>("test.follower", sym::nobox).raw<&Follower::notify>("notify");
    auto* box = add("flonum", "@parameter_speedlim 0.");
    load();
    auto* parameter = parameter_object(box);
    auto* follower = kiv::make<Follower>();
    object_attach_byptr(follower, parameter);
    auto change_thrice = [&](int32_t value) {
        automate(0, value);
        set(box, value + 1);
        t_automation_notice notice { now(), 0, float(value + 2), 0, 0 };
        object_method(parameter, sym::param_automate, &notice);
    };
    change_thrice(10);      // nobody has asked yet
    object_method(parameter, gensym("parameter_autoclient_add"));
    change_thrice(20);
    object_method(parameter, gensym("parameter_autoclient_remove"));
    change_thrice(30);
    EXPECT_EQ(follower->heard, "20 21 22 ");
    object_detach_byptr(follower, parameter);
    object_free(follower);
}

TEST_F(Hub, AHostThreadAutomatesWhileParametersAreRenamedDeletedAndGathered)
{
    std::vector<t_jbox*> boxes;
    for (int i = 0; i < 40; ++i)
        boxes.push_back(add("flonum", i % 2 ? "@parameter_speedlim 0. @parameter_defer 1" : "@parameter_speedlim 0."));
    auto* kept = add("flonum", "@parameter_order -1 @parameter_speedlim 0.");
    load();
    std::atomic<int> rounds = 0;
    std::atomic<bool> is_over = false;
    std::thread player([&, hub = hub()] {
        for (double time = now(); !is_over; ++rounds) {
            for (int32_t index = 1; index < 41; ++index)
                object_method(hub, gensym("setautomationvalue"), index, double(rounds % 100), ++time, index % 3 * 5.0, 0);
            object_method(hub, sym::tick);
        }
        object_method(hub, gensym("setautomationvalue"), 0, 42.0, 1e9, 0.0, 0);
    });
    auto follows = [](t_jbox* box) {
        return comes_about([=] {
            milf_idle();
            return attribute_text(box, "valueof") != "0.";
        });
    };
    EXPECT_TRUE(follows(boxes[0]));
    EXPECT_TRUE(follows(boxes[1])) << "its values are deferred";
    for (auto* box : boxes) {
        for (int seen = rounds; rounds == seen;)
            std::this_thread::yield();
        object_attr_setsym(box, gensym("_parameter_longname"), gensym("other"));
        load();
        object_free(box);
        load();
        object_collect();
    }
    is_over = true;
    player.join();
    EXPECT_EQ(names(), "flonum[40]");
    EXPECT_EQ(attribute_text(kept, "valueof"), "42.");
}

}
