// The class "jpluginwrapper" (kiv/pluginwrapper.h), which hosts one audio plug-in for a client. The plug-in formats on this
// platform keep no preset files of their own, and none of their editors has a window of its own.
#include <kiv/box.h>
#include <kiv/hashtab.h>
#include <kiv/path.h>
#include <kiv/post.h>
#include <kiv/translation.h>

#include <algorithm>
#include <array>
#include <memory>
#include <mutex>
#include <string>

#include "app/menus/to_command_target.h"
#include "app/services/to_shown.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "ui/sound/hosted_plugin.h"
#include "ui/sound/plugin_presets.h"
#include "ui/sound/plugin_window.h"
#include "ui/sound/sound.h"

namespace {

using Descriptions = juce::OwnedArray<juce::PluginDescription>;

juce::AudioPluginFormatManager& format_manager()
{
    static auto* manager = [] {
        display_init();
        auto* made = new juce::AudioPluginFormatManager;
        made->addDefaultFormats();
        return made;
    }();
    return *manager;
}

juce::AudioPluginFormat* find_format(t_symbol* name)
{
    for (auto* format : format_manager().getFormats())
        if (format->getName() == name->name)
            return format;
    return nullptr;
}

// Posts why when there are none.
Descriptions find_plugins(juce::AudioPluginFormat& format, const char* name, t_pathid path)
{
    Descriptions found;
    char potential[name_size], full[name_size];
    if (path_topotentialname(path, name, potential, 0) != 0 || path_nameconform(potential, full, 0, 0) != 0
        || !juce::File::createFileWithoutCheckingPath(text_of(full)).exists()) {
        error(str_tr("%s: plugin file not found"), name);
        return found;
    }
    format.findAllTypesForFile(found, text_of(full));
    if (found.isEmpty())
        error(str_tr("%s: no format %s exists"), name, format.getName().toRawUTF8());
    return found;
}

const char* lasting_text(const juce::String& text) { return gensym(text.toRawUTF8())->name; }

class PluginWrapper : public kiv::Object {
public:
    static PluginWrapper* create(
        t_symbol* format_name, const char* file, int32_t path, t_object* client, const char* title, int32_t identifier)
    {
        format_name = format_name ? format_name : sym::empty;
        auto* format = find_format(format_name);
        if (!format) {
            object_error(client, str_tr("%s: not a valid plug-in format"), format_name->name);
            return nullptr;
        }
        file = file ? file : "";
        auto plugins = find_plugins(*format, file, t_pathid(path));
        if (plugins.isEmpty())
            return nullptr;
        auto chosen = std::ranges::find(plugins, identifier, &juce::PluginDescription::uniqueId);
        auto& description = chosen != plugins.end() ? **chosen : *plugins[0];
        juce::String reason;
        auto instance =
            format_manager().createPluginInstance(description, HostedPlugin::first_rate, HostedPlugin::first_vector_size, reason);
        if (!instance) {
            error(str_tr("%s (format %s): failed to instantiate, error: %s"), file, format_name->name, reason.toRawUTF8());
            return nullptr;
        }
        auto* x = kiv::make<PluginWrapper>(format_name, gensym(title && *title ? title : file));
        if (x)
            x->adopt(std::make_unique<HostedPlugin>(std::move(instance), client), description, plugins);
        return x;
    }
    static void set_up();

    PluginWrapper(t_symbol* format, t_symbol* title)
        : m_format(format)
        , m_title(title)
    {
    }

    void closed()
    {
        std::unique_lock lock(m_processing);
        auto plugin = std::move(m_plugin);
        lock.unlock();
        close_editor();
        if (m_identifiers)
            object_free(std::exchange(m_identifiers, nullptr));
    }

    void close_editor() { m_window.reset(); }

private:
    void adopt(std::unique_ptr<HostedPlugin> plugin, const juce::PluginDescription& description, const Descriptions& all)
    {
        m_plugin = std::move(plugin);
        if (all.size() > 1) {
            m_identifiers = hashtab_new(0);
            for (auto* each : all)
                hashtab_storelong(m_identifiers, gensym(each->name.toRawUTF8()), each->uniqueId);
        }
        auto& instance = m_plugin->instance();
        m_produces_midi = instance.producesMidi();
        m_parameter_count = instance.getParameters().size();
        m_program_count = instance.getNumPrograms();
        m_has_editor = instance.hasEditor();
        m_is_synth = description.isInstrument;
        m_unique_id = description.uniqueId;
        object_register(sym::nobox, symbol_unique(), this);
    }

    void get_identifiers(t_hashtab** table) { *table = m_identifiers; }

    // ---- audio ------------------------------------------------------------------------------------------------------------

    void prepare(int32_t rate, int32_t vector_size)
    {
        std::lock_guard lock(m_processing);
        if (m_plugin && rate > 0 && vector_size > 0)
            m_plugin->prepare(rate, vector_size);
    }

    // The audio thread never waits: while the plug-in is being prepared or taken away, the block is silent.
    void perform(float** channels, int32_t count, int32_t frames, const t_midievents* in, t_midievents* out)
    {
        if (std::unique_lock lock(m_processing, std::try_to_lock); lock) {
            if (m_plugin)
                m_plugin->process(channels, count, frames, in, out);
            return;
        }
        for (int32_t channel = 0; channel < count; ++channel)
            std::fill_n(channels[channel], frames, 0.0f);
        if (out)
            out->count = 0;
    }

    void set_latency(int32_t samples)
    {
        if (m_plugin)
            m_plugin->instance().setLatencySamples(samples);
    }

    // ---- parameters and programs ------------------------------------------------------------------------------------------

    juce::AudioProcessorParameter* parameter(int32_t index)
    {
        return m_plugin ? m_plugin->instance().getParameters()[index] : nullptr;
    }
    bool has_program(int32_t index) const { return m_plugin && index >= 0 && index < m_program_count; }

    void set_parameter(int32_t index, double value)
    {
        if (auto* found = parameter(index))
            found->setValue(float(value));
    }
    void get_parameter(int32_t index, double* value) { *value = parameter(index) ? parameter(index)->getValue() : 0; }
    void get_parameter_name(int32_t index, const char** name)
    {
        constexpr int longest = 1024;
        *name = parameter(index) ? lasting_text(parameter(index)->getName(longest)) : nullptr;
    }

    int32_t find_parameter(t_symbol* name)
    {
        const char* each = nullptr;
        for (int32_t index = 0; name && parameter(index); ++index)
            if (get_parameter_name(index, &each); each == name->name)
                return index;
        return -1;
    }

    void set_program(int32_t index)
    {
        if (has_program(index))
            m_plugin->instance().setCurrentProgram(index);
    }
    void get_program_name(int32_t index, const char** name)
    {
        *name = has_program(index) ? lasting_text(m_plugin->instance().getProgramName(index)) : nullptr;
    }
    void set_program_name(t_symbol* name)
    {
        if (m_plugin && name)
            m_plugin->instance().changeProgramName(m_plugin->instance().getCurrentProgram(), text_of(name->name));
    }

    // ---- presets ----------------------------------------------------------------------------------------------------------

    void get_preset_name(int32_t, const char** name) { *name = nullptr; }

    void get_preset_types(uint32_t* types, t_symbol** extensions, int16_t* count)
    {
        auto* known = find_preset_types(m_format->name);
        *count = !known ? 0 : known->bank_extension ? 2 : 1;
        for (int16_t i = 0; i < *count; ++i) {
            types[i] = i == 0 ? known->program_type : known->bank_type;
            extensions[i] = gensym(i == 0 ? known->program_extension : known->bank_extension);
        }
    }

    void save_preset(const char* name, t_pathid path, int32_t is_bank)
    {
        juce::MemoryBlock state;
        if (m_plugin && is_bank)
            m_plugin->instance().getStateInformation(state);
        else if (m_plugin)
            m_plugin->instance().getCurrentProgramStateInformation(state);
        if (int32_t result = state.isEmpty() ? 0 : write_file(name, path, { state.begin(), state.getSize() }))
            object_error(this, "error %d writing %s", result, name);
    }

    void load_preset(const char* name, t_pathid path, int32_t is_bank)
    {
        std::string bytes;
        if (!m_plugin || read_file(name, path, bytes) != 0)
            return;
        if (bytes.size() > INT32_MAX || (m_format == sym::vst && !is_whole_vst_preset(bytes)))
            object_error(this, "%s: not a preset file, or a damaged one", name);
        else if (is_bank)
            m_plugin->instance().setStateInformation(bytes.data(), int(bytes.size()));
        else
            m_plugin->instance().setCurrentProgramStateInformation(bytes.data(), int(bytes.size()));
    }

    // ---- the editor -------------------------------------------------------------------------------------------------------

    void open_editor(int32_t is_generic, int32_t x, int32_t y)
    {
        if (!m_plugin || !has_display())
            return;
        if (!m_window) {
            auto& instance = m_plugin->instance();
            m_window = std::make_unique<PluginWindow>(instance.getName(), make_editor(instance, is_generic), this);
        }
        m_window->setVisible(true);
        if (x != 0 || y != 0)
            m_window->setTopLeftPosition(x, y);
    }

    void close(t_symbol*, kiv::Atoms) { close_editor(); }
    int32_t get_component(juce::Component** component)
    {
        *component = m_window ? m_window->getContentComponent() : nullptr;
        return 0;
    }

    std::array<double, 4> get_window_rect()
    {
        auto r = m_window ? m_window->getBounds().toDouble() : juce::Rectangle<double>();
        if (r.getWidth() <= 1 && r.getHeight() <= 1)
            r.setSize(500, 200);
        return { r.getX(), r.getY(), r.getWidth(), r.getHeight() };
    }
    bool set_window_rect(kiv::Atoms atoms) { return atoms.size() >= 4; }      // the window stays where it is

    template<auto Question> int32_t ask_instance() { return m_plugin ? (m_plugin->instance().*Question)() : 0; }
    static void add_attributes(kiv::Class<PluginWrapper>& c);

    t_symbol* m_format;
    std::mutex m_processing;      // held while the plug-in processes a block, is prepared or is taken away
    std::unique_ptr<HostedPlugin> m_plugin;
    std::unique_ptr<PluginWindow> m_window;
    t_hashtab* m_identifiers = nullptr;      // by the plug-ins' names, when the file holds several

    t_symbol* m_title;
    char m_is_dirty = 0, m_lists_window = 1;      // both kept for the client
    char m_produces_midi = 0, m_has_editor = 0, m_is_synth = 0, m_saves_user_presets = 0;
    int32_t m_parameter_count = 0, m_program_count = 0, m_preset_count = 0, m_unique_id = 0;
};

void PluginWrapper::add_attributes(kiv::Class<PluginWrapper>& c)
{
    using Instance = juce::AudioProcessor;
    constexpr int32_t read_only = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET;
    c.attribute<&PluginWrapper::m_title>("title")
        .attribute<&PluginWrapper::m_is_dirty>("dirty")
        .attribute<&PluginWrapper::m_lists_window>("listwindow")
        .attribute<&PluginWrapper::m_produces_midi>("producesmidi", read_only)
        .attribute<&PluginWrapper::m_parameter_count>("parametercount", read_only)
        .attribute<&PluginWrapper::m_program_count>("programcount", read_only)
        .attribute<&PluginWrapper::m_preset_count>("presetcount", read_only)
        .attribute<&PluginWrapper::m_has_editor>("haseditor", read_only)
        .attribute<&PluginWrapper::m_is_synth>("issynth", read_only)
        .attribute<&PluginWrapper::m_unique_id>("uniqueid", read_only)
        .attribute<&PluginWrapper::m_saves_user_presets>("savesuserpresets", read_only)
        .attribute<&PluginWrapper::ask_instance<&Instance::acceptsMidi>>("acceptsmidi", 0, sym::char_)
        .attribute<&PluginWrapper::ask_instance<&Instance::getLatencySamples>>("initialdelay")
        .attribute<&PluginWrapper::ask_instance<&Instance::getTotalNumInputChannels>>("numinputs")
        .attribute<&PluginWrapper::ask_instance<&Instance::getTotalNumOutputChannels>>("numoutputs")
        .attribute<&PluginWrapper::get_window_rect, &PluginWrapper::set_window_rect>("windowrect");
}

void PluginWrapper::set_up()
{
    kiv::Class<PluginWrapper> c("jpluginwrapper", sym::nobox);
    c.raw<&PluginWrapper::prepare>("setsamplerateandvectorsize")
        .raw<&PluginWrapper::perform>("perform")
        .raw<&PluginWrapper::open_editor>("openeditor")
        .raw<&PluginWrapper::close_editor>("closeeditor")
        .raw<&PluginWrapper::close_editor>("notifyclose")
        .on<&PluginWrapper::close>("close")
        .on<&PluginWrapper::get_component>(to_shown::getcomponent)
        .raw<&PluginWrapper::get_identifiers>("getidtab")
        .raw<&PluginWrapper::set_parameter>("setparameter")
        .raw<&PluginWrapper::set_program>("setprogram")
        .raw<&PluginWrapper::set_latency>("setlatency")
        .raw<&PluginWrapper::get_parameter>("getparameter")
        .raw<&PluginWrapper::get_parameter_name>("getparametername")
        .raw<&PluginWrapper::find_parameter>("getparameterindex")
        .raw<&PluginWrapper::get_program_name>("getprogramname")
        .raw<&PluginWrapper::set_program_name>("setprogramname")
        .raw<&PluginWrapper::get_preset_name>("getpresetname")
        .raw<&PluginWrapper::save_preset>("savepresetfile")
        .raw<&PluginWrapper::load_preset>("loadpresetfile")
        .raw<&PluginWrapper::get_preset_types>("presetfiletypes")
        .on<method_false>(to_command_target::updatecommand)
        .raw<method_false>("setpower")
        .raw<method_true>("canclose");
    add_attributes(c);
    static_cast<Class*>(c.get())->is_kept_for_senders = true;      // the audio thread may be on its way into "perform"
}

}

void close_plugin_editor(t_object* wrapper) { static_cast<PluginWrapper*>(wrapper)->close_editor(); }

void jpluginwrapper_initclass() { PluginWrapper::set_up(); }
