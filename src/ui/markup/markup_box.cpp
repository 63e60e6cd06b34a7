// The box "markup": a rich text whose links send messages. The text lives in the box, and every view shows it in a component of
// its own. Messages may come on any thread; the components are touched on the main thread only.
#include <kiv/contents.h>
#include <kiv/convenience.h>
#include <kiv/deferred.h>
#include <kiv/post.h>
#include <kiv/string.h>
#include <kiv/thread.h>
#include <kiv/uibox.h>

#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/atoms/to_value.h"
#include "core/object/object_range.h"
#include "core/object/watching.h"
#include "core/text/atom_text.h"
#include "graphics/drawing/convert.h"
#include "graphics/text/typeface.h"
#include "objects/common/assistance.h"
#include "patcher/box/to_box.h"
#include "patcher/model/to_view.h"
#include "patcher/settings/to_inspected.h"
#include "ui/markup/markup.h"
#include "ui/markup/markup_component.h"
#include "ui/markup/to_markup.h"

namespace {

class Markup : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_GROWBOTH;

    static void set_up();
    void build(t_dictionary*) { m_out = outlet_new(this, nullptr); }
    void closed();

private:
    struct Source {
        std::string text;
        std::map<t_symbol*, t_markup_element> elements;
        size_t bytes() const { return text.size() + elements.size() * sizeof(t_markup_element); }
    };

    static void add_attributes(kiv::BoxClass<Markup>& c);
    t_object* get_text() { return reinterpret_cast<t_object*>(string_new(copy_source().text.c_str())); }
    void set_text(kiv::Atoms atoms);
    void set_listener(kiv::Atoms atoms);

    void set(t_symbol*, kiv::Atoms atoms);
    void append(t_symbol*, kiv::Atoms atoms);
    void prepend(t_symbol*, kiv::Atoms atoms) { prepend_text(atoms_text(atoms, ATOM_TEXT_PLAIN).c_str()); }
    void prepend_text(const char* text);
    void define_element(t_symbol*, kiv::Atoms atoms);
    void undefine_element(t_symbol* name);
    const char* escape(const char* text);
    void get_attribute_text(t_symbol* name, void*, int32_t* length, const char** text);
    void store_text(std::string text);
    Source copy_source();
    void set_source(const Source& source);

    int32_t notify(t_symbol* name, t_symbol* message, void* sender, void* data);
    void add_view(t_object* view);
    void ignore_view(t_object*) { }
    void relayout();
    void show();
    void show_test_runs();
    void act(const char* action);

    t_outlet* m_out = nullptr;
    std::vector<juce::Component::SafePointer<MarkupComponent>> m_components;      // the views own them
    kiv::QueueElement m_show { this, kiv::method<&Markup::show> };
    std::string m_answer;      // what "escapedtext" or "getattrtext" has handed out

    std::mutex m_lock;      // of the next two
    Source m_source;
    Source m_shown;      // the source at the last relayout: an element that is defined later waits for the next one

    int32_t m_border = 0;
    int32_t m_justification = 0;
    t_jrgba m_background = {};
    t_jrgba m_text_color = { 0, 0, 0, 1 };
    t_jrgba m_link_color = { 0, 0, 1, 1 };
    char m_link_is_underlined = 1;
    char m_link_is_bold = 0;
    char m_preserves_href = 0;
    char m_has_no_viewport = 0;
    t_object* m_listener = nullptr;
    t_symbol* m_listener_message = nullptr;
};

// The text of a symbol or a string; empty for any other atom.
const char* text_in(const t_atom& a)
{
    return a.type == ATOM_SYMBOL ? name_of(a.s) : atomisstring(&a) ? string_getptr(reinterpret_cast<t_string*>(a.o)) : "";
}

void Markup::closed()
{
    m_components.clear();
    watch(this, m_listener, nullptr);
}

// ---- the text -------------------------------------------------------------------------------------------------------------

Markup::Source Markup::copy_source()
{
    std::lock_guard guard(m_lock);
    return m_source;
}

void Markup::store_text(std::string text)
{
    std::lock_guard guard(m_lock);
    m_source.text = std::move(text);
}

void Markup::set_source(const Source& source)
{
    {
        std::lock_guard guard(m_lock);
        m_source = source;
    }
    relayout();
}

void Markup::set(t_symbol*, kiv::Atoms atoms)
{
    store_text(atoms_text(atoms));
    relayout();
}

void Markup::append(t_symbol*, kiv::Atoms atoms)
{
    auto text = atoms_text(atoms, ATOM_TEXT_PLAIN);
    if (text.empty())
        return;
    {
        std::lock_guard guard(m_lock);
        m_source.text += ' ' + text;
    }
    relayout();
}

void Markup::prepend_text(const char* text)
{
    {
        std::lock_guard guard(m_lock);
        m_source.text.insert(0, std::string(text ? text : "") + (m_source.text.empty() ? "" : " "));
    }
    relayout();
}

// The notification of the change lays the text out.
void Markup::set_text(kiv::Atoms atoms)
{
    if (atoms.empty())
        return;
    if (auto& first = atoms[0]; first.type == ATOM_OBJECT) {
        if (auto* text = to_value::getptr(first.o))
            store_text(text);
    } else if (atoms.size() == 1 && first.type == ATOM_SYMBOL) {
        store_text(name_of(first.s));
    } else if (auto text = atoms_text(atoms); !text.empty()) {
        store_text(text);
    }
}

void Markup::get_attribute_text(t_symbol* name, void*, int32_t* length, const char** text)
{
    if (name != sym::text)
        return;
    m_answer = copy_source().text;
    *length = int32_t(m_answer.size());
    *text = m_answer.c_str();
}

const char* Markup::escape(const char* text)
{
    m_answer = markup_escape(text ? text : "");
    return m_answer.c_str();
}

// The atoms are name, format, link, bold and italic, then perhaps underline and a colour.
void Markup::define_element(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() < 5)
        return object_error(this, "not enough arguments for define_element");
    auto flag = [&](size_t i) { return i < atoms.size() && atom_getlong(&atoms[i]) != 0; };
    t_markup_element element { .name = gensym(text_in(atoms[0])),
        .format = gensym(text_in(atoms[1])),
        .link = flag(2),
        .bold = flag(3),
        .underline = flag(5),
        .italic = flag(4),
        .color = atoms.size() > 6 ? markup_readcolor(text_in(atoms[6])) : t_jrgba {} };
    std::lock_guard guard(m_lock);
    m_source.elements[element.name] = element;
}

void Markup::undefine_element(t_symbol* name)
{
    std::lock_guard guard(m_lock);
    m_source.elements.erase(name);
}

// ---- the views ------------------------------------------------------------------------------------------------------------

int32_t Markup::notify(t_symbol* name, t_symbol* message, void* sender, void* data)
{
    forget_freed(message, sender, m_listener);
    if (message == sym::attr_modified && sender == this && object_attr_getlong(data, sym::paint))
        relayout();
    return jbox_notify(this, name, message, sender, data);
}

void Markup::add_view(t_object* view)
{
    auto* component = new MarkupComponent(this, !m_has_no_viewport);
    if (to_view::setcontainedcomponent(view, this, component)) {
        delete component;      // the view has no place for it
        return;
    }
    m_components.emplace_back(component);
    relayout();
}

void Markup::relayout()
{
    {
        std::lock_guard guard(m_lock);
        m_shown = m_source;
    }
    if (systhread_ismainthread())
        show();
    else
        m_show.set();
}

void Markup::show()
{
    std::erase(m_components, nullptr);
    if (m_components.empty())
        return;
    auto source = [this] {
        std::lock_guard guard(m_lock);
        return m_shown;
    }();
    auto* elements = hashtab_new(0);
    for (auto& [name, element] : source.elements)
        hashtab_storeflags(elements, name, &element, OBJPTR_DATA);
    MarkupStyle style { fontname, to_int(fontsize), m_text_color, m_link_is_bold != 0, m_link_is_underlined != 0, m_link_color };
    std::optional<MarkupError> error;
    for (auto& component : m_components) {
        component->setBorder(m_border);
        component->setBackgroundColour(color_of(m_background));
        markup_setjustification(*component, m_justification);
        error = markup_layout(component, source.text, style, elements);
    }
    object_free(elements);
    if (!error)
        return jbox_redraw(this);
    object_error(this, "parsing error at line %d: %s", error->line, error->reason);
    post("text: %s", markup_document(source.text).c_str());
}

// A development aid that bypasses the parser.
void Markup::show_test_runs()
{
    std::erase(m_components, nullptr);
    for (auto& component : m_components) {
        component->getHypertext().clear();
        for (auto [word, is_bold] : { std::pair("foo", false), { "bar", true }, { "bas", false } })
            component->getHypertext().appendText(word, make_font("Arial", is_bold, false, 13), {});
    }
    jbox_redraw(this);
}

// ---- links ----------------------------------------------------------------------------------------------------------------

void Markup::set_listener(kiv::Atoms atoms)
{
    bool is_listener = !atoms.empty() && atoms[0].type == ATOM_OBJECT && is_object(atoms[0].o);
    watch(this, m_listener, is_listener ? atoms[0].o : nullptr);
}

void Markup::act(const char* action)
{
    if (!action)
        return;
    auto tell_listener = [this](auto& message, auto... arguments) {
        if (m_listener_message)
            message.named(m_listener_message)(m_listener, arguments...);
    };
    if (m_preserves_href) {
        if (m_listener)
            tell_listener(to_markup_listener::preservedlink, action);
        else
            outlet_anything(m_out, gensym(action), 0, nullptr);
        return;
    }
    ReceivedAtoms parsed([=](int32_t* argc, t_atom** argv) { atom_setparse(argc, argv, action); });
    auto [argc, argv] = std::pair(parsed.argc, parsed.argv);
    if (argc < 1)
        return;
    if (argc > 2 && argv[0].type == ATOM_SEMICOLON) {
        if (argv[1].type == ATOM_SYMBOL && is_object(argv[1].s->thing))
            object_method_typed(argv[1].s->thing, atom_getsym(&argv[2]), argc - 3, argv + 3, nullptr);
    } else if (m_listener) {
        tell_listener(to_markup_listener::linkaction, argc, argv);
    } else {
        outlet_atoms(m_out, argc, argv);
    }
}

// ---- the class ------------------------------------------------------------------------------------------------------------

void Markup::add_attributes(kiv::BoxClass<Markup>& c)
{
    auto color = [](const char* label, const char* value) {
        return kiv::About {
            .label = label, .category = "Color", .style = "rgba", .default_value = value, .marks = "save paint basic"
        };
    };
    auto option = [](const char* label, const char* value) {
        return kiv::About { .label = label, .category = "Text", .style = "onoff", .default_value = value, .marks = "save paint" };
    };
    c.attribute<&Markup::get_text, &Markup::set_text>("text", 0, sym::atom);
    c.about(
        "text", { .label = "Source Text", .category = "Text", .style = "text_large_stringobject", .marks = "save paint basic" });
    c.about("patching_rect", { .default_value = "0. 0. 200. 200." });
    c.attribute<&Markup::m_border>("border");
    c.about({ .label = "Border Size", .category = "Appearance", .default_value = "0", .marks = "save paint" });
    c.attribute<&Markup::m_background, jgraphics_attr_setrgba>("bgcolor").about(color("Background Color", "0. 0. 0. 0."));
    c.attribute<&Markup::m_text_color, jgraphics_attr_setrgba>("textcolor").about(color("Text Color", "0. 0. 0. 1."));
    c.attribute<&Markup::m_link_color, jgraphics_attr_setrgba>("linkcolor").about(color("Link Color", "0. 0. 1. 1."));
    c.attribute<&Markup::m_link_is_underlined>("linkunderline").about(option("Underline Links", "1"));
    c.attribute<&Markup::m_link_is_bold>("linkbold").about(option("Links in Boldface", "0"));
    c.attribute<&Markup::m_preserves_href>("preservehref").about(option("Output HREFs as Symbols", "0"));
    c.attribute<&Markup::m_justification>("justification")
        .about({ .label = "Justification",
            .category = "Text",
            .style = "enumindex",
            .choices = "left center right",
            .default_value = "0",
            .marks = "save paint" });
    c.attribute<&Markup::m_has_no_viewport>("noviewport").about({ .default_value = "0", .marks = "save invisible" });
    c.attribute<&Markup::m_listener, &Markup::set_listener>("listener", ATTR_FLAG_USER_NOSET).about({ .marks = "invisible" });
    c.attribute<&Markup::m_listener_message>("listenermessage").about({ .marks = "invisible" });
}

void Markup::set_up()
{
    static constexpr Assistance texts { .inlets = { "Messages to Set or Modify Text" },
        .outlets = { "Output When Link Clicked" } };
    kiv::BoxClass<Markup> c("markup", JBOXCLASS_FONT);
    c.on<&Markup::set>("set")
        .on<&Markup::append>("append")
        .on<&Markup::prepend>("prepend")
        .on<&Markup::define_element>("define_element")
        .on<&Markup::undefine_element>("undefine_element")
        .on<kiv::on_main_thread<&Markup::show_test_runs>>("__test")
        .on<&Markup::prepend_text>(to_markup::prepend2)
        .raw<&Markup::escape>("escapedtext")
        .on<&Markup::act>(to_markup::action)
        .on<&Markup::get_attribute_text>(to_inspected::getattrtext)
        .raw<&Markup::notify>("notify")
        .on<&Markup::add_view>(to_box::newpatcherview)
        .on<&Markup::ignore_view>(to_box::freepatcherview)
        .on<&Markup::ignore_view>(to_box::patcherview_vis)
        .on<&Markup::ignore_view>(to_box::patcherview_invis)
        .raw<assist<texts>>("assist");
    object_addattr_parse(class_getmethod_object(c.get(), gensym("__test")), "undocumented", sym::long_, 0, "1");
    kiv::keep_contents<&Markup::copy_source, &Markup::set_source>(c);
    add_attributes(c);
}

}

void markup_initclass()
{
    Markup::set_up();
    layout_initclass();
}
