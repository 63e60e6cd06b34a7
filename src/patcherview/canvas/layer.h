// The layers of a canvas, each as large as the world. They take no clicks; what they hold may.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class PatcherLayerComponent : public juce::Component {
public:
    PatcherLayerComponent() { setInterceptsMouseClicks(false, true); }

    // Keeps what the layer shows in an image, around the part of it that can be seen at this moment. What is repainted in the
    // layer is drawn again, nothing else.
    void setCachedToImage(bool is_cached);
};
