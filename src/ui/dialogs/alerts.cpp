// Alerts: modal windows with a message and up to three buttons.
#include "system/events/later.h"
#include "ui/dialogs/dialogs.h"

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/post.h>
#include <kiv/queue.h>
#include <kiv/thread.h>
#include <kiv/translation.h>
#include <kiv/util.h>

#include <atomic>
#include <cstring>
#include <utility>

#include "app/kiv/kiv_object.h"
#include "app/lifecycle/waiting.h"
#include "core/atoms/known_symbols.h"
#include "core/text/formatted_text.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "graphics/images/file_icons.h"
#include "ui/dialogs/modality.h"

namespace {

bool has_no_third_button = false;      // applies to the next alert only

struct Alert {
    const char* message;
    const char* explanation;
    const char* captions[3];
    int32_t unseen;      // the answer where nobody can be asked; 0: that of the last button
};

bool is_given(const char* text) { return text && *text; }

// What closing the window means: "Cancel", else the third button, or "OK" where there is nothing else. 0: the user has to choose.
int32_t answer_of_closing(const Alert& alert)
{
    for (int32_t i = 0; i < 3; ++i)
        if (is_given(alert.captions[i]) && std::strcmp(alert.captions[i], str_tr("Cancel")) == 0)
            return i + 1;
    return is_given(alert.captions[2]) ? 3 : is_given(alert.captions[1]) ? 0 : 1;
}

int32_t ask(const Alert& alert)
{
    juce::AlertWindow window("Kiv", text_of(alert.message), juce::MessageBoxIconType::NoIcon, window_below_dialog());
    juce::ImageComponent icon;
    icon.setImage(filekind_nametoicon(sym::patcher, 24));
    icon.setBounds(10, 8, 24, 24);
    window.addAndMakeVisible(icon);
    constexpr const char* spare_line = "\n ";      // the text may break into one line more than its height was measured for
    if (is_given(alert.explanation))
        window.addTextBlock(text_of(alert.explanation) + spare_line);
    int32_t closed = answer_of_closing(alert);
    for (int i = 0; i < 3; ++i)
        if (is_given(alert.captions[i]))
            window.addButton(
                text_of(alert.captions[i]), i + 1, i == 0 ? juce::KeyPress(juce::KeyPress::returnKey) : juce::KeyPress());
    window.setEscapeKeyCancels(closed != 0);
    for (;;) {
        if (int32_t answer = wait_for_answer(window); answer != 0)
            return answer;
        if (closed != 0 || !can_ask_user())
            return closed ? closed : 3;
    }
}

int32_t answer_unseen(const Alert& alert)
{
    cpost("%s\n", alert.message);
    if (is_given(alert.explanation))
        cpost("%s\n", alert.explanation);
    if (alert.unseen != 0)
        return alert.unseen;
    return is_given(alert.captions[2]) ? 3 : is_given(alert.captions[1]) ? 2 : 1;
}

int32_t show(Alert alert)
{
    if (std::exchange(has_no_third_button, false))
        alert.captions[2] = nullptr;
    if (!alert.message)
        alert.message = "";
    return has_display() ? ask(alert) : answer_unseen(alert);
}

int32_t show_to_be_read(const char* text)
{
    if (has_display())
        return show({ text, nullptr, { str_tr("OK") } });
    error("%s", text);
    return 1;
}

// An alert from another thread waits here for the main thread. The thread that set the flag alone writes the text.
std::atomic<bool> is_alert_pending;
char pending_alert[256];

void show_pending_alert()
{
    show_to_be_read(pending_alert);
    is_alert_pending = false;
}

}

int32_t advise(const char* format, ...) noexcept
{
    FORMATTED(message, 256, format);
    return show({ message.text, nullptr, { str_tr("Yes"), str_tr("No"), str_tr("Cancel") } });
}

int32_t wind_advise(void*, const char* format, ...) noexcept
{
    constexpr int32_t dont_save = 2;
    FORMATTED(message, 512, format);
    return show({ message.text, nullptr, { str_tr("Save"), str_tr("Don't Save"), str_tr("Cancel") }, dont_save });
}

int32_t advise_explain(
    const char* message, const char* explanation, const char* first, const char* second, const char* third) noexcept
{
    return show({ message, explanation, { first, second, third } });
}

int32_t wind_advise_explain(
    void*, const char* message, const char* explanation, const char* first, const char* second, const char* third) noexcept
{
    return advise_explain(message, explanation, first, second, third);
}

void tell_saving_failed(const char* name, int32_t error)
{
    OpenQuestion question_is_open;
    auto message = text_of(name) + " " + text_of(str_tr("could not be saved."));
    advise_explain(message.toRawUTF8(), error > 0 ? std::strerror(error) : nullptr, str_tr("OK"), nullptr, nullptr);
}

void wind_nocancel() noexcept { has_no_third_button = true; }
void wind_allowcancel() { has_no_third_button = false; }

int32_t ouchstring(const char* format, ...) noexcept
{
    if (!format)
        return ouchstring("%s", "");
    FORMATTED(message, 256, format);
    if (systhread_ismainthread())
        return show_to_be_read(message.text);
    if (!is_alert_pending.exchange(true)) {
        strncpy_zero(pending_alert, message.text, sizeof pending_alert);
        later<show_pending_alert>();
    }
    return 1;
}
