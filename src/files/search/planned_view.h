// Folders as they will be when a plan for them has been carried out. As long as this lives, the look-ups of its thread find what the
// index holds of its folders, and not what lies there. All else is as it is.
#pragma once

#include <memory>
#include <utility>

#include "files/search/file_index.h"

class PlannedView {
public:
    explicit PlannedView(std::shared_ptr<FileIndex> index)
        : m_index(std::move(index))
        , m_outer(std::exchange(s_current, this))
    {
    }
    ~PlannedView() { s_current = m_outer; }
    PlannedView(const PlannedView&) = delete;
    PlannedView& operator=(const PlannedView&) = delete;

    static FileIndex* of(t_pathid folder)      // null: the disk answers
    {
        return s_current && s_current->m_index->holds(folder) ? s_current->m_index.get() : nullptr;
    }

private:
    std::shared_ptr<FileIndex> m_index;
    const PlannedView* m_outer;
    static constinit inline thread_local const PlannedView* s_current = nullptr;
};
