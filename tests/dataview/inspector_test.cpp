// The inspector of a patcher's selection and that of a single object, read through their tables.
#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/dictobj.h>
#include <kiv/time.h>

#include <string>
#include <thread>
#include <vector>

#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "dataview/inspector/controller.h"
#include "dataview/inspector/editing.h"
#include "dataview/inspector/recent.h"
#include "dataview/inspector/single_inspector.h"
#include "dataview/table/cells.h"
#include "graphics/drawing/display.h"
#include "patcher/box/box.h"
#include "patcher/box/drag.h"
#include "patcherview/editing/controller.h"
#include "patcherview/view/view.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "system/events/main_queue.h"

namespace {

// An object for an object box, with attributes of every order and a few styles.
struct Specimen : kiv::Object {
    static Specimen* create() { return kiv::make<Specimen>(); }
    static void set_up()
    {
        kiv::Class<Specimen> c("test.specimen");
        c.attribute<&Specimen::gain>("gain").about({ .label = "Loudness", .marks = "basic" });
        c.attribute<&Specimen::mode>("mode").about({ .style = "enumindex", .choices = "off slow fast", .marks = "basic" });
        c.attribute<&Specimen::bgcolor>("bgcolor").about({ .category = "Paint", .style = "rgba" });
        c.attribute<&Specimen::fgcolor>("fgcolor").about({ .category = "Paint", .style = "rgba" });
        c.attribute<&Specimen::number>("secret").about({ .marks = "invisible" });
        for (auto [name, order] : { std::pair("a", "2"), { "b", "0" }, { "c", "-1" }, { "d", "1" }, { "e", "-2" } }) {
            c.attribute<&Specimen::number>(name).about({ .category = "Ordered" });
            class_attr_addattr_parse(c.get(), gensym(name), "order", sym::long_, 0, order);
        }
    }
    double gain = 0.5, bgcolor[4] { 1, 0, 0, 1 }, fgcolor[4] { 0, 0, 0, 1 };
    int32_t mode = 0, number = 0;
};

// Its interval is a time, which has a unit and can be a text.
struct Timed : kiv::Object {
    static Timed* create() { return kiv::make<Timed>(); }
    ~Timed() { object_free(interval); }
    t_time* interval = time_new(this, gensym("interval"), nullptr, 0);
};

// The sections with the names of their rows: "Paint: bgcolor fgcolor; ".
std::string shown_in(t_inspector* x)
{
    std::string text;
    for (auto& section : x->dataview()->sections) {
        if (section->rows.count() == 0)
            continue;
        text += section->name->name + std::string(":");
        for (auto* id : section->rows.ids())
            text += " " + std::string(static_cast<t_attreditor*>(id)->name->name);
        text += "; ";
    }
    return text;
}

class Inspector : public testing::Test {
protected:
    Inspector()
    {
        start_core();
        display_init();
        if (!kiv::class_of<Specimen>)
            Specimen::set_up();
        patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        patcher->locked = 0;
        view = new_view(patcher);
    }
    ~Inspector() override
    {
        object_free(patcher);
        settle();
    }

    static t_object* new_view(t_jpatcher* p)
    {
        auto words = atoms_of(static_cast<t_object*>(p), sym::empty);
        return static_cast<t_object*>(object_new_typed(sym::nobox, sym::patcherview, 2, words.data()));
    }
    static void settle() { sched_servicequeue(); }

    static t_dictionary* parsed(const char* json)
    {
        t_dictionary* d = nullptr;
        dictobj_dictionaryfromstring(&d, json, 1, nullptr);
        return d;
    }

    t_object* add(const char* attributes = "@kivclass newobj @text test.specimen")
    {
        return static_cast<t_object*>(newobject_sprintf(patcher, "%s", attributes));
    }

    // The view has no drawer to show the inspector in.
    t_inspector* inspect(std::vector<t_object*> boxes)
    {
        select(boxes);
        controller = jinspector_inspect(view, boxes, true);
        as_view(jinspector_show(controller))->make_visible();
        return controller->inspector;
    }
    void select(std::vector<t_object*> boxes)
    {
        AtomList atoms(int32_t(boxes.size()), boxes.data());
        object_attr_setvalueof(view, sym::selectedboxes, atoms.size(), atoms.data());
        settle();
    }

    t_attreditor* row(const char* name) { return controller->inspector->row_named(gensym(name)); }
    void change(const char* name, const char* value) { controller->inspector->change(row(name), atoms_parsetext(value)); }
    std::string cell(t_symbol* column, const char* name)
    {
        char text[256] = "";
        object_method(controller->inspector, sym::getcelltext, column, row(name), text, int32_t(sizeof text));
        return text;
    }

    // Puts a text into the row's field as an editor does, and returns what the field then shows.
    std::string type(const char* name, const char* text)
    {
        auto* dv = controller->inspector->dataview();
        controller->inspector->searchtext = gensym(name);
        controller->inspector->select_category(inspector_view_name(VIEW_ALL));
        int index = 0;
        auto* section = dv->section_of(row(name), &index);
        auto* cell = dv->components.at(0)->cellComponent({ index, dv->column(sym::value)->id, section, 0 });
        for (auto* part : cell->getChildren())
            if (auto* label = dynamic_cast<juce::Label*>(part)) {
                label->setText(juce::String::fromUTF8(text), juce::sendNotificationSync);
                return label->getText().toStdString();
            }
        return "no field";
    }

    // Runs the command on the row, if it is enabled.
    bool run(const char* command, const char* name = nullptr)
    {
        if (name) {
            controller->choose_tab(VIEW_ALL);
            jdataview_selectcell(controller->inspector->dataview(), sym::name, row(name));
        }
        bool is_enabled = object_commandenabled(controller, gensym(command));
        t_atom answer;
        object_method_typed(controller->window.view(), gensym(command), 0, nullptr, &answer);
        settle();
        return is_enabled;
    }

    t_jpatcher* patcher;
    t_object* view;
    t_inspectorcontroller* controller = nullptr;
};

TEST_F(Inspector, ViewsFilterGroupAndOrderTheRows)
{
    auto* x = inspect({ add() });
    auto shown = [&](const char* category, const char* search = "") {
        x->searchtext = gensym(search);
        x->select_category(gensym(category));
        return shown_in(x);
    };
    EXPECT_EQ(shown("Ordered"), "Ordered: d a b c e; ");
    EXPECT_EQ(shown("Basic"), "Name: varname; test.specimen: gain mode; ");
    EXPECT_EQ(shown("All ▼", "BGC"), "Paint: bgcolor; ");
    EXPECT_EQ(shown("All ▼", "loud"), "test.specimen: gain; ");
    EXPECT_EQ(shown("All ▼", "secret"), "");
    EXPECT_EQ(shown("Common", "hid"), "Appearance: hidden; ");
    EXPECT_EQ(shown("Common", "varname"), "");
    EXPECT_EQ(shown("Color", "gcolor"), "Paint: bgcolor fgcolor; ");
    EXPECT_STREQ(patcher->title->name, "");
    EXPECT_STREQ(controller->window->title->name, "test.specimen inspector");

    inspect({ add(), add("@kivclass toggle") });
    EXPECT_TRUE(row("hidden"));
    EXPECT_FALSE(row("gain"));
    EXPECT_STREQ(controller->window->title->name, "multiple objects inspector");
}

TEST_F(Inspector, AChangeOfSeveralObjectsIsOneStepToUndo)
{
    std::vector boxes { add(), add(), add() };
    inspect(boxes);
    auto values = [&](const char* name) {
        std::string text;
        for (auto* b : boxes)
            text += atoms_text(attribute_value(b, gensym(name))) + " ";
        return text;
    };
    change("mode", "2");
    change("hidden", "1");
    EXPECT_EQ(values("mode") + values("hidden"), "2 2 2 1 1 1 ");
    EXPECT_STREQ(controller_of(patcher)->undo_name(), "Attribute Change");
    EXPECT_FALSE(run("revert", "mode"));
    EXPECT_TRUE(run("undo"));
    EXPECT_EQ(values("mode") + values("hidden"), "2 2 2 0 0 0 ");
    EXPECT_TRUE(run("undo"));
    EXPECT_EQ(values("mode"), "0 0 0 ");
    EXPECT_FALSE(run("undo"));
}

TEST_F(Inspector, TextArrivesAsTyped)
{
    struct {
        const char *box, *attribute, *typed;
        bool is_list = false;
    } cases[] = {
        { "@kivclass textbutton", "text", "1" },
        { "@kivclass textbutton", "text", "hit me" },
        { "@kivclass textbutton", "text", "$5 off, \"now\"" },
        { "@kivclass searchentry", "emptytext", "Find a sound" },
        { "@kivclass fpic", "pic", "my picture.png" },
        { "@kivclass toggle", "hint", "it's 2; or 3" },
        { "@kivclass toggle", "varname", "12" },
        { "@kivclass toggle", "patching_rect", "10. 20. 30. 40.", true },
    };
    for (auto& c : cases) {
        auto* box = add(c.box);
        inspect({ box });
        EXPECT_EQ(type(c.attribute, c.typed), c.typed);
        auto value = attribute_value(box, gensym(c.attribute));
        if (c.is_list)
            EXPECT_EQ(value.size(), 4u);
        else
            EXPECT_STREQ(value.size() == 1 ? atom_getsym(&value[0])->name : "", c.typed);
    }

    inspect({ add("@kivclass markup @text \"<b>loud</b>\"") });
    EXPECT_EQ(cell(sym::value, "text"), "<b>loud</b>");
}

TEST_F(Inspector, NoWordTakesThePlaceOfANumber)
{
    constexpr struct {
        const char *typed, *rect, *size;
    } cases[] = {
        { "64.0", "64. 20. 80. 40.", "64." },
        { "33,3", "33.3 20. 80. 40.", "33.3" },
        { "10 abc", "10. 20. 80. 40.", "12." },
        { "abc", "10. 20. 80. 40.", "12." },
        { "-", "10. 20. 80. 40.", "12." },
        { "", "10. 20. 80. 40.", "12." },
        { "14 PT", "10. 20. 80. 40.", "14." },
    };
    for (auto& c : cases) {
        inspect({ add("@kivclass toggle @patching_rect 10. 20. 80. 40. @fontsize 12.") });
        EXPECT_EQ(type("patching_rect", c.typed), c.rect) << c.typed;
        inspect({ add("@kivclass comment @fontsize 12.") });
        EXPECT_EQ(type("fontsize", c.typed), c.size) << c.typed;
    }

    {
        kiv::Class<Timed> c("test.timed");
        class_time_addattr(c.get(), "interval", "Interval", 0);
    }
    inspect({ add("@kivclass newobj @text test.timed") });
    for (auto [typed, shown] : { std::pair("250", "250."), { "1,25", "1.25" }, { "12abc", "1.25" }, { "9n", "1.25" },
             { "", "1.25" }, { "300 ms", "300." }, { "0.5s", "500." }, { "0:0:1", "1000." }, { "1 2 x", "1000." } })
        EXPECT_EQ(type("interval", typed), shown) << typed;

    auto* message = add("@kivclass message @text hello @patching_rect 10. 20. 80. 22.");
    inspect({ message });
    auto before = type("patching_rect", "10. 20. 80. 22.");
    auto* dv = controller->inspector->dataview();
    change("fontsize", "33");
    settle();
    auto& table = *dv->components.at(0);
    int index = 0;
    auto* section = dv->section_of(row("patching_rect"), &index);
    auto* shown = table.cellComponent({ index, dv->column(sym::value)->id, section, 0 });
    auto* label = dynamic_cast<juce::Label*>(shown->getChildComponent(0));
    ASSERT_TRUE(label);
    EXPECT_EQ(label->getText().toStdString(), cell(sym::value, "patching_rect"));
    EXPECT_NE(label->getText().toStdString(), before);
}

TEST_F(Inspector, RowsGoBackToEarlierValues)
{
    inspect({ add() });
    EXPECT_FALSE(run("revert", "gain"));
    change("gain", "0.25");
    EXPECT_TRUE(run("freeze", "gain"));
    EXPECT_EQ(cell(sym::name, "gain"), "Loudness {0.25}");
    EXPECT_FALSE(run("setfrozen", "gain"));
    EXPECT_TRUE(run("revert", "gain"));
    EXPECT_EQ(cell(sym::value, "gain"), "0.5");
    EXPECT_TRUE(run("setfrozen", "gain"));
    EXPECT_EQ(cell(sym::value, "gain"), "0.25");
    EXPECT_TRUE(run("unfreeze", "gain"));
    EXPECT_EQ(cell(sym::name, "gain"), "Loudness");

    change("hidden", "1");
    EXPECT_TRUE(run("setdefault", "hidden"));
    EXPECT_EQ(cell(sym::value, "hidden"), "0");

    EXPECT_TRUE(run("copy", "bgcolor"));
    EXPECT_TRUE(run("paste", "fgcolor"));
    EXPECT_EQ(cell(sym::value, "fgcolor"), "1. 0. 0. 1.");
    run("undo");
    EXPECT_EQ(cell(sym::value, "fgcolor"), "0. 0. 0. 1.");
}

TEST_F(Inspector, InstanceAttributesNeverReplaceOthers)
{
    auto* box = add();
    inspect({ box });
    run("addattr");
    EXPECT_EQ(cell(sym::value, "untitled_attr_1"), "");
    change("untitled_attr_1", "kept");
    inspect({});
    inspect({ box });
    run("addattr");
    ASSERT_TRUE(row("untitled_attr_2"));
    EXPECT_EQ(cell(sym::value, "untitled_attr_1"), "kept");

    rename_instance_attribute(row("untitled_attr_1"), gensym("gain"));
    EXPECT_EQ(posted(), std::vector<std::string> { "inspector: there is an attribute gain already" });
    rename_instance_attribute(row("untitled_attr_1"), gensym("note"));
    settle();
    EXPECT_EQ(cell(sym::value, "note"), "kept");
    EXPECT_FALSE(row("untitled_attr_1") || object_attr_get(box, gensym("untitled_attr_1")));
    EXPECT_FALSE(run("removeattr", "hidden"));
    EXPECT_TRUE(run("removeattr", "note"));
    EXPECT_FALSE(row("note") || object_attr_get(box, gensym("note")));
}

TEST_F(Inspector, AnInstanceAttributeFromADocumentIsShownAndChanged)
{
    auto* d = parsed(R"({"box": {"kivclass": "toggle", "instance_attributes": {"note": [1, 2]}}})");
    inspect({ static_cast<t_object*>(newobject_fromdictionary(patcher, d)) });
    object_free(d);
    ASSERT_TRUE(row("note"));
    EXPECT_EQ(cell(sym::value, "note"), "1 2");
    change("note", "3 4 5");
    EXPECT_EQ(cell(sym::value, "note"), "3 4 5");
    EXPECT_TRUE(run("undo"));
    EXPECT_EQ(cell(sym::value, "note"), "1 2");
    EXPECT_TRUE(run("removeattr", "note"));
    EXPECT_FALSE(row("note"));
}

TEST_F(Inspector, OnlyTheFontSizesThatAnOldDocumentBringsAreConverted)
{
    object_free(patcher);
    auto* d = parsed(R"({"locked": 0, "boxes": [{"box": {"kivclass": "comment", "text": "old", "fontsize": 9}}]})");
    t_atom document = as_atom(reinterpret_cast<t_object*>(d));
    patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 1, &document));
    object_free(d);
    view = new_view(patcher);
    auto* box = patcher->boxes().at(0);
    double loaded = box->fontsize;
    EXPECT_GT(loaded, 9.5);

    inspect({ box });
    change("fontsize", "20");
    EXPECT_EQ(box->fontsize, 20);
    EXPECT_TRUE(run("undo"));
    EXPECT_FLOAT_EQ(box->fontsize, loaded);
    t_atom original = as_atom(static_cast<t_object*>(box));
    controller_of(patcher)->duplicate(sym::duplicate, { &original, 1 });
    EXPECT_FLOAT_EQ(patcher->boxes().at(1)->fontsize, loaded);
}

TEST_F(Inspector, ADroppedRowMakesABoxThoughItsInspectorGoesMeanwhile)
{
    auto* slider = add("@kivclass slider");
    for (auto* target : { slider, static_cast<t_object*>(patcher) }) {
        inspect({ slider });
        auto* drag = jdrag_new();
        jdrag_additem(drag, row("range"));
        ASSERT_TRUE(object_method(target, sym::acceptsdrag, drag, view));
        jdrag_performdrop(view, 200, 300, drag, target);
        object_free(drag);
        settle();
    }
    ASSERT_EQ(patcher->box_count(), 3);
    EXPECT_EQ(object_classname(patcher->boxes()[1]), sym::attrui);
    EXPECT_EQ(patcher->lines().size(), 1u);
    EXPECT_EQ(box_text(patcher->boxes()[2]), "range $1");
    EXPECT_EQ(patcher->boxes()[2]->patching_rect.y, 300);
    EXPECT_EQ(posted(), std::vector<std::string> {});
}

TEST_F(Inspector, FollowsTheSelectionBetweenGesturesAndOutlivesItsObjects)
{
    auto *first = add(), *second = add();
    inspect({ first });
    object_notify(view, sym::startdrag, nullptr);
    select({ first, second });
    EXPECT_EQ(controller->inspected().size(), 1u);
    object_notify(view, sym::enddrag, nullptr);
    EXPECT_EQ(controller->inspected().size(), 2u);

    Transaction(controller_of(patcher), "records nothing").end();
    select({ second });
    EXPECT_EQ(controller->inspected(), std::vector { second });

    controller->inspector->begin_change(row("gain"));
    object_free(second);
    settle();
    EXPECT_TRUE(controller->inspected().empty());
    object_free(view);
    EXPECT_FALSE(is_object(controller));
    EXPECT_FALSE(controller_of(patcher)->is_editing());
}

TEST_F(Inspector, ABurstFromAnotherThreadIsOneRedrawAndEntersRecent)
{
    struct Counter : kiv::Object {
        void notify(t_symbol*, t_symbol* message) { redraws += message == sym::onecellchanged; }
        int redraws = 0;
    };
    if (!kiv::class_of<Counter>)
        kiv::Class<Counter>("test.redrawcounter", sym::nobox).raw<&Counter::notify>("notify");
    auto* box = add();
    auto* x = inspect({ box });
    controller->choose_tab(VIEW_ALL);
    auto* counter = kiv::make<Counter>();
    object_attach_byptr_register(counter, x->dv, sym::nobox);
    std::thread([&] {
        for (int i = 0; i < 10000; ++i)
            object_attr_setlong(object_of(as_box(box)), gensym("e"), i);
    }).join();
    EXPECT_EQ(counter->redraws, 0);
    settle();
    EXPECT_EQ(counter->redraws, 1);
    object_free(counter);
    controller->choose_tab(VIEW_RECENT);
    EXPECT_NE(shown_in(x).find("Ordered: e;"), std::string::npos);
}

TEST_F(Inspector, RecentListsKeepTheLatestAndPassOverDamage)
{
    FileTree files;
    files.write(
        "inspector_recent.kivpref", R"({"jboxattr": ["b1", "b2", 7, "b3", "b4", "b5"], "odd": {"a": 1}, "dial": ["size"]})");
    read_recent_attributes(files.path(""));
    EXPECT_TRUE(is_recent_attribute(nullptr, gensym("b4")) && is_recent_attribute(gensym("dial"), sym::size));
    EXPECT_FALSE(is_recent_attribute(nullptr, gensym("b5")));
    add_recent_attribute(nullptr, gensym("newest"));
    write_recent_attributes(files.path(""));
    auto written = files.read("inspector_recent.kivpref");
    EXPECT_LT(written.find("newest"), written.find("b1"));
    EXPECT_EQ(written.find("b4"), written.npos);
}

TEST_F(Inspector, ParameterRowsComeAndGoWithTheirSwitch)
{
    auto* x = inspect({ add("@kivclass slider") });
    controller->choose_tab(VIEW_ALL);
    for (bool is_on : { true, false }) {
        change("parameter_enable", is_on ? "1" : "0");
        settle();
        EXPECT_EQ(shown_in(x).find("_parameter_longname") != std::string::npos, is_on);
        EXPECT_NE(shown_in(x).find(" parameter_enable"), std::string::npos);
        EXPECT_EQ(x->dataview()->sections[0]->rows.count(), 0);
    }
}

TEST_F(Inspector, ADocumentCannotNameAddresses)
{
    for (auto* inspectees : { "", "@inspectees 4096", "@inspectees word" })
        EXPECT_NE(object_class(add((std::string("@kivclass inspector ") + inspectees).c_str())), kiv::class_of<t_inspector>);
}

TEST_F(Inspector, AnObjectHasOneWindowThatGoesWithIt)
{
    auto* x = kiv::make<Specimen>();
    auto* single = static_cast<t_singleinspector*>(object_new(sym::nobox, sym::singleinspector, x));
    ASSERT_TRUE(single && single->inspector);
    EXPECT_EQ(object_new(sym::nobox, sym::singleinspector, x), single);
    single->choose_tab(gensym("no such tab"));
    EXPECT_EQ(shown_in(single->inspector), "Ordered: a b; Paint: bgcolor; test.specimen: gain mode; ");
    single->inspector->change(single->inspector->row_named(gensym("mode")), atoms_parsetext("1"));
    EXPECT_EQ(x->mode, 1);

    as_view(single->window.view())->close();
    EXPECT_FALSE(is_object(single));
    single = static_cast<t_singleinspector*>(object_new(sym::nobox, sym::singleinspector, x));
    t_jpatcher* window = single->window;
    object_free(x);
    EXPECT_FALSE(is_object(single) || is_object(window));
}

}
