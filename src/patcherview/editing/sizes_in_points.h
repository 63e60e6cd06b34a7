// The boxes of an old document take a font size for the height of a line. Copies and undo records hold sizes that were converted
// already; while this scope lasts they are taken as they are.
#pragma once

#include "core/object/object_range.h"
#include "patcher/model/patcher.h"

class SizesInPoints {
public:
    explicit SizesInPoints(t_jpatcher* patcher)
        : m_patcher(patcher)
        , m_version(patcher->fileversion)
    {
        if (m_version == 0)
            patcher->fileversion = 1;
    }
    ~SizesInPoints()
    {
        if (is_object(m_patcher))
            m_patcher->fileversion = m_version;
    }
    SizesInPoints(const SizesInPoints&) = delete;
    SizesInPoints& operator=(const SizesInPoints&) = delete;

private:
    t_jpatcher* m_patcher;
    int32_t m_version;
};
