// Short texts about what the user points at. Those that never change stand in the file "kivclues.json" of the folder
// "interfaces", by category and name; the text that is shown now is kept for whoever shows it.
#pragma once

#include <kiv/path.h>

#include <string>
#include <utility>

struct Clue {
    std::string headline;
    std::string text;
    bool is_annotation = false;      // written by the author of a patcher
};

void clues_init();
int32_t clues_readfile(t_pathid folder);

// They leave headline and text as they are, and answer false, when there is no such clue.
bool jclue_lookup(const char* category, const char* name, const char** headline, const char** text);
void jclue_settext(const char* headline, int32_t annotation, const char* text);      // below 0: as before
void jclue_settextbyname(const char* name, const char* category);

const Clue& current_clue();

// For a component that explains itself while the pointer is on it. The clue goes with it, also when it disappears under the pointer.
class PointerClue {
public:
    PointerClue() = default;
    ~PointerClue() { hide(); }
    PointerClue(const PointerClue&) = delete;
    PointerClue& operator=(const PointerClue&) = delete;

    template<class Show> void show(Show show)
    {
        m_is_shown = true;
        show();
    }
    void hide()
    {
        if (std::exchange(m_is_shown, false))
            jclue_settext("", -1, "");
    }

private:
    bool m_is_shown = false;
};

// Called when the clue changes. The clue object sets this; everybody else attaches to that object (jclue_get).
inline void (*clue_changed)(const Clue& clue) = [](const Clue&) {};
