// Three texts, parted by zero bytes: a project's document, and its patchers a.kivpat and b.kivpat with their dependency caches.
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>

#include "core/atoms/known_symbols.h"
#include "core/base/collector.h"
#include "docs/project_files/document_values.h"
#include "docs/projects/project.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "system/events/main_queue.h"

// A search entry may name any folder, and reading all below it would take the fuzzer's time.
static void keep_searches_flat(t_dictionary* document)
{
    auto flatten = [](t_dictionary_entry* entry, void* entries) -> t_word {
        if (auto* folder = dictionary_in(static_cast<t_dictionary*>(entries), entry->key))
            dictionary_deleteentry(folder, gensym("recursive"));
        return 0;
    };
    if (auto* entries = dictionary_in(document, gensym("searchpath")))
        dictionary_funall(entries, flatten, entries);
}

static size_t files_in(const std::string& folder)
{
    size_t count = 0;
    for (auto& entry : std::filesystem::recursive_directory_iterator(folder))
        count += entry.is_regular_file();
    return count;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    start_core();
    static FileTree tree;      // one for all runs: each new folder takes a path id
    std::string texts = std::string(reinterpret_cast<const char*>(data), size) + std::string(3, 0);
    const char* document_text = texts.c_str();
    const char* first = document_text + std::strlen(document_text) + 1;
    std::filesystem::remove_all(tree.name + "/Song");
    tree.write("Song/a.kivpat", first);
    tree.write("Song/inner/b.kivpat", first + std::strlen(first) + 1);
    tree.write("Song/c.wav", "sound");

    OwnedDictionary document(dictionary_new());
    dictionary_deserializeblob(document.get(), 0, document_text);
    keep_searches_flat(document.get());
    auto* x = project_new(gensym("Song"), tree.path("Song"), ProjectUse::UNOPENED);
    x->deserialize(document.get());
    document.reset(x->serialize());
    x->deserialize(document.get());
    for (auto all = x->items().all(); !all.empty(); all = x->items().all())
        x->remove_item(all.front(), true);
    object_free(x);
    if (files_in(tree.name + "/Song") != 3 || files_in(tree.name) != 3)
        std::abort();
    sched_servicequeue();
    object_collect();
    posted();
    return 0;
}
