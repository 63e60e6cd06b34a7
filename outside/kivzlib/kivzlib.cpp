// The class "kivzlib", which packs and unpacks the archives of projects. All names are full ones. Each message answers 0, or posts
// one error and answers -1.
//
//     kivzip FOLDER ARCHIVE            zip FILE ARCHIVE
//     unkivzip ARCHIVE DESTINATION, and places for the name and the folder of the project's document
#include <kiv/box.h>
#include <kiv/path.h>
#include <kiv/post.h>

#include <exception>
#include <stdexcept>
#include <string>

#include "archive.h"

namespace {

class Archiver : public kiv::Object {
public:
    static Archiver* create() { return kiv::make<Archiver>(); }
    static void set_up()
    {
        kiv::Class<Archiver>("kivzlib", sym::nobox)
            .raw<&Archiver::pack<pack_folder>>("kivzip")
            .raw<&Archiver::pack<pack_file>>("zip")
            .raw<&Archiver::unpack>("unkivzip");
    }

private:
    template<class Work> int32_t attempt(const char* verb, const char* archive, Work work)
    {
        std::string reason;
        try {
            work();
            return 0;
        } catch (const std::filesystem::filesystem_error& failure) {
            reason = failure.code().message();
        } catch (const std::exception& failure) {
            reason = failure.what();
        }
        object_error(this, "can't %s %s: %s", verb, archive, reason.c_str());
        return -1;
    }

    template<auto Pack> int32_t pack(const char* source, const char* archive)
    {
        return source && archive ? attempt("write", archive, [=] { Pack(source, archive); }) : -1;
    }

    int32_t unpack(const char* archive, const char* destination, char* name, t_pathid* path)
    {
        if (!archive || !destination || !name || !path)
            return -1;
        return attempt("unpack", archive, [=] {
            auto document = unpack_project(archive, destination);
            if (path_frompathname(document.c_str(), path, name) != 0)
                throw std::runtime_error("its project was put at " + document.string() + ", but can't be found there");
        });
    }
};

}

int kiv_main(void*)
{
    Archiver::set_up();
    return 0;
}
