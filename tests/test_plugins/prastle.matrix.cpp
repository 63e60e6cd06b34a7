// A stand-in for the video extension: whoever makes one of its objects finds another one under the name "prastle", with the
// extension's entry points. A matrix is made with a name, and with "fixed" behind that keeps its one row of three cells.
#include <kiv/box.h>
#include <kiv/matrixinfo.h>
#include <kiv/post.h>

#include <utility>
#include <vector>

class Matrix : public kiv::Object {
public:
    static Matrix* create(kiv::Atoms atoms) { return kiv::make<Matrix>(atoms); }

    static void set_up()
    {
        kiv::Class<Matrix>("prastle.matrix")
            .raw<&Matrix::get_info>("getinfo")
            .raw<&Matrix::set_info>("setinfo")
            .raw<&Matrix::lock>("lock")
            .raw<&Matrix::get_data>("getdata");
    }

    explicit Matrix(kiv::Atoms atoms)
        : m_is_fixed(atoms.size() > 1)
    {
        if (!atoms.empty())
            object_register(gensym("prastle"), atom_getsym(&atoms[0]), this);
    }

private:
    void get_info(t_matrix_info* info) { *info = m_info; }
    int32_t lock(int32_t state) { return std::exchange(m_lock, state); }
    void get_data(void** cells) { *cells = m_lock ? m_cells.data() : nullptr; }

    void set_info(t_matrix_info* info)
    {
        if (m_is_fixed || m_lock)
            return;
        m_info = *info;
        m_info.rowstride = info->dim[0] * info->planecount + 8;      // rows need not touch
        m_cells.assign(size_t(m_info.rowstride * info->dim[1]), 0);
    }

    bool m_is_fixed;
    int32_t m_lock = 0;
    t_matrix_info m_info = { 1, { 3, 1000 }, gensym("char"), 4, 12 };
    std::vector<uint8_t> m_cells = std::vector<uint8_t>(12);
};

struct Extension : kiv::Object {
    void hear(t_symbol* selector, kiv::Atoms atoms) { post("the extension hears %s with %d", selector->name, int(atoms.size())); }
};

static void* find_registered(t_symbol* name) { return object_findregistered(gensym("prastle"), name); }
static t_word answer_nothing() { return 0; }

int kiv_main(void*)
{
    {
        kiv::Class<Extension> c("prastleobject", sym::nobox);
        c.on<&Extension::hear>("anything")
            .raw<object_method_imp>("exp_prastle_object_method")
            .raw<object_getmethod>("exp_prastle_object_getmethod")
            .raw<find_registered>("exp_prastle_object_findregistered");
        for (auto* name :
            { "exp_kiv_prastle_obex_prastleob_get", "exp_kiv_prastle_method_is_attr", "exp_kiv_prastle_method_is_undocumented",
                "exp_kiv_prastle_method_is_groupreference", "exp_kiv_prastle_obex_attrlist_get", "exp_prastle_mop_ioproc_tosym",
                "exp_kiv_prastle_classex_get", "exp_kiv_defer_method", "exp_kiv_prastle_usurp_method" })
            c.raw<answer_nothing>(name);
    }
    gensym("prastle")->thing = kiv::make<Extension>();
    Matrix::set_up();
    return 0;
}
