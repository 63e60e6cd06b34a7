#include "app/services/export_image.h"

#include <kiv/filedialog.h>
#include <kiv/jpatcher.h>
#include <kiv/post.h>
#include <kiv/preferences.h>
#include <kiv/surface.h>

#include <algorithm>
#include <string>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/object/object_range.h"
#include "files/io/replacing.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/search/asking.h"
#include "graphics/drawing/convert.h"
#include "patcher/box/sets.h"
#include "patcher/model/to_view.h"

namespace {

struct Request {
    t_symbol* file = sym::empty;
    int32_t dpi = 0;
    t_rect area {};
};

Request read_request(kiv::Atoms atoms)
{
    Request request;
    if (!atoms.empty() && atoms[0].type == ATOM_SYMBOL) {
        request.file = atoms[0].s;
        atoms = atoms.subspan(1);
    }
    if (!atoms.empty() && atoms[0].type == ATOM_LONG) {
        request.dpi = atoms[0].l;
        atoms = atoms.subspan(1);
    }
    if (atoms.size() >= 4)
        request.area = rect_in(atoms.data());
    return request;
}

// The sender's file, or the one that the user chooses.
bool find_place(t_symbol* file, t_jpatcher* p, FilePlace& place)
{
    if (file != sym::empty) {
        auto name = with_slashes(file->name);
        if (!is_full_name(name) && is_own_name(name))
            place = { folder_for(name), name };
        return place.path != 0 || (place_of(name, place) && !place.name.empty());
    }
    char name[name_size];
    uint32_t type = kiv::file_type("PNG ");
    auto* own_name = object_attr_getsym(p, sym::name);
    put_name(name, std::string(own_name ? own_name->name : "") + ".png");
    dialog_setkey(kiv::file_type("expi"));
    if (saveas_dialog(name, &place.path, &type) != 0)
        return false;
    place.name = name;
    return true;
}

// Any patcher may send this, so only a picture is replaced.
bool may_replace(const FilePlace& place) { return may_replace_file(place.name.c_str(), place.path, "\x89PNG\r\n\x1a\n"); }

// Empty when no box is selected.
t_rect selection_bounds(t_object* view)
{
    ReceivedAtoms selected;
    object_attr_getvalueof(view, sym::selectedboxes, &selected.argc, &selected.argv);
    std::vector<t_jbox*> boxes;
    for (int32_t i = 0; i < selected.argc; ++i)
        if (auto* x = atom_getobj(&selected.argv[i]); is_box(x))
            boxes.push_back(static_cast<t_jbox*>(x));
    return jpatcher_getboundsofobjects(view, boxes);
}

void export_image(t_jpatcher* p, t_object* view, Request request)
{
    constexpr int32_t screen_dpi = 96;
    if (request.dpi < 1)
        request.dpi = preferences_getlong("export_dpi");
    if (object_attr_getlong(p, sym::count) == 0)
        return post("export image: nothing to do since patcher is empty");
    if (!(request.area.width > 0 && request.area.height > 0))
        request.area = selection_bounds(view);
    double zoom = std::max(request.dpi / screen_dpi, 1);
    auto* image = to_view::getzoomedimage(view, &request.area, zoom);
    FilePlace place {};
    if (image && find_place(request.file, p, place)
        && (!may_replace(place) || jgraphics_image_surface_writepng(image, place.name.c_str(), place.path, request.dpi) != 0))
        error("Could not open %s for writing", place.name.c_str());
    if (image)
        jgraphics_surface_destroy(image);
}

}

void kiv_exportimage(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty())
        return error("exportimage: missing arguments\n");
    auto* patcher = atoms[0].type == ATOM_SYMBOL ? atoms[0].s->thing : nullptr;
    if (!is_object(patcher) || !ispatcher(patcher))
        return error("exportimage: no patcher associated with %s", atom_getsym(&atoms[0])->name);
    auto* p = reinterpret_cast<t_jpatcher*>(patcher);
    auto* view = jpatcher_get_firstview(p);
    if (!view)
        return error("exportimage: no patcherview for patcher");
    export_image(p, view, read_request(atoms.subspan(1)));
}
