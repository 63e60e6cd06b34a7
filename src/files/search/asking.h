// Which patcher asks for a file. A patcher finds, and writes, what lies beside its document, whatever was opened since. So up to
// three are asked in turn: the document that is being loaded or edited, the patcher of the object that has got the present message,
// and that of the event context. Each thread asks for itself.
#pragma once

#include <string>
#include <vector>

#include "files/hooks.h"

class Askers {
public:
    Askers();      // of this thread, now; each once
    const Asker* begin() const { return m_askers; }
    const Asker* end() const { return m_askers + m_count; }
    bool empty() const { return m_count == 0; }

private:
    void add(const Asker& asker);

    Asker m_askers[3];
    int m_count = 0;
};

// What the thread asks for while this lives, it asks for the patcher's document. Inside another one that one's stays: an abstraction
// that is being made is a part of the document that needs it.
class AskingFor {
public:
    explicit AskingFor(t_object* patcher);
    ~AskingFor();
    AskingFor(const AskingFor&) = delete;
    AskingFor& operator=(const AskingFor&) = delete;

private:
    bool m_is_first;
};

extern constinit thread_local t_object* patcher_at_work;      // for which the outermost of these stands

// Where a name without a folder is written: beside the first asker that has a folder, else in the default folder.
t_pathid folder_of_asker();

// Looks beside the asker, then in the default folder.
bool find_beside(t_pathid own_folder, std::string_view name, Types types, FoundFile& found, uint32_t renewals);
std::vector<std::string> base_names_beside(t_pathid own_folder, Types types);      // by which files are found without a suffix
