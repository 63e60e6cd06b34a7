#include "params/remote/request.h"

#include <kiv/post.h>
#include <kiv/remote.h>
#include <kiv/thread.h>

#include <algorithm>
#include <utility>

#include "app/loading/extensions.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/atoms/to_value.h"
#include "core/object/object_range.h"
#include "params/remote/log.h"
#include "patcher/box/box.h"
#include "patcher/model/patcher.h"

namespace {

using Context = t_kivservercontext;

Context* kivserver_current_context;

// The atoms of a request: names may be symbols or strings, and anything else counts as the empty symbol.
struct Arguments {
    t_symbol* name(size_t index) const { return index < atoms.size() ? atom_getsym(&atoms[index]) : sym::empty; }
    int32_t id() const { return atoms.empty() ? 0 : atom_getlong(&atoms[0]); }
    int32_t rest_count() const { return int32_t(atoms.size()) - 2; }
    t_atom* rest() const { return atoms.data() + 2; }

    kiv::Atoms atoms;
};

bool respond(Context* x, t_symbol* selector, std::span<const t_atom> atoms, t_handle content = nullptr)
{
    return kivremote_sendmessage(0, x->connection, selector, int32_t(atoms.size()), atoms.data(),
               content ? int32_t(content->length) : 0, content ? content->data : nullptr)
        == 0;
}

int32_t respond_with_id(Context* x, t_symbol* selector, int32_t id)
{
    int32_t result = id != 0 ? 0 : -1;
    respond(x, selector, atoms_of(result, id));
    return result;
}

// The object of a request that begins with an id and a name.
t_object* target_of(Context* x, Arguments arguments)
{
    return x->objects && arguments.atoms.size() >= 2 ? x->objects->kivserver_getobjectfromid(arguments.id()) : nullptr;
}

// ---- making, finding and freeing -------------------------------------------------------------------------------------------

t_object* make_object(Arguments arguments)
{
    if (arguments.name(0) == sym::empty || arguments.name(1) == sym::empty)
        return nullptr;
    auto make = [&] { return object_new_typed(arguments.name(0), arguments.name(1), arguments.rest_count(), arguments.rest()); };
    void* made = make();
    if (!made) {
        cpost("loading audio lib!");
        if (auto* loader = sym::dsp->thing ? nullptr : make_extension_object(sym::cycle_tilde))
            object_free(loader);      // making it has registered the audio engine's classes
        made = make();
    }
    return is_object(made) ? static_cast<t_object*>(made) : nullptr;
}

int32_t new_object(Context* x, Arguments arguments)
{
    auto* made = make_object(arguments);
    int32_t id = made && x->objects ? x->objects->add_owned(made) : 0;
    if (made && id == 0)
        object_free(made);
    return respond_with_id(x, sym::object_new_typed_response, id);
}

int32_t get_object(Context* x, Arguments arguments)
{
    auto* name = arguments.name(0);
    bool is_bound = x->objects && name != sym::empty && is_object(name->thing);
    return respond_with_id(x, sym::object_get_response, is_bound ? x->objects->add_named(name) : 0);
}

int32_t free_object(Context* x, Arguments arguments)
{
    int32_t result = x->objects && x->objects->remove(arguments.id()) ? 0 : -1;
    respond(x, sym::object_free_response, atoms_of(result));
    return result;
}

// ---- methods ---------------------------------------------------------------------------------------------------------------

bool belongs_to_a_document(t_object* x) { return is_patcher(x) || is_box(x) || class_is_box(object_class(x)); }

// Replaces an object that a method returned by its class's name, with its bytes in `blob`, or by 0; then frees the object.
// Answers the error of serializing it.
int32_t serialize_returned(t_atom& returned, t_handle& blob)
{
    auto* object = std::exchange(returned, as_atom(0)).o;
    if (!is_object(object))
        return 0;
    int32_t error = 0;
    if (!class_mess(object_class(object), sym::serializeblob))
        cpost("kivservercontext_object_method_typed: object atom but no serializeblob\n");
    else if ((error = to_value::serializeblob(object, &blob)) == 0)
        returned = as_atom(object_classname(object));
    if (!belongs_to_a_document(object))
        object_free(object);
    return error;
}

int32_t call_method(Context* x, Arguments arguments)
{
    int32_t result = -1;
    t_atom returned {};
    t_handle blob = nullptr;
    if (auto* target = target_of(x, arguments)) {
        auto* selector = arguments.name(1);
        kivremote_log(
            0, "kivservercontext_object_method_typed: calling %s method on %p\n", selector->name, static_cast<void*>(target));
        result = object_method_typed(target, selector, arguments.rest_count(), arguments.rest(), &returned);
    }
    int32_t blob_error = returned.type == ATOM_OBJECT ? serialize_returned(returned, blob) : 0;
    if (result == 0)
        result = blob_error;
    if (!respond(x, sym::object_method_typed_response, atoms_of(result, returned), blob_error == 0 ? blob : nullptr)) {
        result = -1;
        respond(x, sym::object_method_typed_response, atoms_of(result, t_atom {}));
    }
    if (blob)
        sysmem_freehandle(blob);
    return result;
}

// ---- attributes ------------------------------------------------------------------------------------------------------------

int32_t set_attribute(Context* x, Arguments arguments)
{
    int32_t result = -1;
    if (auto* target = target_of(x, arguments)) {
        auto* name = arguments.name(1);
        kivremote_log(
            0, "kivservercontext_object_attr_setvalueof: attrname=%s and obj=%p\n", name->name, static_cast<void*>(target));
        result = object_attr_setvalueof(target, name, arguments.rest_count(), arguments.rest());
    }
    respond(x, sym::object_attr_setvalueof_response, atoms_of(result));
    return result;
}

int32_t get_attribute(Context* x, Arguments arguments)
{
    int32_t result = -1;
    ReceivedAtoms values;
    if (auto* target = target_of(x, arguments)) {
        auto* name = arguments.name(1);
        kivremote_log(0, "kivservercontext_object_attr_getvalueof: attrname=%s obj=%p\n", name->name, static_cast<void*>(target));
        result = object_attr_getvalueof(target, name, &values.argc, &values.argv);
    }
    AtomList response(1, &result);
    response.append(values.argc, values.argv);
    if (respond(x, sym::object_attr_getvalueof_response, { response.data(), size_t(response.size()) }))
        return result;
    respond(x, sym::object_attr_getvalueof_response, atoms_of(-1));
    return -1;
}

// ---- the class -------------------------------------------------------------------------------------------------------------

template<auto Handler> t_word handle(Context* x, t_symbol*, int32_t argc, t_atom* argv, t_atom* result)
{
    int32_t error = Handler(x, { { argv, size_t(argc) } });
    *result = as_atom(error);
    return error;
}

struct Request {
    std::string_view selector;
    t_word (*handler)(Context*, t_symbol*, int32_t, t_atom*, t_atom*);
};

constexpr Request requests[] = {
    { "object_new_typed", handle<new_object> },
    { "object_get", handle<get_object> },
    { "object_free", handle<free_object> },
    { "object_method_typed", handle<call_method> },
    { "object_attr_setvalueof", handle<set_attribute> },
    { "object_attr_getvalueof", handle<get_attribute> },
};

}

// Only the six requests are sent on: the context also has the messages that every object has.
void kivservercontext_run(Context* x)
{
    auto& message = x->message;
    x->outer = std::exchange(kivserver_current_context, x);
    if (t_atom result; std::ranges::count(requests, std::string_view(message.selector->name), &Request::selector))
        object_method_typed(x, message.selector, message.argc, message.argv, &result);
    kivserver_current_context = x->outer;
    message.clear();
    kivservercontext_setdone(x);
}

void kivservercontext_setdone(Context* x)
{
    std::lock_guard lock(x->lock);
    x->is_done = true;
    x->became_done.notify_one();
}

void kivservercontext_waitdone(Context* x)
{
    std::unique_lock lock(x->lock);
    x->became_done.wait(lock, [x] { return x->is_done; });
}

std::vector<std::thread::id> orphan_running_requests()
{
    std::vector<std::thread::id> threads;
    for (auto* x = kivserver_current_context; x; x = x->outer) {
        x->objects = nullptr;
        threads.push_back(x->thread);
    }
    return threads;
}

int32_t kivserver_getcontent(int32_t* size, char** content) noexcept
{
    if (!size || !content)
        return -1;
    auto* x = systhread_ismainthread() ? kivserver_current_context : nullptr;
    *size = x ? x->message.content_size : 0;
    *content = x ? x->message.content : nullptr;
    return x ? 0 : -1;
}

template<size_t... row> static void add_requests(kiv::Class<Context>& c, std::index_sequence<row...>)
{
    (c.on<requests[row].handler>(requests[row].selector.data()), ...);
}

void kivservercontext_initclass()
{
    kiv::Class<Context> c("kivservercontext", sym::nobox);
    add_requests(c, std::make_index_sequence<std::size(requests)>());
}
