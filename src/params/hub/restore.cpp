// Saving the values of a hub's parameters, and restoring them. Between "beginrestore" and "endrestore" values are only collected;
// then they are applied together, in the parameters' order.
#include <kiv/post.h>

#include <algorithm>
#include <cstring>

#include "core/base/number.h"
#include "core/containers/dictionary.h"
#include "files/markup/json.h"
#include "params/hub/hub.h"
#include "params/model/values.h"
#include "patcher/model/patcher.h"
#include "system/events/event_context.h"

using P = t_param_object;
using Restore = t_param_hub::Restore;

template<class Read> static SharedValue value_from(Read read)
{
    ReceivedAtoms value(read);
    return keep_value({ value.argv, size_t(value.argc) });
}

// ---- the protocol ---------------------------------------------------------------------------------------------------

bool collect_for_restore(t_param_hub* hub, P* p, SharedValue value)
{
    std::lock_guard hold(hub->lock);
    if (hub->restore != Restore::COLLECTING)
        return false;
    if (value)
        hub->restore_table[p->longname].swap(value);
    return true;
}

static RestoreTable enter_state(t_param_hub* hub, Restore state)
{
    std::lock_guard hold(hub->lock);
    hub->restore = state;
    return std::exchange(hub->restore_table, {});
}

static void begin_restore(t_param_hub* hub)
{
    if (hub->restore == Restore::COLLECTING)
        cpost("param hub restore -- recursive restore: THIS IS BAD\n");
    else if (hub->restore == Restore::APPLYING)
        cpost("param hub restore -- recursive restore (inrestore): THIS IS BAD\n");
    enter_state(hub, Restore::COLLECTING);
    for (auto* p : hub->copy_of(&t_param_set::params)) {
        p->accept_during_restore = false;
        if (!p->is_stored() || !p->valueof_attr)
            continue;
        bool takes_initial = p->initial_enable && !p->initial_applied.exchange(true);
        auto present = [&](int32_t* argc, t_atom** argv) { get_box_value(p, argc, argv); };
        collect_for_restore(hub, p, takes_initial ? p->read(&P::initial) : value_from(present));
    }
}

static void restore_number(P* p, double linear)
{
    {
        std::lock_guard hold(p->lock);
        p->automation.jump(p->range().clip(linear));
    }
    Updating updating(p);
    apply_value(p, linear);
}

static void restore_parameter(P* p, const RestoreTable& table)
{
    p->accept_during_restore = true;
    if (auto found = table.find(p->longname); found != table.end()) {
        if (p->is_automated())
            restore_number(p, atom_getfloat(found->second->atoms().data()));
        else
            set_owner_value(p, found->second);
    } else if (p->type == PARAMETER_FILE) {
        object_attr_setsym(p->owner, sym::valueof, p->fileref_path);
    } else if (p->is_numeric() && p->invisible != VISIBILITY_HIDDEN) {
        restore_number(p, p->lval);
    }
}

static void drop_restore(t_param_hub* hub)
{
    enter_state(hub, Restore::IDLE);
    hub->restore_blob.clear();
}

static void end_restore(t_param_hub* hub)
{
    if (hub->restore != Restore::COLLECTING) {
        cpost("param hub restore -- end restore called without begin: THIS IS BAD\n");
        return;
    }
    EventContext context(EVENTCONTEXT_REMOTE, hub);
    if (auto table = enter_state(hub, Restore::APPLYING); !table.empty())
        for (auto* p : hub->copy_of(&t_param_set::params))
            if (!p->is_placeholder())
                restore_parameter(p, table);
    if (hub->restore == Restore::APPLYING)      // else a box has begun another restore
        drop_restore(hub);
}

static void end_preset_restore(t_param_hub* hub)
{
    EventContext context(EVENTCONTEXT_REMOTE, hub->plug_device, CONTEXT_RESTORING_PRESET);
    end_restore(hub);
}

static void cancel_preset_restore(t_param_hub* hub)
{
    if (hub->restore == Restore::COLLECTING)
        drop_restore(hub);
}

// ---- stored values and file references ------------------------------------------------------------------------------

static t_dictionary* unless_empty(t_dictionary* d)
{
    if (dictionary_getentrycount(d) > 0)
        return d;
    object_free(d);
    return nullptr;
}

static t_dictionary* stored_values(t_param_hub* hub)
{
    auto* d = dictionary_new();
    for (auto* p : hub->copy_of(&t_param_set::params)) {
        if (!p->is_stored() || p->bogus != BOGUS_LIVE)
            continue;
        if (!p->read(&P::stored_value))
            p->write(&P::stored_value,
                value_from([&](int32_t* argc, t_atom** argv) { object_getvalueof_ext(p->owner, argc, argv, 0); }));
        if (auto value = p->read(&P::stored_value))
            value->append_to(d, p->longname);
    }
    return unless_empty(d);
}

static t_dictionary* file_references(t_param_hub* hub)
{
    auto* d = dictionary_new();
    for (auto* p : hub->copy_of(&t_param_set::params))
        if (p->type == PARAMETER_FILE)
            dictionary_appendsym(d, p->longname, p->fileref_path);
    return unless_empty(d);
}

static SharedValue saved_value(t_dictionary* d, const P* p)
{
    AtomList atoms;
    if (!dictionary_entryisatomarray(d, p->longname) || !read_atoms(d, p->longname, atoms))
        return nullptr;
    if (p->type == PARAMETER_INT || p->type == PARAMETER_ENUM)
        for (auto& atom : atoms)
            if (atom.type == ATOM_FLOAT)
                atom = as_atom(to_int(std::round(atom.f)));
    return keep_value(std::span<t_atom>(atoms));
}

static void restore_stored_values(t_param_hub* hub, t_dictionary* d)
{
    EventContext context(EVENTCONTEXT_REMOTE, hub);
    for (auto* p : hub->copy_of(&t_param_set::params))
        if (auto value = p->is_stored() ? saved_value(d, p) : nullptr; value && !collect_for_restore(hub, p, value))
            set_owner_value(p, value);
}

static void restore_file_references(t_param_hub* hub, t_dictionary* d)
{
    for (auto* p : hub->copy_of(&t_param_set::params))
        if (auto path = entry_atoms(d, p->longname); p->type == PARAMETER_FILE && !path.empty())
            collect_for_restore(hub, p, keep_value(path.first(1)));
}

// ---- dictionaries and JSON ------------------------------------------------------------------------------------------

static int32_t save_parameters(t_param_hub* hub, t_dictionary* d)
{
    if (!d)
        return -1;
    for (auto* p : hub->copy_of(&t_param_set::indexed))
        if (p)
            dictionary_appendfloat(d, p->longname, p->is_placeholder() ? 0 : p->read(&P::automation).value);
    if (auto* values = stored_values(hub))
        dictionary_appenddictionary(d, sym::blob, values);
    if (auto* files = file_references(hub))
        dictionary_appenddictionary(d, sym::fileref, files);
    return 0;
}

static int32_t restore_parameters(t_param_hub* hub, t_dictionary* d)
{
    if (!d)
        return -1;
    begin_restore(hub);
    for (int32_t index = 0; auto* p : hub->copy_of(&t_param_set::indexed)) {
        t_atom value;
        if (p && dictionary_getatom(d, p->longname, &value) == 0 && (value.type == ATOM_FLOAT || value.type == ATOM_LONG))
            set_automation_value(hub, index, atom_getfloat(&value), 0, 0, 0);
        ++index;
    }
    if (auto* values = dictionary_in(d, sym::blob))
        restore_stored_values(hub, values);
    if (auto* files = dictionary_in(d, sym::fileref))
        restore_file_references(hub, files);
    end_restore(hub);
    return 0;
}

int32_t save_to_json(t_param_hub* hub, t_handle* text, int32_t (*save)(t_param_hub*, t_dictionary*))
{
    if (!text || *text)
        return -1;
    auto* d = dictionary_new();
    save(hub, d);
    int32_t result = dictionary_serializeblob(d, text);
    object_free(d);
    if (result != 0 || !*text)
        return -1;
    sysmem_nullterminatehandle(*text);
    return sysmem_resizehandle(*text, std::strlen((*text)->data) + 1);
}

int32_t restore_from_json(t_param_hub* hub, const char* text, int32_t (*restore)(t_param_hub*, t_dictionary*))
{
    auto* reader = jsonreader_new();
    t_atom parsed = as_atom(0);
    bool is_read = text && jsonreader_parsestring(reader, text, &parsed) == 0;
    object_free(reader);
    int32_t result = is_read && atomisdictionary(&parsed) ? restore(hub, static_cast<t_dictionary*>(parsed.o)) : -1;
    if (parsed.type == ATOM_OBJECT)
        object_free(parsed.o);
    return result;
}

// ---- blobs: the stored values as bytes ------------------------------------------------------------------------------

static std::string serialised_values(t_param_hub* hub)
{
    auto* values = stored_values(hub);
    t_handle text = nullptr;
    if (values)
        dictionary_serializeblob(values, &text);
    std::string bytes = text ? std::string(text->data, text->length) : "";
    sysmem_freehandle(text);
    object_free(values);
    return bytes;
}

static int32_t get_blob(t_param_hub* hub, const void** bytes, int32_t* size)
{
    if (!bytes || !size)
        return -1;
    hub->blob = hub->is_restoring() && !hub->restore_blob.empty() ? hub->restore_blob : serialised_values(hub);
    *bytes = hub->blob.empty() ? nullptr : hub->blob.data();
    *size = int32_t(hub->blob.size());
    return *bytes ? 0 : -1;
}

static void set_blob(t_param_hub* hub, const char* bytes, int32_t size)
{
    if (!bytes || size <= 0)
        return;
    EventContext context(EVENTCONTEXT_REMOTE, hub);
    auto* values = dictionary_new();
    if (dictionary_deserializeblob(values, size, bytes) == 0) {
        if (hub->is_restoring())
            hub->restore_blob.assign(bytes, size_t(size));
        hub->is_in_setblob = true;
        restore_stored_values(hub, values);
        hub->is_in_setblob = false;
    }
    object_free(values);
}

void test_blob(t_param_hub* hub)
{
    const void* bytes = nullptr;
    int32_t size = 0;
    begin_restore(hub);
    get_blob(hub, &bytes, &size);
    set_blob(hub, static_cast<const char*>(bytes), size);
    end_restore(hub);
}

static bool is_ending_preset_restore(t_param_hub* hub) { return is_restoring_preset(hub->plug_device); }

void add_restore_messages(HubClass& c)
{
    c.raw<begin_restore>("beginrestore")
        .raw<end_restore>("endrestore")
        .raw<end_preset_restore>("endrestorepreset")
        .raw<cancel_preset_restore>("endrestorepreset_invalid")
        .raw<save_parameters>("saveparamstodictionary")
        .raw<restore_parameters>("restoreparamsfromdictionary")
        .raw<get_blob>("getblob")
        .raw<set_blob>("setblob")
        .raw<test_blob>("blobtest")
        .raw<is_ending_preset_restore>("is_in_endrestorepreset")
        .raw<save_to_json<save_parameters>>("saveparamstojson")
        .raw<restore_from_json<restore_parameters>>("restoreparamsfromjson");
}
