#include "files/files.h"

#include "core/hooks.h"
#include "files/collective.h"
#include "files/fileformats.h"
#include "files/objectnames.h"
#include "files/pathcache.h"
#include "files/searchpath.h"
#include "files/xmltree.h"

void files_init()
{
    fileformat_init();
    pathcache_initclass();
    xpcoll_init();
    xmltree_init();
    path_init();
    hooks.load_class = load_class_from_file;
}
