// What a completion source (kiv/completion.h) offers for the text that is being typed, as the sections of a list: names that
// complete the first word, or after that word the arguments and attributes of its class.
#pragma once

#include <kiv/completion.h>

#include <array>
#include <optional>
#include <vector>

#include "ui/lists/hierarchical_list.h"

class CompletionOffers : public HierarchicalListBoxModel {
public:
    explicit CompletionOffers(t_object* source)
        : m_source(source)
    {
    }

    struct Replacement {
        juce::String text;
        juce::Range<int> selection;
    };

    bool ask(const juce::String& text);      // false when there is nothing to offer
    void forgetHints() { m_hint_class = {}; }
    int mode() const { return m_mode; }
    const juce::String& token() const { return m_token; }

    std::optional<juce::String> inlineName() const;      // the name that the token is best completed to, if that is longer
    std::optional<Replacement> withName(const juce::String& name, const juce::String& text, int caret) const;
    std::optional<Replacement> withItem(Section section, int index, const juce::String& text, int caret) const;
    juce::String description(Section section, int index) const;      // as markup

    int getNumSections() override { return m_mode == COMPLETE_NAME ? 3 : 2; }
    Section getSection(int index) override;
    juce::String getSectionTitle(Section section) override;
    bool sectionHasHeader(Section) override { return true; }
    bool isSectionOpen(Section section) override;
    void setSectionOpen(Section section, bool flag) override;
    int getNumItems(Section section) override;
    int getMaxShownItems(Section) override { return m_mode == COMPLETE_NAME ? 5 : 0; }
    bool showsAllItems(Section section) override;
    void setShowAll(Section section, bool flag) override;
    bool showsItemCount(Section) override { return m_mode == COMPLETE_NAME; }
    void getItemContent(Section section, int index, juce::Image& icon, juce::String& text, juce::String& detail) override;
    bool deselectsAtEnds() override { return m_mode == COMPLETE_NAME; }

private:
    struct Name {
        juce::String text;
        int32_t extra;
    };
    struct Hint {
        juce::String name, detail, description;
    };

    bool askNames(const juce::String& word);
    void askHints(const juce::String& class_name);
    const Hint& hint(Section section, int index) const;

    t_object* m_source;
    int m_mode = COMPLETE_NAME;
    juce::String m_token;
    std::array<std::vector<Name>, 3> m_names;
    juce::String m_hint_class;
    std::vector<Hint> m_arguments, m_attributes, m_matching_attributes;
};
