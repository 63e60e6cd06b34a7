/* Doubles by asking itself. */
#include <kiv/object.h>
#include <kiv/post.h>

static t_class* plain_class;

static t_word plain_double(t_object* x, t_word n)
{
    (void)x;
    return n * 2;
}

static void plain_int(t_object* x, int32_t n) { object_post(x, "%d", (int)object_method(x, gensym("double"), (t_word)n)); }

static void* plain_new(void) { return object_alloc(plain_class); }

int kiv_main(void* module)
{
    (void)module;
    plain_class = class_new("plain", (t_method)plain_new, 0, sizeof(t_object), 0, 0);
    class_addmethod(plain_class, (t_method)plain_int, "int", ATOM_LONG, 0);
    class_addmethod(plain_class, (t_method)plain_double, "double", ATOM_CANT, 0);
    return class_register(gensym("box"), plain_class);
}
