// What is being typed into a box that has no text field: it is entered with Return or Tab, and dropped with Escape. Shortcuts and
// function keys go on to whoever they are for. After a click the box is typed into, also when the pointer has slipped.
#pragma once

#include <kiv/charset.h>
#include <kiv/memory.h>
#include <kiv/screen.h>
#include <kiv/systime.h>

#include <cmath>
#include <string>
#include <utility>

class TypedText {
public:
    enum Result { PASSED_ON, TAKEN, ENTERED };

    // The old text is shown as selected: the first character takes its place.
    void begin(std::string old_text = {})
    {
        m_text = std::move(old_text);
        m_is_open = m_is_untouched = true;
    }
    bool close() { return std::exchange(m_is_open, false) && !m_is_untouched; }      // whether there is something to enter

    bool is_open() const { return m_is_open; }
    bool is_untouched() const { return m_is_untouched; }
    const std::string& text() const { return m_text; }

    void press()
    {
        m_way = 0;
        m_has_moved = false;
        m_is_click = true;
        m_pressed_at = systime_ms();
    }
    bool is_click() const { return m_is_click; }
    // The way that the box's value follows, also when the press ends. While something is typed a slip changes nothing; a real drag drops the
    // text, and counts whole.
    double drag(double way)
    {
        m_way += way;
        m_has_moved |= way != 0;
        m_is_click = m_is_click && (!m_has_moved || is_slip());
        if (!m_is_open)
            return way;
        m_is_open = m_is_click;
        return m_is_open ? 0 : m_way;
    }

    static bool is_shortcut(int32_t modifiers) { return modifiers & (MODIFIER_COMMAND | MODIFIER_ALT); }

    Result take(int32_t modifiers, int32_t character)
    {
        enum { NONE = 0, BACKSPACE = 8, TAB = 9, RETURN = 13, FUNCTION_KEY = 16, ESCAPE = 27, DELETE = 127 };
        if (!m_is_open || is_shortcut(modifiers) || character == FUNCTION_KEY || character == NONE)
            return PASSED_ON;
        if (character == RETURN || character == TAB)
            return ENTERED;
        if (character == ESCAPE)
            m_is_open = false;
        else if (character == BACKSPACE)
            remove_last();
        else if (character >= ' ' && character != DELETE && character <= 0xffff)
            add(uint16_t(character));
        return TAKEN;
    }

private:
    // A pointer that has moved longer or further has moved on purpose. What was typed already is not given up for so little.
    bool is_slip() const
    {
        bool has_text = m_is_open && !m_is_untouched;
        return std::abs(m_way) <= 3 && (has_text || systime_ms() - m_pressed_at < 300);
    }

    void add(uint16_t character)
    {
        if (std::exchange(m_is_untouched, false))
            m_text.clear();
        char* bytes = charset_unicodetoutf8(&character, 1, nullptr);
        m_text.append(bytes ? bytes : "");
        sysmem_freeptr(bytes);
    }

    void remove_last()
    {
        m_is_untouched = false;
        while (!m_text.empty()) {
            bool is_within_character = (uint8_t(m_text.back()) & 0xc0) == 0x80;
            m_text.pop_back();
            if (!is_within_character)
                return;
        }
    }

    std::string m_text;
    double m_way = 0;      // that the last press has gone down, in pixels
    uint32_t m_pressed_at = 0;
    bool m_has_moved = false;
    bool m_is_click = true;
    bool m_is_open = false;
    bool m_is_untouched = false;
};
