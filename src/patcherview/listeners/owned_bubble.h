// A bubble that fades out when its owner lets go of it.
#pragma once

#include <memory>

#include "ui/widgets/bubble.h"

struct FadeOutBubble {
    void operator()(MyBubbleMessageComponent* bubble) const { bubble->fadeOutAndDelete(); }
};

template<class Bubble = MyBubbleMessageComponent> using OwnedBubble = std::unique_ptr<Bubble, FadeOutBubble>;
