// The cues and open files of one owner: a player, or an "sflist~" whose cues any player may play. Only the main thread changes
// a list; find_cue is for any thread.
#pragma once

#include <kiv/box.h>

#include <functional>
#include <vector>

#include "cue_sound.h"

// Buffer sizes are multiples of a number that frames of 1 to 8 channels of 1 to 8 bytes divide.
constexpr int32_t usual_buffer_size = 120960;
constexpr int64_t refill_factor = 4;      // a refill is so many times the rounded buffer size, and a ring holds two
int64_t rounded_buffer_size(int32_t asked);

// What a list needs to begin anew: its files by their full names, since a disk may be ejected meanwhile, and its cues.
struct KeptCues {
    struct File {
        t_symbol* name;
        t_cuefile record;      // without what was open
    };
    struct Cue {
        int32_t number;
        size_t file;           // in `files`
        t_cuesound sound;      // without its file, and what was in memory
    };
    std::vector<File> files;      // the one that was opened first stands first, and so with the cues
    std::vector<Cue> cues;
    size_t current = SIZE_MAX;

    bool empty() const { return files.empty() && cues.empty(); }
    size_t bytes() const { return files.size() * sizeof(File) + cues.size() * sizeof(Cue); }
    bool is_like(const KeptCues& other) const;      // the same cues, which play the same
};

class CueList {
public:
    // `refill_size` is the most bytes that a cue keeps in memory for each place at which it can begin.
    CueList(t_object* owner, int32_t refill_size);
    void close();
    void set_owner(t_object* owner);
    KeptCues state() const;
    // False when the list is like that already. What can't be opened any more is posted, and left out.
    bool begin_with(const KeptCues& kept);

    // Answers the messages by which code asks an owner for its cues and files. T has a member `cues`, or a pointer of that name.
    template<class T> static void add_messages(kiv::Class<T>& c);

    // Finds or opens a file; without a name the user chooses it. Null after an error line, or when the user cancelled.
    t_cuefile* open(t_symbol* name, bool is_raw);
    t_cuefile* file_named(t_symbol* name) const;
    t_cuefile* current_file() const { return m_current; }
    void set_current_file(t_cuefile* file);
    void close_file(t_cuefile* file);      // with the cues that play it

    void preload(kiv::Atoms arguments);
    void clear(kiv::Atoms numbers);      // without any: all cues, and all files but the current one

    t_cue* first_cue() const { return m_cues; }
    int32_t refill_size() const { return m_refill_size; }
    int64_t frames_in_refill(const t_sampleformat& format) const;

private:
    // A method or field of the list as a message of its owner.
    template<class T, auto Member, class... Args> static auto call(T* x, Args... args)
    {
        return std::invoke(Member, x->cues, args...);
    }
    t_cuefile* open_of_types(t_symbol* name, t_word path, t_word count, const uint32_t* types)
    {
        return open_by_type(name, t_pathid(path), { types, types && count > 0 ? size_t(count) : 0 }, false);
    }
    t_cuefile* open_by_type(t_symbol* name, t_pathid path, std::span<const uint32_t> types, bool is_raw);
    void release_file(t_cue*, t_cuefile* file) { close_unless_used(file); }
    void close_unless_used(t_cuefile* file);
    void set_first_cue(t_cue* cue);

    t_cuefile* open_again(const KeptCues::File& kept);
    void make_again(const KeptCues::Cue& kept, t_cuefile* file);

    t_cue* cue_numbered(int32_t number) const;
    void start_loading(int32_t number, const HeldSound& sound);
    bool finish_one_load();
    void remove(t_cue* cue);

    t_object* m_owner;
    int32_t m_refill_size;
    t_cue* m_cues = nullptr;           // the newest first
    t_cuefile* m_files = nullptr;      // likewise
    t_cuefile* m_current = nullptr;
    t_qelem* m_loaded;
};

struct FoundCue {
    bool exists = false;
    HeldSound sound;        // the newest that is ready
    HeldSound loading;      // a newer one that the disk has not delivered yet
};

// Looks for a cue in the "sflist~" of that name, or without a name in the player's own list.
FoundCue find_cue(const CueList& own, t_symbol* list_name, int32_t number);

template<class T> void CueList::add_messages(kiv::Class<T>& c)
{
    CueSound::set_up();
    c.template raw<call<T, &CueList::m_current>>("getcurrentfile")
        .template raw<call<T, &CueList::m_refill_size>>("getbufsize")
        .template raw<call<T, &CueList::release_file, t_cue*, t_cuefile*>>("unrefer")
        .template raw<call<T, &CueList::m_cues>>("getcues")
        .template raw<call<T, &CueList::set_first_cue, t_cue*>>("setcues")
        .template raw<call<T, &CueList::open_of_types, t_symbol*, t_word, t_word, const uint32_t*>>("sfilenew");
}
