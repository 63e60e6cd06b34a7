// Pairs that are found from either side. The map owns nothing.
#pragma once

#include <kiv/api.h>

typedef struct t_quickmap t_quickmap;

KIV_BEGIN

t_quickmap* quickmap_new(void) noexcept;
int32_t quickmap_add(t_quickmap* x, void* first, void* second) noexcept;
int32_t quickmap_drop(t_quickmap* x, void* first, void* second) noexcept;
int32_t quickmap_lookup_key1(t_quickmap* x, void* first, void* second) noexcept;      // both look-ups write a whole word
int32_t quickmap_lookup_key2(t_quickmap* x, void* second, void* first) noexcept;
void quickmap_readonly(t_quickmap* x, int32_t flag) noexcept;

KIV_END
