// A library that a plug-in needs. It lies in a folder where the system doesn't look.
extern "C" [[gnu::visibility("default")]] int lent_number() { return 5; }
