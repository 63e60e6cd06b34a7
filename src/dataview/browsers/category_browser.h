// What the two browsers of objects share, the list "obc" and the icons "iconpalette": the categories that the last filter has
// left, which of them are open, and the selected name. Clients hear "countchanged", "iconaltclicked" (name) and "action" (makeone).
#pragma once

#include <unordered_map>

#include "dataview/browsers/to_browser.h"
#include "dataview/windows/box_components.h"
#include "patcher/box/to_drag_item.h"
#include "patcher/classes/object_data.h"

struct t_jdrag;

struct ShownCategory : t_objdata_category {
    bool is_open = true;
    bool shows_all = true;
};

// A name on its way from a browser to a patcher. Each browser registers a class that is derived from it.
struct DraggedObject : kiv::Object {
    template<class T> static void set_up(const char* class_name)
    {
        kiv::Class<T>(class_name, sym::nobox)
            .template raw<&T::get_name>("getname")
            .template raw<&T::get_name>("getmsgname")
            .template on<&T::pass_on_creation>(to_drag_item::dragobjectcreated)
            .template attribute<&T::dragrole>("dragrole");
    }
    t_symbol* get_name() const { return name; }
    void pass_on_creation(t_object* made);      // to a browser that wants to know

    t_object* browser = nullptr;
    t_symbol* name = sym::empty;
    t_symbol* dragrole = sym::object;
};

class CategoryView : public juce::Component {
public:
    virtual void categoriesReplaced() = 0;
    virtual void layoutChanged() = 0;
    virtual void scrollToCategory(ShownCategory& category) = 0;
};

class CategoryBrowser : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_GROWBOTH;
    using OpenStates = std::unordered_map<t_symbol*, bool>;

    CategoryBrowser(OpenStates& remembered, DraggedObject* dragged);      // takes the second
    void closed();

    void set_open(ShownCategory& category, bool is_open);
    void change_layout();      // after categories were opened or closed, or show more or less
    void select(t_symbol* name);
    void notify_alt_click(t_symbol* name) { object_notify(this, sym::iconaltclicked, name); }
    void notify_double_click() { object_notify(this, sym::action, sym::makeone); }
    juce::String describe_drag_of(t_symbol* name);      // the drag lives until the next

    std::vector<ShownCategory> categories;
    BoxComponents<CategoryView> views;
    t_symbol* selectedname = sym::empty;

protected:
    template<class T> static void add_browser_messages(kiv::BoxClass<T>& c)
    {
        using B = CategoryBrowser;
        add_component_messages(c);
        c.template on<&B::perform_filter>(to_browser::performfilter)
            .template on<&B::get_categories>(to_browser::getcategories)
            .template raw<&B::get_name>("getname")
            .template raw<&B::scroll_to>("scrolltocategory")
            .template on<&B::disclose>(to_browser::disclosecategory)
            .template on<&T::count>(to_browser::count)
            .template attribute<&B::selectedname>("selectedname")
            .template attribute<&B::m_font_name>("fontname")
            .template attribute<&B::m_drag_role>("dragrole")
            .template attribute<&B::m_scroll_position>("scrollpos");
    }

    int32_t count_items(size_t most_while_shortened) const;      // in the open categories

private:
    void perform_filter(objdata_filterproc filter, void* data, int32_t flags, int32_t source_count, t_object** sources);
    void get_categories(int32_t* count, t_symbol*** names);
    void get_name(t_symbol** name);
    void scroll_to(t_symbol* name);
    void disclose(t_symbol* name);
    ShownCategory* find(t_symbol* name);

    OpenStates& m_remembered;      // by all boxes of the class
    DraggedObject* m_dragged;
    t_jdrag* m_drag = nullptr;
    t_symbol* m_font_name = sym::empty;
    t_symbol* m_drag_role = sym::object;
    double m_scroll_position = 0;
};
