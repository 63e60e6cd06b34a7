#include "files/formats/file_formats.h"

#include <kiv/post.h>

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <memory>
#include <unordered_map>
#include <utility>

#include "core/atoms/atom.h"
#include "core/base/post.h"
#include "core/text/lower_case.h"
#include "core/text/one_line.h"
#include "files/formats/collective.h"
#include "files/formats/file_types.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

namespace {

constexpr size_t sniffed_size = 1024;

struct SnifferRow {
    uint32_t type;
    Sniffer sniffer;
    std::vector<int16_t> pattern;
};

// A new table takes the old one's place with every change, so readers never see one that moves.
struct Table {
    FileFormats rows;
    std::unordered_map<std::string_view, FileFormats> by_suffix;
    std::vector<SnifferRow> sniffers;
};

std::atomic<const Table*> table = new Table;

template<class Change> void change_table(Change change)
{
    static std::vector<std::unique_ptr<const Table>> old_ones;
    auto* old = table.load(std::memory_order_relaxed);
    auto* changed = new Table(*old);
    change(*changed);
    table.store(changed, std::memory_order_release);
    old_ones.emplace_back(old);
}

const Table& current() { return *table.load(std::memory_order_acquire); }

bool contains(Types types, uint32_t type) { return types.empty() || std::find(types.begin(), types.end(), type) != types.end(); }

std::string beginning_of(const std::string& full_name)
{
    std::string bytes(sniffed_size, 0);
    int descriptor = open(full_name.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    ssize_t size = descriptor < 0 ? 0 : read(descriptor, bytes.data(), bytes.size());
    if (descriptor >= 0)
        close(descriptor);
    bytes.resize(size_t(std::max<ssize_t>(size, 0)));
    return bytes;
}

bool has_pattern(std::string_view beginning, std::span<const int16_t> pattern)
{
    return beginning.size() >= pattern.size()
        && std::equal(pattern.begin(), pattern.end(), beginning.begin(),
            [](int16_t wanted, char c) { return wanted < 0 || wanted == static_cast<unsigned char>(c); });
}

bool is_json(std::string_view beginning, std::span<const int16_t>)
{
    size_t first = beginning.find_first_not_of(" \t\r\n\xef\xbb\xbf");
    return first != beginning.npos && beginning[first] == '{';
}

bool is_text(std::string_view beginning, std::span<const int16_t>) { return beginning.find('\0') == beginning.npos; }

uint32_t sniff(const std::string& full_name, Types wanted)
{
    std::string beginning;
    for (auto& row : current().sniffers) {
        if (!contains(wanted, row.type))
            continue;
        if (beginning.empty() && (beginning = beginning_of(full_name)).empty())
            return contains(wanted, kiv::file_type("TEXT")) ? kiv::file_type("TEXT") : 0;
        if (row.sniffer(beginning, row.pattern))
            return row.type;
    }
    return 0;
}

bool agrees(const std::string& full_name, uint32_t type)
{
    bool has_sniffer = false;
    std::string beginning;
    for (auto& row : current().sniffers) {
        if (row.type != type)
            continue;
        if (!std::exchange(has_sniffer, true))
            beginning = beginning_of(full_name);
        if (row.sniffer(beginning, row.pattern))
            return true;
    }
    return !has_sniffer;
}

struct {
    const char* suffix;
    const char* type;
    const char* kind;
    const char* description;
    int32_t flags = 0;
} constexpr formats[] = {
    { ".kivpat", "JSON", "patcher", "Kiv Patcher" },
    { ".kivhelp", "JSON", "helpfile", "Kiv Help File", FORMAT_HIDDEN },
    { ".json", "JSON", "json", "JSON File", FORMAT_HIDDEN },
    { ".kivpref", "JSON", "json", "Kiv Preferences", FORMAT_HIDDEN },
    { ".kivdefaults", "JSON", "json", "Kiv Defaults", FORMAT_HIDDEN },
    { ".kivdefines", "JSON", "json", "Kiv Definitions", FORMAT_HIDDEN },
    { ".kivproto", "JSON", "prototype", "Object Prototype", FORMAT_HIDDEN },
    { ".kivpresets", "JSON", "json", "Kiv Presets", FORMAT_HIDDEN },
    { ".kivswatches", "JSON", "json", "Kiv Color Swatches", FORMAT_HIDDEN },
    { ".kivfonts", "JSON", "json", "Kiv Fonts", FORMAT_HIDDEN },
    { ".yaml", "YAML", "textfile", "YAML File", FORMAT_HIDDEN },
    { ".yml", "YAML", "textfile", "YAML File", FORMAT_HIDDEN },
    { ".txt", "TEXT", "textfile", "Text File" },
    { ".text", "TEXT", "textfile", "Text File" },
    { ".xml", "TEXT", "xmlfile", "XML File", FORMAT_HIDDEN },
    { ".html", "TEXT", "textfile", "HTML File", FORMAT_HIDDEN },
    { ".htm", "TEXT", "textfile", "HTML File", FORMAT_HIDDEN },
    { ".css", "TEXT", "textfile", "Style Sheet", FORMAT_HIDDEN },
    { ".csv", "TEXT", "textfile", "Comma-Separated Values", FORMAT_HIDDEN },
    { ".md", "TEXT", "textfile", "Markdown File", FORMAT_HIDDEN },
    { ".js", "TEXT", "javascript", "JavaScript File" },
    { ".lua", "TEXT", "lua", "Lua Script" },
    { ".java", "TEXT", "java", "Java Source", FORMAT_HIDDEN },
    { ".c", "TEXT", "textfile", "C Source", FORMAT_HIDDEN },
    { ".h", "TEXT", "textfile", "C Header", FORMAT_HIDDEN },
    { ".cpp", "TEXT", "textfile", "C++ Source", FORMAT_HIDDEN },
    { ".kve", "iLaF", "object", "Kiv Object" },
    { ".kvf", "kv@c", "collective", "Kiv Collective" },
    { ".kivproj", "mPrj", "project", "Kiv Project" },
    { ".kivzip", "mZip", "project", "Kiv Project Archive" },
    { ".akvd", "akvd", "device", "Device" },
    { ".zip", "zip ", "file", "ZIP Archive", FORMAT_HIDDEN },
    { ".exe", "APPL", "application", "Application" },
    { ".aif", "AIFF", "audiofile", "AIFF File" },
    { ".aiff", "AIFF", "audiofile", "AIFF File" },
    { ".aifc", "AIFC", "audiofile", "AIFC File" },
    { ".wav", "WAVE", "audiofile", "WAVE File" },
    { ".wave", "WAVE", "audiofile", "WAVE File" },
    { ".snd", "NxTS", "audiofile", "NeXT/Sun File" },
    { ".au", "ULAW", "audiofile", "NeXT/Sun File" },
    { ".sd2", "Sd2f", "audiofile", "Sound Designer II File" },
    { ".flac", "FLAC", "audiofile", "FLAC File" },
    { ".raw", "DATA", "audiofile", "Raw Audio File" },
    { ".mid", "Midi", "midifile", "Standard MIDI File" },
    { ".midi", "Midi", "midifile", "Standard MIDI File" },
    { ".svg", "svg ", "vectorimagefile", "SVG File" },
    { ".png", "PNG ", "imagefile", "PNG File" },
    { ".jpg", "JPEG", "imagefile", "JPEG File" },
    { ".jpeg", "JPEG", "imagefile", "JPEG File" },
    { ".gif", "GIFf", "imagefile", "GIF File" },
    { ".tif", "TIFF", "imagefile", "TIFF File" },
    { ".tiff", "TIFF", "imagefile", "TIFF File" },
    { ".bmp", "BMP ", "imagefile", "Bitmap" },
    { ".fxp", "AFxP", "preset", "Plug-in Preset" },
    { ".fxb", "AFxB", "preset", "Plug-in Bank" },
    { ".aupreset", "AUps", "preset", "Plug-in Preset" },
};

uint32_t type_from(const char* text)
{
    uint32_t type = 0;
    for (int i = 0; i < 4; ++i)
        type = type << 8 | (*text ? static_cast<unsigned char>(*text++) : ' ');
    return type;
}

}

const FileFormats& all_formats() { return current().rows; }

const FileFormats& formats_of_suffix(std::string_view suffix)
{
    static const FileFormats none;
    auto& by_suffix = current().by_suffix;
    auto found = by_suffix.find(suffix);
    auto is_capital = [](char c) { return c >= 'A' && c <= 'Z'; };
    if (found == by_suffix.end() && std::any_of(suffix.begin(), suffix.end(), is_capital))
        found = by_suffix.find(in_lower_case(suffix));
    return found == by_suffix.end() ? none : found->second;
}

FileFormats formats_of_type(uint32_t type)
{
    FileFormats found;
    std::copy_if(all_formats().begin(), all_formats().end(), std::back_inserter(found), [=](auto* f) { return f->type == type; });
    return found;
}

void fileformat_init()
{
    if (!all_formats().empty())
        return;
    for (auto& f : formats)
        fileformat_addsuffix(gensym(f.suffix), type_from(f.type), f.flags, f.description, gensym(f.kind));
    fileformat_installsniffer(kiv::file_type("JSON"), is_json, {});
    fileformat_installsniffer(kiv::file_type("Midi"), nullptr, std::array<int16_t, 4> { 'M', 'T', 'h', 'd' });
    for (int16_t version : { 2, 3 })      // patchers in the binary form have no suffix of their own
        fileformat_installsniffer(old_patcher_type, nullptr, std::array<int16_t, 4> { version, 0, 0, 0 });
    fileformat_installsniffer(kiv::file_type("TEXT"), is_text, {});
}

void fileformat_addsuffix(t_symbol* suffix, uint32_t type, int32_t flags, const char* description, t_symbol* kind)
{
    change_table([&](Table& t) {
        suffix = gensym(in_lower_case(suffix->name).c_str());
        auto& same = t.by_suffix[suffix->name];
        auto* row = new FileFormat { suffix, type, flags, description, kind, int32_t(same.size()), t.rows.size() };
        auto is_old = [=](auto* f) { return f->suffix == suffix && f->type == type; };
        auto old = std::find_if(t.rows.begin(), t.rows.end(), is_old);
        if (old == t.rows.end()) {
            t.rows.push_back(row);
            same.push_back(row);
            return;
        }
        *row = **old;
        row->description = description;
        *std::find_if(same.begin(), same.end(), is_old) = row;
        *old = row;
    });
}

void fileformat_installsniffer(uint32_t type, Sniffer sniffer, std::span<const int16_t> pattern)
{
    // Anything without a zero byte passes for text, so that test is the last one.
    change_table([&](Table& t) {
        auto place = std::find_if(t.sniffers.begin(), t.sniffers.end(), [](auto& row) { return row.sniffer == is_text; });
        t.sniffers.insert(place, { type, sniffer ? sniffer : has_pattern, { pattern.begin(), pattern.end() } });
    });
}

void sniffer_define(int32_t argc, const t_atom* argv)
{
    if (argc < 1)
        return;
    std::vector<int16_t> pattern;
    for (int32_t i = 1; i < argc; ++i) {
        int16_t byte = -1;      // any
        if (argv[i].type == ATOM_LONG)
            byte = uint8_t(argv[i].l);
        else if (argv[i].type == ATOM_SYMBOL && std::strcmp(argv[i].s->name, "*") != 0)
            byte = uint8_t(argv[i].s->name[0]);
        pattern.push_back(byte);
    }
    fileformat_installsniffer(type_from(atom_getsym(argv)->name), nullptr, pattern);
}

uint32_t type_of_suffix(std::string_view suffix, Types wanted)
{
    auto& rows = formats_of_suffix(suffix);
    auto found = std::find_if(rows.begin(), rows.end(), [=](auto* f) { return contains(wanted, f->type); });
    return found == rows.end() ? 0 : (*found)->type;
}

uint32_t type_of_file(const std::string& full_name, Types wanted, bool is_strict)
{
    auto& rows = formats_of_suffix(suffix_of(full_name));
    for (auto* f : rows)
        if (contains(wanted, f->type) && (!is_strict || !(f->flags & FORMAT_CHECKED) || agrees(full_name, f->type)))
            return f->type;
    return rows.empty() || is_strict ? sniff(full_name, wanted) : 0;
}

// Of texts, the plain ones hold messages. Pages of the documentation are shown.
static bool is_of_programs(const FileFormat* f)
{
    std::string_view kind = f->kind->name;
    if (f->type == kiv::file_type("TEXT"))
        return kind == "xmlfile" || (kind == "textfile" && !(f->flags & FORMAT_HIDDEN));
    return contains(patcher_types, f->type) && kind != "json" && kind != "prototype";
}

// Suffixes that people know from elsewhere, besides those in the table of formats. ".opus" is none of them: "Sonatas. Opus 2".
static constexpr std::string_view foreign_suffixes[] { "3gp", "7z", "aac", "avi", "avif", "bz2", "doc", "docm", "docx", "eml",
    "eps", "epub", "flv", "gz", "heic", "heif", "ico", "ics", "iso", "jfif", "jpe", "m4a", "m4v", "mka", "mkv", "mobi", "mov",
    "mp2", "mp3", "mp4", "mpeg", "mpg", "odg", "odp", "ods", "odt", "oga", "ogg", "ogv", "otf", "pdf", "pps", "ppt", "pptx",
    "psd", "rar", "rtf", "svgz", "tar", "tgz", "ttf", "vcf", "webm", "webp", "wma", "wmv", "xls", "xlsm", "xlsx" };

static bool is_known_suffix(std::string_view word)
{
    return std::ranges::binary_search(foreign_suffixes, in_lower_case(word))
        || !formats_of_suffix('.' + std::string(word)).empty();
}

// "Dr. Who" goes on with a word, "J. S. Bach" with an initial, "a. webp" and "a. Pdf" with a suffix.
static bool is_capitalized(std::string_view word)
{
    auto is_small = [](char c) { return c >= 'a' && c <= 'z'; };
    if (word.size() == 1 && word[0] >= 'A' && word[0] <= 'Z')
        return true;
    return !word.empty() && !is_small(word[0]) && std::ranges::any_of(word, is_small)
        && word.find_first_of("0123456789") == word.npos && !is_known_suffix(word);
}

static std::string_view first_word_of(std::string_view text)
{
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    return text.substr(0, text.find(' '));
}

static bool reads_like_suffix(std::string_view text)
{
    auto is_plain = [](char c) { return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
    return (!text.empty() && is_plain(text[0])) || is_known_suffix(first_word_of(text));
}

// The name as people see it in a list of files. The signs that are drawn like the full stop are those of Unicode's table of look-alikes,
// and four of wide scripts. Where no plain letter follows, they mean what they mean in their own scripts.
static std::string as_seen(std::string_view name)
{
    constexpr std::string_view signs[] { "\u0660", "\u06f0", "\u0701", "\u0702", "\u2024", "\ua4f8", "\ua60e", "\U00010a50",
        "\U0001d16d", "\u3002", "\ufe52", "\uff0e", "\uff61" };
    auto seen = on_one_line(name);
    for (auto sign : signs)
        for (size_t place = 0; (place = seen.find(sign, place)) != seen.npos; ++place)
            if (reads_like_suffix(std::string_view(seen).substr(place + sign.size())))
                seen.replace(place, sign.size(), ".");
    return seen;
}

// A number, or the words behind a full stop, are no suffix: "Study 1.2", "Op. 3 No. 1". What stands before them may have one, as in
// "song.mp3 (1)". Blanks and dots at the end aren't seen in a list of files. A text holds messages, and no patcher.
static bool is_programs_name(std::string_view name, uint32_t type)
{
    name = name.substr(0, name.find_last_not_of(" .") + 1);
    auto suffix = suffix_of(name);
    if (suffix.empty())
        return true;
    auto word = first_word_of(suffix.substr(1));
    bool is_number = word.find_first_not_of("0123456789") == word.npos;
    if (is_number || (suffix[1] == ' ' && is_capitalized(word)))
        return is_programs_name(name.substr(0, name.size() - suffix.size()), type);
    return std::ranges::any_of(formats_of_suffix('.' + std::string(word)),
        [=](auto* f) { return is_of_programs(f) && (f->type != kiv::file_type("TEXT") || type == f->type); });
}

bool may_be_program(std::string_view name, uint32_t type)
{
    constexpr std::string_view turns_letters_round = "\u202e";      // "gnp.kivpat" then reads "tapvik.png"
    return name.find(turns_letters_round) == name.npos && is_programs_name(as_seen(name), type);
}

std::vector<uint32_t> typelist_make(int32_t kinds)
{
    constexpr int32_t patchers = 1;
    if (kinds & patchers)
        return { document_types.begin(), document_types.end() };
    return {};
}

void post_formats()
{
    for (auto* f : all_formats()) {
        t_symbol* type;
        fileformat_typetosym(f->type, &type);
        post("%s -> %s, nosub %d, ambiguous %d", f->suffix->name, type->name, f->flags, f->ambiguity);
    }
}

// ---- the interface -----------------------------------------------------------------------------------------------
void fileformat_suffix(const char* name, char* suffix) noexcept { put_name(suffix, suffix_of(name)); }

int32_t fileformat_matchsuffix(const char* name, char* suffix, const uint32_t* types, int32_t count) noexcept
{
    auto found = in_lower_case(suffix_of(name));
    bool matches = !found.empty() && type_of_suffix(found, types_of(types, count)) != 0;
    put_name(suffix, matches ? found : "");
    return matches;
}

int32_t fileformat_istextsuffix(const char* name) noexcept
{
    constexpr uint32_t text[] = { kiv::file_type("TEXT") };
    auto suffix = suffix_of(name);
    return suffix.empty() || type_of_suffix(suffix, text) != 0;
}

int32_t fileformat_stripsuffixfortypes(char* name, const uint32_t* types, int32_t count, int32_t flags) noexcept
{
    auto suffix = suffix_of(name);
    auto wanted = types_of(types, count);
    for (auto* f : formats_of_suffix(suffix)) {
        if (!contains(wanted, f->type))
            continue;
        if (flags == 0 && f->flags & FORMAT_HIDDEN)
            return 1;
        name[suffix.data() - name] = 0;
        return 0;
    }
    return 0;
}

int32_t fileformat_suffixesfortype(uint32_t type, t_symbol** suffixes, int32_t* count) noexcept
{
    auto found = formats_of_type(type);
    *count = std::min(*count, int32_t(found.size()));
    std::transform(found.begin(), found.begin() + std::max(*count, 0), suffixes, [](auto* f) { return f->suffix; });
    return *count > 0 ? 0 : -1;
}

int32_t fileformat_resolvetype(
    const char* name, t_pathid path, uint32_t* type, const uint32_t* types, int32_t count, int32_t strict) noexcept
{
    auto wanted = types_of(types, count);
    auto full_name = existing_name_in(path, name);
    if (is_collective(path))
        *type = collective_typeof(path, name);
    else if (full_name.empty())      // there is only the name to go by
        *type = type_of_suffix(suffix_of(name), wanted);
    else
        *type = type_of_file(full_name, wanted, strict != 0);
    return *type != 0 && contains(wanted, *type);
}

int32_t fileformat_gettype(
    int32_t count, const uint32_t* types, const char* name, t_pathid path, uint32_t* type, int32_t strict) noexcept
{
    return all_formats().empty() ? 0 : fileformat_resolvetype(name, path, type, types, count, strict);
}

void fileformat_symtotype(t_symbol* s, uint32_t* type) noexcept { *type = type_from(s->name); }

void fileformat_typetosym(uint32_t type, t_symbol** s) noexcept
{
    char text[5] = { char(type >> 24), char(type >> 16), char(type >> 8), char(type) };
    for (int i = 3; i >= 0 && text[i] == ' '; --i)
        text[i] = 0;
    *s = gensym(text);
}

int32_t typelist_contains(int32_t count, const uint32_t* types, uint32_t type) noexcept
{
    return contains(types_of(types, count), type);
}
