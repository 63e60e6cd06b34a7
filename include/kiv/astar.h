// A* search: the cheapest way between two cells of a grid without bounds. The client's class may have methods for the
// costs, declared ATOM_CANT: "movementcost" is int32_t (t_astar* search, t_astarnode* from, int32_t x, int32_t y,
// int32_t direction), "heuristiccost" int32_t (t_astar* search, int32_t x, int32_t y). Both get the search where others
// get their own object. Without them a straight step costs 10 and a diagonal one 14.
#pragma once

#include <kiv/object.h>

typedef struct t_astarnode {
    t_object ob;
    struct t_astarnode* parent;
    int32_t direction;      // from the parent: 0 up and left, 1 up, and so on clockwise
    int32_t x;
    int32_t y;
    int32_t f;      // g + h
    int32_t g;      // the cost from the start
    int32_t h;      // the estimate to the goal
} t_astarnode;

// The system's own state of a search lies behind these fields, so only astar_new makes one.
typedef struct t_astar {
    t_object ob;
    void* client;
    int32_t start_x;
    int32_t start_y;
    int32_t goal_x;
    int32_t goal_y;
    int32_t straight;        // not 0: no diagonal steps
    int32_t time_limit;      // in milliseconds
} t_astar;

KIV_BEGIN

t_astar* astar_new(void* client, int32_t time_limit) noexcept;      // free it with object_free
int32_t astar_search(t_astar* x, int32_t start_x, int32_t start_y, int32_t goal_x, int32_t goal_y) noexcept;

// A new block of `count` pairs x, y, which the caller frees with sysmem_freeptr. The count is 0 when there is no way;
// the answer is always -1.
int32_t astar_getpath(t_astar* x, int32_t* count, int32_t** path) noexcept;

KIV_END
