// The box "attrui": the label and the present value of the attribute "attr", as the box that its outlet feeds has it. It keeps no
// value of its own. An edit leaves as the attribute's message: a click for a switch, a menu for a choice, typing for the rest,
// and dragging for a number.
#include <kiv/atomtext.h>
#include <kiv/convenience.h>
#include <kiv/jpatcher.h>
#include <kiv/screen.h>
#include <kiv/typednumber.h>

#include <algorithm>
#include <cstdio>
#include <string>
#include <utility>
#include <vector>

#include "boxmenu.h"
#include "typedtext.h"

namespace {

using Value = std::vector<t_atom>;

// Takes the atoms that a reader allocates.
template<class Reader> Value received(Reader read)
{
    int32_t count = 0;
    t_atom* atoms = nullptr;
    read(&count, &atoms);
    Value value(atoms, atoms + (atoms ? count : 0));
    sysmem_freeptr(atoms);
    return value;
}

Value value_of(void* x, t_symbol* name)
{
    return received([=](int32_t* count, t_atom** atoms) { object_attr_getvalueof(x, name, count, atoms); });
}

std::string text_of(const Value& value, int32_t flags)
{
    int32_t size = 0;
    char* written = nullptr;
    atom_gettext(int32_t(value.size()), value.data(), &size, &written, flags | ATOM_TEXT_AS_TYPED);
    std::string text = written ? written : "";
    sysmem_freeptr(written);
    return text;
}

class AttributeBox : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_GROWBOTH | JBOX_HILITE | JBOX_DRAGDELTA | JBOX_BACKGROUNDLAYER;

    static void set_up()
    {
        kiv::BoxClass<AttributeBox> c("attrui", JBOXCLASS_FONT);
        c.raw<&AttributeBox::cord_changed>("patchlineupdate")
            .raw<&AttributeBox::notify>("notify")
            .raw<&AttributeBox::assist>("assist")
            .raw<&AttributeBox::press>("mousedown")
            .raw<&AttributeBox::drag>("mousedragdelta")
            .raw<&AttributeBox::release>("mouseup")
            .raw<&AttributeBox::type>("key")
            .raw<&AttributeBox::is_typing>("typing")
            .raw<&AttributeBox::lose_focus>("focuslost")
            .raw<&AttributeBox::get_draw_params>("getdrawparams")
            .raw<&AttributeBox::paint>("paint")
            .about("patching_rect", { .default_value = "0. 0. 220. 22." });
        c.attribute<&AttributeBox::m_name>("attr").about(
            { .label = "Attribute", .category = "Behavior", .marks = "save basic paint" });
    }

    void build(t_dictionary*) { m_out = outlet_new(this, nullptr); }

private:
    enum Editor { NONE, SWITCH, CHOICE, INDEXED_CHOICE, WHOLE, FLOAT, COLOR, WORD, TEXT };
    struct Cord {
        t_object* cord;
        t_jbox* box;
    };

    void assist(void*, int32_t kind, int32_t, char* text)
    {
        std::snprintf(
            text, 256, "%s", kind == 1 ? "attr and a Name Choose the Attribute" : "To the Object That Has the Attribute");
    }

    // ---- the box that is fed ----------------------------------------------------------------------------------------

    // A box also passes on the notifications of the object in it.
    void cord_changed(t_object* cord, int32_t change, t_object* source, int32_t, t_object* destination)
    {
        enum { REMOVED, MADE };
        if (source != this || change > MADE)
            return;
        if (auto* old = fed_box())
            object_detach_byptr(this, old);
        std::erase_if(m_cords, [=](auto& known) { return known.cord == cord; });
        t_object* end = nullptr;
        object_obex_lookup(destination, sym::hash_B, &end);
        if (change == MADE)
            m_cords.push_back({ cord, static_cast<t_jbox*>(end ? end : destination) });
        if (auto* box = fed_box())
            object_attach_byptr_register(this, box, sym::box);
        jbox_redraw(this);
    }

    void notify(t_symbol* name, t_symbol* message, void* sender, void* data)
    {
        if (sender == this)
            jbox_notify(this, name, message, sender, data);
        else if (message == sym::attr_modified && reinterpret_cast<t_symbol*>(object_method(data, sym::getname)) == m_name)
            jbox_redraw(this);
    }

    t_jbox* fed_box() const { return m_cords.empty() ? nullptr : m_cords[0].box; }

    // The object in the box has the first word.
    t_object* holder() const
    {
        auto* box = fed_box();
        auto* x = box ? jbox_get_object(box) : nullptr;
        return object_attr_get(x, m_name) ? x : box;
    }
    t_attribute* attribute() const { return object_attr_get(holder(), m_name); }
    Value value() const { return attribute() ? value_of(holder(), m_name) : Value(); }
    Value choices() const { return value_of(attribute(), sym::enumvals); }

    Editor editor() const
    {
        auto* a = attribute();
        if (!a)
            return NONE;
        auto* style = object_attr_getsym(a, sym::style);
        auto* type = reinterpret_cast<t_symbol*>(object_method(a, sym::gettype));
        for (auto [name, editor] :
            { std::pair(sym::onoff, SWITCH), { sym::enum_, CHOICE }, { sym::enumindex, INDEXED_CHOICE }, { sym::rgba, COLOR } })
            if (style == name)
                return editor;
        if (int32_t(object_method(a, sym::getsize)) > 1)
            return TEXT;
        if (type == sym::char_ || type == sym::long_)
            return WHOLE;
        return type == sym::float32 || type == sym::float64 ? FLOAT : type == sym::symbol ? WORD : TEXT;
    }

    // Whoever closes the document is asked about a change that it keeps, but not in a help patcher: that is there to be tried.
    void count_as_edit()
    {
        auto is_marked = [&](t_symbol* mark) { return object_attr_getlong(attribute(), mark) != 0; };
        bool is_kept = is_marked(sym::save) || is_marked(sym::jboxattr) || is_marked(sym::selfsave);
        auto* patcher = jbox_get_patcher(this);
        if (is_kept && !object_attr_getchar(jpatcher_get_toppatcher(patcher), gensym("ishelpfile")))
            jpatcher_dirty_propagate(patcher);
    }

    void send(Value value)
    {
        count_as_edit();
        bool is_of_box = holder() != jbox_get_object(fed_box()) || object_attr_getlong(attribute(), sym::jboxattr);
        if (is_of_box)
            value.insert(value.begin(), { ATOM_SYMBOL, { .s = m_name } });
        outlet_anything(m_out, is_of_box ? sym::sendbox : m_name, int32_t(value.size()), value.data());
    }
    void send_whole(int32_t number) { send({ { ATOM_LONG, { .l = number } } }); }

    // ---- editing ----------------------------------------------------------------------------------------------------

    t_word is_typing() const { return m_typed.is_open(); }
    static bool is_number(Editor kind) { return kind == WHOLE || kind == FLOAT; }
    bool can_be_set() const { return object_attr_usercanset(holder(), m_name); }

    void press(t_object* view, t_pt, int32_t)
    {
        if (!can_be_set())
            return;
        auto kind = editor();
        m_typed.press();
        if (is_number(kind))
            m_dragged = object_attr_getfloat(holder(), m_name);
        if (kind == SWITCH)
            send_whole(object_attr_getlong(holder(), m_name) == 0);
        else if (kind == CHOICE || kind == INDEXED_CHOICE)
            choose(view, kind);
        else if (!m_typed.is_open())
            begin_typing(kind);
    }

    void choose(t_object* view, Editor kind)
    {
        auto items = choices();
        BoxMenu menu(this);
        for (auto& item : items)
            menu.add(text_of({ item }, ATOM_TEXT_PLAIN).c_str(), text_of({ item }, ATOM_TEXT_PLAIN) == value_text());
        int32_t index = menu.ask(view);
        if (index < 0 || !attribute())
            return;
        if (kind == INDEXED_CHOICE)
            send_whole(index);
        else
            send({ items[size_t(index)] });
    }

    void drag(void*, t_pt way, int32_t)
    {
        auto kind = editor();
        if (!is_number(kind) || !can_be_set())
            return;
        double pixels = m_typed.drag(way.y);
        if (pixels == 0)
            return;
        m_dragged = std::clamp(m_dragged - pixels * (kind == WHOLE ? 1 : 0.01), -2e9, 2e9);
        if (kind == WHOLE)
            send_whole(int32_t(m_dragged));
        else
            send({ { ATOM_FLOAT, { .f = float(m_dragged) } } });
        jbox_redraw(this);
    }

    void release(void* view, t_pt, int32_t modifiers)
    {
        drag(view, {}, modifiers);
        auto kind = editor();
        if (is_number(kind) && can_be_set() && m_typed.is_click() && !m_typed.is_open())
            begin_typing(kind);
    }

    void begin_typing(Editor kind)
    {
        m_typed.begin(text_of(value(), kind == WORD ? ATOM_TEXT_PLAIN : 0));
        jbox_grabfocus(this);
        jbox_redraw(this);
    }

    int32_t type(void*, int32_t, int32_t modifiers, int32_t character)
    {
        auto result = m_typed.take(modifiers, character);
        if (result != TypedText::PASSED_ON)
            jbox_redraw(this);
        if (result == TypedText::ENTERED)
            enter();
        return result != TypedText::PASSED_ON;
    }

    // Text that was left as it stood is not sent: it may be rounded.
    void enter()
    {
        if (!m_typed.close() || !attribute())
            return;
        auto& text = m_typed.text();
        if (editor() == WORD)
            send({ { ATOM_SYMBOL, { .s = gensym(text.c_str()) } } });
        else if (!kiv::takes_only_numbers(attribute()))
            send(received([&](int32_t* count, t_atom** atoms) { atom_setparse(count, atoms, text.c_str()); }));
        else if (auto numbers = kiv::typed_numbers(text, kiv::unit_of(attribute())); !numbers.empty())
            send(numbers);
    }

    void lose_focus(void*)
    {
        enter();
        jbox_redraw(this);
    }

    // ---- painting ---------------------------------------------------------------------------------------------------

    std::string value_text() const
    {
        auto shown = value();
        if (editor() == INDEXED_CHOICE && !shown.empty())
            if (auto items = choices(); size_t(atom_getlong(&shown[0])) < items.size())
                shown = { items[size_t(atom_getlong(&shown[0]))] };
        return text_of(shown, ATOM_TEXT_PLAIN);
    }

    void get_draw_params(void*, jbox_drawparams* p) { look::set_paper(p, 6, m_typed.is_open()); }

    void paint(void* view)
    {
        auto* g = patcherview_get_jgraphics(view);
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        double middle = std::round(r.width * 0.55);
        auto* label = object_attr_getsym(attribute(), sym::label);
        label = label && label != sym::empty ? label : m_name;
        look::set_color(g, look::button);
        look::fill_sharp(g, { 2, 2, middle - 2, r.height - 4 });
        look::draw_text(
            g, this, label->name, { 6, 0, middle - 8, r.height }, JUSTIFY_LEFT, attribute() ? look::text : look::quiet_text);
        paint_value(g, { middle + 5, 0, r.width - middle - 9, r.height });
    }

    void paint_value(t_jgraphics* g, const t_rect& place)
    {
        auto kind = editor();
        t_rect inside { place.x, 5, place.width, place.height - 10 };
        if (m_typed.is_open()) {
            auto* text = m_typed.text().c_str();
            double end = std::min(look::width_of(this, text), place.width), start = m_typed.is_untouched() ? 0 : end;
            look::set_color(g, start == end ? look::text : look::pressed);
            look::fill_sharp(g, { place.x + start, 3, std::max(end - start, 1.0), place.height - 6 });
            look::draw_text(g, this, text, place, JUSTIFY_LEFT, look::text);
        } else if (kind == SWITCH) {
            inside.width = inside.height;
            paint_swatch(g, inside, object_attr_getlong(holder(), m_name) ? look::alive : look::paper);
        } else if (kind == COLOR) {
            auto atoms = value();
            t_jrgba color = look::paper;
            atoms_to_jrgba(int32_t(atoms.size()), atoms.data(), &color);
            paint_swatch(g, inside, color);
        } else {
            look::draw_text(g, this, value_text().c_str(), place, JUSTIFY_LEFT, can_be_set() ? look::text : look::quiet_text);
        }
    }

    static void paint_swatch(t_jgraphics* g, const t_rect& r, const t_jrgba& color)
    {
        look::set_color(g, look::outline);
        look::fill_sharp(g, r);
        look::set_color(g, color);
        look::fill_sharp(g, { r.x + 1, r.y + 1, r.width - 2, r.height - 2 });
    }

    t_symbol* m_name = sym::empty;
    t_outlet* m_out = nullptr;
    std::vector<Cord> m_cords;      // from the outlet; the first one's box is shown
    double m_dragged = 0;
    TypedText m_typed;
};

}

int kiv_main(void*)
{
    AttributeBox::set_up();
    return 0;
}
