// The plug-in that reads and writes YAML.
#include <gtest/gtest.h>
#include <kiv/dictobj.h>
#include <kiv/memory.h>

#include <filesystem>
#include <fstream>

#include "core/containers/yaml_bridge.h"
#include "core/plugins/plugin.h"
#include "support/support.h"

namespace {

std::string json_of(t_dictionary* d)
{
    t_handle text = nullptr;
    if (!d || dictionary_serializeblob(d, &text) != 0)
        return "";
    std::string json = text->data;
    sysmem_freehandle(text);
    std::erase_if(json, [](char c) { return c == '\r' || c == '\n' || c == '\t'; });
    return json;
}

class Yaml : public testing::Test {
protected:
    Yaml()
    {
        start_core();
        static auto plugin = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "plugins/yaml.kve";
        static bool is_loaded = load_plugin(plugin.c_str(), gensym("yaml"));
        EXPECT_TRUE(is_loaded);
    }
    ~Yaml() { std::filesystem::remove(m_file); }

    std::string read(const std::string& text)
    {
        std::ofstream(m_file) << text;
        t_dictionary* d = nullptr;
        int32_t result = yaml_bridge_read(m_file.c_str(), 0, &d);
        EXPECT_EQ(result == 0, d != nullptr);
        auto json = json_of(d);
        if (d)
            object_free(d);
        return json;
    }

    std::string m_file = std::filesystem::temp_directory_path() / ("kiv-test-" + std::to_string(getpid()) + ".yaml");
};

TEST_F(Yaml, ReadsDictionaries)
{
    struct {
        const char* text;
        const char* json;
    } cases[] = {
        { "a: 1\nb: -2.5  # a comment\nc: some text\n", R"({"a" : 1,"b" : -2.5,"c" : "some text"})" },
        { "s:\n  a: 1\n  l:\n  - 1\n  - two\n  - x: 3\n", R"({"s" : {"a" : 1,"l" : [ 1, "two", {"x" : 3} ]}})" },
        { "{a: [1, 2.], b: {}, c: []}", R"({"a" : [ 1, 2.0 ],"b" : {},"c" : [  ]})" },
        { "a: '1'\nb: \"tr\\u00fce\\n\"\nc: true\nd: ~\ne:\n", R"({"a" : "1","b" : "trüe\n","c" : 1,"d" : 0,"e" : 0})" },
        { "a: |\n  two\n  lines\n", R"({"a" : "two\nlines\n"})" },
        { "a: 1\na: 2\n", R"({"a" : 2})" },
        { "- 1\n", "" },
        { "a: &x 1\nb: *x\n", "" },
        { "a: !!str 1\n", "" },
        { "a: [1\nb: 2\n", "" },
        { "a: 1\n---\nb: 2\n", "" },
    };
    for (auto& c : cases)
        EXPECT_EQ(read(c.text), c.json) << c.text;
    for (int depth : { 500, 600, 100000 })
        EXPECT_EQ(read("a: " + std::string(depth, '[') + std::string(depth, ']')).empty(), depth > 512);
}

TEST_F(Yaml, WritesWhatItReadsBack)
{
    const char* json = R"({"a" : 1,"b" : 2.0,"c" : "text: with # signs","d" : "12","e" : "true","f" : "","g" : " x\n\u0001é",)"
                       R"("h" : [ 1, "-", "~" ],"i" : {"12" : {},"j" : [ {"k" : 0.1}, [ 1 ] ]}})";
    t_dictionary* d = nullptr;
    ASSERT_EQ(dictobj_dictionaryfromstring(&d, json, true, nullptr), 0);
    EXPECT_EQ(yaml_bridge_write(d, m_file.c_str(), 0), 0);
    t_dictionary* again = nullptr;
    EXPECT_EQ(yaml_bridge_read(m_file.c_str(), 0, &again), 0);
    EXPECT_EQ(json_of(again), json);
    EXPECT_NE(yaml_bridge_write(d, "/nowhere/file.yaml", 0), 0);
    EXPECT_NE(yaml_bridge_read("/nowhere/file.yaml", 0, &again), 0);
    object_free(d);
    object_free(again);
}

}
