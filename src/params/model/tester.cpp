// The box "param_tester": the least that a parameter needs of a box, and the user's way to the hub. A double click opens the
// parameters window.
#include <kiv/attrargs.h>
#include <kiv/post.h>

#include "params/hub/hub.h"
#include "params/window/window.h"

namespace {

class ParameterTester : public kiv::Object {
public:
    static ParameterTester* create(kiv::Atoms arguments)
    {
        auto* x = kiv::make<ParameterTester>();
        object_parameter_init(x, PARAMETER_FLOAT);
        attr_args_process(x, int32_t(arguments.size()), arguments.data());
        return x;
    }

    int32_t get_value(int32_t* argc, t_atom** argv)
    {
        return m_value ? atoms_copyout(argc, argv, int32_t(m_value->atoms().size()), m_value->atoms().data()) : 0;
    }

    void set_value(int32_t argc, t_atom* argv)
    {
        if (argc > 0 && argv)
            m_value = keep_value({ argv, size_t(argc) });
    }

    template<auto Function> void with_hub()
    {
        if (auto* hub = hub_of(this))
            Function(hub);
        else
            object_error_obtrusive(nullptr, "parameter: missing parameter hub.");
    }

private:
    SharedValue m_value;
};

void notify_of_settings(ParameterTester* x, t_symbol* name, t_symbol* message, void* sender, void* data)
{
    object_parameter_notify(x, name, message, sender, data, nullptr);
}

}

void param_tester_initclass()
{
    kiv::Class<ParameterTester> c("param_tester");
    auto nothing = reinterpret_cast<t_method>(method_false);
    class_parameter_addmethod(c.get(), nothing, "int", 0, ATOM_LONG, 0);
    class_parameter_addmethod(c.get(), nothing, "float", 0, ATOM_FLOAT, 0);
    class_parameter_addmethod(c.get(), nothing, "list", 0, ATOM_GIMME, 0);
    class_parameter_addmethod(c.get(), nothing, "anything", 0, ATOM_GIMME, 0);
    c.raw<&ParameterTester::get_value>("getvalueof")
        .raw<&ParameterTester::set_value>("setvalueof")
        .raw<notify_of_settings>("notify")
        .on<&ParameterTester::with_hub<test_blob>>("blobtest")
        .raw<&ParameterTester::with_hub<show_parameters_window>>("dblclick")
        .on<&ParameterTester::with_hub<post_parameter_listing>>("print")
        .on<&ParameterTester::with_hub<gather_and_swap>>("gather");
    class_parameter_init(c.get());
}
