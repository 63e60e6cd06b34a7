#include "patcherview/drop_targets/file_drag.h"

#include <kiv/fileformat.h>
#include <kiv/path.h>

#include "core/atoms/known_symbols.h"
#include "files/paths/names.h"
#include "patcher/box/drag.h"
#include "patcherview/drop_targets/drag_recipient.h"

namespace {

struct DraggedFile : kiv::Object {
    static void set_up()
    {
        kiv::Class<DraggedFile>("draggedfile", sym::nobox)
            .attribute<&DraggedFile::dragrole>("dragrole")
            .raw<&DraggedFile::get_name>("getname");
    }
    explicit DraggedFile(t_symbol* full_name)
        : full_name(full_name)
    {
        char name[name_size];
        if (t_pathid folder = 0; path_frompathname(full_name->name, &folder, name) == 0)
            filekind_getname(name, folder, &dragrole);
    }
    t_symbol* get_name() { return full_name; }

    t_symbol* full_name;
    t_symbol* dragrole = sym::file;
};

}

FileDrag::FileDrag(const juce::StringArray& files)
    : m_drag(jdrag_new())
{
    if (!kiv::class_of<DraggedFile>)
        DraggedFile::set_up();
    for (auto& atom : atoms_from_files(files))
        jdrag_additem(m_drag, kiv::make<DraggedFile>(atom.s));
}

FileDrag::~FileDrag()
{
    for (auto* item : m_drag->items)
        object_free(item);
    object_free(m_drag);
}

juce::DragAndDropTarget::SourceDetails FileDrag::at(juce::Point<int> pixel) const
{
    return { juce::String(jdrag_tostring(m_drag)), nullptr, pixel };
}
