// A box that does what only plug-ins do: it shows a caption while it is pressed, takes dropped files, and opens the Watchpoints
// window. It is reached under the name "sign".
#include <kiv/plugin.h>
#include <kiv/post.h>
#include <kiv/uibox.h>

#include <cstring>

namespace {

struct Sign : kiv::Box {
    static constexpr int32_t box_flags = JBOX_GROWBOTH;

    void ready() { gensym("sign")->thing = this; }
    void closed() { gensym("sign")->thing = nullptr; }

    void press() { jbox_show_caption(this); }
    void release()
    {
        jbox_hide_caption(this);
        post("released");
    }
    void describe_caption(char* text, int32_t* x, int32_t* y, int32_t* width, int32_t* height)
    {
        std::strcpy(text, "Pressed");
        *x = *y = 0;
        *width = *height = 0;
    }

    int32_t can_take_files() { return 1; }
    void take_files(void*, t_pt, int32_t count, t_atom* files)
    {
        for (int32_t i = 0; i < count; ++i)
            post("dropped %s", atom_getsym(&files[i])->name);
    }

    void watch_first_cord()
    {
        t_atom info[2];
        atom_setlong(&info[0], 1);
        atom_setlong(&info[1], 1);
        object_attr_setvalueof(object_attr_getobj(patcher, gensym("firstline")), gensym("wiretap_info"), 2, info);
        reinterpret_cast<void (*)()>(gensym("tapcontroller_show")->thing)();
    }
};

}

int kiv_main(void*)
{
    kiv::BoxClass<Sign>("sign")
        .raw<&Sign::press>("mousedown")
        .raw<&Sign::release>("mouseup")
        .raw<&Sign::describe_caption>("getcaptioninfo")
        .raw<&Sign::can_take_files>("candropfiles")
        .raw<&Sign::take_files>("dropfiles")
        .on<&Sign::watch_first_cord>("watch");
    return 0;
}
