// One line of text that is being typed: the text, in UTF-8, and a selection that ends at the caret. Both are offsets between
// two characters.
#pragma once

#include <kiv/memory.h>
#include <kiv/object.h>
#include <kiv/screen.h>

#include <algorithm>
#include <string>
#include <utility>

struct TextLine {
    std::string text;
    size_t caret = 0, anchor = 0;

    size_t before(size_t place) const
    {
        while (place > 0 && is_within_character(--place)) { }
        return place;
    }
    size_t after(size_t place) const
    {
        while (place < text.size() && is_within_character(++place)) { }
        return place;
    }

    void select(size_t from, size_t to)
    {
        anchor = from;
        caret = to;
    }
    void select_all() { select(0, text.size()); }
    std::string selected() const
    {
        return text.substr(std::min(caret, anchor), std::max(caret, anchor) - std::min(caret, anchor));
    }

    void insert(const std::string& words)
    {
        auto place = std::min(caret, anchor);
        text.replace(place, selected().size(), words);
        select(place + words.size(), place + words.size());
    }

    // Handles one key and answers whether it meant anything; the text may be the same after it.
    bool type(int32_t key, int32_t modifiers, int32_t character)
    {
        auto go = [&](size_t place) { select(modifiers & MODIFIER_SHIFT ? anchor : place, place); };
        auto remove = [&](size_t other_end) {
            if (caret == anchor)
                anchor = other_end;
            insert("");
        };
        bool is_command = (modifiers & MODIFIER_COMMAND) && !(modifiers & MODIFIER_ALT);
        switch (key) {
        case KEY_LEFT: go(before(caret)); return true;
        case KEY_RIGHT: go(after(caret)); return true;
        case KEY_HOME: go(0); return true;
        case KEY_END: go(text.size()); return true;
        case KEY_BACKSPACE: remove(before(caret)); return true;
        case KEY_DELETE: remove(after(caret)); return true;
        }
        if (is_command)
            return act(key);
        if (character < ' ' || character == 127)
            return false;
        insert(utf8_of(uint32_t(character)));
        return true;
    }

private:
    bool is_within_character(size_t place) const { return place < text.size() && (uint8_t(text[place]) & 0xc0) == 0x80; }

    bool act(int32_t letter)
    {
        switch (letter) {
        case 'a': select_all(); return true;
        case 'c': copy(); return true;
        case 'x':
            copy();
            insert("");
            return true;
        case 'v': insert(pasted()); return true;
        }
        return false;
    }

    enum { CLIPBOARD_TEXT = 1 };

    void copy() const
    {
        auto* clipboard = caret == anchor ? nullptr : object_new(sym::nobox, sym::clipboard);
        if (!clipboard)
            return;
        auto words = selected();
        object_method(clipboard, sym::setdata, int32_t(words.size()), CLIPBOARD_TEXT, words.c_str());
        object_free(clipboard);
    }
    static std::string pasted()
    {
        auto* clipboard = object_new(sym::nobox, sym::clipboard);
        if (!clipboard)
            return {};
        auto handle = sysmem_newhandle(0);
        std::string words;
        if (object_method(clipboard, sym::getdata, handle, CLIPBOARD_TEXT) == 0)
            words.assign(handle->data ? handle->data : "", sysmem_handlesize(handle));
        sysmem_freehandle(handle);
        object_free(clipboard);
        return words.substr(0, words.find_first_of(std::string("\r\n\0", 3)));
    }

    static std::string utf8_of(uint32_t character)
    {
        if (character < 0x80)
            return { char(character) };
        std::string bytes;
        int following = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
        bytes += char((0xff00 >> (following + 1)) | (character >> (6 * following)));
        while (following-- > 0)
            bytes += char(0x80 | ((character >> (6 * following)) & 0x3f));
        return bytes;
    }
};
