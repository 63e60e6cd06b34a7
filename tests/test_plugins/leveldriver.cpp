// An audio driver that never starts. It posts what it is given, and keeps one option.
#include <kiv/audiodriver.h>
#include <kiv/binbuf.h>
#include <kiv/box.h>
#include <kiv/post.h>

class LevelDriver : public kiv::AudioDriver {
public:
    static LevelDriver* create(kiv::Atoms arguments)
    {
        if (!arguments.empty())
            post("leveldriver opens \"%s\"", atom_getsym(&arguments[0])->name);
        return kiv::make<LevelDriver>();
    }
    static void set_up()
    {
        kiv::Class<LevelDriver>("leveldriver")
            .on<&LevelDriver::set_level>("level")
            .raw<&LevelDriver::save>("saveprefs")
            .raw<&LevelDriver::set_buffer_size>("setvs")
            .raw<method_false>("driverinfo");
    }

private:
    void set_level(int32_t level) { post("level %d", m_level = level); }
    void set_buffer_size(int32_t* size) { post("buffer %d", vs = *size); }
    void save(t_binbuf* lines) { binbuf_vinsert(lines, "ssl", gensym("#AD"), gensym("level"), m_level); }

    int32_t m_level = 0;
};

int kiv_main(void*)
{
    LevelDriver::set_up();
    return 0;
}
