// A box's parameter: its settings, its values and their texts.
#include <gtest/gtest.h>
#include <kiv/typednumber.h>

#include <cmath>
#include <tuple>
#include <utility>
#include <vector>

#include "support/parameters.h"

namespace {

// Writes down what leaves a box's first outlet, and the attributes that an object says have changed.
struct Ear : kiv::Object {
    void hear(t_symbol*, kiv::Atoms atoms) { heard += (heard.empty() ? "" : ", ") + atoms_text(atoms); }
    void hear_float(double number)
    {
        t_atom atom = as_atom(number);
        hear(nullptr, { &atom, 1 });
    }
    void notify(t_symbol*, t_symbol* message, void*, void* attribute)
    {
        if (message == sym::attr_modified)
            heard += std::string(reinterpret_cast<t_symbol*>(object_method(attribute, sym::getname))->name) + ' ';
    }
    std::string heard;
};

class Parameter : public testing::Test, protected ParameterPatcher {
protected:
    Parameter()
    {
        if (!kiv::class_of<Ear>)
            kiv::Class<Ear>("parameter.ear")
                .raw<&Ear::notify>("notify")
                .on<&Ear::hear>("anything")
                .on<&Ear::hear_float>("float")
                .on<&Ear::hear_float, int32_t>("int");
        ear = kiv::make<Ear>();
    }
    ~Parameter() override { object_free(ear); }

    t_jbox* listen_to(t_jbox* box)
    {
        outlet_add(outlet_nth(box, 0), ear);
        return box;
    }
    std::string heard() { return std::exchange(ear->heard, {}); }
    static void send(void* x, const std::string& message)
    {
        auto atoms = atoms_parsetext(message);
        typedmess(x, atoms[0].s, int32_t(atoms.size()) - 1, atoms.data() + 1);
    }
    static std::string setting(void* x, const std::string& name)
    {
        return attribute_text(parameter_object(x), "parameter_" + name);
    }

    Ear* ear;
};

TEST_F(Parameter, SettingsStartFromTheBoxAndFallBackWhenTheyAreBad)
{
    struct Case {
        const char *box, *saved, *setting, *value;
    };
    for (auto [box, saved, name, value] : std::initializer_list<Case> {
             { "slider @range 10 -5", "", "range", "-5 10" },
             { "slider @range 0 256", "", "range", "0. 256." },
             { "slider @range 0 1000", "@parameter_type 1", "range", "0 127" },
             { "toggle", "", "range", "off on" },
             { "umenu @items a 2 c", "", "mmax", "2" },
             { "number", "@parameter_mmin -300 @parameter_mmax -100", "range", "-300 -100" },
             { "number", "@parameter_range 300 5", "range", "5 260" },
             { "number", "@parameter_range 7", "range", "0 127" },
             { "number", "@parameter_modmode 2", "modmode", "0" },
             { "flonum", "@parameter_type 7", "invisible", "1" },
             { "flonum", "@parameter_unitstyle 12 @parameter_steps -3", "unitstyle", "10" },
             { "flonum", "@parameter_order 1.5", "order", "0" },
             { "flonum", "@parameter_longname Cut off 2", "longname", "\"Cut off 2\"" },
         })
        EXPECT_EQ(setting(add(box, saved), name), value) << box << ' ' << saved;
}

TEST_F(Parameter, EveryChangeOfABoxKeepsRangeAndStepsAndIsSentOnce)
{
    auto* box = listen_to(add("flonum", "@parameter_mmax 100 @parameter_steps 5"));
    load();
    EXPECT_EQ(heard(), "");
    for (auto* message : { "float 37.", "int 38", "float 1000.", "set 10", "bang" })      // all at the same time
        send(box, message);
    EXPECT_EQ(heard(), "25., 50., 100., 0.");
    send(box, "_parameter_range 40 80");
    EXPECT_EQ(heard(), "40.");
    send(box, "parameter_enable 0");
    send(box, "float 1000.");
    EXPECT_EQ(heard(), "1000.");
    EXPECT_FALSE(object_attr_get(box, gensym("_parameter_range")) || object_attr_get(box, sym::valueof));
    send(box, "parameter_enable 1");
    EXPECT_EQ(attribute_text(box, "valueof"), "80.");
}

TEST_F(Parameter, ASliderThatIsTurnedOnKeepsItsValueSilently)
{
    load_everyday_class("slider");
    auto* slider = static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass slider @range 0 1000"));
    send(slider, "int 500");
    listen_to(slider);
    send(slider, "parameter_enable 1");
    milf_idle();
    EXPECT_EQ(setting(slider, "automation_value") + ' ' + attribute_text(slider, "valueof") + heard(), "500. 500.");
}

TEST_F(Parameter, TheExponentLiesBetweenHostAndBoxAndNothingBecomesNaN)
{
    struct Case {
        const char *box, *saved, *heard;
    };
    for (auto [box, saved, sent] : std::initializer_list<Case> {
             { "flonum", "@parameter_mmax 100 @parameter_exponent 2", "25." },
             { "flonum", "@parameter_mmax 100 @parameter_exponent 0", "50." },
             { "flonum", "@parameter_mmin 3 @parameter_mmax 3 @parameter_exponent 2 @parameter_steps 4", "" },
         }) {
        auto* made = listen_to(add(box, saved));
        load();
        automate(0, 50);
        automate(0, NAN);
        EXPECT_EQ(heard(), sent) << saved;
        double normalised = -1;
        object_parameter_value_set(made, PARAMETER_READ, &normalised, nullptr, 0);
        EXPECT_EQ(normalised, *sent ? 0.5 : 0) << saved;
        object_free(made);
        load();      // the next box doesn't succeed this one
    }
}

// With an exponent the host's linear value moves in its stead.
TEST_F(Parameter, ABoxKeepsItsValueInEveryRangeThatHasIt)
{
    auto* box = listen_to(add("flonum", "@parameter_mmin 20 @parameter_mmax 2000 @parameter_exponent 3"));
    load();
    send(box, "float 440.");
    EXPECT_EQ(heard(), "440.");
    for (auto* change :
        { "_parameter_range 20 1000", "_parameter_exponent 1", "_parameter_range -5000 5000", "_parameter_exponent 0.5" }) {
        send(box, change);
        EXPECT_EQ(heard() + attribute_text(box, "valueof"), "440.") << change;
        double value = 0;
        object_parameter_value_get(box, PARAMETER_SOURCE_AUTOMATION, PARAMETER_SCALE_CURVED, &value);
        EXPECT_NEAR(value, 440, 0.01) << change;
    }
    send(box, "_parameter_range 20 100");
    EXPECT_EQ(heard(), "100.");
}

TEST_F(Parameter, RampsStopOnTheirTargetAndTheUpdateLimitHoldsValuesBack)
{
    listen_to(add("flonum", "@parameter_mmax 10 @parameter_speedlim 5"));
    load();
    automate(0, 10, 25);
    for (int i = 0; i < 5; ++i) {
        ask("tick");      // the first comes at the ramp's start
        wait(10);
    }
    EXPECT_EQ(heard(), "0.4, 4.4, 8.4, 10.");
    automate(0, 1);
    wait(1);
    automate(0, 2);
    EXPECT_EQ(heard(), "1.");
    wait(4);
    EXPECT_EQ(heard(), "2.");
    ask("setautomationvalue", 0, 5.0, now(), HUGE_VAL, 0);
    wait(10);
    ask("tick");
    EXPECT_EQ(heard(), "");
}

TEST_F(Parameter, ModulationIsCombinedByItsMode)
{
    auto* box = add("flonum", "@parameter_mmax 100");
    load();
    struct Case {
        int32_t mode;
        double value, amount, result;
    };
    for (auto [mode, value, amount, result] :
        { Case { 1, 60, -1, 0 }, { 1, 60, 0, 30 }, { 2, 20, 1, 40 }, { 2, 80, 1, 100 }, { 3, 20, 1, 70 }, { 4, 20, -30, 0 } }) {
        object_attr_setlong(box, gensym("_parameter_modmode"), mode);
        wait(2);
        automate(0, value);
        wait(2);
        ask("setmodulationvalue", 0, amount, now(), 0.0, 0);
        EXPECT_EQ(object_attr_getfloat(box, sym::valueof), result) << mode << ' ' << value;
    }
}

TEST_F(Parameter, ValuesAreWrittenAndReadInTheirUnitStyle)
{
    load_everyday_class("sprintf");
    auto* box = add("flonum", "@parameter_mmin -20000 @parameter_mmax 20000");
    auto text_of = [&](double value) {
        char* text = nullptr;
        object_parameter_string_get(box, value, &text);
        std::string result = text;
        sysmem_freeptr(text);
        return result;
    };
    auto value_of = [](t_jbox* x, const char* text) {
        double value = 99;
        object_parameter_stringtovalue(x, &value, text);
        return value;
    };
    struct Case {
        int32_t style;
        double value;
        const char* text;
    };
    for (auto [style, value, text] :
        std::initializer_list<Case> { { 0, -2.5, "-3" }, { 2, 9.999, "10.00 ms" }, { 2, 1500, "1.50 s" }, { 3, 999.6, "1000 Hz" },
            { 3, 10000, "10.0 kHz" }, { 4, -6.02, "-6.0 dB" }, { 4, -70, "-inf dB" }, { 5, -12.34, "-12.3 %" }, { 6, -0.4, "C" },
            { 6, -0.6, "1L" }, { 7, 0.3, "+0 st" }, { 7, -2.5, "-3 st" }, { 8, 0, "C-2" }, { 8, 128, "+" } }) {
        object_attr_setlong(box, gensym("_parameter_unitstyle"), style);
        EXPECT_EQ(text_of(value), text);
    }
    for (auto [style, value, text] : std::initializer_list<Case> { { 0, -3, "-3.9" }, { 1, 0, " 5" }, { 2, 1500, "1.5 s" },
             { 2, 1.5, "1.5 ms" }, { 3, 2000, "2 khz" }, { 4, -HUGE_VAL, "-inf dB" }, { 6, -20, "20l" }, { 7, 3, "+3 st" },
             { 8, 13, "c#-1" }, { 8, 64, "64" }, { 8, 35, "Bb3" }, { 8, -1, "x" } }) {
        object_attr_setlong(box, gensym("_parameter_unitstyle"), style);
        EXPECT_EQ(value_of(box, text), value) << text;
    }
    object_attr_setlong(box, gensym("_parameter_unitstyle"), 9);
    for (auto [units, text] : std::initializer_list<std::pair<std::string, std::string>> { { "cents", "440.25 cents" },
             { "%ld Hz", "440 Hz" }, { "%+08.1f%% %#X %.3s", "+00440.2% 0X1B8 440" }, { "%n%*d %-5d|", "%n%*d 440  |" },
             { "%99999999999d", std::string(255, ' ') }, { "%254dé", std::string(251, ' ') + "440" } }) {
        object_attr_setsym(box, gensym("_parameter_units"), gensym(units.c_str()));
        EXPECT_EQ(text_of(440.25), text);
    }
    // A text that is no value, or more than one, is told from the others by the answer.
    for (auto [style, values, others] :
        std::initializer_list<std::tuple<int32_t, std::vector<const char*>, std::vector<const char*>>> {
            { 2, { "1.5 s", "2ms", "-3 " }, { "x", "", "-", "1,5 s", "12abc", "1.2.3", "5 kg", "5 Hz" } },
            { 3, { "2 kHz", "440" }, { "2 s", "20L" } },
            { 4, { "-inf dB", "3" }, { "dB", "inf", "3 st" } },
            { 5, { "50 %" }, { "1.5 s" } },
            { 6, { "c", "20L", "0" }, { "L", "20 left" } },
            { 8, { "c#-1", "64", "64.0", "g" }, { "x", "abc", "Bb3", "60-1", "," } },
            { 9, { "440 Schritte", "440", "440 Hz" }, { "Schritte 440", "1.2.3" } },
        }) {
        object_attr_setlong(box, gensym("_parameter_unitstyle"), style);
        double value = 0;
        for (auto* text : values)
            EXPECT_EQ(object_parameter_stringtovalue(box, &value, text), 0) << style << ' ' << text;
        for (auto* text : others)
            EXPECT_EQ(object_parameter_stringtovalue(box, &value, text), -1) << style << ' ' << text;
    }

    auto* menu = add("umenu @items SINE Sine Saw");
    EXPECT_EQ(std::vector({ value_of(menu, "Sine"), value_of(menu, "sine"), value_of(menu, "Noise") }),
        std::vector({ 1.0, 0.0, -1.0 }));
}

TEST_F(Parameter, SettingsAreTypedWithTheirOwnUnit)
{
    load_everyday_class("sprintf");
    auto* box = add("flonum", "@parameter_units \"%ld bpm\"");
    using Case = std::tuple<int32_t, const char*, const char*, const char*>;
    for (auto [style, setting, typed, read] :
        { Case { 3, "initial", "500 Hz", "500" }, { 3, "initial", "2khz", "2000" }, { 3, "initial", "2 s", "" },
            { 2, "initial", "1,5 S", "1500" }, { 4, "initial", "-3dB", "-3" }, { 5, "initial", "50 %", "50" },
            { 1, "initial", "50 %", "" }, { 9, "initial", "120 bpm", "120" }, { 2, "range", "10 ms 2.5s", "10 2500" },
            { 2, "range", "10 ms x", "" }, { 3, "speedlim", "5 ms", "5" }, { 3, "speedlim", "5 Hz", "" } }) {
        object_attr_setlong(box, gensym("_parameter_unitstyle"), style);
        auto* attribute = object_attr_get(box, gensym((std::string("_parameter_") + setting).c_str()));
        EXPECT_EQ(atoms_text(kiv::typed_numbers(typed, kiv::unit_of(attribute))), read)
            << style << ' ' << setting << ' ' << typed;
    }
}

TEST_F(Parameter, TheBoxPublishesTheSettingsThatItsTypeNeeds)
{
    auto* blob = object_of(add_object("dict @parameter_enable 1"));
    EXPECT_TRUE(object_attr_get(blob, gensym("_parameter_longname")) && object_attr_get(blob, gensym("_parameter_type")));
    EXPECT_FALSE(object_attr_get(blob, gensym("_parameter_range")));

    auto* menu = add("umenu @items a b");
    auto mark = [&](const char* attribute, const char* name) {
        return attribute_text(object_attr_get(menu, gensym(attribute)), name);
    };
    EXPECT_EQ(mark("_parameter_modmode", "enumenabled"), "1 0 0 0 0");
    EXPECT_EQ(mark("_parameter_range", "category"), "Parameter");
    EXPECT_FALSE(object_attr_get(menu, gensym("_parameter_mapping_index")));
    send(menu, "items x y z");
    EXPECT_EQ(attribute_text(menu, "_parameter_range"), "x y z");
    send(menu, "items x 2");
    send(menu, "_parameter_range x 2 new");      // as in the inspector
    EXPECT_EQ(attribute_text(menu, "items"), "x 2 new");
    EXPECT_FALSE(object_attr_getdisabled(menu, gensym("_parameter_range")));
    send(menu, "_parameter_type 3");
    EXPECT_TRUE(object_attr_getdisabled(menu, gensym("_parameter_range")));

    send(menu, "_parameter_linknames 1");
    send(menu, "varname wave");
    EXPECT_EQ(setting(menu, "longname"), "wave");
}

TEST_F(Parameter, AnInspectorHearsOfTheNameThatTheHubGivesAnObjectBox)
{
    for (auto* text : { "dict", "param_tester" }) {
        auto* x = object_of(add_object(text));
        send(x, "parameter_enable 1");
        object_attach_byptr_register(ear, x, sym::box);
        load();
        EXPECT_NE(heard().find("_parameter_longname"), std::string::npos) << text;
    }
}

TEST_F(Parameter, ACopyOfAnObjectBoxKeepsSettingsAndContents)
{
    auto* original = add_object("dict");
    auto* x = object_of(original);
    for (auto* message : { "embed 1", "parameter_enable 1", "_parameter_longname Notes", "set tempo 90" })
        send(x, message);
    load();
    send(x, "_parameter_initial_enable 1");
    auto* d = dictionary_new();
    jbox_appendtodictionary(original, d);
    object_free(original);
    ask("gather", 0);      // frees the placeholder, and with it the initial value
    auto* copy = object_of(patcher->make_box(d));
    object_free(d);
    load();
    EXPECT_EQ(setting(copy, "longname"), "Notes");
    EXPECT_EQ(object_attr_getlong(copy, sym::embed), 1);
    outlet_add(outlet_nth(copy, 1), ear);
    send(copy, "get tempo");
    EXPECT_EQ(heard(), "90");
}

struct Doubler : kiv::Object {
    static inline std::string log;
};

TEST_F(Parameter, MethodsReachTheParameterOnlyInParameterMode)
{
    auto* tester = object_of(add_object("param_tester"));
    send(tester, "print");
    EXPECT_EQ(posted(), std::vector<std::string> { "parameter: missing parameter hub." });
    send(tester, "parameter_enable 1");
    milf_idle();      // a box that is turned on by hand reaches the hub through the queue
    send(tester, "int 500");
    EXPECT_EQ(attribute_text(tester, "valueof"), "127.");
    object_attr_setlong(parameter_object(tester), sym::parameter_type, PARAMETER_BLOB);
    send(tester, "foo 1 2");
    send(tester, "blobtest");
    EXPECT_EQ(attribute_text(tester, "valueof"), "foo 1 2");

    {
        kiv::Class<Doubler> c("parameter.doubler");
        class_parameter_addmethod(
            c.get(), reinterpret_cast<t_method>(+[](void*, int32_t n) { Doubler::log += " real" + std::to_string(n); }), "int",
            PARAMETER_METHOD_PRE | PARAMETER_METHOD_POST, +[](void*, int32_t n) { return 2 * n; },
            +[](void*, int32_t n) { Doubler::log += " post" + std::to_string(n); }, ATOM_LONG, 0);
        class_parameter_init(c.get());
    }
    auto* x = kiv::make<Doubler>();
    for (auto* message : { "int 4", "parameter_enable 1", "int 4" })
        send(x, message);
    EXPECT_EQ(Doubler::log, " real4 real8 post8");
    object_free(x);
}

}
