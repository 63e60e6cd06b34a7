#include "collection.h"

#include <kiv/atomtext.h>
#include <kiv/classic.h>
#include <kiv/console.h>
#include <kiv/dictionary.h>
#include <kiv/globalsymbol.h>
#include <kiv/namesakes.h>
#include <kiv/post.h>

#include <algorithm>
#include <utility>

#include "list_box.h"
#include "list_window.h"

t_object* take_last_object(kiv::Atoms& atoms, t_object* fallback)
{
    if (atoms.empty() || atoms.back().type != ATOM_OBJECT)
        return fallback;
    return std::exchange(atoms, atoms.first(atoms.size() - 1)).back().o;
}

std::string in_lower_case(std::string text)
{
    for (char& c : text)
        if (c >= 'A' && c <= 'Z')
            c += 'a' - 'A';
    return text;
}

t_jpatcher* new_patcher(t_dictionary* attributes)
{
    dictionary_appendsym(attributes, sym::toolbarid, sym::empty);
    t_atom argument { .type = ATOM_OBJECT, .o = reinterpret_cast<t_object*>(attributes) };
    void* patcher = object_new_typed(sym::nobox, sym::jpatcher, 1, &argument);
    object_free(attributes);
    return static_cast<t_jpatcher*>(patcher);
}

static kiv::Namesakes<Collection> namesakes;

// ---- life --------------------------------------------------------------------------------------------------------------

Collection* Collection::create(kiv::Atoms atoms)
{
    constexpr int32_t oldest_host = 0x518;
    if ((kivversion() & 0xFFF) < oldest_host) {
        object_warn(nullptr, "requires Kiv 5.1.8 or higher");
        return nullptr;
    }
    if (atoms.empty() || atoms[0].type != ATOM_SYMBOL) {
        object_error(nullptr, "missing name in Cressel constructor");
        return nullptr;
    }
    auto* name = atoms[0].s;
    if (name == sym::empty || !name->thing)
        return kiv::make<Collection>(name);
    if (object_class(name->thing) == kiv::class_of<Collection> && object_retain(name->thing) == 0)
        return static_cast<Collection*>(name->thing);
    object_error(nullptr, "name %s in use", name->name);
    return nullptr;
}

Collection::Collection(t_symbol* name)
    : m_bound_name(name)
    , m_name(name)
    , m_patcher(new_patcher(dictionary_fromtext("@createowner 0 @hasmenu 0")))
{
    name->thing = this;
    namesakes.add(this, name);
    globalsymbol_bind(this, name->name, 0);
    object_attach_byptr_register(this, m_patcher, sym::nobox);
    object_method(m_patcher, sym::setassoc, this);
}

void Collection::closed()
{
    namesakes.remove(this);
    announce(names->cressel_free);
    globalsymbol_unbind(this, m_bound_name->name, 0);
    if (m_bound_name->thing == this)
        m_bound_name->thing = nullptr;
    object_free(m_window);
    auto* patcher = std::exchange(m_patcher, nullptr);
    remove_items();
    if (patcher) {
        object_detach_byptr(this, patcher);
        object_free(patcher);
    }
}

void Collection::announce(t_symbol* message) { globalsymbol_notify(this, m_bound_name->name, message, this); }

void Collection::notify(t_symbol*, t_symbol* message, void* sender, void* data)
{
    if (message == sym::free && sender == m_patcher) {
        m_patcher = nullptr;
        remove_items();
    } else if (message == sym::free && sender == m_window) {
        m_window = nullptr;
    } else if (auto found = m_item_of_buffer.find(data); message == names->buffer_modified && found != m_item_of_buffer.end()) {
        bool was_hidden = found->second->is_hidden;
        refresh(*found->second);
        if (m_window && !m_is_loading && was_hidden != found->second->is_hidden)
            m_window->show_all_rows();
        if (!m_is_loading)
            update_window();
        announce(names->child_modified);
    }
}

// ---- items -------------------------------------------------------------------------------------------------------------

// The box's text is stored, with its symbols quoted, and never formatted into attributes: no name can change what is made.
static t_jbox* new_buffer_box(t_jpatcher* patcher, const Item& item, const std::vector<t_atom>& arguments)
{
    std::vector<t_atom> words { { .type = ATOM_SYMBOL, .s = names->buffer }, { .type = ATOM_SYMBOL, .s = item.buffer_name } };
    words.insert(words.end(), arguments.begin(), arguments.end());
    auto* box = dictionary_sprintf("@kivclass newobj @patching_rect 10. %d. 200. 22.", item.index * 30);
    char* text = nullptr;
    int32_t size = 0;
    atom_gettext(int32_t(words.size()), words.data(), &size, &text, ATOM_TEXT_QUOTED);
    dictionary_appendstring(box, sym::text, text);
    sysmem_freeptr(text);
    auto* description = dictionary_new();
    dictionary_appenddictionary(description, sym::box, box);
    void* made = newobject_fromdictionary(patcher, description);
    object_free(description);
    return static_cast<t_jbox*>(made);
}

static void remove_box(t_jpatcher* patcher, t_jbox* box)
{
    t_atom argument { .type = ATOM_OBJECT, .o = box };
    if (patcher && box)
        object_method_typed(patcher, sym::remove, 1, &argument, nullptr);
}

Item* Collection::add_item(const std::vector<t_atom>& buffer_arguments)
{
    auto index = int32_t(m_items.size()) + 1;
    auto* name = gensym((m_name->name + ("." + std::to_string(index))).c_str());
    if (object_class(name->thing) && object_classname(name->thing) != names->buffer) {
        object_error(this, "buffer: symbol (%s) already in use. Cressel can't proceed adding buffer~!", name->name);
        return nullptr;
    }
    auto* item = kiv::make<Item>();
    item->index = index;
    item->buffer_name = name;
    item->box = m_patcher ? new_buffer_box(m_patcher, *item, buffer_arguments) : nullptr;
    if (!item->box || object_classname(jbox_get_object(item->box)) != names->buffer) {      // the box has posted why
        remove_box(m_patcher, item->box);
        object_free(item);
        return nullptr;
    }
    item->buffer = jbox_get_object(item->box);
    globalsymbol_reference(this, name->name, names->buffer->name);
    m_item_of_buffer[item->buffer] = item;
    refresh(*item);
    std::lock_guard guard(m_lock);
    return m_items.emplace_back(item);
}

void Collection::remove_items()
{
    if (m_window)
        m_window->clear_rows();
    std::unique_lock guard(m_lock);
    auto items = std::exchange(m_items, {});
    guard.unlock();
    m_item_of_buffer.clear();
    m_total_bytes = 0;
    for (auto* item : items) {
        globalsymbol_dereference(this, item->buffer_name->name, names->buffer->name);
        remove_box(m_patcher, item->box);
        object_free(item);
    }
}

static bool matches(const Item& item, const std::string& text)
{
    auto holds = [&](const std::string& name) { return in_lower_case(name).find(text) != std::string::npos; };
    return holds(item.buffer_name->name) || holds(item.file_name);
}

void Collection::refresh(Item& item)
{
    auto* file_name = object_attr_getsym(item.buffer, sym::filename);
    int32_t channels = object_attr_getlong(item.buffer, names->channels),
            frames = object_attr_getlong(item.buffer, names->frames);
    double rate = object_attr_getfloat(item.buffer, names->samplerate);
    std::lock_guard guard(m_lock);
    m_total_bytes -= item.bytes();
    if (file_name && file_name != sym::empty)
        item.path = item.file_name = file_name->name;
    item.channels = channels;
    item.frames = frames;
    item.sample_rate = rate;
    item.duration = rate > 0 ? frames * 1000.0 / rate : 0;
    item.is_hidden = !matches(item, m_search_text);
    m_total_bytes += item.bytes();
}

void Collection::append_empty(t_symbol*, kiv::Atoms atoms)
{
    auto* asker = take_last_object(atoms);
    if (!atoms.empty() && atoms[0].type == ATOM_OBJECT)
        atoms = atoms.subspan(1);
    if (atoms.empty())
        return object_error(this, "missing argument for message appendempty");
    float values[] = { 0, 1 };      // the duration and the channels
    for (size_t i = 0; i < std::min(atoms.size(), std::size(values)); ++i) {
        if (atoms[i].type == ATOM_SYMBOL)
            object_warn(this, "%s: bad argument for message appendempty", atoms[i].s->name);
        else if (atoms[i].type == ATOM_LONG || atoms[i].type == ATOM_FLOAT)
            values[i] = atom_getfloat(&atoms[i]);
    }
    t_atom duration { .type = ATOM_FLOAT, .f = values[0] > 0 ? values[0] : 0 };
    t_atom channels { .type = ATOM_LONG, .l = values[1] >= 2 ? int32_t(std::min(values[1], 4.0f)) : 1 };
    announce(names->count_will_change);
    size_t first_new = m_items.size();
    add_item({ duration, channels });
    finish_adding(first_new, asker);
}

void Collection::finish_adding(size_t first_new, t_object* asker)
{
    if (m_window)
        m_window->show_rows_from(first_new);
    announce(names->count_changed);
    update_window();
    if (object_class(asker) && !m_items.empty())
        object_method(asker, sym::done);
}

void Collection::clear(t_symbol*, kiv::Atoms atoms)
{
    if (m_items.empty())
        return;
    announce(names->count_will_change);
    remove_items();
    update_window();
    announce(names->count_changed);
    if (auto* asker = take_last_object(atoms); object_class(asker))
        object_method(asker, sym::dirty);
}

Collection::Kept Collection::state()
{
    Kept kept { {}, m_total_bytes };
    for (auto* item : m_items)
        kept.buffers.emplace_back(reinterpret_cast<t_object*>(object_method(item->buffer, names->getcontents)), object_free);
    return kept;
}

// Which sounds they are. Each is shared with the buffer that has it.
static std::vector<const void*> sounds_in(const Collection::Kept& kept)
{
    std::vector<const void*> sounds;
    for (auto& buffer : kept.buffers)
        object_method(buffer.get(), names->getcontentsize, &sounds.emplace_back());
    return sounds;
}

bool Collection::holds(const Kept& kept) { return sounds_in(kept) == sounds_in(state()); }

void Collection::set_state(const Kept& kept)
{
    if (holds(kept))
        return;
    announce(names->count_will_change);
    remove_items();
    for (auto& buffer : kept.buffers)
        if (auto* item = add_item())
            object_method(item->buffer, names->setcontents, buffer.get());
    finish_adding(0, nullptr);
}

// On any thread: a buffer knows what it does later.
void Collection::send_to_buffers(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() < 2 || atoms[0].type != ATOM_LONG)
        return object_error(this, "wrong argument(s) for message \"send\"");
    int32_t index = atoms[0].l;
    bool has_selector = atoms[1].type == ATOM_SYMBOL;
    auto* selector = has_selector ? atoms[1].s : atoms[1].type == ATOM_LONG ? sym::int_ : sym::float_;
    auto arguments = atoms.subspan(has_selector ? 2 : 1);
    std::vector<t_object*> buffers;
    {
        std::lock_guard guard(m_lock);
        for (auto* item : m_items)
            if (index == 0 || item->index == index)
                buffers.push_back(item->buffer);
    }
    for (auto* buffer : buffers)
        object_method_typed(buffer, selector, int32_t(arguments.size()), arguments.data(), nullptr);
}

void Collection::search(t_symbol*, kiv::Atoms atoms)
{
    m_search_text = atoms.empty() ? "" : in_lower_case(atom_getsym(&atoms[0])->name);
    for (auto* item : m_items)
        item->is_hidden = !matches(*item, m_search_text);
    if (m_window)
        m_window->show_all_rows();
    update_window();
}

// ---- the window --------------------------------------------------------------------------------------------------------

void Collection::show_window()
{
    if (m_window)
        return m_window->bring_to_front();
    m_window = kiv::make<ListWindow>(this);
    object_attach_byptr_register(this, m_window, sym::nobox);
    m_window->show_all_rows();
    update_window();
}

void Collection::close_window(t_symbol*, kiv::Atoms) { object_free(m_window); }

void Collection::update_window()
{
    if (!m_window)
        return;
    m_window->show_counts(int32_t(std::ranges::count(m_items, false, &Item::is_hidden)), int32_t(m_items.size()));
    m_window->show_size(m_items.empty() ? -1 : m_total_bytes.load());
}

// Stands in for the hidden patcher when somebody wants to see one of its buffers, so that it never gets a window.
t_object* Collection::show_owner()
{
    void* owner = m_owner;
    if (auto* view = object_class(owner) ? object_reveal(owner, 1) : nullptr) {
        object_tingeobjects(1, &owner, view, nullptr);
        return view;
    }
    show_window();
    return m_window->view();
}

// ---- the classes -------------------------------------------------------------------------------------------------------

void Collection::set_up()
{
    using C = Collection;
    kiv::Class<C> c("cressel", sym::nobox);
    c.on<kiv::with_atoms<kiv::on_main_thread<&C::open_window>>>("open")
        .on<kiv::with_atoms<kiv::on_main_thread<&C::close_window>>>("wclose")
        .raw<&C::show_window>("dblclick")
        .on<kiv::asks_for_file<&C::retained<&C::read_folder>>>("readfolder")
        .on<&C::write_to_folder>("writetofolder")
        .on<kiv::asks_for_file<&C::retained<&C::append>>>("append")
        .on<kiv::on_main_thread<&C::retained<&C::append_empty>>>("appendempty")
        .on<kiv::on_main_thread<&C::retained<&C::clear>>>("clear")
        .on<&C::send_to_buffers>("send")
        .on<kiv::with_atoms<kiv::on_main_thread<&C::search>, t_symbol*>>("searchtext")
        .raw<&C::notify>("notify")
        .raw<&C::show_owner>("openassoc")
        .attribute<&C::m_name>("name")
        .attribute<&C::m_owner>("owner", ATTR_FLAG_USER_NOSET);
    add_queries(c);
    kiv::keep_shared_contents<namesakes, &C::state, &C::set_state>(c);
}

int kiv_main(void*)
{
    names = new CollectionNames;
    kiv::Class<Item>("cressel_item", sym::nobox);
    Collection::set_up();
    ListWindow::set_up();
    ListBox::set_up();
    return 0;
}
