#include "ui/input/event_scope.h"

// The window's outermost component holds the object, so that it outlasts a native window that is made anew.
static const juce::Identifier& property()
{
    static const auto& name = *new juce::Identifier("eventContextParameter");
    return name;
}

void set_event_context_parameter(juce::ComponentPeer& peer, void* object)
{
    peer.getComponent().getProperties().set(property(), reinterpret_cast<juce::int64>(object));
}

void* event_context_parameter(const juce::Component& component, void* fallback)
{
    auto* stored = component.getTopLevelComponent()->getProperties().getVarPointer(property());
    return stored ? reinterpret_cast<void*>(static_cast<juce::int64>(*stored)) : fallback;
}
