#include "dataview/tree/data_tree.h"

#include <kiv/post.h>

#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/object/watching.h"
#include "dataview/tree/trees.h"
#include "graphics/drawing/convert.h"
#include "graphics/text/typeface.h"
#include "ui/input/event_scope.h"

class DataTreeItemComponent : public juce::TreeViewItem {
public:
    DataTreeItemComponent(t_jdatatree& tree, t_jdatatreeitem* shown)
        : item(shown)
        , m_tree(tree)
    {
    }
    ~DataTreeItemComponent() override
    {
        if (item)
            item->free_for_component();
    }

    bool mightContainSubItems() override
    {
        char answer = getNumSubItems() > 0;
        ask(m_tree.callbacks.has_sub_items, &answer);
        return answer;
    }
    void itemOpennessChanged(bool isOpen) override { ask(m_tree.callbacks.open_close, isOpen); }
    void itemClicked(const juce::MouseEvent& e) override { ask(m_tree.callbacks.click, e.x, e.y); }
    void itemDoubleClicked(const juce::MouseEvent& e) override { ask(m_tree.callbacks.double_click, e.x, e.y); }
    void itemSelectionChanged(bool isSelected) override { ask(m_tree.callbacks.selection, isSelected); }
    void paintItem(juce::Graphics& g, int width, int height) override;

    t_jdatatreeitem* item;      // null while it frees this component

private:
    template<class Function, class... Args> void ask(Function function, Args&&... args)
    {
        EventContext context(EVENTCONTEXT_UI, &m_tree);
        if (function && item)
            function(m_tree.owner, item, std::forward<Args>(args)...);
    }
    bool isUnderMouse() const
    {
        auto* view = getOwnerView();
        return view && view->isMouseOver(true) && getItemPosition(true).contains(view->getMouseXYRelative());
    }

    t_jdatatree& m_tree;
};

void DataTreeItemComponent::paintItem(juce::Graphics& g, int width, int height)
{
    auto& callbacks = m_tree.callbacks;
    if (callbacks.paint)
        return ask(callbacks.paint, g, width, height);
    std::string text = item->name->name;
    int32_t style = juce::Font::plain, justification = juce::Justification::left;
    t_jrgba color { 0, 0, 0, 1 };
    ask(callbacks.get_text, &text);
    ask(callbacks.get_text_style, &style, &justification);
    ask(callbacks.get_text_color, &color);
    if (isSelected() || isUnderMouse())
        g.fillAll((isSelected() ? juce::Colours::lightblue : juce::Colours::lightgrey).withAlpha(0.5f));
    auto font = make_font("Arial", style & juce::Font::bold, style & juce::Font::italic, 14);
    font.setUnderline(style & juce::Font::underlined);
    g.setFont(font);
    g.setColour(color_of(color));
    g.drawText(text_of(text.c_str()), 0, 0, width, height, justification, true);
}

// ---- items ------------------------------------------------------------------------------------------------------------------

t_jdatatreeitem::t_jdatatreeitem(t_jdatatree* tree, t_symbol* item_name, void* item_data)
    : name(item_name)
    , data(item_data)
    , component(new DataTreeItemComponent(*tree, this))
{
}

void t_jdatatreeitem::add(t_jdatatreeitem* child) { component->addSubItem(child->component); }

void t_jdatatreeitem::free_for_component()
{
    post("freeing jdatatreeitem (callback from Component)");
    component = nullptr;
    object_free(this);
}

void t_jdatatreeitem::closed()
{
    auto* own = std::exchange(component, nullptr);
    if (!own)
        return;
    own->item = nullptr;
    if (auto* parent = own->getParentItem())
        parent->removeSubItem(own->getIndexInParent(), false);
    else if (auto* view = own->getOwnerView())
        view->setRootItem(nullptr);
    delete own;
}

// ---- the tree ---------------------------------------------------------------------------------------------------------------

void t_jdatatree::set_root(t_jdatatreeitem* item)
{
    auto* old = root;
    watch(this, root, item);
    if (old != item)
        object_free(old);
    if (component)
        component->setRootItem(root ? root->component : nullptr);
}

std::unique_ptr<DataTreeComponent> t_jdatatree::make_component()
{
    if (component)
        component->setRootItem(nullptr);
    auto made = std::make_unique<DataTreeComponent>();
    made->setRepaintsOnMouseActivity(true);
    made->setRootItem(root ? root->component : nullptr);
    component = made.get();
    return made;
}

void t_jdatatree::notify(t_symbol*, t_symbol* message, void* sender, void*) { forget_freed(message, sender, root); }

void t_jdatatree::closed()
{
    set_root(nullptr);
    component = nullptr;
}

void jdatatree_initclass()
{
    kiv::Class<t_jdatatreeitem>("jdatatreeitem", sym::nobox).raw<&t_jdatatreeitem::free_for_component>("free_cb");
    kiv::Class<t_jdatatree>("jdatatree", sym::nobox).raw<&t_jdatatree::notify>("notify");
}
