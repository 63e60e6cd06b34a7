// What every plug-in that comes with the program tells of itself. The program reads it from the file, without running it.
[[gnu::section("VANDRELOBJECTPROPERTIES"), gnu::used]] static const char properties[]
    = R"({"vandrelfactoryexternal": "yes", "version": [)" PLUGIN_VERSION "]}";
