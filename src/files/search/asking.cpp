#include "files/search/asking.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "core/messages/dispatch.h"
#include "core/object/object_range.h"
#include "system/events/event_context.h"

constinit thread_local t_object* patcher_at_work = nullptr;

AskingFor::AskingFor(t_object* patcher)
    : m_is_first(!patcher_at_work)
{
    if (m_is_first)
        patcher_at_work = patcher;
}

AskingFor::~AskingFor()
{
    if (m_is_first)
        patcher_at_work = nullptr;
}

// ---- who asks ----------------------------------------------------------------------------------------------------------

static Asker asker_of(void* x) { return is_object(x) ? file_hooks.asker_of(static_cast<t_object*>(x)) : Asker {}; }

// The innermost context with a project counts, and the innermost one with a folder.
static Asker asker_of_contexts()
{
    Asker found;
    for (auto* context = eventcontext_get(); context && !found.project; context = context->previous) {
        auto asker = asker_of(context->object);
        found = { asker.project, found.folder != 0 ? found.folder : asker.folder };
    }
    return found;
}

Askers::Askers()
{
    add(asker_of(patcher_at_work));
    add(asker_of(message_receiver));
    add(asker_of_contexts());
}

void Askers::add(const Asker& asker)
{
    if (asker != Asker {} && std::find(begin(), end(), asker) == end())
        m_askers[m_count++] = asker;
}

t_pathid folder_of_asker()
{
    for (auto& asker : Askers())
        if (asker.folder != 0)
            return asker.folder;
    return path_getdefault();
}

// ---- what lies beside documents ----------------------------------------------------------------------------------------

// The folders that were looked in lately, the last one first.
static std::shared_ptr<FileIndex> index_of(t_pathid folder)
{
    using Entry = std::pair<t_pathid, std::shared_ptr<FileIndex>>;
    constexpr size_t most = 16;
    static auto& lock = *new std::mutex;
    static auto& known = *new std::vector<Entry>;
    std::unique_lock hold(lock);
    if (auto entry = std::ranges::find(known, folder, &Entry::first); entry != known.end()) {
        std::rotate(known.begin(), entry, entry + 1);
        return known.front().second;
    }
    hold.unlock();      // others look on while this folder is read
    auto index = std::make_shared<FileIndex>();
    if (!index->add(folder))
        return index;
    hold.lock();
    known.emplace(known.begin(), folder, index);
    if (known.size() > most)
        known.pop_back();
    return index;
}

// 0 for none.
static std::array<t_pathid, 2> folders_beside(t_pathid own_folder)
{
    t_pathid usual = path_getdefault();
    return { own_folder, usual == own_folder ? t_pathid(0) : usual };
}

bool find_beside(t_pathid own_folder, std::string_view name, Types types, FoundFile& found, uint32_t renewals)
{
    return std::ranges::any_of(folders_beside(own_folder),
        [&](t_pathid folder) { return folder != 0 && index_of(folder)->find(name, types, found, renewals); });
}

std::vector<std::string> base_names_beside(t_pathid own_folder, Types types)
{
    std::vector<std::string> names;
    for (auto folder : folders_beside(own_folder))
        if (folder != 0)
            std::ranges::move(index_of(folder)->base_names(types), std::back_inserter(names));
    return names;
}
