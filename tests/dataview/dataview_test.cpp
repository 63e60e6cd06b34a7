// Data views: the model, and what its components show and answer, drawn into images and clicked without a display.
#include <gtest/gtest.h>
#include <kiv/dictionary.h>

#include <functional>
#include <set>
#include <thread>

#include "core/atoms/atom.h"
#include "dataview/table/cells.h"
#include "dataview/table/component.h"
#include "graphics/drawing/display.h"
#include "support/support.h"

namespace {

// A client whose rows are numbers: "word" shows them as words, "number" as their square, "on" whether they are even.
class Client : public kiv::Object {
public:
    static void set_up()
    {
        kiv::Class<Client>("test.client", sym::nobox)
            .raw<&Client::getcelltext>("getcelltext")
            .raw<&Client::getcellvalue>("getcellvalue")
            .raw<&Client::getrowcolor>("getrowcolor")
            .raw<&Client::selected>("selected")
            .raw<&Client::doubleclick>("doubleclick")
            .raw<&Client::setvalue>("setvalue")
            .raw<&Client::begin>("begin")
            .raw<&Client::end>("end")
            .raw<&Client::cellkind>("cellkind")
            .raw<&Client::draggedkind>("draggedkind")
            .raw<&Client::getcelleditable>("getcelleditable")
            .raw<&Client::notify>("notify")
            .raw<is_greater>("backwards");
    }

    static bool is_greater(t_word a, t_word b) { return a > b; }

    void getcelltext(t_symbol* column, t_word row, char* text, int32_t size)
    {
        static const char* const words[] = { "", "Zebra", "apple", "Banana", "", "cherry" };
        std::snprintf(text, size_t(size), "%s", column == gensym("word") ? words[row % 6] : "");
    }
    void getcellvalue(t_symbol* column, t_word row, int32_t* count, t_atom* value)
    {
        *count = 1;
        *value = column == gensym("on") ? as_atom(int32_t(row % 2 == 0)) : as_atom(double(row * row));
    }
    void getrowcolor(t_word row, int32_t, t_jrgba* color)
    {
        if (row == 2)
            *color = { 1, 0, 0, 1 };
    }
    void selected(t_symbol* column, t_word row) { say("selected", column, row); }
    void doubleclick(t_symbol* column, t_word row) { say("doubleclick", column, row); }
    void setvalue(t_symbol* column, t_word row, int32_t, t_atom* value)
    {
        say("set", column, row);
        heard += '=' + std::to_string(atom_getlong(value)) + ' ';
        if (when_set)
            when_set();
    }
    void begin(t_symbol*, t_word) { heard += "begin "; }
    void end(t_symbol*, t_word) { heard += "end "; }
    void cellkind(t_symbol*, t_word, int32_t* kind, int32_t*) { *kind = 1; }
    void draggedkind(t_symbol*, t_word, int32_t* kind, int32_t* flags)
    {
        *kind = CELL_LABEL;
        *flags = LABEL_DRAGS_INT;
    }
    int32_t getcelleditable(t_symbol*, t_word row) { return row != 2; }
    void notify(t_symbol*, t_symbol* message, t_object*, void*) { notifications.insert(message->name); }

    void say(const char* what, t_symbol* column, t_word row)
    {
        heard += std::string(what) + ' ' + column->name + ' ' + std::to_string(row) + ' ';
    }
    std::string hear() { return std::exchange(heard, {}); }

    std::string heard;
    std::function<void()> when_set;
    std::multiset<std::string> notifications;
};

void* row(t_word id) { return reinterpret_cast<void*>(id); }

class DataView : public testing::Test {
protected:
    DataView()
    {
        start_core();
        display_init();
        if (!kiv::class_of<Client>)
            Client::set_up();
        client = kiv::make<Client>();
        dv = jdataview_new();
        jdataview_setclient(dv, client);
        word = jdataview_addcolumn(dv, gensym("word"), nullptr);
        number = jdataview_addcolumn(dv, gensym("number"), nullptr);
        jcolumn_setnumeric(number, 1);
        for (t_word id : { 1, 2, 3, 5 })
            jdataview_addrow(dv, row(id));
    }
    ~DataView() override
    {
        object_free(dv);
        object_free(client);
    }

    std::string rows()
    {
        std::string text;
        for (auto& section : dv->sections)
            for (auto* id : section->rows.ids())
                text += std::to_string(t_word(id));
        return text;
    }

    DataViewComponent& show()
    {
        jdataview_patchervis(dv, nullptr, nullptr);
        component.reset(dv->components.back());
        component->setBounds(0, 0, 200, 120);
        component->setVisible(true);
        return *component;
    }

    juce::Colour pixel(int x, int y) { return component->createComponentSnapshot(component->getLocalBounds()).getPixelAt(x, y); }

    void click(int x, int y, int count = 1)
    {
        auto* target = component->getComponentAt(x, y);
        auto position = target->getLocalPoint(component.get(), juce::Point(x, y)).toFloat();
        auto now = juce::Time::getCurrentTime();
        juce::MouseEvent e(juce::Desktop::getInstance().getMainMouseSource(), position, juce::ModifierKeys::leftButtonModifier, 1,
            0, 0, 0, 0, target, target, now, position, now, count, false);
        bool is_label = dynamic_cast<juce::Label*>(target);      // its cell listens
        for (auto* c : { target, is_label ? target->getParentComponent() : nullptr }) {
            if (c)
                c->mouseDown(e);
            if (c && count == 2)
                c->mouseDoubleClick(e);
        }
    }

    Client* client;
    t_jdataview* dv;
    t_jcolumn *word, *number;
    std::unique_ptr<DataViewComponent> component;
};

TEST_F(DataView, SortsBySectionAndKind)
{
    auto* section = jdataview_addsection(dv, gensym("more"), nullptr, true);
    jdataview_section_addrow(dv, section, row(9));
    jdataview_section_addrow(dv, section, row(8));
    jdataview_sort(dv, gensym("number"), 1);
    EXPECT_EQ("123589", rows());
    jdataview_sort(dv, gensym("number"), 0);
    EXPECT_EQ("532198", rows());
    jdataview_sort(dv, gensym("word"), 1);
    EXPECT_EQ("235189", rows());
    jdataview_sort(dv, gensym("unknown"), 0);
    jcolumn_setcustomsort(number, gensym("backwards"));
    jdataview_sort(dv, gensym("number"), 1);
    EXPECT_EQ("532198", rows());
    jcolumn_setsortable(number, 0);
    jcolumn_setcustomsort(number, nullptr);
    jdataview_sort(dv, gensym("number"), 1);
    EXPECT_EQ("532198", rows());
}

TEST_F(DataView, KeepsEachRowOnceAndItsPlace)
{
    jdataview_addrow(dv, row(2));
    std::vector<void*> gone { row(2), row(77), row(5) };
    jdataview_deleterows(dv, 3, gone.data());
    EXPECT_EQ("13", rows());
    jdataview_addrow(dv, row(2));
    EXPECT_EQ("132", rows());
    EXPECT_EQ(2, jdataview_row2id(dv, row(2), nullptr));
    jdataview_addsection(dv, gensym("more"), nullptr, false);
    jdataview_clear(dv);
    EXPECT_EQ(1u, dv->sections.size());
    EXPECT_EQ(0, jdataview_getnumrows(dv));
}

TEST_F(DataView, TakesRowsFromOtherThreadsWhileItIsRead)
{
    std::thread adder([&] {
        for (t_word id = 100; id < 5000; ++id)
            jdataview_addrow(dv, row(id));
    });
    int found = 0;
    while (found < 4904)
        found = jdataview_getnumrows(dv) + (dv->section_of(row(4999)) != nullptr) - 1;
    adder.join();
    EXPECT_EQ(4904, jdataview_getnumrows(dv));
}

TEST_F(DataView, WritesVisibleCellsAsText)
{
    std::vector<void*> ids { row(1), row(4), row(3) };
    EXPECT_EQ("Zebra\r\nBanana\r\n", jdataview_rowstotext(dv, ids));
    jcolumn_setvisible(word, 0);
    EXPECT_EQ("", jdataview_rowstotext(dv, ids));
}

TEST_F(DataView, FindsRowsByTypedLetters)
{
    dv->searchcolumn = word;
    for (auto [typed, id] : { std::pair("b", 3), std::pair("m", 1), std::pair("a", 2), std::pair("ch", 5), std::pair("zz", 1) }) {
        jdataview_typeahead(dv, "");
        jdataview_typeahead(dv, typed);
        EXPECT_EQ("selected word " + std::to_string(id) + ' ', client->hear()) << typed;
    }
}

TEST_F(DataView, PaintsRowsInTheClientsColours)
{
    show();
    EXPECT_EQ(juce::Colours::white, pixel(190, 22 + 9));
    EXPECT_EQ(juce::Colours::red, pixel(190, 22 + 18 + 9));
    auto odd = juce::Colour::fromFloatRGBA(0.95f, 0.95f, 0.95f, 1);
    EXPECT_EQ(odd, pixel(190, 22 + 3 * 18 + 9));
    EXPECT_EQ(juce::Colours::white, pixel(190, 22 + 4 * 18 + 9)) << "the bands go on below the last row";
    jdataview_setselectcolor(dv, { 0, 0, 1, 1 });
    jdataview_selectcell(dv, gensym("word"), row(1));
    EXPECT_EQ(juce::Colours::blue, pixel(190, 22 + 9));
}

TEST_F(DataView, TellsTheClientOfClicks)
{
    show();
    click(10, 22 + 18 + 9);
    EXPECT_EQ("selected word 2 ", client->hear());
    EXPECT_EQ(std::vector<void*> { row(2) }, jdataview_getselectedrows(dv));
    click(60, 22 + 9, 2);
    EXPECT_EQ("selected number 1 doubleclick number 1 ", client->hear());
    jdataview_deleteselectedrows(dv);
    EXPECT_EQ("235", rows());
    EXPECT_TRUE(jdataview_getselectedrows(dv).empty());
}

TEST_F(DataView, TurnsCheckBoxesOnce)
{
    auto* on = jdataview_addcolumn(dv, gensym("on"), gensym("word"));
    jcolumn_setvaluemsg(on, gensym("setvalue"), gensym("begin"), gensym("end"));
    jcolumn_setrowcomponentmsg(on, gensym("cellkind"));
    show();
    auto* toggle = dynamic_cast<juce::ToggleButton*>(component->getComponentAt(20, 22 + 18 + 9));
    ASSERT_TRUE(toggle);
    EXPECT_TRUE(toggle->getToggleState());
    toggle->setToggleState(false, juce::sendNotificationSync);
    EXPECT_EQ("begin set on 2 =0 end selected on 2 ", client->hear());
}

TEST_F(DataView, EndsTheDragOfANumberThatIsScrolledAway)
{
    jcolumn_setvaluemsg(number, gensym("setvalue"), gensym("begin"), gensym("end"));
    jcolumn_setrowcomponentmsg(number, gensym("draggedkind"));
    for (t_word id = 10; id < 100; ++id)
        jdataview_addrow(dv, row(id));
    show();
    auto* label = component->getComponentAt(60, 22 + 9);
    auto now = juce::Time::getCurrentTime();
    label->getParentComponent()->mouseDown({ juce::Desktop::getInstance().getMainMouseSource(), {},
        juce::ModifierKeys::leftButtonModifier, 1, 0, 0, 0, 0, label, label, now, {}, now, 1, false });
    EXPECT_EQ("selected number 1 begin ", client->hear());
    jdataview_showrow(dv, row(99));
    EXPECT_EQ("end ", client->hear());
}

// The pointer of a dragged number is hidden and kept within the window, also when the number goes.
using DisplayedDataView = DataView;
TEST_F(DisplayedDataView, LetsGoOfANumberWhoseMessageDeletesItsRow)
{
    jcolumn_setvaluemsg(number, gensym("setvalue"), gensym("begin"), gensym("end"));
    jcolumn_setrowcomponentmsg(number, gensym("draggedkind"));
    client->when_set = [&] { jdataview_deleterow(dv, row(1)); };
    show().addToDesktop(0);
    int64_t time = 1000;
    auto point_at = [&](float y, int buttons) {
        component->getPeer()->handleMouseEvent(
            juce::MouseInputSource::InputSourceType::mouse, { 60, y }, juce::ModifierKeys(buttons), 0, 0, ++time);
    };
    point_at(31, 0);
    for (float y : { 31, 21, 11 })
        point_at(y, juce::ModifierKeys::leftButtonModifier);
    point_at(11, 0);
    EXPECT_EQ("selected number 1 begin set number 1 =11 end ", client->hear());
    EXPECT_EQ("235", rows());
}

TEST_F(DataView, EditsOnlyWhatTheClientAllows)
{
    jcolumn_setrowcomponentmsg(number, gensym("draggedkind"));
    show();
    auto is_edited = [&](t_word id) {
        click(60, 22 + 18 * int(id) - 9, 2);
        return bool(dynamic_cast<juce::TextEditor*>(component->getComponentAt(60, 22 + 18 * int(id) - 9)));
    };
    EXPECT_FALSE(is_edited(2));
    EXPECT_TRUE(is_edited(1));
}

TEST_F(DataView, FollowsItsColumnsInEveryView)
{
    show();
    auto& header = component->list().getHeader();
    auto* first = jdataview_addcolumn_hidden(dv, gensym("first"), gensym("word"));
    jcolumn_setlabel(first, gensym("First"));
    EXPECT_EQ(2, header.getNumColumns(true));
    EXPECT_EQ(first, jdataview_getnthcolumn(dv, 0));
    object_method(dv, gensym("showhidden"));
    EXPECT_EQ(3, header.getNumColumns(true));
    EXPECT_EQ("First", header.getColumnName(first->id));

    jcolumn_setmaxwidth(number, 1000);
    jdataview_setautosizerightcolumn(dv, 1);
    component->setSize(400, 120);
    auto width = header.getTotalWidth();
    EXPECT_EQ(component->list().getVisibleContentWidth() - 1, width);
    for (t_word id = 10; id < 30; ++id)
        jdataview_addrow(dv, row(id));
    EXPECT_EQ(component->list().getVisibleContentWidth() - 1, header.getTotalWidth());
    EXPECT_LT(header.getTotalWidth(), width) << "a scroll bar has come";

    jcolumn_setwidth(word, 77);
    jcolumn_setvisible(first, 0);
    t_dictionary* widths = nullptr;
    jdataview_savecolumnwidths(dv, &widths);
    jcolumn_setwidth(word, 60);
    jcolumn_setvisible(first, 1);
    jdataview_restorecolumnwidths(dv, widths);
    EXPECT_EQ(77, header.getColumnWidth(word->id));
    EXPECT_FALSE(header.isColumnVisible(first->id));
    object_free(widths);

    jdataview_deletecolumn(dv, number);
    EXPECT_EQ(2, header.getNumColumns(false));
}

TEST_F(DataView, KeepsTheSameRowsSelectedWhereverTheyMove)
{
    auto& list = show().list();
    auto selected = [&] {
        std::string text;
        for (auto* id : jdataview_getselectedrows(dv, nullptr))
            text += std::to_string(t_word(id));
        return text;
    };
    jdataview_setcanselect(dv);
    list.selectRow(1);
    list.selectRow(3, false, false);
    EXPECT_EQ("25", selected());
    jdataview_sort(dv, gensym("word"), 1);
    EXPECT_EQ("25", selected());
    component->sortOrderChanged(number->id, false);
    EXPECT_EQ("5321", rows());
    EXPECT_EQ("52", selected());
    jdataview_deleterow(dv, row(5));
    EXPECT_EQ("2", selected());
    auto* above = jdataview_addsection(dv, gensym("above"), nullptr, true);
    std::rotate(dv->sections.begin(), dv->sections.end() - 1, dv->sections.end());
    jdataview_section_addrow(dv, above, row(7));
    EXPECT_EQ("2", selected());
    jdataview_section_deleterow(dv, dv->sections[1].get(), row(2));
    EXPECT_EQ("1", selected()) << "the next takes the place of a row that is gone";
}

TEST_F(DataView, PassesOnWhatItsComponentsHear)
{
    show();
    object_attach_byptr_register(client, dv, sym::nobox);
    object_method(dv, gensym("notifycomponents"), gensym("whatever"), nullptr);
    EXPECT_EQ("DataViewComponent::handleNotification: unknown notification [whatever]", posted().at(0));
    EXPECT_EQ(1u, client->notifications.count("whatever"));
    object_detach_byptr(client, dv);
}

TEST_F(DataView, TakesLittleMemoryForAHugeBox)
{
    show().setSize(200, 1000000);
    std::function<int(juce::Component&)> count = [&](juce::Component& c) {
        int sum = 1;
        for (auto* child : c.getChildren())
            sum += count(*child);
        return sum;
    };
    EXPECT_LT(count(*component), 20000);
}

TEST_F(DataView, MayGoBeforeItsComponents)
{
    show();
    pixel(0, 0);
    object_free(dv);
    component->setSize(100, 100);
    pixel(0, 0);
    EXPECT_EQ(0, component->list().countRows());
    dv = jdataview_new();
}

}
