#include "core/messages/audience.h"

#include <utility>

#include "core/messages/outlet.h"

SpeakingTo::SpeakingTo(Audience* audience)
    : m_outer(std::exchange(Audience::s_present, audience))
{
    if (audience)
        ++attention;      // so that sends look whom they reach
}

SpeakingTo::~SpeakingTo()
{
    if (std::exchange(Audience::s_present, m_outer))
        --attention;
}
