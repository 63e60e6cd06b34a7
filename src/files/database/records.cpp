#include "files/database/records.h"

#include "core/atoms/atom.h"
#include "core/atoms/string.h"
#include "files/database/database.h"
#include "files/markup/xml_text.h"
#include "files/paths/directory.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "system/os/sysfile.h"

namespace {

struct {
    std::string_view suffix;
    const char* role;
    bool is_page;
} constexpr roles[] = {
    { ".kivref.xml", "reffile", true },
    { ".kivtut.xml", "tutorial", true },
    { ".kivvig.xml", "vignette", true },
    { ".kivhelp", "helpfile", false },
    { ".kivpat", "patcher", false },
    { ".kve", "object", false },
};

// A text as a value for a query; it need not become a symbol.
class Text {
public:
    explicit Text(const std::string& text)
        : m_string(string_new(text.c_str()))
    {
    }
    ~Text() { object_free(m_string); }
    Text(const Text&) = delete;
    Text& operator=(const Text&) = delete;
    operator t_atom() const { return as_atom(m_string); }

private:
    t_string* m_string;
};

void record(t_object* database, const std::string& folder, const std::string& file)
{
    for (auto& role : roles) {
        if (!name_key(file).ends_with(role.suffix))
            continue;
        int64_t time = 0;
        auto full_name = folder + '/' + file;
        file_time(full_name, time);
        Text file_text(file), folder_text(folder), date(std::to_string(time)), role_name(role.role);
        Text name(file.substr(0, file.size() - role.suffix.size()));

        t_object* known = nullptr;
        db_execute(database, R"(
            SELECT object_id FROM files JOIN objects ON file_id_ext = file_id
                WHERE filename = ? AND folder = ? AND moddate = ?
        )",
            { file_text, folder_text, date }, &known);
        bool is_known = db_result_numrecords(known) > 0;
        object_free(known);
        db_execute(database, R"(
            INSERT INTO files (filename, folder, moddate) VALUES (?1, ?2, ?3)
                ON CONFLICT (filename, folder) DO UPDATE SET moddate = ?3;
            INSERT INTO objects (file_id_ext, role_id_ext, name)
                SELECT file_id, role_id, ?4 FROM files, roles WHERE filename = ?1 AND folder = ?2 AND rolename = ?5
                ON CONFLICT DO UPDATE SET validity = 1;
        )",
            { file_text, folder_text, date, name, role_name });
        std::string bytes;
        if (is_known || (role.is_page && read_file(full_name, bytes) != 0))
            return;
        Text content(role.is_page ? plain_text_of(bytes) : std::string());
        db_execute(database, R"(
            INSERT OR REPLACE INTO docs (object_id_ext, doc_content)
                SELECT object_id, ?3 FROM objects JOIN files ON file_id_ext = file_id
                    WHERE filename = ?1 AND folder = ?2
        )",
            { file_text, folder_text, content });
        return;
    }
}

}

void record_files(t_object* database, const std::vector<std::string>& folders)
{
    db_execute(database, "BEGIN; UPDATE objects SET validity = 0 WHERE flags & 2 = 0");
    for (auto& folder : folders)
        for (Directory directory(folder); auto* entry = directory.next();)
            record(database, folder, entry->d_name);
    db_execute(database, "COMMIT");
}

std::string plain_text_of(std::string_view xml)
{
    std::string text;
    while (!xml.empty()) {
        size_t tag = std::min(xml.find('<'), xml.size());
        text += xml_unescaped(xml.substr(0, tag));
        text += ' ';
        xml.remove_prefix(std::min(xml.find('>', tag), xml.size() - 1) + 1);
    }
    std::string result;
    for (char c : text) {
        bool is_space = c == ' ' || c == '\t' || c == '\r' || c == '\n';
        if (!is_space)
            result += c;
        else if (!result.empty() && result.back() != ' ')
            result += ' ';
    }
    if (result.ends_with(' '))
        result.pop_back();
    return result;
}
