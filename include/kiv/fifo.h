// Short lists of what was used last, the newest first. A fifo owns none of its items. Free it with object_free.
#pragma once

#include <kiv/api.h>

typedef struct t_fifo t_fifo;

enum { FIFO_BRINGTOFRONT = 2, FIFO_INORDER = 4 };

KIV_BEGIN

t_fifo* fifo_new(int32_t maximum) noexcept;
void* fifo_push(void* item, t_fifo* x) noexcept;      // answers the item that had to go, or null
void fifo_bringtofront(t_fifo* x, void* item) noexcept;
void fifo_removeindex(t_fifo* x, int32_t index) noexcept;
void fifo_clear(t_fifo* x) noexcept;
int32_t fifo_contains(void* item, t_fifo* x) noexcept;

// Pushes the atoms' values, the last one first, so that the first ends in front. FIFO_INORDER turns that round; with
// FIFO_BRINGTOFRONT none stands twice.
void fifo_addatoms(int32_t argc, int32_t flags, t_fifo* x, const t_atom* argv) noexcept;

// These functions make new arrays, which the caller frees with sysmem_freeptr.
void fifo_getatoms(t_fifo* x, int32_t* argc, t_atom** argv) noexcept;
void fifo_getitems(t_fifo* x, int32_t* count, void*** items) noexcept;

KIV_END
