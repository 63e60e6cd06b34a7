// The dialog in which the user chooses a file or a folder.
#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/translation.h>

#include <optional>

#include "app/lifecycle/waiting.h"
#include "app/loading/loader.h"
#include "core/base/thread_state.h"
#include "files/formats/file_formats.h"
#include "files/hooks.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "system/events/later.h"
#include "system/events/main_queue.h"
#include "system/system.h"
#include "ui/dialogs/dialogs.h"

namespace {

struct WantedFiles : juce::FileFilter {
    explicit WantedFiles(Types types)
        : juce::FileFilter({})
        , types(types)
    {
    }
    bool isFileSuitable(const juce::File& file) const override
    {
        return types.empty() || type_of_file(file.getFullPathName().toStdString(), types) != 0;
    }
    bool isDirectorySuitable(const juce::File&) const override { return true; }

    Types types;
};

struct Mode {
    int flags;
    const char* title;      // when nobody gave one
};

Mode mode_of(FileQuestion::Kind kind)
{
    using Browser = juce::FileBrowserComponent;
    switch (kind) {
    case FileQuestion::SAVE: return { Browser::saveMode | Browser::canSelectFiles, "Save As" };
    case FileQuestion::FOLDER: return { Browser::openMode | Browser::canSelectDirectories, "Choose a Folder" };
    default: return { Browser::openMode | Browser::canSelectFiles, "Open" };
    }
}

juce::File first_folder(const FileQuestion& question)
{
    juce::File folder(text_of(question.folder.c_str()));
    return folder.isDirectory() ? folder : juce::File::getSpecialLocation(juce::File::userHomeDirectory);
}

class FileDialog : public juce::FileChooserDialogBox {
public:
    FileDialog(const juce::String& title, const juce::String& text, juce::FileBrowserComponent& browser)
        : FileChooserDialogBox(title, text, browser, false, juce::Colour(0xffececec))
        , m_browser(browser)
    {
        for (auto* child : browser.getChildren())
            if (auto* field = dynamic_cast<juce::TextEditor*>(child))
                m_name = field;
        m_name->onEscapeKey = [this] { userTriedToCloseWindow(); };      // the field keeps that key for itself
        m_take = std::exchange(m_name->onReturnKey, [this] { takeName(); });
        m_name->setSelectAllWhenFocused(false);
        m_name->selectAll();
    }

    bool showWithinScreen()
    {
        constexpr int usual_width = 600, usual_height = 500, window_frame = 40;
        centreWithSize(usual_width, std::min(usual_height, getParentMonitorArea().getHeight() - window_frame));
        return wait_for_answer(*this) != 0;
    }

    ~FileDialog() override
    {
        m_name->onEscapeKey = nullptr;
        m_name->onReturnKey = m_take;      // the browser may be shown again
    }

private:
    // For a name with a path JUCE only goes to the folder, and leaves the file's own name in the field. An empty field stands for
    // the folder shown, if a folder is wanted.
    void takeName()
    {
        if (m_name->isEmpty() && m_browser.currentFileIsValid())
            return exitModalState(1);
        bool has_path = m_name->getText().containsChar('/');
        m_take();
        if (has_path && !m_name->isEmpty())
            m_take();
    }

    void userTriedToCloseWindow() override { exitModalState(0); }

    // A quick typist is ahead of the window manager: these keys come while the window below still has the keyboard.
    bool keyPressed(const juce::KeyPress& key) override { return !hasKeyboardFocus(true) && m_name->keyPressed(key); }

    juce::FileBrowserComponent& m_browser;
    juce::TextEditor* m_name = nullptr;
    std::function<void()> m_take;
};

// Why no file can have this name, or nothing when one can.
juce::String fault_of_name(const juce::File& file)
{
    if (auto folder = file.getParentDirectory(); !folder.isDirectory())
        return text_of(str_tr("There is no folder")) + " " + folder.getFullPathName();
    auto name = file.getFileName();
    if (name.getNumBytesAsUTF8() > longest_own_name || file.getFullPathName().getNumBytesAsUTF8() >= name_size)
        return text_of(str_tr("This name is too long:")) + " " + name;
    return {};
}

// The program finds files whatever the case of their names, so saving "notes.txt" replaces "Notes.txt".
bool may_be_replaced(const juce::File& file)
{
    auto name = file.getFullPathName().toStdString();
    if (!correct_case(name))
        return true;
    auto question =
        juce::File(text_of(name.c_str())).getFileName() + " " + text_of(str_tr("exists already. Do you want to replace it?"));
    return advise_explain(question.toRawUTF8(), nullptr, str_tr("Replace"), str_tr("Cancel"), nullptr) == 1;
}

bool can_be_saved(const juce::File& file)
{
    auto fault = fault_of_name(file);
    if (fault.isEmpty())
        return may_be_replaced(file);
    advise_explain(fault.toRawUTF8(), nullptr, str_tr("OK"), nullptr, nullptr);
    return false;
}

// The user hears why the file isn't read or written that he has just chosen: whoever asked does so before anything else happens. What is
// posted from within its own sends is the trouble of others.
struct AwaitedFile {
    AwaitedFile() { this_thread.heard_depth = this_thread.depth; }
    ~AwaitedFile() { this_thread.heard_depth = UINT32_MAX; }
    AwaitedDocument document;
};
auto& awaited = *new std::optional<AwaitedFile>;

void await_file()
{
    awaited.emplace();
    later<[] { awaited.reset(); }>();
}

bool ask_for_file(const FileQuestion& question, std::string& choice)
{
    display_init();
    if (!has_display())
        return false;
    auto mode = mode_of(question.kind);
    bool saves = question.kind == FileQuestion::SAVE;
    auto prompt = text_of(question.prompt.c_str()), title = saves && prompt.isNotEmpty() ? prompt : text_of(str_tr(mode.title));
    auto start = first_folder(question);
    if (!question.name.empty())
        start = start.getChildFile(text_of(question.name.c_str()));
    WantedFiles filter(question.types);
    juce::FileBrowserComponent browser(mode.flags, start, &filter, nullptr);
    if (question.kind == FileQuestion::FOLDER)
        browser.setFilenameBoxLabel(text_of(str_tr("folder:")));
    juce::File chosen;
    do {
        if (!FileDialog(title, saves ? "" : prompt, browser).showWithinScreen())
            return false;
        chosen = browser.getSelectedFile(0);
    } while (saves && !can_be_saved(chosen));
    choice = chosen.getFullPathName().toStdString();
    if (saves || (question.kind == FileQuestion::OPEN && is_asking()))
        await_file();
    return true;
}

}

void filechooser_init()
{
    file_hooks.ask_for_file = ask_for_file;
    system_hooks.question_is_over = [] { awaited.reset(); };
}
