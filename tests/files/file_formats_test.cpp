// File types, and the readers of sound files, XML and collectives.
#include "files/formats/file_formats.h"

#include <gtest/gtest.h>
#include <kiv/object.h>
#include <kiv/soundfile.h>

#include <bit>
#include <filesystem>

#include "core/atoms/atom.h"
#include "files/formats/collective.h"
#include "files/formats/compressed_text.h"
#include "files/markup/xml_tree.h"
#include "files/search/object_names.h"
#include "files/search/search_path.h"
#include "support/collective_bytes.h"
#include "support/file_tree.h"
#include "support/support.h"

namespace {

using namespace std::string_literals;
using kiv::file_type;

class FileFormats : public testing::Test {
protected:
    FileFormats() { start_core(); }

    FileTree tree;
};

std::string big(uint64_t value, int size)
{
    std::string bytes;
    while (size-- > 0)
        bytes += char(value >> 8 * size);
    return bytes;
}

std::string little(uint64_t value, int size)
{
    auto bytes = big(value, size);
    return { bytes.rbegin(), bytes.rend() };
}

TEST_F(FileFormats, AreToldBySuffixAndContent)
{
    struct {
        const char* name;
        const char* bytes;
        std::initializer_list<uint32_t> types;
        uint32_t type;
    } cases[] = {
        { "a.kivpat", "", {}, file_type("JSON") },
        { "a.WAV", "", {}, file_type("WAVE") },
        { "a.wav", "", { file_type("JSON") }, 0 },
        { "notes", "words", {}, file_type("TEXT") },
        { "notes", " { }", {}, file_type("JSON") },
        { "notes", " { }", { file_type("TEXT") }, file_type("TEXT") },
        { "notes.2024", "words", { file_type("JSON") }, 0 },
        { "mine.xyz", "XY..", {}, file_type("XYfi") },
    };
    auto pattern = atoms_of(gensym("XYfi"), int32_t('X'), gensym("Y"), gensym("*"));
    sniffer_define(int32_t(pattern.size()), pattern.data());
    t_pathid root = tree.path("");
    for (auto& c : cases) {
        tree.write(c.name, c.bytes);
        t_fileinfo info {};
        int32_t result = path_extendedfileinfo(c.name, root, &info, std::data(c.types), int32_t(c.types.size()), 0);
        EXPECT_EQ(info.type, c.type) << c.name << c.bytes;
        EXPECT_EQ(result == 0, c.type != 0) << c.name;
    }

    struct {
        const char* name;
        int32_t flags, result;
        const char* stripped;
    } names[] = {
        { "a.b.kivpat", 0, 0, "a.b" },
        { "a.kivhelp", 0, 1, "a.kivhelp" },      // the help file of "a" is not "a"
        { "a.kivhelp", 1, 0, "a" },
        { "a.wav", 0, 0, "a.wav" },
        { "a.b/c", 0, 0, "a.b/c" },
    };
    for (auto& n : names) {
        char name[512];
        strcpy(name, n.name);
        EXPECT_EQ(fileformat_stripsuffixfortypes(name, patcher_types, std::size(patcher_types), n.flags), n.result);
        EXPECT_STREQ(name, n.stripped);
    }
}

TEST_F(FileFormats, OfSoundHaveHeaders)
{
    auto extended = big(0x400e, 2) + big(0xac44000000000000, 8);      // 44100
    auto chunk = [](const char* id, const std::string& bytes, bool is_big) {
        return id + (is_big ? big(bytes.size(), 4) : little(bytes.size(), 4)) + bytes + (bytes.size() % 2 ? "\0"s : "");
    };
    auto wave = [&](int code, int channels, int bits, const std::string& data) {
        auto format = little(uint64_t(code), 2) + little(uint64_t(channels), 2) + little(48000, 4) + little(0, 4) + little(0, 2)
            + little(uint64_t(bits), 2);
        return "RIFF" + little(0, 4) + "WAVE" + chunk("LIST", "odd", false) + chunk("fmt ", format, false)
            + chunk("data", data, false);
    };
    auto aiff = [&](int channels, int bits, const std::string& coding) {
        auto form = coding.empty() ? "AIFF"s : "AIFC"s;
        return "FORM" + big(0, 4) + form
            + chunk("COMM", big(uint64_t(channels), 2) + big(0, 4) + big(uint64_t(bits), 2) + extended + coding, true)
            + chunk("MARK", "marks", true) + chunk("SSND", big(4, 4) + big(0, 4) + std::string(124, 0), true);
    };
    auto next = [](uint32_t coding, uint32_t length) {
        return ".snd" + big(28, 4) + big(length, 4) + big(coding, 4) + big(8000, 4) + big(1, 4) + "info" + std::string(10, 0);
    };
    std::string data(60, 0);
    struct {
        std::string bytes;
        uint32_t compression;
        int32_t rate, channels, sample_size, is_big_endian;
        int64_t frames, offset;
    } good[] = {
        { wave(1, 2, 16, data), file_type("NONE"), 48000, 2, 2, 0, 15, 56 },
        { wave(1, 1, 8, data), file_type("UNSN"), 48000, 1, 1, 0, 60, 56 },
        { wave(1, 2, 24, data), file_type("NONE"), 48000, 2, 3, 0, 10, 56 },
        { wave(3, 1, 64, data), file_type("FL64"), 48000, 1, 8, 0, 7, 56 },
        { wave(1, 2, 16, data).substr(0, 76), file_type("NONE"), 48000, 2, 2, 0, 5, 56 },      // cut off
        { aiff(2, 16, ""), file_type("NONE"), 44100, 2, 2, 1, 30, 72 },
        { aiff(2, 16, "sowt"), file_type("NONE"), 44100, 2, 2, 0, 30, 76 },
        { aiff(1, 32, "fl32"), file_type("FL32"), 44100, 1, 4, 1, 30, 76 },
        { next(1, 0xffffffff), file_type("ULAW"), 8000, 1, 1, 1, 10, 28 },
        { next(3, 4), file_type("NONE"), 8000, 1, 2, 1, 2, 28 },
    };
    t_pathid root = tree.path("");
    t_sndfile_info info;
    for (auto& c : good) {
        tree.write("sound", c.bytes);
        ASSERT_EQ(sndfile_info("sound", root, 0, &info), 0) << &c - good;
        EXPECT_EQ(info.compression, c.compression);
        EXPECT_EQ(info.sample_rate, c.rate);
        EXPECT_EQ(info.channels, c.channels);
        EXPECT_EQ(info.sample_size, c.sample_size);
        EXPECT_EQ(info.is_big_endian, c.is_big_endian);
        EXPECT_EQ(info.frames, c.frames);
        EXPECT_EQ(info.data_offset, c.offset) << &c - good;
        EXPECT_EQ(info.markers != nullptr, info.file_type == file_type("AIFF") || info.file_type == file_type("AIFC"));
        sysmem_freehandle(info.markers);
    }
    for (auto& bytes : { ""s, "RIFF"s, wave(99, 2, 16, data), wave(1, 0, 16, data), wave(1, 2, 128, data),
             wave(1, 2, 16, data).substr(0, 40), aiff(2, 16, "none"), next(99, 4), next(3, 4).substr(0, 20) }) {
        tree.write("sound", bytes);
        EXPECT_EQ(sndfile_info("sound", root, 0, &info), -1);
    }
    tree.write("sound", wave(1, 2, 16, data));
    EXPECT_EQ(sndfile_info("sound", root, file_type("AIFF"), &info), -1);
    EXPECT_EQ(sndfile_info("sound", root, file_type("Sd2f"), &info), -1);
}

TEST_F(FileFormats, OfTextCanBePacked)
{
    std::string patcher;
    for (int i = 0; i < 1000; ++i)
        patcher += "{ \"box\" : " + std::to_string(i * 7919) + " }";
    for (auto& text : { patcher, ""s, "a"s, "\0\xff"s }) {
        auto packed = compressed_text(text);
        EXPECT_TRUE(compression_iscompressedjson(packed.data(), int32_t(packed.size())));
        EXPECT_EQ(decompressed("mail\n" + packed + "greetings"), text);
    }
    auto packed = compressed_text(patcher);
    EXPECT_EQ(decompressed(packed.substr(0, packed.size() / 2)), std::nullopt);
    EXPECT_EQ(decompressed("no marker"), std::nullopt);
    EXPECT_EQ(decompressed("-----BEGIN KIV TEXT-----\n99999999999999999999.AAAA"), std::nullopt);
}

TEST_F(FileFormats, OfXmlAreTrees)
{
    auto* x = xmltree_document_new();
    std::string text = "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<?style sheet?>\n"
                       "<doc>\n\t<t a=\"1\" b=\"two &amp; 3\">x <i>y</i> &lt;</t>\n\t<t/>\n</doc>\n";
    ASSERT_TRUE(read_xml(x, "<?style sheet?><doc><t a='1' b='two &amp; 3'>x <i>y</i> &lt;</t><t></t></doc>"));
    xmltree_document_createheader(x, gensym("iso-8859-1"));      // the text stays UTF-8, and must say so
    EXPECT_EQ(xml_text(x), text);
    auto* found = x->getelementsbytagname(gensym("t"));
    ASSERT_EQ(linklist_getsize(found), 2);
    auto* first = static_cast<t_xmltree_element*>(linklist_getindex(found, 0));
    EXPECT_EQ(first->text(), "x y <");
    ReceivedAtoms value;
    EXPECT_EQ(xmltree_element_getattribute(first, gensym("a"), &value.argc, &value.argv), 0);
    EXPECT_EQ(atom_getlong(value.argv), 1);
    ReceivedAtoms none;
    EXPECT_EQ(xmltree_element_getattribute(first, gensym("c"), &none.argc, &none.argv), -1);
    object_free(found);

    std::string deep;
    for (int i = 0; i < 100000; ++i)
        deep += "<a>";
    for (auto& bad :
        { "<a>"s, "text"s, "<a></b>"s, "<a/><b/>"s, deep, "<!DOCTYPE a [<!ENTITY e SYSTEM 'file:///etc/passwd'>]><a>&e;</b>"s })
        EXPECT_FALSE(read_xml(x, bad));
    EXPECT_EQ(xml_text(x), text);      // still there
    ASSERT_TRUE(read_xml(x, "<!DOCTYPE a [<!ENTITY e SYSTEM 'file:///etc/passwd'>]><a>&e;</a>"));
    EXPECT_EQ(x->text(), "");
    object_free(x);

    x = xmltree_document_new();
    auto* root = xmltree_document_createelement(x, gensym("root"));
    auto url = atoms_of(gensym("a\"b"));
    xmltree_element_setattribute(root, gensym("url"), 1, url.data());
    xmltree_element_setattribute(root, gensym("url"), 1, url.data());
    EXPECT_EQ(xmltree_node_appendchild(x, root), 0);
    EXPECT_EQ(xmltree_node_appendchild(root, x), -1);
    t_atom name;
    atom_setsym(&name, gensym((tree.name + "/x.xml").c_str()));
    EXPECT_EQ(xmltree_document_writefile(&name, x, 1), 0);
    EXPECT_EQ(tree.read("x.xml"), "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<root url=\"a&quot;b\"/>\n");
    object_free(x);
}

TEST_F(FileFormats, OfCollectivesHoldOtherFiles)
{
    EXPECT_EQ(collective_bytes({ { "a.kivpat", "JSON", 3, "{}" } }),
        "kv@c\0\0\0\4\0\0\0\x16JSON\0\0\0\2{}dire\0\0\0\x10\0\0\0\x0c\0\3\0\x08"
        "a.kivpat"s);
    auto bytes = collective_bytes({ { "top.kivpat", "JSON", 3, "{}" }, { "Words.txt", "TEXT", 0, "some words" },
        { "style.css", "TEXT", 0, "p {}" }, { "start.txt", "TEXT", 2, "collectivetest set 5;" } });
    tree.write("c.kvf", bytes);
    EXPECT_EQ(xpcoll_open("none.kvf", tree.path(""), 0, false, 0, nullptr), nullptr);
    auto* x = xpcoll_open("c.kvf", tree.path(""), 0, false, 0, nullptr);
    ASSERT_TRUE(x);
    EXPECT_GE(x->path, 10);

    constexpr uint32_t text[] = { file_type("TEXT") };
    char name[2048] = "words";
    t_pathid path;
    uint32_t type;
    ASSERT_EQ(kiv::locate_file(name, &path, &type, text), 0);
    EXPECT_STREQ(name, "Words.txt");
    EXPECT_EQ(path, x->path);
    EXPECT_EQ(fileformat_resolvetype("WORDS.txt", path, &type, text, 1, 1), 1);
    EXPECT_EQ(fileformat_resolvetype("top.kivpat", path, &type, text, 1, 1), 0);
    int32_t size = 0;
    EXPECT_EQ(path_getfilesize("words.TXT", path, &size), 0);
    EXPECT_EQ(size, 10);
    EXPECT_EQ(path_copyfile(path, name, tree.path(""), "out.txt"), 0);
    EXPECT_EQ(tree.read("out.txt"), "some words");
    char address[2048];      // for a web page, which finds the other files beside it
    ASSERT_EQ(path_tofileurl("words.txt#end", address), 0);
    std::string copy(address);
    ASSERT_TRUE(copy.starts_with("file:///") && copy.ends_with("/Words.txt#end")) << copy;
    copy = copy.substr(7, copy.rfind('/') - 7);
    EXPECT_TRUE(std::filesystem::exists(copy + "/Words.txt") && std::filesystem::exists(copy + "/style.css"));
    t_sysfile* f;
    EXPECT_EQ(path_opensysfile(name, path, &f, 2), -1);
    EXPECT_EQ(path_createsysfile("new", path, 0, &f), -1);
    object_free(x);
    EXPECT_FALSE(path_fileexists(name, path));

    auto is_read = [&](const std::string& bytes) {
        sysfile_openptrsize(const_cast<char*>(bytes.data()), uint32_t(bytes.size()), 0, &f);
        bool result = !read_collective(f).empty();
        sysfile_close(f);
        return result;
    };
    EXPECT_TRUE(is_read(bytes));
    for (size_t length = 0; length < bytes.size(); ++length)
        EXPECT_FALSE(is_read(bytes.substr(0, length))) << length;
    for (auto name : { "", "..", "a/b", "a\\b" })
        EXPECT_FALSE(is_read(collective_bytes({ { name, "TEXT", 0, "x" } }))) << name;
    EXPECT_FALSE(is_read(collective_bytes({ { "a", "TEXT", 0, "x" }, { "A", "TEXT", 0, "x" } })));
    EXPECT_FALSE(is_read(collective_bytes({ { "a", "TEXT", 4, "x" } })));
}

TEST_F(FileFormats, OfPluginsAreFoundByTheClassTheyServe)
{
    char name[512];
    EXPECT_EQ(nametab_filename(name, gensym("sum")), 0);
    EXPECT_STREQ(name, "sum");
    nametab_add(sym::empty, gensym("sum"), gensym("adder"));
    nametab_add(gensym("arithmetic"), gensym("difference"), gensym("adder"));
    EXPECT_EQ(nametab_filename(name, gensym("sum")), 1);
    EXPECT_STREQ(name, "adder");
    EXPECT_EQ(nametab_namesforfile(gensym("adder")), 2);
    nametab_add(sym::empty, gensym("moved"), gensym("adder"));
    nametab_add(sym::empty, gensym("moved"), gensym("elsewhere"));
    EXPECT_EQ(nametab_namesforfile(gensym("adder")), 2);
    EXPECT_EQ(nametab_namesforfile(gensym("elsewhere")), 1);
    EXPECT_EQ(nametab_helpname(gensym("difference"), name), 1);
    EXPECT_STREQ(name, "arithmetic");
    t_symbol* served;
    nametab_namefromfilename("/somewhere/adder.kve", &served);
    EXPECT_EQ(served, gensym("adder"));

    // The build puts the plug-ins beside the tests.
    auto* yaml = class_findbyname(sym::nobox, gensym("yaml"));
    EXPECT_TRUE(yaml);
    EXPECT_FALSE(class_findbyname(sym::nobox, gensym("../yaml")));
    tree.write("broken.kve", "no library");
    path_setdefault(tree.path(""));      // a library there is for patchers only
    posted();
    EXPECT_FALSE(class_findbyname(sym::nobox, gensym("broken")));
    EXPECT_TRUE(posted().empty());
    path_build(tree.path(""), false);
    EXPECT_FALSE(class_findbyname(sym::nobox, gensym("broken")));
    auto lines = posted();
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_TRUE(lines[0].starts_with("Error ")) << lines[0];
}

}
