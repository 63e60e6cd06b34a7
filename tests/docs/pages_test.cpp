// The documentation held against the program: each reference page against its class and its help patcher, and every page's links
// and keys against what they name. The head of resources/docs/_vandrel_common.xsl lists the elements.
#include <gtest/gtest.h>
#include <juce_core/juce_core.h>
#include <kiv/loader.h>
#include <kiv/path.h>

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <map>
#include <memory>
#include <ranges>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "core/text/atom_text.h"
#include "dataview/inspector/attribute_facts.h"
#include "files/markup/xml_text.h"
#include "files/search/class_reference.h"
#include "graphics/drawing/display.h"
#include "patcher/box/box.h"
#include "patcher/classes/object_data.h"
#include "support/first_classes.h"
#include "support/folders.h"
#include "support/support.h"

namespace {

namespace fs = std::filesystem;
using Element = juce::XmlElement;
using Lines = std::multiset<std::string>;

// ---- pages ------------------------------------------------------------------------------------------------------------------

struct Kind {
    std::string folder, suffix, root;
};
const Kind references { "refpages/kiv-ref", ".kivref.xml", "vandrelobject" };
const Kind tutorials { "tutorials/kiv-tut", ".kivtut.xml", "chapter" };
const Kind vignettes { "vignettes/intro", ".kivvig.xml", "vignette" };

fs::path in_docs(const std::string& name) { return in_source_folder("resources/docs/" + name); }
fs::path file_of(const Kind& kind, const std::string& name) { return in_docs(kind.folder) / (name + kind.suffix); }
std::string contents_of(const fs::path& file) { return juce::File(file.string()).loadFileAsString().toStdString(); }

struct Page {
    std::string name;      // of its file, without the suffix
    std::unique_ptr<Element> root;
};

std::vector<Page> pages_of(const Kind& kind)
{
    std::vector<Page> pages;
    std::error_code no_folder;
    for (auto& file : fs::directory_iterator(in_docs(kind.folder), no_folder)) {
        auto name = file.path().filename().string();
        juce::XmlDocument document(juce::File(file.path().string()));
        auto root = document.getDocumentElementIfTagMatches(kind.root.c_str());
        if (root && name.ends_with(kind.suffix))
            pages.push_back({ name.substr(0, name.size() - kind.suffix.size()), std::move(root) });
        else
            ADD_FAILURE() << file.path() << " is no page of its folder's kind. " << document.getLastParseError();
    }
    return pages;
}

std::string text_in(const Element& e) { return e.getAllSubText().trim().toStdString(); }
std::string text_in(const Element& e, const char* child) { return e.getChildElementAllSubText(child, "").toStdString(); }
std::string attribute_in(const Element& e, const char* name) { return e.getStringAttribute(name).toStdString(); }
std::string tagged(const std::string& tag, const std::string& text)
{
    return '<' + tag + '>' + xml_escaped(text) + "</" + tag + '>';
}

template<class Visit> void visit_all(const Element& e, Visit visit)
{
    visit(e);
    for (auto* child : e.getChildIterator())
        if (!child->isTextElement())
            visit_all(*child, visit);
}

// ---- what a reference page says, and what it should say, as lines that can be compared -----------------------------------------

std::string message_line(const std::string& name) { return "<message>" + tagged("name", name) + " ...</message>"; }
std::string attribute_line(const std::string& name, const std::string& type, const std::string& usual)
{
    auto default_value = usual.empty() ? "" : " default=\"" + xml_escaped(usual) + '"';
    return "<attribute type=\"" + type + '"' + default_value + '>' + tagged("name", name) + " ...</attribute>";
}

bool has_sentence(const Element& entry)
{
    juce::String words;
    for (auto* part : entry.getChildIterator())
        if (!part->hasTagName("name") && !part->hasTagName("takes"))
            words += part->getAllSubText();
    return words.trim().endsWithChar('.') && !words.trim().startsWithChar('.');
}

Lines lines_on(const Element& page)
{
    Lines lines;
    for (auto* e : page.getChildIterator()) {
        auto tag = e->isTextElement() ? "" : e->getTagName().toStdString();
        if (tag == "digest" || tag == "alias") {
            lines.insert(tagged(tag, text_in(*e)));
        } else if (tag == "inlet" || tag == "outlet") {
            lines.insert(tagged(tag, "..."));
        } else if (tag == "message") {
            for (auto* name : e->getChildWithTagNameIterator("name"))
                lines.insert(message_line(text_in(*name)));
        } else if (tag == "attribute") {
            lines.insert(attribute_line(text_in(*e, "name"), attribute_in(*e, "type"), attribute_in(*e, "default")));
        }
        if (std::set<std::string> { "argument", "inlet", "outlet", "message", "attribute" }.contains(tag)) {
            EXPECT_TRUE(has_sentence(*e)) << "no sentence in <" << tag << "> " << text_in(*e);
        }
    }
    return lines;
}

void add_messages(Lines& lines, t_object* x)
{
    for (auto* entry : documented_messages(x, REFPAGE_STRICT))
        lines.insert(message_line(entry->selector->name));
}

void add_attributes(Lines& lines, t_object* x)
{
    for (auto* name : attribute_names(x)) {
        auto* a = object_attr_get(x, name);
        if (!is_listable(a) || has_mark(a, sym::jboxattr))
            continue;
        auto usual = attribute_value(a, object_attr_get(a, sym::defaultname) ? sym::defaultname : gensym("default"));
        lines.insert(attribute_line(name->name, a->type->name, atoms_text(usual, ATOM_TEXT_PLAIN)));
    }
}

// An alias shares the messages of its class. One that has an entry in the object data has a page of its own instead.
void add_aliases(Lines& lines, t_symbol* name, const std::vector<t_symbol*>& all)
{
    auto messages_of = [](t_symbol* name) {
        auto* c = class_findbyname(sym::box, name);
        return c ? real(c)->messages : nullptr;
    };
    for (auto* other : all)
        if (!objdata_entry(other) && messages_of(other) == messages_of(name))
            lines.insert(tagged("alias", other->name));
}

Lines lines_for(t_jbox* b, t_symbol* name, const std::vector<t_symbol*>& all)
{
    Lines lines;
    auto* entry = objdata_entry(name);
    lines.insert(tagged("digest", entry && entry->digest ? entry->digest->name : ""));
    add_aliases(lines, name, all);
    for (int32_t i = 0; jbox_getinlet(b, i); ++i)
        lines.insert(tagged("inlet", "..."));
    for (int32_t i = 0; jbox_getoutlet(b, i); ++i)
        lines.insert(tagged("outlet", "..."));
    auto* x = isnewex(b) && name != sym::newobj ? object_of(b) : b;
    add_messages(lines, x);
    add_attributes(lines, x);
    return lines;
}

void expect_same(const Page& page, const Lines& wanted)
{
    auto found = lines_on(*page.root);
    std::string report;
    auto list = [&](const char* verdict, const Lines& a, const Lines& b) {
        std::vector<std::string> lines;
        std::ranges::set_difference(a, b, std::back_inserter(lines));
        for (auto& line : lines)
            report += page.name + references.suffix + verdict + line + '\n';
    };
    list(" lacks ", wanted, found);
    list(" has no use for ", found, wanted);
    EXPECT_TRUE(report.empty()) << report;
}

// ---- help patchers ----------------------------------------------------------------------------------------------------------

struct HelpPatcher {
    explicit HelpPatcher(const std::string& name)
    {
        t_pathid folder = 0;
        char file[2048];
        if (path_frompathname(in_docs("help").c_str(), &folder, file) == 0)
            patcher = static_cast<t_jpatcher*>(fileload((name + ".kivhelp").c_str(), folder));
    }
    ~HelpPatcher() { object_free(patcher); }

    // The first box in the file that is made by this name.
    t_jbox* box_of(const std::string& name) const
    {
        auto boxes = patcher->boxes();
        for (auto* b : std::views::reverse(boxes)) {
            auto words = isnewex(b) ? box_text(b) : "";
            if (name == (words.empty() ? object_classname(b)->name : words.substr(0, words.find(' '))))
                return b;
        }
        return nullptr;
    }

    t_jpatcher* patcher = nullptr;
};

// The page that the inspector's Reference button leads to. A subpatcher's help name goes on with " - " and its own name.
std::string page_for(t_jbox* b)
{
    char name[2048] = "";
    jbox_gethelpname(b, name);
    return object_refpage_getdocname(gensym(std::string(name).substr(0, std::string(name).find(" - ")).c_str()))->name;
}

// The classes that only the program itself uses stand in the category "Unlisted" of the object data.
bool is_internal(t_symbol* name)
{
    auto categories = entry_atoms(objdata_dictionary(name), sym::category);
    return std::ranges::any_of(categories, [](auto& a) { return atom_getsym(&a) == gensym("Unlisted"); });
}

struct Pages : testing::Test {
    Pages()
    {
        start_core();
        display_init();
        classes = classes_of_the_program();
    }
    std::vector<t_symbol*> classes;
};

TEST_F(Pages, EveryClassThatUsersMeetHasOne)
{
    auto names = classes;
    std::erase_if(names, [](auto* name) { return !objdata_entry(name) || is_internal(name); });      // aliases have no entry
    for (auto& category : objdata_filtercategories(nullptr, nullptr, 0, {}))
        for (auto& entry : category.entries)
            names.push_back(entry.name);
    names.push_back(sym::kiv);
    for (auto* name : std::set(names.begin(), names.end())) {
        auto file = file_of(references, object_refpage_getdocname(name)->name);
        EXPECT_TRUE(fs::exists(file)) << file << " is missing, with " << tagged("class", name->name);
    }
}

TEST_F(Pages, EachSaysAllThatItsClassHasAndNoMoreAndItsHelpPatcherLoadsWithoutALine)
{
    auto pages = pages_of(references);
    ASSERT_FALSE(pages.empty());
    for (auto& page : pages) {
        SCOPED_TRACE(page.name);
        auto name = text_in(*page.root, "class");
        EXPECT_EQ(name, attribute_in(*page.root, "name"));
        EXPECT_NE("", text_in(*page.root, "p")) << "it doesn't say what the class is for";
        posted();      // the last patcher may have printed as it was freed
        HelpPatcher help(page.name);
        EXPECT_EQ(std::vector<std::string>(), posted());
        if (!is_patcher(help.patcher)) {
            ADD_FAILURE() << "help/" << page.name << ".kivhelp is missing or no patcher";
        } else if (name == "kiv") {
            Lines lines { tagged("digest", text_in(*page.root, "digest")) };      // it is no box, and has no object data
            add_messages(lines, sym::kiv->thing);
            expect_same(page, lines);
        } else if (auto* b = help.box_of(name)) {
            expect_same(page, lines_for(b, gensym(name.c_str()), classes));
            EXPECT_TRUE(fs::exists(file_of(references, page_for(b)))) << "the inspector asks for " << page_for(b);
        } else {
            ADD_FAILURE() << "its help patcher has no box of the class";
        }
    }
    for (auto& file : fs::directory_iterator(in_docs("help")))
        EXPECT_TRUE(file.path().extension() != ".kivhelp" || fs::exists(file_of(references, file.path().stem())))
            << file.path() << " has no page";
}

// ---- links and keys ---------------------------------------------------------------------------------------------------------

// The file name that a link to a page leads to; empty for any other element.
std::string page_behind(const Element& e)
{
    if (e.hasTagName("object"))
        return (e.hasAttribute("page") ? attribute_in(e, "page") : text_in(e)) + references.suffix;
    return e.hasTagName("link") ? attribute_in(e, "page") : "";
}

bool is_page(const std::string& file)
{
    return std::ranges::any_of(std::vector { references, tutorials, vignettes },
        [&](auto& kind) { return file.ends_with(kind.suffix) && fs::exists(in_docs(kind.folder) / file); });
}

bool is_in_search_path(const std::string& file)
{
    char name[2048] = "";
    file.copy(name, sizeof name - 1);
    t_pathid folder = 0;
    uint32_t type = 0;
    return !file.empty() && locatefile_extended(name, &folder, &type, nullptr, 0) == 0;
}

// Keys as a set, so that "cmd+shift+N" of the interface equals "Ctrl+Shift+N" of a page.
std::set<std::string> keys_in(const juce::String& shortcut)
{
    std::set<std::string> keys;
    for (auto& key : juce::StringArray::fromTokens(shortcut.toLowerCase(), "+", ""))
        keys.insert(key == "cmd" ? "ctrl" : key.toStdString());
    return keys;
}

std::multimap<std::string, std::set<std::string>> keys_of_commands()
{
    std::multimap<std::string, std::set<std::string>> keys;
    auto interface = juce::JSON::parse(juce::File(in_source_folder("resources/interfaces/kivinterface.json")));
    for (auto& command : *interface["interface"]["commands"].getArray())
        if (command.hasProperty("shortcut"))
            keys.emplace(command["message"].toString().toStdString(), keys_in(command["shortcut"].toString()));
    return keys;
}

TEST_F(Pages, TheSheetKnowsTheirElementsTheirLinksLeadSomewhereAndTheirKeysAreThoseOfTheMenus)
{
    auto sheet = contents_of(in_docs("_vandrel_common.xsl"));
    auto listed_elements = sheet.substr(0, sheet.find("-->"));
    auto keys = keys_of_commands();
    auto check = [&](const Element& e) {
        auto tag = '<' + e.getTagName().toStdString();
        SCOPED_TRACE(tag + "> " + text_in(e).substr(0, 60));
        EXPECT_TRUE(
            std::ranges::any_of(std::string("> /"), [&](char end) { return listed_elements.find(tag + end) != tag.npos; }));
        if (e.hasTagName("openfile") || e.hasAttribute("patcher")) {
            EXPECT_TRUE(is_in_search_path(attribute_in(e, e.hasTagName("openfile") ? "name" : "patcher")));
        } else if (e.hasTagName("object") || e.hasTagName("link")) {
            EXPECT_TRUE(is_page(page_behind(e))) << page_behind(e);
        } else if (e.hasTagName("key") && e.hasAttribute("command")) {
            auto [first, end] = keys.equal_range(attribute_in(e, "command"));
            EXPECT_TRUE(std::any_of(first, end, [&](auto& entry) { return entry.second == keys_in(e.getAllSubText()); }));
        }
    };
    for (auto& kind : { references, tutorials, vignettes })
        for (auto& page : pages_of(kind)) {
            SCOPED_TRACE(page.name + kind.suffix);
            auto text = contents_of(file_of(kind, page.name));
            EXPECT_EQ(text.find('<' + kind.root + " name=\"") + 1, text.find(kind.root)) << "the window wouldn't find the title";
            EXPECT_NE(text.npos, text.find("href=\"../../_vandrel_common.xsl\""));
            visit_all(*page.root, check);
        }
}

TEST_F(Pages, TheIndexListsEveryChapterAndEveryClass)
{
    auto index = juce::parseXML(juce::File(file_of(tutorials, "kivindex").string()));
    ASSERT_TRUE(index);
    std::set<std::string> listed { "kivindex" + tutorials.suffix };
    visit_all(*index, [&](const Element& e) { listed.insert(page_behind(e)); });
    for (auto& kind : { references, tutorials })
        for (auto& page : pages_of(kind))
            EXPECT_TRUE(listed.contains(page.name + kind.suffix)) << "kivindex lacks a link to " << page.name << kind.suffix;
}

}
