#include <kiv/binbuf.h>
#include <kiv/contents.h>
#include <kiv/convenience.h>
#include <kiv/deferred.h>
#include <kiv/filedialog.h>
#include <kiv/missingfile.h>
#include <kiv/parameter.h>
#include <kiv/post.h>
#include <kiv/preset.h>
#include <kiv/queue.h>
#include <kiv/translation.h>

#include <map>
#include <set>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/base/critical.h"
#include "core/classes/class.h"
#include "core/hooks.h"
#include "core/messages/audience.h"
#include "core/messages/outlet.h"
#include "core/object/object_range.h"
#include "core/text/binbuf.h"
#include "files/formats/file_formats.h"
#include "files/paths/names.h"
#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"
#include "objects/visual/preset_box.h"
#include "patcher/box/box.h"
#include "patcher/box/to_box.h"
#include "patcher/model/unsaved.h"
#include "system/events/later.h"

// ---- what objects say of themselves ------------------------------------------------------------------------------
static t_binbuf* stored_messages() { return reinterpret_cast<t_binbuf*>(sym::_preset->thing); }

static void store_number(void* x, t_symbol* selector, int32_t value)
{
    auto atoms = atoms_of(static_cast<t_object*>(x), object_classname(x), selector, value);
    if (auto* messages = stored_messages())
        binbuf_insert(messages, nullptr, int32_t(atoms.size()), atoms.data());
}

void preset_int(void* x, int32_t value) noexcept { store_number(x, sym::int_, value); }
void preset_set(void* x, int32_t value) noexcept { store_number(x, sym::set, value); }

void preset_store(const char* format, ...) noexcept
{
    AtomList message;
    va_list values;
    va_start(values, format);
    append_values(message, format, values);
    va_end(values);
    if (auto* messages = stored_messages())
        binbuf_insert(messages, nullptr, message.size(), message.data());
}

// ---- the slots of old patchers -----------------------------------------------------------------------------------
namespace {

// The slots of an old patcher, made before the preset box that takes them over. "#X" is this object until then.
struct OldPreset : kiv::Object {
    OldPreset() { sym::hash_X->thing = this; }
    void closed()
    {
        if (sym::hash_X->thing == this)
            sym::hash_X->thing = nullptr;
    }
    void append(t_symbol*, kiv::Atoms atoms)      // a number, something that is not used, and entries
    {
        int32_t number = atoms.empty() ? 0 : int_from(atoms[0]);
        if (number >= 1 && number <= PresetSlots::most)
            slots.read_old(number, atoms.subspan(std::min<size_t>(atoms.size(), 2)));
    }
    PresetSlots slots;
};

}

// ---- life --------------------------------------------------------------------------------------------------------
void PresetBox::build(t_dictionary*)
{
    m_stored = outlet_new(this, "int");
    m_left_out = outlet_new(this, "preset");
    m_recalled = outlet_new(this, "int");
    m_asked = outlet_new(this, "preset");
    auto* old = sym::hash_X->thing;
    if (is_object(old) && object_class(old) == kiv::class_of<OldPreset>) {
        m_slots.take_from(static_cast<OldPreset*>(old)->slots);
        m_has_lost_targets = true;
        object_free(old);
    }
}

void PresetBox::closed()
{
    m_writes.finish();
    if (auto* box = patcher ? patcher->box_by_name(pattrstorage) : nullptr)
        object_detach_byptr(this, box);
}

void PresetBox::notify(t_symbol* name, t_symbol* message, void* sender, void* data)
{
    auto* x = static_cast<t_object*>(sender);
    if (x == this)
        jbox_notify(this, name, message, sender, data);
    else if (message == sym::slot_modified && storage() && (x == storage() || (is_box(x) && object_of(as_box(x)) == storage())))
        bind(pattrstorage);
}

void PresetBox::assist(void*, int32_t kind, int32_t index, char* text)
{
    constexpr const char* outlets[] { "Connect to Objects to Include in a Preset", "Preset Number When Recalled",
        "Connect to Objects to Exclude From a Preset", "Preset Number When Stored" };
    if (kind == ASSIST_INLET)
        write_assistance(text, "Store or Recall Presets");
    else if (index >= 0 && index < 4)
        write_assistance(text, "%s", str_tr(outlets[index]));
}

// ---- storing -----------------------------------------------------------------------------------------------------
int32_t PresetBox::current_or_first() { return m_current = std::max(m_current, 1); }

void PresetBox::store(int32_t number)
{
    if (number < 0 || number > PresetSlots::most || is_recalling())
        return;
    if (number == 0)
        number = current_or_first();
    PresetSlots answers;      // in the first slot: a clock that recalls meanwhile gets the whole of the old state, or of the new
    auto atoms = atoms_of(number);
    if (send_to_storage(sym::store, atoms)) {
    } else if (outlet_first_receiver(m_asked))
        collect(answers, [this] { outlet_sendselector(m_asked, sym::preset); });
    else
        ask_all_boxes(answers);
    m_slots.store(number, answers.records(1));
    stored_by_message(patcher);
    jbox_redraw(this);
}

// Adds to the first slot: all objects that `ask` reaches write their messages into one binbuf. They find it by a name that all presets share,
// so clocks and the main thread take turns.
template<class Ask> void PresetBox::collect(PresetSlots& answers, Ask ask)
{
    Locked running(hooks.run_lock(this));
    auto* messages = binbuf_new();
    {
        Binding preset(sym::_preset, messages);
        ask();
    }
    answers.add_messages(1, messages, patcher);
    object_free(messages);
}

void PresetBox::ask(t_object* x, PresetSlots& answers)
{
    if (!is_patcher(x) && zgetfn(x, sym::preset))
        collect(answers, [x] { object_method(x, sym::preset); });
}

void PresetBox::ask_all_boxes(PresetSlots& answers)
{
    Locked running(hooks.run_lock(this));      // no clock recalls another slot between two boxes
    for (auto* b : patcher->boxes()) {
        auto* x = is_object(b) && !isnewex(b) ? object_of(b) : nullptr;
        if (x && !outlet_isconnectedto(x, m_left_out))
            ask(x, answers);
    }
}

void PresetBox::clear(int32_t number)
{
    if (number < -1 || number > PresetSlots::most || is_recalling())
        return;
    if (number == -1)
        return clear_all();
    if (number == 0)
        number = current_or_first();
    auto atoms = atoms_of(number);
    if (!send_to_storage(sym::delete_, atoms))
        m_slots.clear(number);
    if (m_current == number)
        m_current = 0;
    stored_by_message(patcher);
    jbox_redraw(this);
}

void PresetBox::clear_all()
{
    if (is_recalling())
        return;
    if (!send_to_storage(sym::delete_, {}))
        m_slots.clear_all();
    m_current = 0;
    stored_by_message(patcher);
    jbox_redraw(this);
}

// ---- recalling ---------------------------------------------------------------------------------------------------
// The recalls that a thread is in.
class PresetBox::Recall {
public:
    explicit Recall(const PresetBox* x)
        : m_box(x)
        , m_outer(s_innermost)
    {
        s_innermost = this;
    }
    ~Recall() { s_innermost = m_outer; }
    Recall(const Recall&) = delete;
    Recall& operator=(const Recall&) = delete;

    static bool is_of(const PresetBox* x)
    {
        auto* recall = s_innermost;
        while (recall && recall->m_box != x)
            recall = recall->m_outer;
        return recall;
    }

private:
    const PresetBox* m_box;
    const Recall* m_outer;
    static constinit inline thread_local const Recall* s_innermost = nullptr;
};

bool PresetBox::is_recalling() const { return Recall::is_of(this); }

void PresetBox::recall(int32_t number)
{
    find_targets();
    if (is_recalling() || !m_slots.has(number))
        return;
    auto atoms = atoms_of(number);
    if (!send_to_storage(sym::int_, atoms)) {
        Recall recall(this);
        for (auto& record : m_slots.records(number)) {
            if (auto* x = record.find(patcher); x && is_reached(x))
                object_method_typed(x, record.selector, int32_t(record.arguments.size()), record.arguments.data(), nullptr);
        }
    }
    m_current = number;
    jbox_redraw(this);
}

void PresetBox::take_int(int32_t number)
{
    if (state(number) == EMPTY)
        return;
    recall(number);
    outlet_int(m_recalled, number);
}

void PresetBox::take_float(double number) { take_int(to_int(number)); }

// ---- documents ---------------------------------------------------------------------------------------------------
void PresetBox::find_targets()
{
    if (m_has_lost_targets.exchange(false))
        m_slots.find_targets(patcher);
}

// The whole patcher was loaded: what isn't there won't come back, and new boxes may get its ids.
void PresetBox::loadbang()
{
    find_targets();
    m_slots.forget_lost_targets(patcher);
}

void PresetBox::save(t_jbox*, t_dictionary* d)
{
    find_targets();
    if (pattrstorage == sym::empty)
        m_slots.write(d, patcher);
    else
        dictionary_appendsym(d, sym::pattrstorage, pattrstorage);
}

void PresetBox::set_data(kiv::Atoms slots)
{
    m_slots.read(slots);
    m_has_lost_targets = true;
    jbox_redraw(this);
}

// For the history of Undo: the file of an abstraction lacks what was stored since.
std::vector<PresetSlots::Slot> PresetBox::slots()
{
    find_targets();
    return m_slots.all(patcher);
}

void PresetBox::set_slots(const std::vector<PresetSlots::Slot>& slots)
{
    m_slots.set_all(slots);
    m_has_lost_targets = true;
    jbox_redraw(this);
}

// ---- files -------------------------------------------------------------------------------------------------------
void PresetBox::read(t_symbol* selector, kiv::Atoms atoms)
{
    if (!send_to_storage(selector, atoms))
        kiv::reads_file<&PresetBox::read_file>(this, selector, int32_t(atoms.size()), atoms.data());
}

static constexpr uint32_t json_file = kiv::file_type("JSON");

// Anybody may have written the file. Its slots keep the messages that the boxes, asked as for a store, say of themselves, with any values.
void PresetBox::take_from_file(kiv::Atoms data)
{
    PresetSlots slots;
    slots.read(data);
    slots.find_targets(patcher);
    std::map<t_object*, std::set<t_symbol*>> said;
    auto selectors_of = [&](t_object* x) -> auto& {
        auto [known, is_new] = said.try_emplace(x);
        if (PresetSlots answers; is_new) {
            ask(x, answers);
            for (auto& answer : answers.records(1))
                if (answer.target.get() == x)
                    known->second.insert(answer.selector);
        }
        return known->second;
    };
    for (int32_t number = 1; slots.has(number); ++number) {
        if (!slots.is_stored(number))
            continue;
        auto records = slots.records(number);
        std::erase_if(records, [&](auto& record) {
            auto* x = record.target.get();
            return !x || !selectors_of(x).contains(record.selector);
        });
        m_slots.store(number, std::move(records));
    }
    jbox_redraw(this);
}

// "write 3 name" writes one slot, "write name" all of them.
struct FileRequest {
    explicit FileRequest(kiv::Atoms atoms)
    {
        if (!atoms.empty() && atoms[0].type == ATOM_LONG) {
            number = atoms[0].l;
            atoms = atoms.subspan(1);
        }
        if (!atoms.empty())
            name = symbol_from(atoms[0]);
    }
    int32_t number = 0;
    t_symbol* name = sym::empty;
};

void PresetBox::write(t_symbol* selector, kiv::Atoms atoms)
{
    FileRequest request(atoms);
    if (send_to_storage(selector, atoms))
        return;
    if (request.name != sym::empty)
        m_writes.write(request.name, slots_for_file(request.number));
    else
        defer_question(static_cast<t_object*>(this), kiv::gimme_method<&PresetBox::write_chosen>, selector, int32_t(atoms.size()),
            atoms.data());
}

OwnedDictionary PresetBox::slots_for_file(int32_t number)
{
    find_targets();
    OwnedDictionary d(dictionary_new());
    m_slots.write(d.get(), patcher, number);
    return d;
}

// dictionary_write posts its own errors.
int32_t PresetBox::write_named(t_symbol* file, const OwnedDictionary& slots)
{
    char name[name_size] = "";
    put_name(name, file->name);
    return dictionary_write(slots.get(), name, 0);
}

void PresetBox::write_chosen(t_symbol*, kiv::Atoms atoms)
{
    char name[name_size] = "untitled.kivpresets";
    t_pathid path = 0;
    uint32_t type = json_file;
    if (saveasdialog_extended(name, &path, &type, &json_file, 1) == 0)
        dictionary_write(slots_for_file(FileRequest(atoms).number).get(), name, path);
}

void PresetBox::read_file(t_symbol*, kiv::Atoms atoms)
{
    std::vector<uint32_t> types(std::begin(patcher_types) + 1, std::end(patcher_types));      // without plug-ins
    if (m_file_type != sym::empty) {
        uint32_t type;
        fileformat_symtotype(m_file_type, &type);
        types = { type, __builtin_bswap32(type) };
    }
    FileRequest request(atoms);
    char name[name_size] = "";
    t_pathid path = 0;
    uint32_t type = 0;
    put_name(name, request.name->name);
    if (request.name == sym::empty) {
        if (open_dialog(name, &path, &type, types.data(), int32_t(types.size())) != 0)
            return;
    } else if (kiv::locate_file(name, &path, &type, types) != 0) {
        return object_error(this, "preset: file %s not found%s", request.name->name, kiv::hint_at_quotes(request.name->name));
    }
    if (type != json_file)
        return object_error(this, "importing old preset files not implemented");
    t_dictionary* d = nullptr;
    if (dictionary_read(name, path, &d) != 0)
        return object_error(this, "%s: read failed", name);
    take_from_file(entry_atoms(d, sym::preset_data));
    stored_by_message(patcher);
    object_free(d);
}

// ---- a storage object that keeps the slots instead ------------------------------------------------------------------
bool PresetBox::send_to_storage(t_symbol* selector, kiv::Atoms atoms)
{
    if (pattrstorage == sym::empty)
        return false;
    if (auto* x = storage(); x && is_reached(x))
        object_method_typed(x, selector, int32_t(atoms.size()), atoms.data(), nullptr);
    return true;
}

void PresetBox::set_storage(kiv::Atoms atoms)
{
    later<&PresetBox::bind>(this, atoms.empty() ? sym::empty : symbol_from(atoms[0]));
}

void PresetBox::unbind()
{
    if (auto* box = patcher->box_by_name(std::exchange(pattrstorage, sym::empty)))
        object_detach_byptr(this, box);
    m_storage = {};
    if (is_recalling())
        return;
    m_slots.clear_all();
    m_current = 0;
    jbox_redraw(this);
}

// A name that no storage object has changes nothing, since binding empties the slots.
void PresetBox::bind(t_symbol* name)
{
    auto* box = patcher->box_by_name(name);
    bool is_storage = box && object_class(object_of(box)) != kiv::class_of<PresetBox>;
    if (is_storage || name == sym::empty)
        unbind();
    if (is_storage) {
        object_attach_byptr_register(this, box, sym::box);
        pattrstorage = name;
        m_storage = WeakPointer(object_of(box));
        ReceivedAtoms used([&](int32_t* count, t_atom** atoms) { object_method(storage(), sym::usedslotlist, count, atoms); });
        for (auto& number : std::span(used.argv, size_t(std::max(used.argc, 0))))
            if (int_from(number) >= 1 && int_from(number) <= PresetSlots::most)
                m_slots.store(int_from(number));
    }
    object_notify(this, sym::attr_modified, object_attr_get(this, sym::pattrstorage));
}

// ---- the class ---------------------------------------------------------------------------------------------------
static void read_old_arguments(t_dictionary* d, t_symbol*, int32_t argc, t_atom* argv)
{
    dictionary_appendatoms(d, sym::patching_rect, argc, argv);
    dictionary_appendlong(d, sym::bubblesize, 8);
    dictionary_appendlong(d, sym::margin, 4);
    dictionary_appendlong(d, sym::spacing, 2);
}

void PresetBox::set_up()
{
    kiv::BoxClass<PresetBox> c("preset", JBOXCLASS_FONT);
    c.on<&PresetBox::bang>("bang")
        .on<&PresetBox::take_int>("int")
        .on<&PresetBox::take_float>("float")
        .on<&PresetBox::take_list>("list")
        .on<&PresetBox::store>("store")
        .on<&PresetBox::clear>("clear")
        .on<&PresetBox::clear_all>("clearall")
        .on<&PresetBox::read>("read")
        .on<&PresetBox::write>("write")
        .on<&PresetBox::set_file_type>("name")
        .raw<&PresetBox::loadbang>("loadbang")
        .raw<&PresetBox::notify>("notify")
        .on<&PresetBox::save>(to_box::jsave)
        .on<&PresetBox::take_new_ids>(to_box::newids)
        .raw<read_old_arguments>("stdargs")
        .raw<&PresetBox::assist>("assist")
        .on<&PresetBox::get_draw_parameters>(to_box::getdrawparams)
        .raw<&PresetBox::paint>("paint")
        .on<&PresetBox::press>(to_box::mousedown)
        .on<&PresetBox::release>(to_box::mouseup)
        .on<&PresetBox::move>(to_box::mousemove)
        .on<&PresetBox::leave>(to_box::mouseleave);
    kiv::keep_contents<&PresetBox::slots, &PresetBox::set_slots>(c);

    c.attribute<&PresetBox::embed>("embed")
        .about({ .label = "Save Preset in Patcher",
            .category = "Behavior",
            .style = "onoff",
            .default_value = "1",
            .marks = "save basic" })
        .attribute<&PresetBox::showtrack>("showtrack")
        .about(
            { .label = "Show Preset Number", .category = "Appearance", .style = "onoff", .default_value = "1", .marks = "save" })
        .attribute<&PresetBox::pattrstorage, &PresetBox::set_storage>("pattrstorage")
        .about({ .label = "Storage Object", .category = "Behavior", .marks = "contents" });
    auto add_size = [&]<auto Field>(const char* name, const char* label, const char* value, int32_t least) {
        c.attribute<Field>(name).about(
            { .label = label, .category = "Appearance", .default_value = value, .marks = "save paint" });
        attr_addfilter_clip(class_attr_get(c.get(), gensym(name)), least, 0, 1, 0);
    };
    add_size.operator()<&PresetBox::bubblesize>("bubblesize", "Bubble Size", "9", 2);
    add_size.operator()<&PresetBox::margin>("margin", "Margin", "3", 0);
    add_size.operator()<&PresetBox::spacing>("spacing", "Bubble Spacing", "3", 0);

    auto add_color = [&]<auto Field>(const char* name, const char* label, const char* value, const char* marks = "save paint") {
        c.attribute<Field, jgraphics_attr_setrgba>(name).about(
            { .label = label, .category = "Color", .style = "rgba", .user_default = value, .marks = marks });
    };
    add_color.operator()<&PresetBox::bgcolor>("bgcolor", "Background Color", ".94 .94 .94 1.", "save paint basic");
    add_color.operator()<&PresetBox::bordercolor>("bordercolor", "Border Color", "0.5 0.5 0.5 1.");
    add_color.operator()<&PresetBox::textcolor>("textcolor", "Text Color", "0.5 0.5 0.5 1.");
    add_color.operator()<&PresetBox::circlecolor>("circlecolor", "Circle Color", "0.2 0.2 0.2 0.8");
    add_color.operator()<&PresetBox::emptycolor>("emptycolor", "Empty Preset Location Color", ".83 .83 .83 1.");
    add_color.operator()<&PresetBox::stored1>("stored1", "Stored Preset Color 1", ".8 .8 .8 1.");
    add_color.operator()<&PresetBox::stored2>("stored2", "Stored Preset Color 2", ".41 .41 .41 1.");
    add_color.operator()<&PresetBox::active1>("active1", "Active Preset Color 1", ".79 .83 1. 1.");
    add_color.operator()<&PresetBox::active2>("active2", "Active Preset Color 2", ".55 .568 .82 1.");
    add_color.operator()<&PresetBox::clicked1>("clicked1", "Clicked Preset Color 1", ".68 .937 .658 1.");
    add_color.operator()<&PresetBox::clicked2>("clicked2", "Clicked Preset Color 2", ".576 .733 .514 1.");

    c.attribute<&PresetBox::set_data>("preset_data", ATTR_FLAG_USER_NOSET, sym::object).about({ .marks = "invisible" });
    for (auto [name, value] :
        { std::pair("patching_rect", "0. 0. 100. 40."), { "fontname", "Arial" }, { "fontsize", "11." }, { "fontface", "1" } })
        c.about(name, { .default_value = value });
}

void jpreset_initclass()
{
    kiv::Class<OldPreset>("vpreset", sym::nobox).on<&OldPreset::append>("append");
    auto create = +[](t_symbol*, int32_t, t_atom*) -> void* { return kiv::make<OldPreset>(); };
    class_addmethod(object_class(sym::hash_N->thing), reinterpret_cast<t_method>(create), "vpreset", ATOM_GIMME, 0);
    PresetBox::set_up();
    constexpr std::pair<const char*, const char*> theme_colors[] = { { "bgcolor", "surface_bg" }, { "bordercolor", "control_bg" },
        { "textcolor", "control_text_bg" }, { "circlecolor", "surface_bg" }, { "emptycolor", "control_bg" },
        { "stored1", "contrast_frame" }, { "stored2", "contrast_frame" }, { "active1", "control_selection" },
        { "active2", "control_selection" }, { "clicked1", "value_bar" }, { "clicked2", "value_bar" } };
    for (auto [attribute, color] : theme_colors)
        class_parameter_register_default_color(kiv::class_of<PresetBox>, gensym(attribute), gensym(color));
}
