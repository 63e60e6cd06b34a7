// The plug-in of comes-back. Its box "comesback" does what the file "steps" says, a step on each line, its words parted by tabs:
//
//     trial NAME                     closes all documents and begins anew
//     open NAME                      opens the document NAME.kivpat, unlocked
//     list PATCHER BOX               tells what fits the box: cords from "before" to its inlets, from its outlets to "after", and settings
//     say BOX MESSAGES               "[1] 5; store 1 hello" is 5 to the second inlet, then "store 1 hello" to the first
//     settings PATCHER BOX           the settings alone
//     change BOX                     sets each attribute that users can set
//     inspect PATCHER BOX ATTRIBUTE  sets one to another value as the inspector does
//     edit PATCHER MESSAGE WORDS...  a message to the patcher's controller, as menus and keys send it; "ALL" stands for all boxes
//     undo PATCHER, redo PATCHER
//     remember, compare              with all that is open now; what differs from the remembered state is written down
//
// A patcher or box is named by its document and the ids from there on: "song/inner/x". It uses nothing but the interface for plug-ins.
//
// What it finds goes to the file "found", in records: the trial, then the kind of difference, where it is, its name, the old and the new
// value. The program's standard error is the file "console", in which boxes may answer, too.
#include <kiv/box.h>
#include <kiv/clock.h>
#include <kiv/convenience.h>
#include <kiv/cue.h>
#include <kiv/dictionary.h>
#include <kiv/editing.h>
#include <kiv/eventcontext.h>
#include <kiv/jpatcher.h>
#include <kiv/loader.h>
#include <kiv/memory.h>
#include <kiv/scheduler.h>
#include <kiv/string.h>

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <vector>

namespace {

using Atoms = std::vector<t_atom>;
using Words = std::vector<std::string>;

constexpr unsigned longest_seconds = 20;      // for one trial; then the program is ended, as by a crash
constexpr int longest_text = 3000;

std::string trial;      // the present one

void report(const std::string& text)
{
    static std::ofstream out("found");
    out << '\x1e' << trial << text << std::flush;
}

// What was posted since the last call.
std::string console()
{
    static std::ifstream in("console");
    in.clear();
    return { std::istreambuf_iterator<char>(in), {} };
}

// ---- atoms ---------------------------------------------------------------------------------------------------------------

t_atom number(int32_t value)
{
    t_atom a;
    atom_setlong(&a, value);
    return a;
}
t_atom word(const std::string& text)
{
    t_atom a;
    atom_setsym(&a, gensym(text.c_str()));
    return a;
}

std::string text_of(const Atoms& atoms)
{
    std::string text;
    for (auto& a : atoms) {
        char digits[40] = "";
        if (a.type == ATOM_LONG)
            std::snprintf(digits, sizeof digits, "%d", atom_getlong(&a));
        else if (a.type == ATOM_FLOAT)
            std::snprintf(digits, sizeof digits, "%.6g", double(atom_getfloat(&a)));
        bool is_whole = a.type == ATOM_FLOAT && !std::strpbrk(digits, ".en");
        text += text.empty() ? "" : " ";
        if (a.type == ATOM_SYMBOL)
            text += a.s ? a.s->name : "null";
        else if (atomisstring(&a))
            text += string_getptr(reinterpret_cast<t_string*>(a.o));
        else if (a.type == ATOM_OBJECT)
            text += a.o ? '<' + std::string(object_classname(a.o)->name) + '>' : "nobody";
        else
            text += digits + std::string(is_whole ? "." : "");
    }
    return text.substr(0, longest_text);
}

Atoms value_of(void* x, t_symbol* attribute)
{
    int32_t count = 0;
    t_atom* atoms = nullptr;
    object_attr_getvalueof(x, attribute, &count, &atoms);
    Atoms copy(atoms, atoms + std::max(count, 0));
    sysmem_freeptr(atoms);
    return copy;
}

std::vector<t_symbol*> attributes_of(void* x)
{
    int32_t count = 0;
    t_symbol** names = nullptr;
    object_attr_getnames(x, &count, &names);
    std::vector<t_symbol*> all(names, names + count);
    sysmem_freeptr(names);
    std::sort(all.begin(), all.end(), [](auto* a, auto* b) { return std::strcmp(a->name, b->name) < 0; });
    return all;
}

// ---- patchers and boxes --------------------------------------------------------------------------------------------------

std::map<std::string, t_object*> documents;

t_object* object_in(t_jbox* b) { return jbox_get_object(b); }

t_jpatcher* patcher_in(void* x)
{
    int32_t index = 0;
    return x ? object_subpatcher(x, &index, nullptr) : nullptr;
}

std::pair<t_jpatcher*, t_jbox*> find(const std::string& path)
{
    std::istringstream parts(path);
    std::string name;
    std::getline(parts, name, '/');
    auto found = documents.find(name);
    auto* p = found == documents.end() ? nullptr : reinterpret_cast<t_jpatcher*>(found->second);
    t_jbox* b = nullptr;
    while (p && std::getline(parts, name, '/')) {
        b = jpatcher_getboxbyid(gensym(name.c_str()), p);
        p = b ? patcher_in(b) : nullptr;
    }
    return { p, b };
}
t_jpatcher* patcher_at(const std::string& path) { return find(path).first; }
t_jbox* box_at(const std::string& path) { return find(path).second; }

// With "#1" where its file has that.
t_dictionary* document_of(t_jpatcher* p)
{
    static auto* as_typed = gensym("save_frozen_text");
    auto usual = object_attr_getlong(p, as_typed);
    object_attr_setlong(p, as_typed, 1);
    auto* d = dictionary_new();
    object_method(p, gensym("appendtodictionary"), d);
    object_attr_setlong(p, as_typed, usual);
    dictionary_deleteentry(d, as_typed);
    return d;
}

std::vector<std::pair<t_symbol*, t_dictionary*>> boxes_in(t_dictionary* d)
{
    std::vector<std::pair<t_symbol*, t_dictionary*>> all;
    int32_t count = 0;
    t_atom* boxes = nullptr;
    dictionary_getatoms(d, gensym("boxes"), &count, &boxes);
    for (int32_t i = 0; i < count; ++i) {
        t_dictionary* box = nullptr;
        t_symbol* id = nullptr;
        dictionary_getdictionary(reinterpret_cast<t_dictionary*>(boxes[i].o), gensym("box"), &box);
        if (box && dictionary_getsym(box, gensym("id"), &id) == 0 && id)
            all.emplace_back(id, box);
    }
    return all;
}

std::vector<t_symbol*> boxes_of(t_jpatcher* p)
{
    auto* d = document_of(p);
    std::vector<t_symbol*> ids;
    for (auto& [id, box] : boxes_in(d))
        ids.push_back(id);
    object_free(d);
    return ids;
}

// ---- messages ------------------------------------------------------------------------------------------------------------

std::string heard;

struct Ear : kiv::Object {
    explicit Ear(int outlet)
        : outlet(outlet)
    {
    }
    void bang() { note("bang", {}); }
    void take_int(int32_t value) { note("", { number(value) }); }
    void take_float(double value)
    {
        t_atom a;
        atom_setfloat(&a, value);
        note("", { a });
    }
    void anything(t_symbol* selector, kiv::Atoms atoms) { note(selector->name, Atoms(atoms.begin(), atoms.end())); }
    void note(const std::string& selector, const Atoms& atoms)
    {
        heard += '[' + std::to_string(outlet) + "] " + selector + ' ' + text_of(atoms) + "; ";
    }
    int outlet;
};
struct Mouth : kiv::Object {
    t_outlet* out = outlet_new(this, nullptr);
};

void send(t_object* x, std::string message)
{
    int inlet = 0;
    if (message[0] == '[') {
        inlet = std::atoi(message.c_str() + 1);
        message = message.substr(message.find(']') + 2);
    }
    int32_t count = 0;
    t_atom* atoms = nullptr;
    atom_setparse(&count, &atoms, message.c_str());
    auto* mouth = kiv::make<Mouth>();
    outlet_add(mouth->out, inlet == 0 ? x : inlet_nth(x, inlet));
    outlet_atoms(mouth->out, count, atoms);
    object_free(mouth);
    sysmem_freeptr(atoms);
}

// Answers what leaves the outlets meanwhile. Without messages each inlet gets the words, the leftmost last; a first message comes before.
std::string talk(t_object* x, std::string messages, const std::string& words, const std::string& first = "")
{
    if (messages.empty()) {
        messages = first;
        for (int inlet = std::max(inlet_count(x), 1); inlet-- > 0;) {
            std::istringstream each(words);
            for (std::string text; each >> text;)
                messages += (messages.empty() ? "[" : "; [") + std::to_string(inlet) + "] " + text;
        }
    }
    heard.clear();
    std::vector<Ear*> ears;
    for (int i = 0; i < outlet_count(x); ++i) {
        ears.push_back(kiv::make<Ear>(i));
        outlet_add(outlet_nth(x, i), ears.back());
    }
    for (size_t begin = 0, end; begin <= messages.size(); begin = end + 2) {
        end = std::min(messages.find("; ", begin), messages.size());
        send(x, messages.substr(begin, end - begin));
        milf_idle();
    }
    for (auto* ear : ears)
        object_free(ear);
    return heard;
}

// ---- settings ------------------------------------------------------------------------------------------------------------

bool is_for_users(void* x, t_symbol* name)
{
    auto* a = object_attr_get(x, name);
    auto type = reinterpret_cast<t_symbol*>(object_method(a, gensym("gettype")));
    return object_attr_usercanset(x, name) && object_attr_usercanget(x, name) && type != gensym("object")
        && !object_attr_get(a, gensym("invisible")) && !object_attr_get(a, gensym("alias"));
}

// A value that differs from the present one; some attributes refuse some.
template<class Set> void set_another(void* x, t_symbol* name, Set set)
{
    auto before = text_of(value_of(x, name));
    for (double step : { 1., -1., 0.25, 7. }) {
        auto atoms = value_of(x, name);
        if (atoms.empty() || atoms[0].type == ATOM_SYMBOL)
            atoms.assign(1, word(""));      // fewer words, too
        for (auto& a : atoms) {
            if (a.type == ATOM_LONG)
                atom_setlong(&a, atom_getlong(&a) + int32_t(atom_getlong(&a) == 1 ? -step : step));      // what is on goes off
            else if (a.type == ATOM_FLOAT)
                atom_setfloat(&a, atom_getfloat(&a) + step);
            else
                a = word("other" + std::to_string(int(step)));
        }
        set(atoms);
        if (text_of(value_of(x, name)) != before)
            return;
    }
}

// ---- what there is -------------------------------------------------------------------------------------------------------

using State = std::map<std::string, std::string>;      // by kind, place and name

std::string key(const std::string& kind, const std::string& where, const std::string& what = "")
{
    return kind + '\x1f' + where + '\x1f' + what;
}

std::map<std::string, std::string> questions;      // by the class's name

// Boxes and the patchers in them are described on their own.
void add_document(State& state, const std::string& kind, const std::string& path, const std::string& place, t_dictionary* d)
{
    int32_t count = 0;
    t_symbol** keys = nullptr;
    dictionary_getkeys(d, &count, &keys);
    for (auto* name : std::vector<t_symbol*>(keys, keys + count)) {
        int32_t size = 0;
        t_atom* atoms = nullptr;
        dictionary_getatoms(d, name, &size, &atoms);
        bool has_parts = size > 0 && atomisdictionary(atoms);
        if (!has_parts)
            state[key(kind, path, place + name->name)] = text_of(Atoms(atoms, atoms + size));
        else if (std::strcmp(name->name, "patcher") != 0 && std::strcmp(name->name, "boxes") != 0)
            for (int32_t i = 0; i < size; ++i)
                add_document(state, kind, path, place + name->name + ' ', reinterpret_cast<t_dictionary*>(atoms[i].o));
    }
    sysmem_freeptr(keys);
}

void add_cords(State& state, const std::string& path, t_dictionary* d)
{
    int32_t count = 0;
    t_atom* lines = nullptr;
    dictionary_getatoms(d, gensym("lines"), &count, &lines);
    for (int32_t i = 0; i < count; ++i) {
        State cord;
        add_document(cord, "", "", "", reinterpret_cast<t_dictionary*>(lines[i].o));
        std::string text;
        for (auto& [name, value] : cord)
            text += name.substr(name.rfind(' ') + 1) + ' ' + value + ' ';
        state[key("cord", path, text)] += "x";      // twice the same cord is a fault, too
    }
    dictionary_deleteentry(d, gensym("lines"));
}

void add_attributes(State& state, const std::string& path, void* x)
{
    for (auto* name : attributes_of(x)) {
        auto value = value_of(x, name);
        if (std::none_of(value.begin(), value.end(), [](auto& a) { return a.type == ATOM_OBJECT && !atomisstring(&a); }))
            state[key(is_for_users(x, name) ? "setting" : "attribute", path, name->name)] = text_of(value);
    }
}

void describe(State& state, const std::string& path, t_jpatcher* p, int depth = 0)
{
    auto* d = document_of(p);
    add_cords(state, path, d);
    add_document(state, "patcher", path, "", d);
    std::string order;
    for (auto& [id, box] : boxes_in(d)) {
        auto place = path + '/' + id->name;
        order += std::string(id->name) + ' ';
        add_document(state, "document", place, "", box);
        auto* b = jpatcher_getboxbyid(id, p);
        auto* x = object_in(b);
        state[key("object", place)] = object_classname(x)->name;
        add_attributes(state, place, b);
        if (x != b && !ispatcher(x))
            add_attributes(state, place, x);
        if (auto* inner = depth < 8 ? patcher_in(b) : nullptr)
            describe(state, place, inner, depth + 1);
    }
    state[key("order", path)] = order;
    object_free(d);
}

// Lists of cues answer no messages.
std::string cues_of(t_object* x)
{
    std::string text;
    auto* cue = zgetfn(x, gensym("getcues")) ? reinterpret_cast<t_cue*>(object_method(x, gensym("getcues"))) : nullptr;
    for (; cue; cue = cue->next)
        text += "cue " + std::to_string(cue->number) + "; ";
    return text;
}

void ask(State& state, const std::string& kind, const std::string& path, t_jpatcher* p, int depth = 0)
{
    auto ids = boxes_of(p);
    std::sort(
        ids.begin(), ids.end(), [](auto* a, auto* b) { return std::strcmp(a->name, b->name) < 0; });      // whatever their order
    for (auto* id : ids) {
        auto place = path + '/' + id->name;
        auto* b = jpatcher_getboxbyid(id, p);
        if (!b)
            continue;
        if (auto* inner = patcher_in(b)) {
            if (depth < 8)
                ask(state, kind, place, inner, depth + 1);
            continue;
        }
        auto found = questions.find(object_classname(object_in(b))->name);
        auto answer = talk(object_in(b), found == questions.end() ? "" : found->second, "7 3 bang", "bang");
        state[key(kind, place)] = answer + cues_of(object_in(b)) + console();
    }
}

// A pulse sends a bang again and again. One that runs is heard before a clock comes that was set for later, however busy the machine is.
bool runs(t_object* pulse)
{
    constexpr double later = 30;      // in milliseconds
    static bool is_over;
    is_over = false;
    heard.clear();
    auto* ear = kiv::make<Ear>(0);
    outlet_add(outlet_nth(pulse, 0), ear);
    {
        kiv::Clock end(ear, [](void*) { is_over = true; });
        end.delay(later);
        while (heard.empty() && !is_over) {
            usleep(1000);
            milf_idle();
        }
    }
    object_free(ear);
    return !heard.empty();
}

void watch_clocks(State& state, const std::string& path, t_jpatcher* p, int depth = 0)
{
    for (auto* id : boxes_of(p)) {
        auto place = path + '/' + id->name;
        auto* b = jpatcher_getboxbyid(id, p);
        if (auto* inner = depth < 8 ? patcher_in(b) : nullptr)
            watch_clocks(state, place, inner, depth + 1);
        else if (object_classname_compare(object_in(b), gensym("pulse")))
            state[key("clock", place)] = runs(object_in(b)) ? "runs" : "stands";
    }
}

State present_state()
{
    State state;
    std::istringstream posted(console());
    for (std::string line; std::getline(posted, line);)
        state[key("console", "song", line)] = line;
    for (auto& [name, document] : documents) {
        watch_clocks(state, name, reinterpret_cast<t_jpatcher*>(document));
        describe(state, name, reinterpret_cast<t_jpatcher*>(document));
    }
    for (auto* kind : { "answer", "afterwards" })      // a box may have set others
        for (auto& [name, document] : documents)
            ask(state, kind, name, reinterpret_cast<t_jpatcher*>(document));
    return state;
}

State remembered;

void compare(const State& state)
{
    for (auto& [name, value] : remembered)
        if (auto now = state.find(name); now == state.end())
            report('\x1f' + name + '\x1f' + value + "\x1f(none)");
        else if (now->second != value)
            report('\x1f' + name + '\x1f' + value + '\x1f' + now->second);
    for (auto& [name, value] : state)
        if (!remembered.contains(name))
            report('\x1f' + name + "\x1f(none)\x1f" + value);
}

// ---- steps ---------------------------------------------------------------------------------------------------------------

void settle()
{
    for (int i = 0; i < 5; ++i)
        milf_idle();
}

void edit(const std::string& path, const Words& words)
{
    auto* p = patcher_at(path);
    auto* controller = object_attr_getobj(p, gensym("controller"));
    Atoms atoms;
    for (size_t i = 1; i < words.size(); ++i) {
        if (words[i] == "ALL")
            for (auto* id : boxes_of(p))
                atoms.push_back(word(id->name));
        else if (words[i].find_first_not_of("0123456789") == std::string::npos)
            atoms.push_back(number(std::atoi(words[i].c_str())));
        else
            atoms.push_back(word(words[i]));
    }
    object_method_typed(controller, gensym(words[0].c_str()), int32_t(atoms.size()), atoms.data(), nullptr);
}

void inspect(const std::string& path, const std::string& id, const std::string& attribute)
{
    auto* b = box_at(path + '/' + id);
    auto* name = gensym(attribute.c_str());
    void* x = object_attr_get(b, name) ? static_cast<void*>(b) : object_in(b);
    auto* controller = object_attr_getobj(patcher_at(path), gensym("controller"));
    // The first value that is taken is one step to undo, and what was refused changes nothing.
    set_another(x, name, [&](const Atoms& value) {
        Atoms atoms { word(attribute), number(int32_t(value.size())) };
        atoms.insert(atoms.end(), value.begin(), value.end());
        atoms.push_back(word(id));
        object_method_typed(controller, gensym("setattr"), int32_t(atoms.size()), atoms.data(), nullptr);
        settle();
    });
}

// Those of the box and of the object in it. The inspector shows a patcher's own with the patcher.
template<class Do> void for_each_setting(t_jbox* b, Do change)
{
    std::vector<void*> objects { b };
    if (object_in(b) != b && !ispatcher(object_in(b)))
        objects.push_back(object_in(b));
    for (void* x : objects)
        for (auto* name : attributes_of(x))
            if (is_for_users(x, name) && std::strcmp(name->name, "id") != 0)
                change(x, name);
}

// But for the type of its parameter, since a list without items has no range for the value.
void change_all(t_jbox* b)
{
    for_each_setting(b, [](void* x, t_symbol* name) {
        if (name == gensym("_parameter_type"))
            return;
        set_another(x, name, [=](Atoms value) {
            object_attr_setvalueof(x, name, int32_t(value.size()), value.data());
            milf_idle();
        });
    });
}

std::string settings_of(t_jbox* b)
{
    std::string names;
    for_each_setting(b, [&](void*, t_symbol* name) { names += std::string(name->name) + ' '; });
    return names;
}

void list(t_jpatcher* p, t_jbox* b)
{
    auto *before = jpatcher_getboxbyid(gensym("before"), p), *after = jpatcher_getboxbyid(gensym("after"), p);
    std::string inlets, outlets;
    for (int i = 0; i < jbox_countinlets(b); ++i)
        if (jpatcher_connectboxes(before, p, 0, b, i, -1, 0) == 0)
            inlets += std::to_string(i) + ' ';
    for (int i = 0; i < jbox_countoutlets(b); ++i)
        if (jpatcher_connectboxes(b, p, i, after, 0, -1, 0) == 0)
            outlets += std::to_string(i) + ' ';
    report('\x1f' + inlets + '\x1f' + outlets + '\x1f' + settings_of(b) + '\x1f' + object_classname(b)->name);
}

void close_all()
{
    for (auto& [name, document] : documents)
        if (object_classname(document))
            object_free(document);
    documents.clear();
    settle();
}

void take(const Words& step)
{
    auto& verb = step[0];
    Words rest(step.begin() + 2, step.end());
    if (verb == "trial") {
        alarm(longest_seconds);
        trial = step[1];
        report("");
        close_all();
        console();
        return;
    }
    if (verb == "question") {
        questions[step[1]] = rest[0];
        return;
    }
    auto* p = verb == "open" ? nullptr : patcher_at(step[1]);
    auto* context = eventcontext_begin(EVENTCONTEXT_UI, EVENTVARIANT_COMMAND, 0, p);
    if (verb == "open") {
        auto* document = fileload((step[1] + ".kivpat").c_str(), 0);
        documents[step[1]] = document;
        object_attr_setlong(document, gensym("locked"), 0);
        if (std::getenv("DISPLAY"))
            object_method(document, gensym("vis"));
    } else if (verb == "list") {
        list(p, box_at(step[1] + '/' + rest[0]));
    } else if (verb == "settings") {
        report('\x1f' + settings_of(box_at(step[1] + '/' + rest[0])));
    } else if (verb == "change") {
        change_all(box_at(step[1]));
    } else if (verb == "say") {
        talk(object_in(box_at(step[1])), rest[0], "7");
    } else if (verb == "inspect") {
        inspect(step[1], rest[0], rest[1]);
    } else if (verb == "edit") {
        edit(step[1], rest);
    } else if (verb == "undo" || verb == "redo") {
        object_method(object_attr_getobj(p, gensym("controller")), gensym(verb.c_str()));
    } else if (verb == "remember") {
        remembered = present_state();
    } else if (verb == "compare") {
        compare(present_state());
    }
    if (context)
        eventcontext_end(0);
    settle();
}

struct ComesBack : kiv::Object {
    static ComesBack* create() { return kiv::make<ComesBack>(); }
    void run()
    {
        auto* program = gensym("kiv")->thing;
        for (auto* setting : { "setmirrortoconsole", "testing_dialogsuppress" }) {
            t_atom on = number(1);
            object_method_typed(program, gensym(setting), 1, &on, nullptr);
        }
        std::ifstream in("steps");
        for (std::string line; std::getline(in, line);) {
            Words words;
            std::istringstream parts(line);
            for (std::string text; std::getline(parts, text, '\t');)
                words.push_back(text);
            words.resize(std::max<size_t>(words.size(), 3));
            take(words);
        }
        trial = "end";
        report("");
        _exit(0);      // nothing that was put off shall still happen
    }
};

}

int kiv_main(void*)
{
    kiv::Class<Ear>("comesback.ear")
        .on<&Ear::bang>("bang")
        .on<&Ear::take_int>("int")
        .on<&Ear::take_float>("float")
        .on<&Ear::anything>("list")
        .on<&Ear::anything>("anything");
    kiv::Class<Mouth>("comesback.mouth");
    kiv::Class<ComesBack>("comesback").on<&ComesBack::run>("loadbang");
    return 0;
}
