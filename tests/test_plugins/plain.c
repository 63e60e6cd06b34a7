/* Calculates by asking itself, with words and doubles mixed. */
#include <kiv/object.h>
#include <kiv/post.h>

static t_class* plain_class;

static t_word plain_sum(t_object* x, t_word a, double b, t_word c, t_word d, double e, t_word f, t_word g)
{
    (void)x;
    return a + (t_word)b + c + d + (t_word)e + f + g;
}

static void plain_int(t_object* x, int32_t n)
{
    object_post(x, "%d",
        (int)object_method(x, gensym("sum"), (t_word)n, 10., (t_word)100, (t_word)1000, 1e4, (t_word)100000, (t_word)-1));
}

static void* plain_new(void) { return object_alloc(plain_class); }

int kiv_main(void* module)
{
    (void)module;
    plain_class = class_new("plain", (t_method)plain_new, 0, sizeof(t_object), 0, 0);
    class_addmethod(plain_class, (t_method)plain_int, "int", ATOM_LONG, 0);
    class_addmethod(plain_class, (t_method)plain_sum, "sum", ATOM_CANT, 0);
    return class_register(gensym("box"), plain_class);
}
