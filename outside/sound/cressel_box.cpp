// The box "cressel~ NAME": owns the collection of buffers of that name, and passes every message on to it. What a query returns
// leaves the left outlet behind the query's name; the right one bangs when loading is done.
#include <kiv/atomarray.h>
#include <kiv/deferred.h>
#include <kiv/dictobj.h>
#include <kiv/memory.h>
#include <kiv/util.h>

#include <string_view>
#include <vector>

namespace {

class CollectionBox : public kiv::Object {
public:
    static void set_up()
    {
        kiv::Class<CollectionBox> c("cressel~");
        c.on<&CollectionBox::pass_on>("anything")
            .raw<&CollectionBox::open_window>("dblclick")
            .raw<&CollectionBox::send_done>("done")
            .raw<&CollectionBox::contents>("getcontents")
            .raw<&CollectionBox::set_contents>("setcontents")
            .raw<&CollectionBox::assist>("assist");
        for (auto* message : { "append", "readfolder" })
            c.on<kiv::reads_file<&CollectionBox::pass_on_signed>>(message);
        c.on<kiv::in_order<&CollectionBox::pass_on_signed>>("appendempty")
            .on<kiv::in_order<&CollectionBox::pass_on>>("clear")
            .on<&CollectionBox::send_to_buffers>("send");
    }

    static CollectionBox* create(kiv::Atoms atoms)
    {
        auto* collection = object_new_typed(sym::nobox, gensym("cressel"), int32_t(atoms.size()), atoms.data());
        return collection ? kiv::make<CollectionBox>(collection) : nullptr;
    }

    explicit CollectionBox(void* collection)
        : m_collection(collection)
    {
        own_if_unowned();
    }

    void closed()
    {
        if (object_attr_getobj(m_collection, sym::owner) == this)
            object_attr_setobj(m_collection, sym::owner, nullptr);
        object_free(m_collection);
    }

private:
    // Several boxes may share a collection; the first of them owns it, and another takes over when that one has gone.
    void own_if_unowned()
    {
        if (!object_attr_getobj(m_collection, sym::owner))
            object_attr_setobj(m_collection, sym::owner, this);
    }

    void pass_on(t_symbol* selector, kiv::Atoms atoms)
    {
        if (send_attribute(selector))
            return;
        t_atom answer {};
        object_method_typed(m_collection, selector, int32_t(atoms.size()), atoms.data(), &answer);
        if (atomisdictionary(&answer))
            return send_dictionary(selector, reinterpret_cast<t_dictionary*>(answer.o));
        int32_t argc = 1;
        t_atom* argv = &answer;
        if (atomisatomarray(&answer))
            atomarray_getatoms(reinterpret_cast<t_atomarray*>(answer.o), &argc, &argv);
        if (answer.type != ATOM_NONE && (answer.type != ATOM_OBJECT || argv != &answer))
            outlet_anything(m_answer_out, selector, argc, argv);
        if (argv != &answer)
            object_free(answer.o);
    }

    // False when the message is no question for an attribute, such as "getcount".
    bool send_attribute(t_symbol* question)
    {
        auto* name = std::string_view(question->name).starts_with("get") ? gensym(question->name + 3) : sym::empty;
        int32_t argc = 0;
        t_atom* argv = nullptr;
        if (name == sym::owner || !object_attr_get(m_collection, name)
            || object_attr_getvalueof(m_collection, name, &argc, &argv) != 0)
            return false;
        outlet_anything(m_answer_out, question, argc, argv);
        sysmem_freeptr(argv);
        return true;
    }

    // The collection sends "done" to the object that ends the message.
    void pass_on_signed(t_symbol* selector, kiv::Atoms atoms)
    {
        std::vector<t_atom> message(atoms.begin(), atoms.end());
        message.push_back({ .type = ATOM_OBJECT, .o = this });
        pass_on(selector, message);
    }

    // What is written is what a buffer holds now. All else may change it.
    void send_to_buffers(t_symbol* selector, kiv::Atoms atoms)
    {
        if (atoms.size() > 1 && atom_getsym(&atoms[1]) == sym::write)
            pass_on(selector, atoms);
        else
            kiv::in_order<&CollectionBox::pass_on>(this, selector, int32_t(atoms.size()), const_cast<t_atom*>(atoms.data()));
    }

    void send_dictionary(t_symbol* selector, t_dictionary* dictionary)
    {
        t_symbol* name = nullptr;
        dictionary = dictobj_register(dictionary, &name);
        t_atom atoms[] = { { .type = ATOM_SYMBOL, .s = sym::dictionary }, { .type = ATOM_SYMBOL, .s = name } };
        outlet_anything(m_answer_out, selector, 2, atoms);
        dictobj_release(dictionary);
    }

    void open_window()
    {
        own_if_unowned();
        object_method(m_collection, sym::dblclick);
    }

    // The collection's, which Undo brings back with the box.
    t_object* contents() { return reinterpret_cast<t_object*>(object_method(m_collection, gensym("getcontents"))); }
    void set_contents(t_object* contents) { object_method(m_collection, gensym("setcontents"), contents); }

    void send_done() { outlet_bang(m_done_out); }

    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        constexpr int32_t inlet = 1;
        const char* outlet_text = index == 0 ? "Answers to Queries" : "bang When Loading Is Done";
        strncpy_zero(text, kind == inlet ? "readfolder, append, send, dump and Others" : outlet_text, 64);
    }

    void* m_collection;
    t_outlet* m_done_out = outlet_new(this, "bang");
    t_outlet* m_answer_out = outlet_new(this, nullptr);
};

}

int kiv_main(void*)
{
    CollectionBox::set_up();
    return 0;
}
