// A plug-in's properties, which can be read without running it. One of its source files has, outside of any function:
//
//     KIV_PLUGIN_PROPERTIES("{ \"version\" : [ 1, 0, 2 ], \"author\" : \"me\" }")
#pragma once

#define KIV_PLUGIN_PROPERTIES(json)                                                                                              \
    __attribute__((section("VANDRELOBJECTPROPERTIES"), used, retain)) static const char kiv_plugin_properties[] = json;
