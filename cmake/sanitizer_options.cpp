// What the sanitizers read when a program starts. They look for these functions by name.
#define OPTIONS extern "C" __attribute__((visibility("default"))) const char*

// An impossible size is refused, as it is without the sanitizers. And the blocks of a loaded library's thread-local variables are not
// followed one by one: their size is guessed from the bytes before them, which ended the search for leaks where a block began a page.
OPTIONS __asan_default_options() { return "allocator_may_return_null=1:intercept_tls_get_addr=0"; }
OPTIONS __tsan_default_options() { return "allocator_may_return_null=1"; }

// JUCE saves the rest of a full line with one number too many, which lies where the copy begins. That number is never used.
OPTIONS __asan_default_suppressions() { return "interceptor_via_fun:juce::EdgeTable::intersectWithEdgeTableLine"; }

// The GL driver loses a block for each context that was in feedback mode. Of an Ogg file with several sounds, the decoder loses the headers
// of those before one that it can't read.
OPTIONS __lsan_default_suppressions() { return "leak:swrast_dri.so\nleak:libvorbis"; }

// JUCE joins its threads by looking whether they still run.
OPTIONS __tsan_default_suppressions() { return "race:juce::DeletedAtShutdown::deleteAll"; }
