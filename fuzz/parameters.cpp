// Three texts, parted by zero bytes: a document's settings for a parameter as JSON, a text to read as its value, and JSON to restore.
#include "support/parameters.h"

#include <cmath>
#include <cstdlib>
#include <cstring>

#include "core/base/collector.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    std::string texts = std::string(reinterpret_cast<const char*>(data), size) + std::string(3, 0);
    const char* settings = texts.c_str();
    const char* typed = settings + std::strlen(settings) + 1;
    const char* json = typed + std::strlen(typed) + 1;
    {
        ParameterPatcher p;
        load_everyday_class("sprintf");
        auto* d = ParameterPatcher::description("flonum", "");
        t_dictionary* saved = nullptr;
        dictionary_getdictionary(d, sym::saved_attribute_attributes, &saved);
        dictionary_getdictionary(saved, sym::valueof, &saved);
        dictionary_deserializeblob(saved, 0, settings);
        auto* box = p.patcher->make_box(d);
        p.add_object("dict @parameter_enable 1");
        p.load();

        float value = 0;
        const char* text = nullptr;
        p.ask("getstringparamvalue", 0, &value, typed);
        p.ask("getparamvaluestring", 0, value, &text);
        p.automate(0, value, 5);
        p.ask("tick");
        p.ask("restoreparamsfromjson", json);
        p.ask("blobtest");
        if (object_parameter_is_automated(box) && !std::isfinite(object_attr_getfloat(box, sym::valueof)))
            std::abort();
        p.patcher->write(d);
        object_free(d);
    }
    object_collect();
    posted();
    return 0;
}
