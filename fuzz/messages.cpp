// Bytes as boxes with odd arguments, cords between them and odd messages, as a message box could send them to any of the boxes, to
// their patcher and to its view: each is answered or refused.
#include <kiv/jpatcher.h>
#include <kiv/scheduler.h>

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <span>

#include "core/base/collector.h"
#include "core/classes/class.h"
#include "patcher/box/box.h"
#include "patcher/model/loadbang_queue.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/view/view.h"
#include "support/fault.h"
#include "support/parameters.h"
#include "support/patcher_check.h"

// The classes of the program and of its everyday plug-ins.
static const std::vector<t_symbol*>& all_classes()
{
    static const std::vector<t_symbol*> names = [] {
        setenv("PATH", "/dev/null/none", 1);      // no message starts another program
        std::vector<std::string> plugins;
        for (auto& file :
            std::filesystem::directory_iterator(std::filesystem::read_symlink("/proc/self/exe").parent_path() / "plugins"))
            plugins.push_back(file.path().stem());
        std::sort(plugins.begin(), plugins.end());
        for (auto& name : plugins)
            class_findbyname(sym::box, gensym(name.c_str()));
        std::vector<t_symbol*> found;
        for (auto* c : classes_in_namespace(sym::box))
            found.push_back(c->name);
        return found;
    }();
    return names;
}

namespace {
class Conversation {
public:
    explicit Conversation(std::span<const uint8_t> bytes)
        : m_bytes(bytes)
        , m_patcher(t_jpatcher::create({}))
    {
        auto arguments = atoms_of(static_cast<t_object*>(m_patcher), sym::empty);
        m_view = static_cast<t_patcherview*>(object_new_typed(sym::nobox, sym::patcherview, 2, arguments.data()));
        make_box();
    }
    ~Conversation()
    {
        if (is_object(m_patcher))
            object_free(m_patcher);
    }

    void play()
    {
        while (!m_bytes.empty() && is_object(m_patcher)) {
            step();
            if (is_object(m_patcher))
                stop_at(check(*m_patcher));
        }
    }

private:
    size_t pick(size_t count)
    {
        if (m_bytes.empty() || count == 0)
            return 0;
        size_t byte = m_bytes[0];
        m_bytes = m_bytes.subspan(1);
        return byte % count;
    }
    template<class T> auto& pick_from(const T& values) { return values[pick(std::size(values))]; }

    t_symbol* selector_of(t_object* x)
    {
        auto* entry = pick_from(class_of(x)->messages->entries());
        return entry->types[0] == ATOM_CANT ? sym::bang : entry->selector;
    }

    t_symbol* attribute_of(t_object* x)
    {
        int32_t count = 0;
        t_symbol** names = nullptr;
        object_attr_getnames(x, &count, &names);
        auto* name = count ? names[pick(size_t(count))] : sym::bang;
        sysmem_freeptr(names);
        return name;
    }

    t_atom atom(t_object* receiver)
    {
        static const int32_t integers[] { 0, 1, 2, 3, 5, 60, 127, 128, 255, 256, 1000, 65536, -1, -2, -100, INT32_MAX,
            INT32_MIN };
        static const double floats[] { -0.0, 0.5, 1, -1.5, 100.25, 1e9, -1e9, 1e30, 1e-30, NAN, INFINITY, -INFINITY,
            2147483648.0 };
        static const char* const words[] { "", "foo", "bang", "int", "list", "set", "clear", "0", "4n", "1.2.3", "1:2:3", "hz",
            "ticks", "all", "none", "append", "a b", "%s%d%n", "#1", "$1", ";", ",", "<invalid>", "obj-1", "Arial", "\xff\xfe",
            "@size", "on" };
        switch (pick(8)) {
        case 0:
        case 1:
        case 2: return as_atom(pick_from(integers));
        case 3:
        case 4: return as_atom(pick_from(floats));
        case 5: return as_atom(selector_of(receiver));
        default: return as_atom(gensym(pick_from(words)));
        }
    }

    std::vector<t_atom> atoms(t_object* receiver)
    {
        std::vector<t_atom> result(pick(8));
        for (auto& a : result)
            a = atom(receiver);
        return result;
    }

    void make_box()
    {
        constexpr int most_boxes = 12;
        auto* name = pick_from(all_classes());
        auto arguments = atoms(m_patcher);
        if (m_patcher->box_count() >= most_boxes)
            return;
        auto text = std::string(name->name) + ' ' + atoms_text({ arguments.data(), arguments.size() });
        newobject_fromboxtext(text.c_str(), m_patcher);
    }

    t_jbox* box()
    {
        auto boxes = m_patcher->boxes();
        return boxes.empty() ? nullptr : pick_from(boxes);
    }

    void say(t_object* receiver, t_symbol* selector)
    {
        auto values = atoms(receiver);
        t_atom unread {};
        object_method_typed(receiver, selector, int32_t(values.size()), values.data(), &unread);
    }

    void step()
    {
        auto* b = box();
        size_t action = pick(16);
        if (action == 0 || !b)
            return make_box();
        auto* object = object_of(b);
        switch (action) {
        case 1:
        case 2:
            if (auto* other = box()) {
                auto outlet = int32_t(pick(4));
                jpatcher_connectboxes(b, m_patcher, outlet, other, int32_t(pick(4)), -1, 0);
            }
            return;
        case 3: return say(b, attribute_of(b));
        case 4: return say(object, attribute_of(object));
        case 5:
            if (auto* inlet = static_cast<t_object*>(jbox_getinlet(b, int32_t(1 + pick(3)))))
                say(inlet, selector_of(object));
            return;
        case 6: return say(m_patcher, selector_of(m_patcher));
        case 7:
            if (is_object(m_view))
                say(m_view, selector_of(m_view));
            return;
        case 8: return milf_idle();
        case 9:
            if (is_object(m_view)) {
                m_view->canvas->updateLayout();
                m_view->canvas->createComponentSnapshot({ 0, 0, 300, 200 });
            }
            return;
        case 10: object_free(b); return;
        default: return say(object, selector_of(object));
        }
    }

    std::span<const uint8_t> m_bytes;
    t_jpatcher* m_patcher;
    t_patcherview* m_view;
};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    constexpr size_t most_bytes = 400;
    all_classes();
    Conversation({ data, std::min(size, most_bytes) }).play();
    milf_idle();
    loadbang_clearqueue();
    object_collect();
    posted();
    return 0;
}
