#include "docs/project_files/moved_files.h"

#include <kiv/jpatcher.h>
#include <kiv/post.h>

#include "core/object/object_range.h"
#include "files/paths/names.h"
#include "patcher/model/patcher.h"
#include "patcher/model/project_link.h"
#include "ui/editor/text_editor.h"

// Without links to its folder. A link to a file has a place of its own.
static std::string place_in_real_folder(const std::string& full_name)
{
    return real_name(folder_of(full_name)) + '/' + std::string(last_component(full_name));
}

MovedFiles::MovedFiles()
{
    for (auto* text : all_texts())
        add_follower(text->file_to_save(), [text](auto& place) {
            if (is_object(text))
                text->follow_file(place.name.c_str(), place.path);
        });
    auto visit = [](t_jpatcher* p, void* x) {
        static_cast<MovedFiles*>(x)->add_patcher(p);
        return 0;
    };
    patcher_eachdo(visit, this);
}

// Its text may have been saved under another name, which it keeps.
void MovedFiles::add_patcher(t_jpatcher* p)
{
    add_follower(p->filepath, [p](auto& place) {
        if (is_object(p))
            jpatcher_followfile(p, place.name.c_str(), place.path);
    });
    add_follower(p->savefilepath, [p](auto& place) {
        if (is_object(p))
            p->savefilepath = gensym(full_name_in(place.path, place.name).c_str());
    });
}

void MovedFiles::add_follower(t_symbol* file, const Follow& follow)
{
    if (!is_full_name(file->name))
        return;
    auto place = place_in_real_folder(file->name), real = real_name(file->name);
    m_followers.emplace(place, follow);
    if (real != place)
        m_followers.emplace(real, follow);
}

void MovedFiles::add(const std::string& old_name, const std::string& new_name)
{
    ++m_counts[folder_of(new_name)];
    auto [first, last] = m_followers.equal_range(place_in_real_folder(old_name));
    for (FilePlace place; first != last; ++first)
        if (place_of(new_name, place))
            first->second(place);
}

void MovedFiles::tell() const
{
    for (auto& [folder, count] : m_counts)
        post(count == 1 ? "%d file was moved to %s" : "%d files were moved to %s", count, folder.c_str());
}
