// The box "buffer~ NAME [ms] [channels]": a sound in memory, under a name. It is changed on the main thread only. Whoever refers to
// the name (kiv/globalsymbol.h) hears "buffer_modified", and asks its attributes for the rest.
#include <kiv/contents.h>
#include <kiv/deferred.h>
#include <kiv/dsp.h>
#include <kiv/filedialog.h>
#include <kiv/globalsymbol.h>
#include <kiv/held_writes.h>
#include <kiv/missingfile.h>
#include <kiv/namesakes.h>
#include <kiv/post.h>
#include <kiv/util.h>

#include <algorithm>
#include <mutex>

#include "buffer_window.h"

namespace {

class Buffer : public kiv::Object {
public:
    static void set_up()
    {
        constexpr int32_t read_only = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET;
        kiv::Class<Buffer> c("buffer~");
        c.on<kiv::reads_file<&Buffer::read>>("replace")
            .on<kiv::reads_file<&Buffer::read>>("import")
            .on<&Buffer::write>("write")
            .on<kiv::on_main_thread<&Buffer::open>>("open")
            .raw<&Buffer::show>("dblclick")
            .raw<&Buffer::assist>("assist")
            .attribute<&Buffer::m_frames>("frames", read_only)
            .attribute<&Buffer::m_channels>("channels", read_only)
            .attribute<&Buffer::m_rate>("samplerate", read_only)
            .attribute<&Buffer::m_file_type>("filetype", read_only)
            .attribute<&Buffer::m_file_name>("filename", read_only);
        kiv::keep_contents<&Buffer::sound, &Buffer::change_sound>(c);
    }

    static Buffer* create(t_symbol* name, kiv::Optional<double> milliseconds, kiv::Optional<int32_t> channels)
    {
        constexpr int32_t most_channels = 64;
        if (auto* other = box_is_copy() ? s_all.newest(name) : nullptr)
            return kiv::make<Buffer>(name, other->m_sound);
        Sound sound { .channels = std::clamp<int32_t>(channels, 1, most_channels), .rate = sys_getsr() };
        double frames = milliseconds > 0 ? std::min(milliseconds * sound.rate / 1000, 0x1p40) : 0;
        if (sound.resize(int64_t(frames)))
            return kiv::make<Buffer>(name, std::make_shared<Sound>(std::move(sound)));
        object_error(nullptr, "buffer~ %s: out of memory", name->name);
        return nullptr;
    }

    Buffer(t_symbol* name, SharedSound sound)
        : m_name(name)
    {
        take(sound);
        s_all.add(this, name);
        take_name();
    }

    void closed()
    {
        m_writes.finish();
        object_free(m_window);
        globalsymbol_unbind(this, m_name->name, 0);
        if (m_name->thing == this)
            m_name->thing = nullptr;
        s_all.remove(this);
        if (auto* before = s_all.newest(m_name); before && !m_name->thing)
            before->take_name();
        std::lock_guard guard(m_lock);
        m_sound.reset();
    }

private:
    // A later buffer takes the name over from an earlier one until it goes, but never from an object of another class.
    void take_name()
    {
        if (m_name != sym::empty && (!m_name->thing || object_class(m_name->thing) == kiv::class_of<Buffer>))
            m_name->thing = this;
        globalsymbol_bind(this, m_name->name, 0);
    }

    SharedSound sound()
    {
        std::lock_guard guard(m_lock);
        return m_sound;
    }
    void take(const SharedSound& sound)
    {
        auto former = sound;      // whose memory is given back outside of the lock
        {
            std::lock_guard guard(m_lock);
            m_sound.swap(former);
        }
        m_frames = sound->frames();
        m_channels = sound->channels;
        m_rate = float(sound->rate);
        m_file_type = int32_t(sound->file_type);
        m_file_name = sound->file_name;
    }

    void change_sound(const SharedSound& sound)
    {
        if (sound == m_sound)
            return;
        take(sound);
        if (m_window)
            m_window->show_sound(sound);
        globalsymbol_notify(this, m_name->name, gensym("buffer_modified"), this);
    }

    // A file that can't be read leaves the buffer as it was.
    void read(t_symbol*, kiv::Atoms atoms)
    {
        char name[2048] = "";
        t_pathid path = 0;
        uint32_t type = 0;
        if (!atoms.empty()) {
            strncpy_zero(name, atom_getsym(&atoms[0])->name, sizeof name);
            if (locatefile_extended(name, &path, &type, nullptr, 0) != 0)
                return object_error(this, "can't find file %s%s", atom_getsym(&atoms[0])->name,
                    kiv::hint_at_quotes(atom_getsym(&atoms[0])->name));
        } else if (open_dialog(name, &path, &type, nullptr, 0) != 0) {
            return;
        }
        auto sound = read_sound(name, path);
        if (!sound)
            return object_error(this, "can't read %s", name);
        sound->file_name = gensym(name);
        change_sound(std::make_shared<Sound>(std::move(*sound)));
    }

    void write(t_symbol*, kiv::Atoms atoms)
    {
        if (atoms.empty())
            kiv::asks_for_file<&Buffer::write_chosen>(this);
        else
            m_writes.write(atom_getsym(&atoms[0]), sound());
    }

    void write_chosen()
    {
        char name[2048] = "untitled.wav";
        t_pathid path = 0;
        uint32_t type = kiv::file_type("WAVE");
        if (saveas_dialog(name, &path, &type) == 0 && !write_sound(*m_sound, name, path))
            object_error(this, "can't write %s", name);
    }

    int32_t write_named(t_symbol* file, const SharedSound& sound)
    {
        char name[2048], full_name[2048];      // a name without a folder is meant beside the document
        t_pathid path = 0;
        bool has_place =
            path_topotentialname(0, file->name, full_name, 0) == 0 && path_frompotentialpathname(full_name, &path, name) == 0;
        if (has_place && write_sound(*sound, name, path))
            return 0;
        object_error(this, "can't write %s", file->name);
        return -1;
    }

    void open(t_symbol*, kiv::Atoms) { show(); }
    void show()
    {
        if (m_window)
            m_window->show();
        else
            m_window = kiv::make<BufferWindow>(m_name, m_sound, &m_window);
    }

    void assist(void*, int32_t, int32_t, char* text) { strncpy_zero(text, "replace, write, open", 64); }

    static inline kiv::Namesakes<Buffer> s_all;

    t_symbol* m_name;
    std::mutex m_lock;      // clocks ask for the sound, too
    SharedSound m_sound;
    kiv::HeldWrites<Buffer, SharedSound> m_writes { this, &Buffer::write_named };
    BufferWindow* m_window = nullptr;

    int32_t m_frames, m_channels, m_file_type;
    float m_rate;
    t_symbol* m_file_name;
};

}

int kiv_main(void*)
{
    BufferWindow::set_up();
    Buffer::set_up();
    return 0;
}
