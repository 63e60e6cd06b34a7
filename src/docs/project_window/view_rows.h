// The rows of a project view: a header for each category, and its items. The hidden root is a header without a category.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <vector>

#include "docs/project_window/view_component.h"

class ProjectViewRow : public juce::TreeViewItem {
public:
    ProjectViewPlace getPlace() const { return m_place; }

    juce::var getDragSourceDescription() override { return m_component.beginDrag(m_place); }
    bool isInterestedInFileDrag(const juce::StringArray& files) override;
    void filesDropped(const juce::StringArray& files, int insertIndex) override;
    bool isInterestedInDragSource(const juce::DragAndDropTarget::SourceDetails& source) override;

protected:
    ProjectViewRow(ProjectViewComponent& component, ProjectViewPlace place)
        : m_component(component)
        , m_place(place)
    {
    }

    virtual std::vector<t_atom> atomsOf(const juce::StringArray& files) const = 0;

    ProjectViewComponent& m_component;
    const ProjectViewPlace m_place;      // a header's index is 0, the root's -1
};

class ProjectCategoryHeaderItem : public ProjectViewRow {
public:
    ProjectCategoryHeaderItem(ProjectViewComponent& component, void* category);

    bool mightContainSubItems() override { return true; }
    void paintItem(juce::Graphics& g, int width, int height) override;
    void paintOpenCloseButton(juce::Graphics& g, const juce::Rectangle<float>& area, juce::Colour, bool) override;
    void itemOpennessChanged(bool isOpen) override { m_component.noteOpenness(m_place.category, isOpen); }
    void itemClicked(const juce::MouseEvent& event) override;
    void itemSelectionChanged(bool isNowSelected) override;
    void itemDropped(const juce::DragAndDropTarget::SourceDetails& source, int insertIndex) override;

private:
    std::vector<t_atom> atomsOf(const juce::StringArray& files) const override;
};

class ProjectItem : public ProjectViewRow {
public:
    ProjectItem(ProjectViewComponent& component, ProjectViewPlace place);

    bool mightContainSubItems() override { return false; }
    int getItemHeight() const override { return ProjectViewComponent::getRowHeight(); }
    void paintItem(juce::Graphics& g, int width, int height) override;
    void itemClicked(const juce::MouseEvent& event) override;
    void itemDoubleClicked(const juce::MouseEvent&) override;
    void itemSelectionChanged(bool isNowSelected) override;
    juce::String getTooltip() override;
    void itemDropped(const juce::DragAndDropTarget::SourceDetails& source, int) override;

private:
    std::vector<t_atom> atomsOf(const juce::StringArray& files) const override;
};
