// The box "projectview" with its sample client.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "docs/project_window/view_rows.h"
#include "patcher/box/drag.h"
#include "support/viewed_patcher.h"

namespace {

using Names = std::vector<std::string>;

template<class C> C* find_component(juce::Component& parent)
{
    for (auto* child : parent.getChildren())
        if (auto* found = dynamic_cast<C*>(child); found || (found = find_component<C>(*child)))
            return found;
    return nullptr;
}

class ProjectView : public ViewedPatcher {
protected:
    enum { PATCHERS, MEDIA, CODE, SETTINGS };

    ProjectView()
        : box(add_box("@kivclass projectview @model 12345"))
        , client(object_attr_getobj(box, gensym("model")))
        , tree(find_component<juce::TreeView>(*add_view(sym::empty)->canvas))
    {
    }

    juce::TreeViewItem* header(int position) { return tree->getRootItem()->getSubItem(position); }
    void* category(int position)
    {
        return reinterpret_cast<void*>(object_method(client, gensym("getcategoryreference"), position));
    }

    Names rows_under(int position)
    {
        Names names;
        for (int i = 0; i < header(position)->getNumSubItems(); ++i) {
            auto place = static_cast<ProjectItem*>(header(position)->getSubItem(i))->getPlace();
            const char *name = "", *kind = "";
            int32_t flags = 0;
            object_method(client, gensym("getitemincategory"), place.category, place.index, &name, &kind, &flags);
            names.push_back(name);
        }
        return names;
    }

    t_jbox* box;
    t_object* client;
    juce::TreeView* tree;
};

TEST_F(ProjectView, ANumberIsNoModelAndAnEmptyCategoryHasNoHeader)
{
    ASSERT_EQ(object_classname(client), gensym("pv_fakedata"));
    EXPECT_EQ(tree->getNumRowsInTree(), 4 + 15);
    header(MEDIA)->setOpen(false);
    for (int i = 0; i < 3; ++i)
        object_method(client, gensym("contextualmenuresult"), category(PATCHERS), 0, 2);
    EXPECT_EQ(tree->getRootItem()->getNumSubItems(), 3);
    EXPECT_FALSE(header(0)->isOpen());

    object_free(client);
    EXPECT_EQ(tree->getNumRowsInTree(), 0);
}

TEST_F(ProjectView, TheSelectionIsReadAndSetByCategoryAndIndex)
{
    auto selection = [&] {
        std::pair<void*, int32_t> place { nullptr, -1 };
        object_method(box, gensym("getselection"), &place.first, &place.second);
        return place;
    };
    object_method(box, gensym("restoreselection"), category(CODE), 5);
    EXPECT_EQ(selection().first, nullptr);
    object_method(box, gensym("restoreselection"), category(CODE), 4);
    EXPECT_EQ(selection(), std::pair(category(CODE), 4));
    header(MEDIA)->setSelected(true, true);
    EXPECT_EQ(selection().first, nullptr);
}

TEST_F(ProjectView, ADraggedItemMovesAndDroppedFilesMustFitTheCategory)
{
    juce::DragAndDropTarget::SourceDetails source(header(PATCHERS)->getSubItem(2)->getDragSourceDescription(), tree, {});
    EXPECT_STREQ(jdrag_getitemstring(jdrag_fromstring(source.description.toString().toStdString()), 0, 0, 0), "utility.kivpat");
    EXPECT_FALSE(header(MEDIA)->isInterestedInDragSource(source));
    ASSERT_TRUE(header(PATCHERS)->getSubItem(0)->isInterestedInDragSource(source));
    header(PATCHERS)->getSubItem(0)->itemDropped(source, 0);
    EXPECT_EQ(rows_under(PATCHERS), (Names { "utility.kivpat", "toplevel.kivpat", "subpatcher1.kivpat" }));
    EXPECT_TRUE(header(SETTINGS)->getSubItem(0)->getDragSourceDescription().isVoid());

    juce::StringArray files { "/nowhere/a.wav", "/nowhere/b.aiff" };
    EXPECT_FALSE(header(PATCHERS)->isInterestedInFileDrag(files));
    ASSERT_TRUE(header(MEDIA)->isInterestedInFileDrag(files));
    header(MEDIA)->getSubItem(2)->filesDropped(files, 0);
    EXPECT_EQ(rows_under(MEDIA), (Names { "scream.aiff", "bball.mov", "dogbark.wav", "a.wav", "b.aiff", "sweater.png" }));
}

}
