#include "patcherview/components/bpatcher_component.h"

#include "app/services/to_window.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "patcherview/canvas/canvas.h"

BpatcherComponent::BpatcherComponent(BoxComponent& box)
    : m_box(box)
{
    auto arguments = atoms_of(object_of(box.box()), sym::bpatcher_holder, static_cast<t_object*>(box.view()));
    m_view = static_cast<t_patcherview*>(object_new_typed(sym::nobox, sym::patcherview, 3, arguments.data()));
    if (!m_view)
        return;
    m_view->enablehscroll = m_view->enablevscroll = 0;
    m_view->canvas->applyScrollBars();
    m_view->canvas->content.setOpaque(false);      // what lies behind the box may be seen through it
    m_canvas = m_view->canvas.get();
    addAndMakeVisible(m_canvas);
}

BpatcherComponent::~BpatcherComponent()
{
    if (m_canvas)
        object_free(m_view);
}

bool BpatcherComponent::shows(t_object* patcher) const { return m_canvas && m_view->patcher == patcher; }

void BpatcherComponent::resized()
{
    if (!m_canvas)
        return;
    float offset[2] {};
    object_attr_getfloat_array(m_box.box(), sym::offset, 2, offset);
    double zoom = m_box.view()->zoom();
    double shown[] { offset[0], offset[1], getWidth() / zoom, getHeight() / zoom };
    std::copy_n(shown, 4, m_view->minimumviewspan);      // the place may lie beyond the last box
    m_canvas->setBounds(getLocalBounds());
    m_view->canvas->setZoom(zoom);
    m_view->canvas->updateLayout();
    m_view->canvas->scrollToCanvasPoint({ offset[0], offset[1] }, false);
}

// ---- what stands in the place of such a view's window ---------------------------------------------------------------

namespace {

struct BpatcherHolder : kiv::Object {
    static BpatcherHolder* create(t_object* view, t_object*) { return kiv::make<BpatcherHolder>(view); }
    explicit BpatcherHolder(t_object* view)
        : view(view)
    {
    }
    t_object* associate() { return view; }
    void ignore() { }
    t_object* view;
};

}

void bpatcherholder_initclass()
{
    kiv::Class<BpatcherHolder> c("bpatcher_holder", sym::nobox);
    c.on<&BpatcherHolder::associate>(to_window::getassoc);
    for (auto* message : { "vis", "invis", "retain", "imbed", "setrect" })
        c.raw<&BpatcherHolder::ignore>(message);
}
