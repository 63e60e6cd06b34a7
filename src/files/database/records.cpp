#include "files/database/records.h"

#include <sys/stat.h>

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/text/characters.h"
#include "files/database/database.h"
#include "files/markup/json.h"
#include "files/markup/named_tag.h"
#include "files/markup/xml_text.h"
#include "files/paths/directory.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "system/os/sysfile.h"

namespace {

t_dictionary* dictionary_under(const t_atom& holder, t_symbol* key)
{
    auto* entry = atomisdictionary(&holder) ? static_cast<t_dictionary*>(holder.o)->find(key) : nullptr;
    return entry && atomisdictionary(&entry->value) ? static_cast<t_dictionary*>(entry->value.o) : nullptr;
}

// Appends the texts of the boxes of the patcher that a document or a box holds.
void append_box_texts(std::string& text, const t_atom& holder)
{
    auto* patcher = dictionary_under(holder, sym::patcher);
    auto* boxes = patcher ? patcher->find(sym::boxes) : nullptr;
    if (!boxes)
        return;
    for (auto& item : boxes->atoms()) {
        auto* box = dictionary_under(item, sym::box);
        if (auto* own = box ? box->find(sym::text) : nullptr)
            text.append(text.empty() ? "" : " ").append(plain_text(own->value));
        if (box)
            append_box_texts(text, as_atom(box));
    }
}

std::string text_of_patcher(std::string_view json)
{
    std::string text;
    t_atom document {};
    auto* reader = jsonreader_new();
    if (jsonreader_parse(reader, json.data(), int32_t(json.size()), &document) == 0 && document.type == ATOM_OBJECT) {
        append_box_texts(text, document);
        object_free(document.o);
    }
    object_free(reader);
    return text;
}

struct Role {
    std::string_view suffix;
    const char* name;
    std::string (*searchable_text)(std::string_view bytes);
    const char* title_element = nullptr;
};

constexpr Role roles[] = {
    { ".kivref.xml", "reffile", plain_text_of, "vandrelobject" },
    { ".kivtut.xml", "tutorial", plain_text_of, "chapter" },
    { ".kivvig.xml", "vignette", plain_text_of, "vignette" },
    { ".kivhelp", "helpfile", text_of_patcher },
    { ".kivpat", "patcher", nullptr },
    { ".kve", "object", nullptr },
};

struct File {
    std::string folder, name;
    auto operator<=>(const File&) const = default;
};

struct FileState {
    const Role* role;
    std::string date;
};

// A folder that is in the list under several names counts once.
std::map<File, FileState> files_in(const std::vector<std::string>& folders)
{
    std::map<File, FileState> files;
    std::set<std::pair<dev_t, ino_t>> visited;
    for (auto& folder : folders) {
        Directory directory(folder);
        struct stat status;
        if (!directory.is_open() || fstat(directory.descriptor(), &status) != 0
            || !visited.emplace(status.st_dev, status.st_ino).second)
            continue;
        while (auto* entry = directory.next()) {
            auto key = name_key(entry->d_name);
            auto* role = std::ranges::find_if(roles, [&](auto& r) { return key.ends_with(r.suffix); });
            if (int64_t time = 0; role != std::end(roles) && file_time(folder + '/' + entry->d_name, time))
                files[{ folder, entry->d_name }] = { role, std::to_string(time) };
        }
    }
    return files;
}

int32_t record(t_object* database, const File& file, const FileState& state)
{
    auto& role = *state.role;
    QueryText name(file.name), folder(file.folder), base_name(file.name.substr(0, file.name.size() - role.suffix.size()));
    int32_t result = db_execute(database, R"(
        INSERT INTO files (filename, folder, moddate) VALUES (?1, ?2, ?3) ON CONFLICT (filename, folder) DO UPDATE SET moddate = ?3;
        INSERT INTO objects (file_id_ext, role_id_ext, name)
            SELECT file_id, role_id, ?4 FROM files, roles WHERE filename = ?1 AND folder = ?2 AND rolename = ?5
            ON CONFLICT DO UPDATE SET validity = 1;
    )",
        { name, folder, QueryText(state.date), base_name, QueryText(role.name) });
    std::string bytes;
    if (result != 0 || !role.searchable_text || read_file(file.folder + '/' + file.name, bytes) != 0)
        return result;
    auto* title = role.title_element ? read_named_tag(bytes, role.title_element).name : nullptr;
    return db_execute(database, R"(
        INSERT OR REPLACE INTO docs (object_id_ext, doc_content, title) SELECT object_id, ?4, ?5 FROM files
            JOIN objects ON name = ?3 AND file_id_ext = file_id WHERE filename = ?1 AND folder = ?2
    )",
        { name, folder, base_name, QueryText(role.searchable_text(bytes)),
            *name_of(title) ? as_atom(title) : t_atom(base_name) });
}

}

int32_t record_files(t_object* database, const std::vector<std::string>& folders)
{
    DatabaseRows known;
    int32_t result = db_readrows(database, known, R"(
        SELECT folder, filename, moddate, object_id FROM objects JOIN files ON file_id_ext = file_id
            WHERE flags & 2 = 0 AND validity = 1
    )");
    auto changed = files_in(folders);
    std::vector<std::string> gone;
    for (auto& row : known) {
        if (auto found = changed.find({ row[0], row[1] }); found == changed.end())
            gone.push_back(row[3]);
        else if (found->second.date == row[2])
            changed.erase(found);
    }
    if (result != 0 || (changed.empty() && gone.empty()))
        return result;

    result = db_execute(database, "BEGIN IMMEDIATE");
    if (result != 0)
        return result;
    for (auto id = gone.begin(); result == 0 && id != gone.end(); ++id)
        result = db_execute(database, "UPDATE objects SET validity = -1 WHERE object_id = ?", { QueryText(*id) });
    for (auto file = changed.begin(); result == 0 && file != changed.end(); ++file)
        result = record(database, file->first, file->second);
    int32_t ending = db_execute(database, result == 0 ? "COMMIT" : "ROLLBACK");
    return result != 0 ? result : ending;
}

std::string plain_text_of(std::string_view xml)
{
    std::string text;
    while (!xml.empty()) {
        size_t tag = std::min(xml.find('<'), xml.size());
        text += xml_unescaped(xml.substr(0, tag));
        xml.remove_prefix(std::min(xml.find('>', tag), xml.size() - 1) + 1);
        if (xml.substr(0, 1).find_first_of(",.;:)") != 0)      // a tag parts words, but not a word from its comma
            text += ' ';
    }
    std::string result;
    for (char c : text) {
        if (!is_space(c))
            result += c;
        else if (!result.empty() && result.back() != ' ')
            result += ' ';
    }
    if (result.ends_with(' '))
        result.pop_back();
    return result;
}
