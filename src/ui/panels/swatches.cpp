#include "ui/panels/swatches.h"

#include <kiv/dictionary.h>
#include <kiv/filedialog.h>
#include <kiv/fileformat.h>
#include <kiv/preferences.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "files/paths/names.h"
#include "graphics/drawing/convert.h"
#include "patcher/model/patcher.h"
#include "ui/input/event_scope.h"

namespace {

constexpr const char *file_name = "swatches.kivswatches", *older_file_name = "swatches.kivpref";
constexpr uint32_t file_types[] { kiv::file_type("JSON") };
constexpr size_t swatch_count = 56;

t_jrgba swatches[swatch_count] = { { 0, 0, 0, 1 }, { 1, 1, 1, 1 }, { 0.858824, 0.858824, 0.858824, 1 },
    { 0.827451, 0.827451, 0.827451, 1 }, { 0.694118, 0.694118, 0.694118, 1 }, { 0.537255, 0.537255, 0.537255, 1 },
    { 0.360784, 0.360784, 0.360784, 1 }, { 0.258824, 0.258824, 0.258824, 1 }, { 0.811765, 0.372549, 0.372549, 1 },
    { 0.827451, 0.364706, 0.541176, 1 }, { 0.592157, 0.278431, 0.486275, 1 }, { 0.87451, 0.25098, 0.717647, 1 },
    { 0.929412, 0.360784, 0.866667, 1 }, { 0.756863, 0.329412, 0.843137, 1 }, { 0.145098, 0.07451, 0.376471, 1 },
    { 0.615686, 0.552941, 0.827451, 1 }, { 0.403922, 0.109804, 0.701961, 1 }, { 0.321569, 0.184314, 0.454902, 1 },
    { 0.082353, 0.25098, 0.431373, 1 }, { 0.082353, 0.431373, 0.411765, 1 }, { 0.501961, 0.717647, 0.764706, 1 },
    { 0.047059, 0.913725, 0.913725, 1 }, { 0.239216, 0.643137, 0.709804, 1 }, { 0.678431, 0.819608, 0.819608, 1 },
    { 0.533333, 0.74902, 0.533333, 1 }, { 0.545098, 0.85098, 0.592157, 1 }, { 0.317647, 0.709804, 0.321569, 1 },
    { 0.478431, 0.709804, 0.317647, 1 }, { 0.67451, 0.819608, 0.572549, 1 }, { 0.764706, 0.819608, 0.572549, 1 },
    { 0.835294, 0.858824, 0.541176, 1 }, { 0.917647, 0.937255, 0.670588, 1 }, { 0.843137, 0.741176, 0.431373, 1 },
    { 0.501961, 0.360784, 0.262745, 1 }, { 0.415686, 0.239216, 0.109804, 1 }, { 0.407843, 0.360784, 0.043137, 1 },
    { 0.470588, 0.113725, 0.545098, 1 }, { 0.392157, 0.278431, 0.376471, 1 }, { 0.584314, 0.403922, 0.533333, 1 },
    { 0.513726, 0.435294, 0.490196, 1 }, { 0.419608, 0.435294, 0.521569, 1 }, { 0.419608, 0.521569, 0.521569, 1 },
    { 0.372549, 0.439216, 0.352941, 1 }, { 0.141176, 0.25098, 0.109804, 1 }, { 0.494118, 0.423529, 0.505882, 1 },
    { 0.929412, 0.584314, 1, 1 }, { 0.352941, 0.337255, 0.521569, 1 }, { 0.945098, 0.913725, 0.407843, 1 },
    { 1, 0.337255, 0.619608, 1 }, { 0.211765, 0.066667, 0.12549, 1 }, { 0.192157, 0.282353, 0.098039, 1 },
    { 0.211765, 0.133333, 0.066667, 1 }, { 0.96, 0.44, 0.48, 1 }, { 0.28, 0.92, 0.64, 1 }, { 0.827451, 0.737255, 0.835294, 1 },
    { 0.741176, 0.184314, 0.756863, 1 } };
bool have_changed = false;

void read_swatch(const t_atom& entry, t_jrgba& swatch)
{
    if (!atomisdictionary(&entry))
        return;
    auto values = entry_atoms(reinterpret_cast<t_dictionary*>(entry.o), sym::color);
    auto is_number = [](auto& a) { return a.type == ATOM_LONG || (a.type == ATOM_FLOAT && std::isfinite(a.f)); };
    if (values.size() >= 4 && std::ranges::all_of(values.first(4), is_number))
        atomstojrgba(4, values.data(), &swatch);
}

void read_preferences_once()
{
    static bool were_read = false;
    t_pathid folder = 0;
    if (std::exchange(were_read, true) || preferences_getfolder(nullptr, 0, &folder) != 0)
        return;
    for (auto* name : { file_name, older_file_name })
        if (path_fileexists(name, folder) && colorpanel_readswatches(folder, name) == 0)
            return;
}

}

int32_t colorpanel_readswatches(t_pathid folder, const char* name)
{
    t_dictionary* file = nullptr;
    if (dictionary_read(name, folder, &file) != 0)
        return -1;
    auto entries = entry_atoms(file, sym::swatches);
    size_t count = std::min(entries.size(), swatch_count);
    for (size_t i = 0; i < count; ++i)
        read_swatch(entries[i], swatches[i]);
    object_free(file);
    return count > 0 ? 0 : -1;
}

int32_t colorpanel_writeswatches(const char* name, t_pathid folder)
{
    AtomList entries;
    for (auto& swatch : swatches) {
        auto* entry = dictionary_new();
        auto color = atoms_of(swatch.red, swatch.green, swatch.blue, swatch.alpha);
        dictionary_appendatoms(entry, sym::color, 4, color.data());
        entries.append(as_atom(reinterpret_cast<t_object*>(entry)));
    }
    auto* file = dictionary_new();
    dictionary_appendatoms(file, sym::swatches, entries.size(), entries.data());
    int32_t result = dictionary_write(file, name, folder);
    object_free(file);
    return result;
}

void colorpanel_saveswatches()
{
    t_pathid folder = 0;
    if (have_changed && preferences_getfolder(nullptr, 1, &folder) == 0)
        colorpanel_writeswatches(file_name, folder);
}

ColourSelectorWithSwatches::ColourSelectorWithSwatches()
{
    setOpaque(true);
    setWantsKeyboardFocus(true);
    setBroughtToFrontOnMouseClick(true);
    setName("Colour");
    setSize(300, 420);
}

int ColourSelectorWithSwatches::getNumSwatches() const
{
    read_preferences_once();
    return swatch_count;
}

juce::Colour ColourSelectorWithSwatches::getSwatchColour(int index) const { return color_of(swatches[index]); }

void ColourSelectorWithSwatches::setSwatchColour(int index, juce::Colour colour)
{
    swatches[index] = jrgba_from_argb(colour.getARGB());
    have_changed = true;
}

// The selector may be deleted while a dialog is open.
void ColourSelectorWithSwatches::loadSwatches()
{
    EventScope scope(EventScope::MOUSE, *this);
    SafePointer<Component> self(this);
    char name[name_size] = "";
    t_pathid folder = 0;
    uint32_t type = 0;
    if (open_dialog(name, &folder, &type, file_types, 1) != 0)
        return;
    have_changed |= colorpanel_readswatches(folder, name) == 0;
    if (self)
        repaint();
}

void ColourSelectorWithSwatches::saveSwatches()
{
    EventScope scope(EventScope::MOUSE, *this);
    char name[name_size] = "untitled.kivswatches";
    t_pathid folder = 0;
    uint32_t type = file_types[0];
    if (saveasdialog_extended(name, &folder, &type, file_types, 1) == 0)
        colorpanel_writeswatches(name, folder);
}
