/* Counts bangs, as it was written long ago. */
#include <kiv/classic.h>
#include <kiv/post.h>

struct oldtally {
    t_object ob;
    int32_t count;
};

static t_messlist* oldtally_class;

static void oldtally_bang(struct oldtally* x) { object_post(x, "%d", ++x->count); }
static void oldtally_int(struct oldtally* x, int32_t n) { x->count = n; }
static void oldtally_float(struct oldtally* x, double f) { x->count = (int32_t)(f * 10); }
static void oldtally_in1(struct oldtally* x, int32_t n) { object_post(x, "right %d", n); }
static void oldtally_free(struct oldtally* x) { post("freed at %d", x->count); }

static void* oldtally_new(t_symbol* s, int32_t start)
{
    struct oldtally* x = newobject(oldtally_class);
    object_post(x, "made for %s", s->name);
    x->count = start;
    return x;
}

int kiv_main(void* module)
{
    (void)module;
    addbang((t_method)oldtally_bang); /* the order of these calls never mattered */
    setup(&oldtally_class, (t_method)oldtally_new, (t_method)oldtally_free, sizeof(struct oldtally), 0, ATOM_SYMBOL, ATOM_OPTLONG,
        0);
    addint((t_method)oldtally_int);
    addfloat((t_method)oldtally_float);
    addinx((t_method)oldtally_in1, 0);
    alias("ot");
    return 0;
}
