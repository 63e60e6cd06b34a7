// A box that asks the user something in every way that plug-ins have, and then uses what it owns without looking whether it has been
// closed meanwhile. It is reached under the name "asker".
#include <kiv/box.h>
#include <kiv/clock.h>
#include <kiv/dialogs.h>
#include <kiv/filedialog.h>
#include <kiv/popupmenu.h>
#include <kiv/post.h>
#include <kiv/queue.h>

#include <memory>
#include <string>

namespace {

int32_t ask(const std::string& kind)
{
    char name[2048] = "", password[256] = "";
    const char* text;
    t_pathid folder = 0;
    uint32_t type = 0;
    if (kind == "open")
        return open_dialog(name, &folder, &type, nullptr, 0) == 0;
    if (kind == "save")
        return saveas_dialog(name, &folder, &type) == 0;
    if (kind == "folder")
        return getfolder(&folder) == 0;
    if (kind == "alert")
        return ouchstring("so?") == 2;
    if (kind == "question")
        return advise("so?") == 1;
    if (kind == "text")
        return jdialog_showtext("Text", "so?", 0, &text);
    if (kind == "password")
        return jdialog_nameandpassword(name, password);
    auto* menu = jpopupmenu_create();
    jpopupmenu_additem(menu, 1, "so?", nullptr, 0, 0, nullptr);
    int32_t choice = jpopupmenu_popup(menu, 600, 600, 0);
    jpopupmenu_destroy(menu);
    return choice;
}

class Asker : public kiv::Object {
public:
    static void set_up()
    {
        kiv::Class<Asker>("asker")
            .on<&Asker::ask_at_once>("message")
            .on<&Asker::ask_in_clock>("clock")
            .on<&Asker::ask_in_queue>("queue")
            .on<&Asker::free_box>("delete")
            .on<&Asker::free_patcher>("dispose");
    }
    static Asker* create() { return kiv::make<Asker>(); }
    Asker() { gensym("asker")->thing = this; }
    void closed()
    {
        gensym("asker")->thing = nullptr;
        m_owned.reset();
        post("asker closes");
    }

private:
    void ask_at_once(t_symbol* kind)
    {
        int32_t answer = ask(kind->name);
        post("%s is answered with %d %s", kind->name, answer, m_owned ? m_owned->c_str() : "too late");
    }
    void ask_in_clock(t_symbol* kind)
    {
        m_kind = kind;
        m_clock.delay(0);
    }
    void ask_in_queue(t_symbol* kind)
    {
        m_kind = kind;
        m_element.set();
    }

    // Both ask for their next call first, as a metronome does.
    void tick()
    {
        m_clock.delay(1);
        ask_at_once(m_kind);
        m_clock.unset();
    }
    void serve()
    {
        m_element.set();
        ask_at_once(m_kind);
        m_element.unset();
    }

    void free_later(const char* key)
    {
        t_object* x = nullptr;
        object_obex_lookup(this, gensym(key), &x);
        auto free = [](void* x, t_symbol*, int32_t, t_atom*) { object_free(x); };
        defer_low(x, free, nullptr, 0, nullptr);
    }
    void free_box() { free_later("#B"); }
    void free_patcher() { free_later("#P"); }

    t_symbol* m_kind = nullptr;
    std::unique_ptr<std::string> m_owned = std::make_unique<std::string>("in time");
    kiv::Clock m_clock { this, kiv::method<&Asker::tick> };
    kiv::QueueElement m_element { this, kiv::method<&Asker::serve> };
};

}

int kiv_main(void*)
{
    Asker::set_up();
    return 0;
}
