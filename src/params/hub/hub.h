// The parameter hub of a top-level patcher ("param_hub"). It knows the parameters of the whole tree of patchers by their long
// names, numbers those that a host can automate, and answers the host's messages. Gathering prepares a second set, so the
// numbers stay as they are until the host swaps. A host may automate and tick from a thread of its own; everything else belongs
// to the main thread. No message is sent while the lock is held.
#pragma once

#include <kiv/hashtab.h>

#include <array>
#include <string>
#include <unordered_map>

#include "params/model/parameter.h"

struct t_param_set {
    std::vector<t_param_object*> params;       // in the order of restoring
    std::vector<t_param_object*> indexed;      // by "parameter_index"; null where one has gone
    std::vector<t_param_object*> files;
    std::vector<t_object*> remotes;      // null where one has gone
    bool is_gathered = false;
};

using RestoreTable = std::unordered_map<t_symbol*, SharedValue>;      // by long name

// The data of the hub's notification "param_modify". "param_add" and "param_remove" carry the parameter.
struct t_param_modification {
    t_param_object* parameter;
    t_symbol* name;
    t_attribute* attribute;
};

struct t_param_hub : kiv::Object {
    enum class Restore { IDLE, COLLECTING, APPLYING };

    static t_param_hub* create(t_object* patcher);
    explicit t_param_hub(t_jpatcher* patcher);
    void closed();
    void notify(t_symbol*, t_symbol* message, void* sender, void* data);

    t_object* device() const { return is_object(plug_device) ? plug_device : nullptr; }
    bool is_restoring() const { return restore != Restore::IDLE; }
    t_param_object* indexed(int32_t index) const;      // null for a bad index

    template<class T> T copy_of(T t_param_set::*part) const      // of the current set
    {
        std::lock_guard hold(lock);
        return current.*part;
    }

    t_jpatcher* patcher;      // null once it is being freed
    t_object* plug_interface = nullptr;
    t_object* plug_device = nullptr;
    t_object* window = nullptr;
    t_param_object* focused = nullptr;
    int32_t device_state = 0;
    double sample_rate = 0;
    double sample_milliseconds = 0;

    t_hashtab* registry = nullptr;              // long name -> parameter
    t_hashtab* reverse_registry = nullptr;      // parameter -> the name that it is registered under
    std::vector<t_param_object*> placeholders;
    t_dictionary* saved_names = nullptr;      // of the document: box path -> long name, short name, order

    std::atomic<Restore> restore = Restore::IDLE;
    std::atomic<bool> is_in_setblob = false;
    std::string blob;              // the host's last question
    std::string restore_blob;      // what the host has set during the open restore
    kiv::QueueElement blob_change_qelem;
    kiv::QueueElement automation_states_qelem;

    // ---- guarded by the lock ----------------------------------------------------------------------------------------
    mutable std::mutex lock;
    t_param_set current;
    t_param_set gathered;
    std::vector<t_param_object*> ramp_list;
    RestoreTable restore_table;
};

using HubClass = kiv::Class<t_param_hub>;

// ---- hub.cpp --------------------------------------------------------------------------------------------------------
void param_hub_initclass();
t_param_hub* hub_of(void* box_object);      // never makes one
void param_hub_add_parameter(t_param_hub* hub, t_param_object* p);
void param_hub_substitute_parameter(t_param_hub* hub, t_param_object* old, t_param_object* p);
void param_hub_remove_parameter(t_param_hub* hub, t_param_object* p);
void param_hub_parameter_modified(t_param_hub* hub, t_param_object* p, t_attribute* attribute);
void gather_and_swap(t_param_hub* hub);
void gather_if_needed(t_param_hub* hub);
void read_automation_state(t_param_hub* hub, t_param_object* p);
void post_parameter_listing(t_param_hub* hub);
void give_focus(t_param_hub* hub, t_object* parameter);

// ---- registration.cpp -----------------------------------------------------------------------------------------------
void add_registration_messages(HubClass& c);
void keep_saved_names(t_param_hub* hub, t_dictionary* names);
void keep_names_of_placeholder(t_param_hub* hub, t_param_object* p);
void make_parameter_registry(t_param_hub* hub);
void dissolve_parameter_registry(t_param_hub* hub);
void unregister_name(t_param_hub* hub, t_param_object* p);
void queue_parameter_load(t_param_object* p);      // it is registered at its patcher's loadbang, or soon
void param_object_loadfn(t_param_object* p);
t_symbol* parameter_path(t_param_object* p);
t_symbol* unused_scripting_name(t_jpatcher* patcher, t_symbol* wanted);

// A scope in which the names of a parameter are set for the open document alone. One in an abstraction keeps those in its file, and the
// scripting name, by which the abstraction knows it.
class NamedByDocument {
public:
    explicit NamedByDocument(t_param_object* p);
    ~NamedByDocument();
    NamedByDocument(const NamedByDocument&) = delete;
    NamedByDocument& operator=(const NamedByDocument&) = delete;

private:
    t_param_object* m_parameter;      // null when nothing is kept
    std::array<t_atom, 3> m_before;
    uint8_t m_is_linked;
};

// ---- automation.cpp -------------------------------------------------------------------------------------------------
void add_automation_messages(HubClass& c);
void set_automation_value(t_param_hub* hub, int32_t index, double value, double time, double ramp, t_word extra);
int32_t report_to_host(t_param_hub* hub, t_param_object* p);

// ---- restore.cpp ----------------------------------------------------------------------------------------------------
void add_restore_messages(HubClass& c);
void test_blob(t_param_hub* hub);
bool collect_for_restore(t_param_hub* hub, t_param_object* p, SharedValue value);      // false when no restore collects
int32_t save_to_json(t_param_hub* hub, t_handle* text, int32_t (*save)(t_param_hub*, t_dictionary*));
int32_t restore_from_json(t_param_hub* hub, const char* text, int32_t (*restore)(t_param_hub*, t_dictionary*));
template<auto Save> int32_t save_to_json(t_param_hub* hub, t_handle* text) { return save_to_json(hub, text, Save); }
template<auto Restore> int32_t restore_from_json(t_param_hub* hub, const char* text)
{
    return restore_from_json(hub, text, Restore);
}

// ---- host_queries.cpp and remotes.cpp -------------------------------------------------------------------------------
void add_host_queries(HubClass& c);
int32_t get_device_state(t_param_hub* hub);
void has_mapping(t_param_hub* hub, int32_t key, int32_t* exists);
void add_remote_messages(HubClass& c);
std::vector<t_object*> gather_remotes(t_param_hub* hub, bool keeps_own);
void number_remotes(const std::vector<t_object*>& remotes);
