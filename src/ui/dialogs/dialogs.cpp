#include "ui/dialogs/dialogs.h"

#include <kiv/attribute.h>
#include <kiv/memory.h>
#include <kiv/translation.h>

#include <algorithm>
#include <string>

#include "app/lifecycle/waiting.h"
#include "core/atoms/known_symbols.h"
#include "core/hooks.h"
#include "core/text/formatted_text.h"
#include "files/io/file_dialogs.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "patcher/hooks.h"
#include "patcher/model/to_view.h"
#include "ui/dialogs/modal_editor.h"
#include "ui/dialogs/modality.h"
#include "ui/dialogs/name_and_password.h"

constexpr size_t entry_size = 256;      // of each buffer for a name or a password

int32_t jdialog_showtext(const char* title, const char* initial_text, t_word, const char** text) noexcept
{
    static std::string confirmed;
    *text = nullptr;
    if (suppresses_dialogs || !has_display())
        return 0;
    juce::AlertWindow window(text_of(title), {}, juce::MessageBoxIconType::NoIcon, window_below_dialog());
    window.addButton(text_of(str_tr("Cancel")), 0, juce::KeyPress(juce::KeyPress::escapeKey));
    window.addButton(text_of(str_tr("OK")), 1, juce::KeyPress(juce::KeyPress::returnKey));
    window.addTextEditor("dialtext", text_of(initial_text));
    if (wait_for_answer(window) != 1)
        return 0;
    confirmed = window.getTextEditorContents("dialtext").toStdString();
    *text = confirmed.c_str();
    return 1;
}

static void copy_entry(const juce::String& entry, char* buffer)
{
    auto text = entry.toStdString();
    if (text.size() >= entry_size)
        text.resize(whole_characters(text.data(), entry_size - 1));
    text.copy(buffer, text.size());
    buffer[text.size()] = 0;
    explicit_bzero(text.data(), text.size());
}

namespace {

struct Dialog : juce::DialogWindow {
    Dialog()
        : DialogWindow({}, juce::LookAndFeel::getDefaultLookAndFeel().findColour(backgroundColourId), false)
    {
    }
    void closeButtonPressed() override { exitModalState(0); }
};

}

int32_t jdialog_nameandpassword(char* name, char* password) noexcept
{
    if (!has_display())
        return 0;
    auto entered_name = text_of(name), entered_password = text_of(password);
    bool is_remembered = true;
    NameAndPasswordContentComponent content(
        "enter name and password", "Name:", "Password:", entered_name, entered_password, "Remember Me", "Cancel", "Connect");
    content.nameOut = &entered_name;
    content.passwordOut = &entered_password;
    content.rememberOut = &is_remembered;
    content.setSize(430, 220);

    Dialog window;
    window.setContentNonOwned(&content, true);
    window.centreAroundComponent(window_below_dialog(), window.getWidth(), window.getHeight());
    if (wait_for_answer(window) != 1)
        return 0;
    if (name)
        copy_entry(entered_name, name);
    if (password)
        copy_entry(entered_password, password);
    return 1;
}

// The component of a box in the first window of its patcher.
static juce::Component* component_of(void* box)
{
    auto* patcher = object_attr_getobj(box, sym::patcher);
    auto* view = patcher ? object_attr_getobj(patcher, sym::firstview) : nullptr;
    juce::Component* component = nullptr;
    to_view::boxcomponent(view, static_cast<t_object*>(box), &component);
    return component;
}

int32_t menubar_editscript(void* box, const char* script, char** edited) noexcept
{
    auto* component = suppresses_dialogs || !has_display() ? nullptr : component_of(box);
    if (!component)
        return -1;
    ModalEditorWindow window(*component, text_of(script), "menubar script", false);
    if (wait_for_answer(window) != 1)
        return -1;
    auto text = window.getText().toStdString();
    if (edited && (*edited = static_cast<char*>(sysmem_newptr(text.size() + 1))))
        std::copy_n(text.c_str(), text.size() + 1, *edited);
    return 0;
}

void dialogs_init()
{
    filechooser_init();
    hooks.alert = [](const char* text) { ouchstring("%s", text); };
    patcher_hooks.ask_for_text = [](const char* title, std::string& text) {
        const char* answer;
        if (jdialog_showtext(title, text.c_str(), 0, &answer) == 0)
            return false;
        text = answer;
        return true;
    };
}
