// Folders and the files in them. A folder is known by its path id, a small number that holds as long as the program
// runs; a file by its folder's path id and its name there, found whatever its case. Ids below 0 are folders, those from
// 10 on open collectives, whose files can only be read. With id 0 a name is a full one, or stands in the folder of the
// document that asks. Buffers for names hold 2048 bytes, those for a file's own name at least 512.
#pragma once

#include <kiv/sysfile.h>

typedef int16_t t_pathid;

typedef struct t_pathlist t_pathlist;
typedef struct t_pathfolder t_pathfolder;

typedef struct t_fileinfo {
    uint32_t type;      // four characters, the first one highest
    int32_t flags;
} t_fileinfo;

enum { FILEINFO_FOLDER = 1 };

KIV_BEGIN

// ---- finding -----------------------------------------------------------------------------------------------------
// Looks for the file of one of the types that the name means (see the end of this header), in their order; with a count
// below 1 for any. A name without a suffix is completed. `name` becomes the file's own.
int32_t locatefile_extended(char* name, t_pathid* path, uint32_t* type, const uint32_t* types, int32_t count) noexcept;

// A file or a folder of this name in the search path; the second looks first beside the program and in its "support".
int32_t nameinpath(const char* name, t_pathid* path) noexcept;
int32_t path_sysnameinpath(const char* name, t_pathid* path) noexcept;

int32_t path_extendedfileinfo(
    const char* name, t_pathid path, t_fileinfo* info, const uint32_t* types, int32_t count, int32_t flags) noexcept;
int32_t path_fileexists(const char* name, t_pathid path) noexcept;
int32_t path_isfolder(t_pathid path, const char* name) noexcept;
int32_t path_getfilemoddate(const char* name, t_pathid path, uint32_t* date) noexcept;      // to compare with another
int32_t path_getfilesize(const char* name, t_pathid path, int32_t* size) noexcept;

// ---- names -------------------------------------------------------------------------------------------------------
// A full name taken apart; that of a folder leaves the file's name empty. The second also takes a file that isn't
// there.
int32_t path_frompathname(const char* full_name, t_pathid* path, char* name) noexcept;
int32_t path_frompotentialpathname(const char* full_name, t_pathid* path, char* name) noexcept;

int32_t path_topathname(t_pathid path, const char* name, char* full_name) noexcept;      // only for a file that exists
int32_t path_topotentialname(t_pathid path, const char* name, char* full_name, int32_t check) noexcept;
int32_t path_toabsolutesystempath(t_pathid path, const char* name, char* full_name) noexcept;
int32_t path_topotentialunicodename(t_pathid path, const char* name, uint16_t** full_name, int32_t* length,
    int32_t style) noexcept;      // free it with sysmem_freeptr
int32_t path_tofileurl(const char* name, char* url) noexcept;

int32_t path_nameconform(const char* name, char* result, int32_t style, int32_t type) noexcept;
int32_t path_splitnames(const char* name, char* folder, char* file) noexcept;
int32_t path_lastcomponent(const char* name, char* last) noexcept;
int32_t path_getseparator(const char* name) noexcept;
int32_t path_namehasfolder(const char* name) noexcept;

int32_t path_resolvename(char* name, t_pathid path, t_pathid* result, int32_t follow_links) noexcept;
int32_t path_resolvefile(char* name, t_pathid path, t_pathid* result) noexcept;

// ---- files: see also sysfile.h ------------------------------------------------------------------------------------
// Permission 1 reads, 2 writes, 3 does both.
int32_t path_opensysfile(const char* name, t_pathid path, t_sysfile** file, int32_t permission) noexcept;

// An old file of this name is replaced when the new one is closed; it stays when not all could be written.
int32_t path_createsysfile(const char* name, t_pathid path, uint32_t type, t_sysfile** file) noexcept;

int32_t path_deletefile(const char* name, t_pathid path) noexcept;
int32_t path_copyfile(t_pathid source, const char* name, t_pathid destination, const char* new_name) noexcept;
int32_t path_movefile(t_pathid source, const char* name, const char* new_name, t_pathid destination) noexcept;
int32_t path_copytotempfile(t_pathid path, const char* name, t_pathid* temporary, char* temporary_name) noexcept;

// ---- folders -----------------------------------------------------------------------------------------------------
t_pathfolder* path_openfolder(t_pathid path) noexcept;
int32_t path_foldernextfile(t_pathfolder* folder, uint32_t* type, char* name,
    int32_t* is_folder) noexcept;      // 0: no more
void path_closefolder(t_pathfolder* folder) noexcept;

int32_t path_getname(t_pathid path, char* name, t_pathid* parent) noexcept;
int32_t path_subfolderid(t_pathid path, const char* name, t_pathid* result) noexcept;
int32_t path_makefolder(t_pathid path, t_pathid* result, const char* name, int32_t delete_existing) noexcept;
int32_t path_copyfolderex(
    t_pathid source, t_pathid destination, const char* new_name, int32_t recursive, t_pathid* result, int32_t merge) noexcept;
int32_t path_copyfolder_merge(const char* name, t_pathid destination, t_pathid source) noexcept;

// Deletes a folder with its contents. The home folder, those of the search path and whatever contains one of them are refused.
int32_t path_deletefolder(t_pathid path, const char* name) noexcept;

t_pathid path_gettempfolder(void) noexcept;
t_pathid path_documentsfolder(void) noexcept;
t_pathid path_userkivfolder(void) noexcept;

// ---- lists of folders --------------------------------------------------------------------------------------------
t_pathid path_getdefault(void) noexcept;
void path_setdefault(t_pathid path) noexcept;
int32_t path_getnext(t_pathlist* list, t_pathid* path) noexcept;      // with 0 the first; -1 at the end
t_pathlist* path_getsearchlist(void) noexcept;

// The folders of this name in every package, behind the one in `base`, if that is not 0: a folder, or 1 for the
// program's own. A linked list of path ids, which the caller frees.
t_linklist* packages_getsubpathlist(const char* name, t_pathid base) noexcept;

KIV_END

#ifdef __cplusplus
#include <iterator>

namespace kiv {

// A file type from its four characters: file_type("TEXT").
consteval uint32_t file_type(const char (&text)[5])
{
    uint32_t type = 0;
    for (int i = 0; i < 4; ++i)
        type = type << 8 | static_cast<unsigned char>(text[i]);
    return type;
}

// locatefile_extended with an array of types: locate_file(name, &path, &type, types).
template<class Types> int32_t locate_file(char* name, t_pathid* path, uint32_t* type, const Types& types)
{
    return locatefile_extended(name, path, type, std::data(types), static_cast<int32_t>(std::size(types)));
}

}
#endif

// ---- which file a name means -------------------------------------------------------------------------------------
// That depends on who asks: a song's own files come first, then those beside an abstraction from elsewhere, then the
// search path. Whoever handles a message with a name, such as "read kick.wav", asks for itself, and so does the owner of
// a clock, a queue element or a deferred call. A bare "bang" or number through a cord doesn't say who asks: it may come
// from another document. An object that looks for files on one of these says so (eventcontext.h):
//     eventcontext_begin(EVENTCONTEXT_UNKNOWN, EVENTVARIANT_NONE, 0, this);
//     locatefile_extended(name, &path, &type, nullptr, 0);
//     eventcontext_end(0);
