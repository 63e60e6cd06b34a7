#include "support.h"

#include <utility>

#include "core/classic.h"
#include "core/memory.h"
#include "core/object.h"
#include "core/post.h"
#include "core/symbol.h"
#include "core/threadstate.h"
#include "files/json.h"

void start_core()
{
    posted();
    static bool is_running = false;
    if (std::exchange(is_running, true))
        return;
    remember_main_thread();
    mess_init();
    utils_init();
    static constexpr ClassSetup classes[] = {
        { "jsonreader", jsonreader_initclass },
        { "jsonwriter", jsonwriter_initclass },
    };
    obex_init(classes);
    make_object_maker();
}

std::vector<std::string> posted()
{
    struct Reader : PostReader {
        void add_row(PostRow row) override { texts.push_back(std::move(row.text)); }
        bool add_to_last_row(const std::string& text) override
        {
            if (texts.empty())
                return false;
            texts.back() += ' ' + text;
            return true;
        }
        std::vector<std::string> texts;
    } reader;
    while (drain_posts(reader))
        ;
    return reader.texts;
}
