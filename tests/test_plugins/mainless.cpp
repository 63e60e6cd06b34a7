// A plug-in without a main function of its own.
extern "C" int lend();
extern "C" __attribute__((visibility("default"))) int borrow() { return lend(); }
