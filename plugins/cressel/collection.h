// The class "cressel" in "nobox": a named collection of sample buffers, each a "buffer~" in a hidden patcher. All who ask for the
// same name share one collection. Only the main thread changes it; the lock lets other threads ask about the items meanwhile, and
// is never held while a message is sent.
#pragma once

#include <kiv/deferred.h>
#include <kiv/geometry.h>
#include <kiv/jpatcher.h>
#include <kiv/path.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

class ListWindow;

struct Item : kiv::Object {
    int64_t bytes() const { return int64_t(frames) * channels * 4; }

    int32_t index;      // from 1
    t_symbol* buffer_name;
    t_jbox* box;
    t_object* buffer;
    int32_t channels, frames;
    double duration, sample_rate;      // in milliseconds, and in Hz
    std::string path;
    std::string file_name;      // empty until the buffer has read a file
    bool is_imported;           // its type is none of the audio types
    bool is_hidden;             // by the search text
};

class Collection : public kiv::Object {
public:
    static void set_up();
    static Collection* create(kiv::Atoms atoms);
    explicit Collection(t_symbol* name);
    void closed();

    t_symbol* name() const { return m_bound_name; }
    const std::vector<Item*>& items() const { return m_items; }      // for the main thread

    struct Kept {      // what the buffers hold, as they answer it
        std::vector<std::shared_ptr<t_object>> buffers;
        int64_t size;
        size_t bytes() const { return size_t(size); }
        bool empty() const { return buffers.empty(); }
    };
    bool holds(const Kept& kept);

    t_rect window_rect { 200, 200, 650, 300 };

private:
    struct SoundFile {
        std::string path;
        bool is_imported;
    };

    // A message to others may release the last reference, so whoever sends one holds another until its work is done.
    template<auto Method> void retained(t_symbol* selector, kiv::Atoms atoms)
    {
        object_retain(this);
        (this->*Method)(selector, atoms);
        object_release(this);
    }

    // ---- items (collection.cpp)
    Item* add_item(const std::vector<t_atom>& buffer_arguments = {});
    void remove_items();
    Kept state();
    void set_state(const Kept& kept);
    void refresh(Item& item);
    void append_empty(t_symbol*, kiv::Atoms atoms);
    void finish_adding(size_t first_new, t_object* asker);
    void clear(t_symbol*, kiv::Atoms atoms);
    void send_to_buffers(t_symbol*, kiv::Atoms atoms);
    void search(t_symbol*, kiv::Atoms atoms);
    void announce(t_symbol* message);
    void notify(t_symbol*, t_symbol* message, void* sender, void* data);

    // ---- the window
    void open_window(t_symbol*, kiv::Atoms) { show_window(); }
    void show_window();
    void close_window(t_symbol*, kiv::Atoms);
    void update_window();
    t_object* show_owner();

    // ---- files (collection_files.cpp)
    void append(t_symbol*, kiv::Atoms atoms);
    void read_folder(t_symbol*, kiv::Atoms atoms);
    std::vector<SoundFile> sound_files_in(t_pathfolder* entries, t_pathid folder);
    bool can_import(const std::string& full_name);
    bool add_file(const SoundFile& file);
    void load_from(size_t first);
    void write_to_folder(t_symbol*, kiv::Atoms atoms);
    void write_to_chosen_folder(t_symbol*, kiv::Atoms);
    void write_buffers(t_pathid folder);

    // ---- questions (collection_queries.cpp)
    static void add_queries(kiv::Class<Collection>& c);
    template<auto Describe> int32_t list_items(t_symbol*, kiv::Atoms, t_atom* answer);
    int32_t get_buffer_files(t_symbol*, kiv::Atoms, t_atom* answer);
    void print(t_symbol*, kiv::Atoms);
    int32_t count_items();
    int32_t count_bytes() { return int32_t(std::min<int64_t>(m_total_bytes, INT32_MAX)); }

    t_symbol* m_bound_name;
    t_symbol* m_name;      // the attribute, which begins the buffers' names
    t_object* m_owner = nullptr;
    t_jpatcher* m_patcher;
    ListWindow* m_window = nullptr;
    std::string m_search_text;      // in lower case

    std::mutex m_lock;
    std::vector<Item*> m_items;
    std::atomic<int64_t> m_total_bytes = 0;
    std::unordered_map<const void*, Item*> m_item_of_buffer;
    bool m_is_loading = false;      // the window is updated once, at the end
};

// The object that ends a message, which is taken off it; else the fallback.
t_object* take_last_object(kiv::Atoms& atoms, t_object* fallback = nullptr);

std::string in_lower_case(std::string text);      // only the letters A to Z change

t_jpatcher* new_patcher(t_dictionary* attributes);      // frees the dictionary

// The plug-in's symbols, made when its classes are.
struct CollectionNames {
    t_symbol* buffer = gensym("buffer~");
    t_symbol* count_will_change = gensym("count_will_change");
    t_symbol* count_changed = gensym("count_changed");
    t_symbol* child_modified = gensym("child_modified");
    t_symbol* cressel_free = gensym("cressel_free");
    t_symbol* buffer_modified = gensym("buffer_modified");
    t_symbol* import = gensym("import");
    t_symbol* readfolder = gensym("readfolder");
    t_symbol* jsoundfile = gensym("jsoundfile");
    t_symbol* frames = gensym("frames");
    t_symbol* channels = gensym("channels");
    t_symbol* samplerate = gensym("samplerate");
    t_symbol* filetype = gensym("filetype");
    t_symbol* duration = gensym("duration");
    t_symbol* undefined = gensym("(undefined)");
    t_symbol* getcontents = gensym("getcontents");
    t_symbol* setcontents = gensym("setcontents");
    t_symbol* getcontentsize = gensym("getcontentsize");
};
inline const CollectionNames* names;
