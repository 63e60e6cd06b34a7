// The box "comment": text for whoever reads the patcher.
#include <kiv/atomtext.h>
#include <kiv/contents.h>
#include <kiv/textfield.h>
#include <kiv/textlayout.h>
#include <kiv/uibox.h>

namespace {

class Comment : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_TEXTFIELD | JBOX_IGNORECLICK;

    static void set_up()
    {
        kiv::BoxClass<Comment> c("comment", JBOXCLASS_TEXT | JBOXCLASS_FIXWIDTH);
        c.on<&Comment::set>("set").about("patching_rect", { .default_value = "0. 0. 150. 20." });
        kiv::keep_contents<&Comment::text, &Comment::set_text>(c);
    }

    void build(t_dictionary*)
    {
        textfield_set_justification(textfield, JUSTIFY_LEFT | JUSTIFY_MIDDLE);      // in line with the boxes beside it
        textfield_edit_when_unlocked(textfield);
    }

private:
    void set(t_symbol*, kiv::Atoms atoms)
    {
        int32_t size = 0;
        char* text = nullptr;
        atom_gettext(int32_t(atoms.size()), atoms.data(), &size, &text, ATOM_TEXT_PLAIN);
        set_text(text ? text : "");
        sysmem_freeptr(text);
    }

    // The file of an abstraction doesn't have what "set" has changed.
    std::string text() { return reinterpret_cast<const char*>(object_method(textfield, sym::getptr)); }
    void set_text(const std::string& words) { object_method(this, sym::settext, words.c_str()); }
};

}

int kiv_main(void*)
{
    Comment::set_up();
    return 0;
}
