// The object box: its text makes the object that it holds, and it shows that object's inlets and outlets.
#include <kiv/atomtext.h>
#include <kiv/attrargs.h>
#include <kiv/binbuf.h>
#include <kiv/classic.h>
#include <kiv/contents.h>
#include <kiv/post.h>
#include <kiv/textfield.h>
#include <kiv/textlayout.h>
#include <kiv/translation.h>
#include <kiv/uibox.h>

#include <optional>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "core/hooks.h"
#include "core/messages/dispatch.h"
#include "core/object/object.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "core/text/binbuf.h"
#include "patcher/box/box.h"
#include "patcher/box/to_box.h"
#include "patcher/box/to_text_field.h"
#include "patcher/box/typed_text.h"
#include "patcher/classes/completion_source.h"
#include "patcher/document/contents.h"
#include "patcher/document/old_format.h"
#include "patcher/document/references.h"
#include "patcher/document/saved_attributes.h"
#include "patcher/document/saved_settings.h"
#include "patcher/hooks.h"
#include "patcher/model/domain.h"
#include "patcher/model/edit.h"
#include "patcher/settings/user_history.h"

namespace {

class ObjectBox : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_TEXTFIELD | JBOX_TEXTATOMS | JBOX_BACKGROUNDLAYER;

    void build(t_dictionary* d)
    {
        object = nullptr;
        textfield_set_justification(textfield, JUSTIFY_LEFT | JUSTIFY_MIDDLE);
        textfield_edit_when_unlocked(textfield);
        if (!textatoms || textatoms->count == 0)
            return;
        auto* made = make_object(d);
        if (has_gone_meanwhile(made))
            return;
        bogus = made == nullptr;
        jbox_rebind(this, made ? made : make_typed(sym::jbogus, {}));
        if (made) {
            tell_of_missing_file();
            return take_saved(d);
        }
        OwnedDictionary kept(dictionary_clone(d));      // owns the objects among the values
        for (auto* key : { sym::hash_P, sym::id })      // without an id it was never there
            dictionary_deleteentry(kept.get(), key);
        set_contents(this, kept.get());
    }
    void closed()
    {
        if (patcher)
            patcher->notify_pvars(this, false);
        if (is_object(object))
            object_free(object);
        object = nullptr;
    }

    // The newly typed text names something else, or names it otherwise.
    void enter()
    {
        auto before = box_text(this), typed_before = typed_text(this);
        auto* name_before = first_word();
        bool was_subpatcher = is_patcher(object) && names_subpatcher();
        jbox_entertext(this);
        if (box_text(this) == before)
            return;
        if (was_subpatcher && names_subpatcher())
            return rename_subpatcher();
        if (become_other_box(name_before))
            return;
        Edit edit(patcher);
        Binding around(sym::hash_P, patcher);
        auto former = bogus ? kept_by_placeholder(typed_before) : nullptr;
        if (former && is_like_before(former.get()))
            mend(former.get());
        else
            make_anew(std::move(former), typed_before);
    }

    t_object* drag_target(int32_t) { return object; }
    t_object* completion() { return object_box_completion(patcher->class_space); }

    // A box whose object could not be made is tinted red.
    void get_draw_params(void*, jbox_drawparams* look)
    {
        look->corner_radius = 6;
        look->outline_color = bogus ? t_jrgba { 0.85, 0.5, 0.45, 1 } : t_jrgba { 0.66, 0.7, 0.76, 1 };
        look->fill_color = bogus ? t_jrgba { 1, 0.93, 0.9, 1 } : t_jrgba { 0.955, 0.962, 0.972, 1 };
    }

private:
    t_symbol* first_word() const { return textatoms->count > 0 ? atom_getsym(textatoms->atoms) : sym::empty; }
    bool names_subpatcher() const { return first_word() == sym::p || first_word() == sym::patcher; }
    static void remember_typed(t_symbol* name) { userhistory_addentry(sym::newobj, name, sym::object, sym::empty); }

    // ---- a new text ---------------------------------------------------------------------------------------------------

    void rename_subpatcher()
    {
        object_attr_setsym(object, sym::name, textatoms->count > 1 ? atom_getsym(&textatoms->atoms[1]) : sym::empty);
    }

    // A class with a face takes the whole box's place. A name that stays, in other letters, may be that of a file that isn't there now.
    bool become_other_box(t_symbol* name_before)
    {
        auto* c = textatoms->count > 0 ? class_with_own_box(patcher, first_word()) : nullptr;
        bool may_be_meant = c && (c->name == first_word() || first_word() != name_before);
        bool has_become = may_be_meant && become_box_of(c);
        if (has_become)
            remember_typed(c->name);
        return has_become;
    }

    // A typing error is mended: the box becomes what it was, with all that it held. It stays a placeholder when that can't be made.
    void mend(t_dictionary* former)
    {
        std::optional<CopyingBoxes> copying;
        if (dictionary_hasentry(former, sym::id))
            copying.emplace(CopyingBoxes::HISTORY);
        auto* contents = contents_in(former);
        ContentsToCome held(contents);
        Binding saved(sym::hash_D, former);
        auto* made = make_object(former);
        if (!made || has_gone_meanwhile(made))
            return;
        hold(made, contents, bring_back_boxes);
        take_saved(former);
        take_saved_settings(this, former);
        bring_back(this, contents);
    }

    // An instrument that was edited keeps its edits when it gets other arguments.
    void make_anew(OwnedDictionary former, const std::string& typed_before)
    {
        bool is_empty = textatoms->count == 0;
        auto* made = is_empty ? nullptr : make_object(nullptr);
        if (has_gone_meanwhile(made))
            return;
        bool is_wrong = !is_empty && !made;
        if (!former && (is_wrong || is_patcher(made)))
            former = kept_inside(typed_before);
        if (is_wrong)
            become_placeholder(former.get());
        else
            hold(made, contents_in(former.get()), bring_back_edits);
    }

    // The new object may ask the user something, and the patcher be closed while he thinks.
    bool has_gone_meanwhile(t_object* made)
    {
        bool has_gone = !is_object(this);
        if (has_gone)
            object_free(made);
        return has_gone;
    }

    // A patcher gets its boxes first: the cords here need its inlets and outlets.
    void hold(t_object* made, t_object* contents, void (*bring_back)(t_jpatcher*, t_object*))
    {
        bogus = false;
        if (made)
            remember_typed(first_word());
        if (is_patcher(made)) {
            object_obex_storeflags(made, sym::hash_P, patcher, OBJPTR_KEEP);
            bring_back(static_cast<t_jpatcher*>(made), contents);
        }
        patcher->replace_object(this, made);
    }

    void become_placeholder(t_dictionary* former)
    {
        bogus = true;
        patcher->replace_object(this, make_typed(sym::jbogus, {}));
        set_contents(this, former);
    }

    // The box as it was, with the text that made its object, and what that holds. It stays with this box while the text names no object, as
    // the cords do, for when the typing error is mended.
    OwnedDictionary kept_inside(const std::string& former_text)
    {
        OwnedDictionary kept(dictionary_new());
        WritingForEditor writing;
        jbox_appendtodictionary(this, kept.get());
        dictionary_appendstring(kept.get(), sym::text, former_text.c_str());
        if (auto* contents = contents_of(this))
            dictionary_appendobject(kept.get(), sym::contents, contents);
        return kept;
    }
    // A box that Undo could not make again has just the contents of its former object.
    OwnedDictionary kept_by_placeholder(const std::string& former_text)
    {
        auto* contents = contents_of(this);
        if (!contents || object_classname_compare(contents, sym::dictionary))
            return OwnedDictionary(static_cast<t_dictionary*>(contents));
        object_free(contents);
        return kept_inside(former_text);
    }
    static t_object* contents_in(t_dictionary* kept)
    {
        t_object* contents = nullptr;
        dictionary_getobject(kept, sym::contents, &contents);
        return contents;
    }
    bool is_like_before(t_dictionary* kept)
    {
        const char* former_text = "";
        dictionary_getstring(kept, sym::text, &former_text);
        return names_subpatcher() ? dictionary_in(kept, sym::patcher) != nullptr : typed_text(this) == former_text;
    }

    // Whether a part of the text's look is as in any object box. These have no default by which documents could leave them out.
    bool is_usual(t_symbol* name)
    {
        t_jrgba color { 1, 1, 1, 1 };
        if (name == sym::textcolor)
            object_attr_getjrgba(this, name, &color);
        return (name == sym::fontname && fontname == patcher->default_fontname)
            || (name == sym::fontsize && fontsize == patcher->default_fontsize)
            || (name == sym::fontface && fontface == patcher->default_fontface)
            || (color.red == 0 && color.green == 0 && color.blue == 0 && color.alpha == 1);
    }

    // What was set on this box and means something to the other class, which has its own text, size and place.
    t_dictionary* settings_for(t_class* c)
    {
        auto* d = dictionary_new();
        jbox_appendtodictionary(this, d);
        std::vector<t_symbol*> dropped { sym::text, sym::patching_rect, sym::presentation_rect };
        DictionaryWalk walk(d);
        while (auto* entry = walk.next()) {
            bool is_of_both = class_attr_get(c, entry->key) && object_attr_get(this, entry->key);
            if (entry->key != sym::instance_attributes && (!is_of_both || is_usual(entry->key)))
                dropped.push_back(entry->key);
        }
        for (auto* key : dropped)
            dictionary_deleteentry(d, key);
        return d;
    }

    bool become_box_of(t_class* c)
    {
        auto* d = settings_for(c);
        auto words = atoms_parsetext(typed_text(this), text_flags(this));
        add_typed_words(d, std::span(words).subspan(1));
        dictionary_appendsym(d, sym::kivclass, c->name);
        auto* made = patcher->replace_box(this, d);
        object_free(d);
        return made != nullptr;
    }

    // Sends the "save" messages, in which "#X" is the object. A leading "#N" message is skipped: the object exists already. A document that
    // is opened may send any.
    void send_saved_messages(t_dictionary* d)
    {
        auto atoms = entry_atoms(d, sym::save);
        if (!atoms.empty() && atoms[0].type == ATOM_SYMBOL && atoms[0].s == sym::hash_N) {
            auto is_end = [](auto& a) { return a.type == ATOM_SEMICOLON || (a.type == ATOM_SYMBOL && a.s == sym::semicolon); };
            auto end = std::find_if(atoms.begin(), atoms.end(), is_end);
            atoms = { end == atoms.end() ? end : end + 1, atoms.end() };
        }
        if (atoms.empty())
            return;
        Binding receiver(sym::hash_X, object);
        auto* messages = binbuf_new();
        binbuf_set(messages, nullptr, static_cast<int32_t>(atoms.size()), atoms.data());
        if (box_is_copy() && !Loading::is_in_progress())
            send_copied_messages(messages->atoms, object);
        else
            binbuf_eval(messages, 0, nullptr, nullptr);
        object_free(messages);
    }

    // A document may mean a file of its own that isn't there now.
    void tell_of_missing_file()
    {
        auto *name = first_word(), *space = patcher->class_space;
        auto* c = is_patcher(object) ? nullptr : class_namespace_lookup_nocase(name, space);
        if (c && c != class_namespace_lookup(name, space) && !hooks.load_class(name))
            object_post(this, "%s: no file of that name was found, so this is the class %s", name->name, c->name->name);
    }

    void take_saved(t_dictionary* d)
    {
        if (auto* saved = dictionary_in(d, sym::saved_object_attributes); saved && !is_patcher(object))
            attr_dictionary_process(object, saved);
        send_saved_messages(d);
    }

    t_object* make_object(t_dictionary* d)
    {
        AtomList words(textatoms->count, textatoms->atoms);
        auto* name = words[0].type == ATOM_SYMBOL ? words[0].s : gensym(atom_string(&words[0]));
        if (auto* made = take_object_from_text(name)) {
            object_obex_storeflags(made, sym::hash_B, this, OBJPTR_KEEP);
            object_obex_storeflags(made, sym::hash_P, patcher, OBJPTR_KEEP);
            return made;
        }
        if (names_subpatcher())
            return make_subpatcher(d, words);
        int32_t errors = errorcount_get();
        auto* made = make_typed(name, { words.data() + 1, size_t(words.size() - 1) });
        bool has_said_why = errorcount_get() != errors && class_findbyname_nocase(patcher->class_space, name);
        if (made)
            note_typed_values(this, made, words);
        else if (!has_said_why)
            object_error(this, "%s: %s", name->name, gensym_tr("No such object")->name);
        return made;
    }

    // A subpatcher can be edited where its patcher can, unless its document says otherwise.
    t_object* make_subpatcher(t_dictionary* d, AtomList& words)
    {
        auto* contents = dictionary_in(d, sym::patcher);
        if (contents && !dictionary_hasentry(contents, sym::locked))
            dictionary_appendlong(contents, sym::locked, patcher->locked);
        t_atom argument = as_atom(contents);
        auto* p = t_jpatcher::create({ &argument, contents ? size_t(1) : size_t(0) });
        if (p && !contents)
            p->locked = patcher->locked;
        if (p && p->name == sym::empty && words.size() > 1)
            p->name = atom_getsym(&words[1]);
        return p;
    }

    t_object* make_typed(t_symbol* name, std::span<t_atom> arguments)
    {
        Binding box(sym::hash_B, this);
        object_box_is_waiting = true;
        auto* made = static_cast<t_object*>(make_by_name(name, arguments));
        object_box_is_waiting = false;
        if (made && !is_patcher(made))      // it may have made others before itself, and the first one took the box
            object_obex_storeflags(made, sym::hash_B, this, OBJPTR_KEEP);
        return made;
    }

    // Older classes are made by the object maker, others by their name; what is no class may be a patcher's file. "vpatcher"
    // begins an old text, and could put a patcher into itself.
    void* make_by_name(t_symbol* name, std::span<t_atom> arguments)
    {
        int32_t argc = static_cast<int32_t>(arguments.size());
        if (maker_entry_of(name) && name != sym::vpatcher) {
            void* made = newinstance(name, argc, arguments.data());
            return is_object(made) ? made : nullptr;
        }
        auto* name_space = name == sym::jbogus ? sym::box : patcher->class_space;
        auto* c = class_findbyname(name_space, name);
        if (!c) {
            auto* made = make_in_domain(name_space, name, arguments);
            return made ? made : patcher_hooks.load_abstraction(name, arguments);
        }
        return class_is_ui(c) ? nullptr : object_new_typed(name_space, name, argc, arguments.data());
    }
};

t_object* object_in_box(t_object* x)
{
    return object_class(x) == kiv::class_of<ObjectBox> ? static_cast<t_jbox*>(x)->object : nullptr;
}

}

int16_t isnewex(const void* x) noexcept { return object_classname_compare(x, sym::newobj) != 0; }

void jnewobj_initclass()
{
    kiv::BoxClass<ObjectBox>("newobj", JBOXCLASS_TEXT | JBOXCLASS_FIXWIDTH)
        .on<&ObjectBox::enter>(to_text_box::enter)
        .raw<&ObjectBox::drag_target>("dragtarget")
        .raw<&ObjectBox::completion>("autocompletion")
        .on<&ObjectBox::get_draw_params>(to_box::getdrawparams);
    completion_source_initclass();
    hooks.object_in_box = object_in_box;
}
