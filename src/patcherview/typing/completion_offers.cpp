#include "patcherview/typing/completion_offers.h"

#include <kiv/memory.h>
#include <kiv/translation.h>

#include <algorithm>
#include <span>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "graphics/drawing/convert.h"
#include "graphics/images/surface.h"
#include "patcher/classes/to_completion_source.h"

using juce::String;

namespace {

// Whether a section is open and shows all is kept from one edit to the next.
struct SectionState {
    const char* title;
    bool is_open, shows_all;
};

enum { ARGUMENTS = 3, ATTRIBUTES };      // after the three sections of names
SectionState sections[] { { "Text Completion", true, true }, { "Name Matches", true, false },
    { "Descriptions and Tags", true, false }, { "Arguments", true, true }, { "Attributes", true, true } };

SectionState& state_of(void* section) { return *static_cast<SectionState*>(section); }
size_t number_of(void* section) { return size_t(&state_of(section) - sections); }

String taken(char* block)
{
    auto text = text_of(block);
    sysmem_freeptr(block);
    return text;
}

String first_word(const String& text) { return text.upToFirstOccurrenceOf(" ", false, false); }

String detail_of(const t_completion_argument& a)
{
    if (!a.type)
        return {};
    return "(" + text_of(a.type) + (a.optional ? String() : ", " + text_of(str_tr("required"))) + ")";
}

String detail_of(const t_completion_attribute& a)
{
    auto type = a.count > 1 ? String(a.count) + " " + text_of(a.type) + "s" : text_of(a.type);
    auto label = text_of(a.label);
    return (a.type ? "(" + type + ")" : String()) + (label.isEmpty() || label == "TEXT_HERE" ? String() : " - " + label);
}

}

// ---- asking the source ----------------------------------------------------------------------------------------------

bool CompletionOffers::askNames(const String& word)
{
    decltype(m_names) answered;
    for (int32_t section = 0; section < int32_t(answered.size()); ++section) {
        int32_t count = 0, *extras = nullptr;
        const char** names = nullptr;
        to_completion_source::autocompletion_query(m_source, word.toRawUTF8(), section, &count, &names, &extras);
        for (int32_t i = 0; names && i < count; ++i)
            answered[size_t(section)].push_back({ text_of(names[i]), extras ? extras[i] : 0 });
        sysmem_freeptr(names);
        sysmem_freeptr(extras);
    }
    m_names = std::move(answered);
    return std::ranges::any_of(m_names, [](auto& names) { return !names.empty(); });
}

void CompletionOffers::askHints(const String& class_name)
{
    auto ask_for = [&]<class Record>(const kiv::Message<void(t_symbol*, int32_t*, Record**)>& message) {
        int32_t count = 0;
        Record* records = nullptr;
        message(m_source, gensym(class_name.toRawUTF8()), &count, &records);
        std::vector<Hint> hints;
        for (int32_t i = 0; records && i < count; ++i)
            hints.push_back({ text_of(records[i].name), detail_of(records[i]), text_of(records[i].description) });
        sysmem_freeptr(records);
        return hints;
    };
    m_hint_class = class_name;
    m_arguments = ask_for(to_completion_source::getargumentinfo);
    m_attributes = ask_for(to_completion_source::getattributeinfo);
}

bool CompletionOffers::ask(const String& text)
{
    char* token = nullptr;
    int answer = text.isEmpty() ? COMPLETE_NAME : to_completion_source::tokenmode(m_source, text.toRawUTF8(), &token);
    int previous = std::exchange(m_mode, std::clamp<int>(answer, COMPLETE_NAME, COMPLETE_ATTRIBUTES));
    m_token = taken(token);
    if (m_token.isEmpty())
        return false;
    if (m_mode == COMPLETE_NAME)
        return askNames(first_word(m_token));

    if (first_word(m_token) != m_hint_class)
        askHints(first_word(m_token));
    auto filter = m_mode == COMPLETE_ATTRIBUTES ? first_word(m_token.fromLastOccurrenceOf("@", false, false)) : String();
    m_matching_attributes.clear();
    std::ranges::copy_if(
        m_attributes, std::back_inserter(m_matching_attributes), [&](auto& a) { return a.name.startsWithIgnoreCase(filter); });
    if (m_mode != previous) {
        sections[ARGUMENTS].is_open = m_mode == COMPLETE_ARGUMENTS;
        sections[ATTRIBUTES].is_open = m_mode == COMPLETE_ATTRIBUTES;
    }
    return !m_arguments.empty() || !m_attributes.empty();
}

// ---- putting an offer into the text ---------------------------------------------------------------------------------

std::optional<String> CompletionOffers::inlineName() const
{
    auto& names = m_names[COMPLETION_BEGINNINGS];
    if (m_mode != COMPLETE_NAME || names.empty() || std::ranges::find(names, m_token, &Name::text) != names.end())
        return {};
    return names[0].text.length() > m_token.length() ? std::optional(names[0].text) : std::nullopt;
}

std::optional<CompletionOffers::Replacement> CompletionOffers::withName(const String& name, const String& text, int caret) const
{
    char* new_text = nullptr;
    int32_t start = 0, end = 0;
    to_completion_source::replacenametext(m_source, name.toRawUTF8(), text.toRawUTF8(), int32_t(caret), &new_text, &start, &end);
    if (!new_text)
        return {};
    return Replacement { taken(new_text), { start, std::max(start, end) } };
}

std::optional<CompletionOffers::Replacement> CompletionOffers::withItem(
    Section section, int index, const String& text, int caret) const
{
    if (number_of(section) < ARGUMENTS)
        return withName(m_names[number_of(section)][size_t(index)].text, text, caret);
    if (number_of(section) == ARGUMENTS)
        return {};
    int at = text.lastIndexOfChar('@');
    auto before = at >= 0 ? text.substring(0, at) : text.endsWithChar(' ') ? text : text + " ";
    auto head = before + "@" + hint(section, index).name;
    auto rest = at >= 0 ? text.substring(at).fromFirstOccurrenceOf(" ", true, false) : String();
    return Replacement { head + rest, juce::Range<int>::emptyRange(head.length()) };
}

String CompletionOffers::description(Section section, int index) const
{
    if (number_of(section) >= ARGUMENTS)
        return hint(section, index).description;
    auto& name = m_names[number_of(section)][size_t(index)];
    char* markup = nullptr;
    to_completion_source::getdescription(m_source, gensym(name.text.toRawUTF8()), name.extra, &markup);
    return taken(markup);
}

// ---- the sections ---------------------------------------------------------------------------------------------------

const CompletionOffers::Hint& CompletionOffers::hint(Section section, int index) const
{
    return (number_of(section) == ARGUMENTS ? m_arguments : m_matching_attributes)[size_t(index)];
}

CompletionOffers::Section CompletionOffers::getSection(int index)
{
    return &sections[m_mode == COMPLETE_NAME ? index : ARGUMENTS + index];
}

bool CompletionOffers::isSectionOpen(Section section) { return state_of(section).is_open; }
void CompletionOffers::setSectionOpen(Section section, bool flag) { state_of(section).is_open = flag; }
bool CompletionOffers::showsAllItems(Section section) { return state_of(section).shows_all; }
void CompletionOffers::setShowAll(Section section, bool flag)
{
    state_of(section).shows_all = flag || number_of(section) >= ARGUMENTS;
}

int CompletionOffers::getNumItems(Section section)
{
    size_t number = number_of(section);
    return int(number < ARGUMENTS ? m_names[number].size() : (number == ARGUMENTS ? m_arguments : m_matching_attributes).size());
}

String CompletionOffers::getSectionTitle(Section section)
{
    auto title = text_of(str_tr(state_of(section).title));
    if (number_of(section) < ARGUMENTS)
        return title;
    int count = getNumItems(section);
    return m_hint_class + " " + title + (count > 0 ? " (" + String(count) + ")" : String());
}

void CompletionOffers::getItemContent(Section section, int index, juce::Image& icon, String& text, String& detail)
{
    if (number_of(section) >= ARGUMENTS) {
        text = (number_of(section) == ATTRIBUTES ? "@" : "") + hint(section, index).name;
        detail = hint(section, index).detail;
        return;
    }
    auto name = m_names[number_of(section)][size_t(index)];
    char* digest = nullptr;
    t_jsurface* picture = nullptr;
    to_completion_source::getnametextandicon(m_source, name.text.toRawUTF8(), name.extra, &digest, &picture);
    text = name.text;
    if (auto said = taken(digest); said.isNotEmpty())
        detail = "- " + said;
    if (picture)
        icon = picture->image;
}
