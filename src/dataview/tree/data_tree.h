// The data tree: a small tree view whose owner answers through a table of functions. An item's object is freed with its place in
// the tree, and the tree frees its root. Main thread only.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/box.h>
#include <kiv/pattern.h>

struct t_jdatatree;
class DataTreeItemComponent;

struct t_jdatatreeitem : kiv::Object {
    t_jdatatreeitem(t_jdatatree* tree, t_symbol* name, void* data);
    void closed();
    void add(t_jdatatreeitem* child);      // takes it
    void free_for_component();

    t_symbol* name;
    void* data;
    DataTreeItemComponent* component;
};

// Any of the functions may be null.
struct DataTreeCallbacks {
    template<class... Args> using Function = void (*)(t_object* owner, t_jdatatreeitem* item, Args...);

    Function<int32_t> open_close = nullptr;
    Function<int32_t, int32_t> click = nullptr;      // where in the item
    Function<int32_t, int32_t> double_click = nullptr;
    Function<int32_t> selection = nullptr;
    Function<juce::Graphics&, int32_t, int32_t> paint = nullptr;      // in the place of the tree's own painting
    Function<std::string*> get_text = nullptr;
    Function<int32_t*, int32_t*> get_text_style = nullptr;      // JUCE's flags of fonts and of justification
    Function<t_jrgba*> get_text_color = nullptr;
    Function<char*> has_sub_items = nullptr;
};

class DataTreeComponent : public juce::TreeView { };

struct t_jdatatree : kiv::Object {
    explicit t_jdatatree(t_object* client)
        : owner(client)
    {
    }
    void closed();
    void set_root(t_jdatatreeitem* item);                     // takes it
    std::unique_ptr<DataTreeComponent> make_component();      // one for each tree; it shows nothing once the tree is freed
    void notify(t_symbol*, t_symbol* message, void* sender, void*);

    t_object* owner;
    DataTreeCallbacks callbacks;
    t_jdatatreeitem* root = nullptr;
    juce::Component::SafePointer<DataTreeComponent> component;
};
