// The list with sections: its rows, and what clicks and keys do to them.
#include <gtest/gtest.h>

#include "graphics/drawing/display.h"
#include "support/support.h"
#include "ui/lists/hierarchical_list.h"

namespace {

struct Shelf {
    int items;
    bool has_header, is_open, shows_all = false;
};

struct Shelves : HierarchicalListBoxModel {
    static Shelf& shelf(Section section) { return *static_cast<Shelf*>(section); }

    int getNumSections() override { return int(shelves.size()); }
    Section getSection(int index) override { return &shelves[size_t(index)]; }
    int getNumItems(Section s) override { return shelf(s).items; }
    bool sectionHasHeader(Section s) override { return shelf(s).has_header; }
    bool isSectionOpen(Section s) override { return shelf(s).is_open; }
    void setSectionOpen(Section s, bool is_open) override { shelf(s).is_open = is_open; }
    bool showsAllItems(Section s) override { return shelf(s).shows_all; }
    void setShowAll(Section s, bool shows_all) override { shelf(s).shows_all = shows_all; }
    bool wrapsSelection() override { return wraps; }
    bool deselectsAtEnds() override { return deselects; }
    void selectionRanOffEnd() override { log += "off "; }
    void itemClicked(Section, int index, const juce::MouseEvent&) override { log += "clicked " + std::to_string(index); }
    juce::String getDragSourceDescription(Section s, const juce::SparseSet<int>& indexes) override
    {
        return juce::String(shelf(s).items) + ":" + juce::String(indexes[0]) + "+" + juce::String(indexes.size());
    }

    // Rows: a header and 20 of 25 items; a closed header; nothing; a header and two items.
    std::vector<Shelf> shelves { { 25, true, true }, { 3, true, false }, { 4, false, false }, { 2, true, true } };
    bool wraps = true, deselects = false;
    std::string log;
};

class HierarchicalList : public testing::Test {
protected:
    HierarchicalList()
    {
        start_core();
        display_init();
        list = std::make_unique<HierarchicalListBox>(model);
        list->setSize(300, 100);
        list->setVisible(true);
    }

    void click(int row, int x)
    {
        juce::Point<float> place(float(x), 5);
        juce::MouseEvent e(juce::Desktop::getInstance().getMainMouseSource(), place, {}, 0, 0, 0, 0, 0, list.get(), list.get(),
            {}, place, {}, 1, false);
        list->getModel()->listBoxItemClicked(row, e);
    }

    bool paints_show_more()
    {
        auto header = list->createComponentSnapshot({ 220, 0, 60, 20 });
        for (int x = 0; x < header.getWidth(); ++x)
            if (header.getPixelAt(x, 10) != juce::Colour(211, 211, 211))
                return true;
        return false;
    }

    Shelves model;
    std::unique_ptr<HierarchicalListBox> list;
};

TEST_F(HierarchicalList, ClicksOnHeadersOpenSectionsAndShowAllItems)
{
    EXPECT_EQ(25, list->countRows());
    EXPECT_TRUE(paints_show_more());
    const struct {
        int row, x, rows_after;
    } clicks[] = { { 21, 100, 25 }, { 21, 10, 28 }, { 0, 100, 33 }, { 0, 18, 28 }, { 0, 17, 8 } };
    for (auto& c : clicks) {
        click(c.row, c.x);
        EXPECT_EQ(c.rows_after, list->getModel()->getNumRows()) << c.row << " at " << c.x;
    }
    EXPECT_FALSE(model.shelves[1].shows_all) << "it has no hidden items";
    EXPECT_FALSE(paints_show_more());
    click(7, 10);
    EXPECT_EQ("clicked 1", model.log);
}

TEST_F(HierarchicalList, ArrowKeysSkipHeadersAndEndAsTheModelSays)
{
    const int up = juce::KeyPress::upKey, down = juce::KeyPress::downKey;
    const struct {
        bool wraps, deselects;
        int from, key, to;
        const char* log;
    } moves[] = {
        { true, false, 20, down, 23, "" },
        { true, false, 23, up, 20, "" },
        { true, false, 24, down, 1, "" },
        { true, false, 1, up, 24, "" },
        { true, false, -1, down, 1, "" },
        { true, true, -1, up, 24, "" },
        { true, true, 24, down, -1, "off " },
        { true, true, 1, up, -1, "off " },
        { false, true, 24, down, 24, "" },
        { false, false, -1, up, -1, "" },
    };
    for (auto& move : moves) {
        model.wraps = move.wraps;
        model.deselects = move.deselects;
        model.log.clear();
        list->deselectAllRows();
        list->selectRow(move.from);
        EXPECT_TRUE(list->keyPressed(juce::KeyPress(move.key)));
        EXPECT_EQ(move.to, list->getLastRowSelected()) << "case " << &move - moves;
        EXPECT_EQ(move.log, model.log) << "case " << &move - moves;
    }
}

TEST_F(HierarchicalList, ScrollsToASectionAndDragsItsItems)
{
    model.shelves[3].items = 15;
    list->updateContent();
    list->scrollToSection(&model.shelves[3]);
    EXPECT_EQ(22, list->getRowContainingPosition(50, 10));

    juce::SparseSet<int> rows;
    rows.addRange({ 21, 25 });      // two headers and two items
    EXPECT_EQ("15:0+2", list->getModel()->getDragSourceDescription(rows).toString());
}

}
