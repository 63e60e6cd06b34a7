// The object behind every text window ("jed"): between the text, the window it is in, and the owner who asked for it. The owner
// may go first, and whatever it answers may free the editor.
#pragma once

#include <kiv/box.h>
#include <kiv/geometry.h>
#include <kiv/path.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "ui/editor/text_editor_frame.h"

struct t_jwind;

struct t_jed : kiv::Object {
    static t_jed* create(void* owner, int32_t flags);
    static void set_up();
    explicit t_jed(t_object* owner);
    void closed();

    JedTextEditor& record() { return frame->record(); }
    JedCodeEditorComponent& editor() { return record().editor(); }

    void set_file(const char* name, t_pathid folder);
    void follow_file(const char* name, t_pathid folder);      // its file, or the proposed one, was moved
    t_symbol* full_name() const;                              // of its file, or empty
    t_symbol* file_to_save() const { return *filename->name ? full_name() : proposed_file; }
    void reset_text(const juce::String& text) { record().reset(text); }
    void update_syntax();      // makes the components again when it has changed
    t_symbol* current_syntax();

    int32_t saveto(const char* name, t_pathid folder, int32_t);
    void find(bool is_backwards);
    void get_error_status(char* text);
    void select_line(int32_t line);
    bool select_match(bool is_backwards);
    void vis();
    void invis();
    void close_window();      // asks first when there are changes

    t_object* owner;
    t_jwind* wind = nullptr;
    std::unique_ptr<JedFrameComponent> frame;
    t_symbol* filename = sym::empty;
    t_symbol* proposed_file = sym::empty;      // the full name that a text without a file is offered
    t_symbol* title = sym::empty;
    t_symbol* syntax = sym::empty;
    t_symbol* fontname;      // with size and face, the font last applied; the attributes of these names belong to the class
    double fontsize;
    double rect[4] = { 0, 0, 640, 480 };
    t_symbol* charset = sym::utf_8;      // of the file, to which it is written again
    t_pathid path = 0;
    char fontface = 0;
    char dirty = 0;
    char visible = 0;
    char scratch = 0;
    std::function<void(const juce::String& text)> when_saved;
    std::optional<std::string> bytes_in_file;      // as this editor read or wrote them last

private:
    void notify(t_symbol*, t_symbol* message, void* sender, void*);
    int32_t get_component(juce::Component** component)
    {
        *component = frame.get();
        return 0;
    }
    t_object* get_wind();
    int32_t get_path(t_pathid* out)
    {
        if (!out)
            return -1;
        *out = path;
        return 0;
    }
    int32_t get_default_extension(char* extension);
    void get_default_place(char* name, t_pathid* folder);
    int32_t get_default_type(uint32_t* type);
    int32_t get_types(int32_t* count, uint32_t** types);
    int32_t ok_close(const char* question, int16_t* answer);
    void close() { object_free(this); }
    int32_t update_command(t_symbol* command, int32_t* is_answered);
    int32_t set_text(const char* text, t_symbol* set);
    int32_t get_text(char** text);
    int32_t insert_text(const char* text, t_symbol* set);
    void normalize();
    void apply_font();
    void take_font_of_panel();
    void find_next() { find(false); }
    void find_while_typing() { select_match(false); }      // the next Return would replace the match in the text
    void find_previous() { find(true); }
    void hide_find_bar() { frame->setFindBarVisible(false); }
    void repaint_status() { frame->status().repaint(); }
    void scroll(int32_t begin, int32_t sum);
    void clear_errors(t_symbol*, kiv::Atoms);
    void set_error(t_symbol*, kiv::Atoms atoms);

    int32_t ask_to_replace(const char* name, t_pathid folder);

    void set_visible(kiv::Atoms atoms);
    template<bool IsWindow> std::array<double, 4> get_rect();
    template<bool IsWindow> bool set_rect(kiv::Atoms atoms);

    std::vector<t_dictionary*> m_errors;
};

std::vector<t_jed*> all_texts();      // a copy, since windows come and go

// Adds the editor's commands to its class. Each command is offered to the owner first.
void jed_addcommands(t_class* c);

// Pastes the clipboard's text. A patcher on the clipboard is packed, so it is unpacked first.
void jed_paste(JedCodeEditorComponent& editor);

// The font that new editors begin with: that of the last one, or the user's preference.
struct EditorFont {
    t_symbol* name;
    double size = 12;
};
EditorFont& editor_font();

// A text as owners get it, with a zero behind it; without a handle when there is no memory.
struct TextHandle {
    TextHandle()
        : handle(sysmem_newhandle(0))
    {
    }
    explicit TextHandle(const juce::String& text)
        : length(int32_t(text.getNumBytesAsUTF8()))
        , handle(sysmem_newhandleclear(std::max(size_t(length) + 1, size_t(16))))
    {
        if (handle)
            std::memcpy(handle->data, text.toRawUTF8(), size_t(length));
    }
    ~TextHandle() { sysmem_freehandle(handle); }
    TextHandle(const TextHandle&) = delete;
    TextHandle& operator=(const TextHandle&) = delete;

    int32_t length = 0;
    t_handle handle;
};

// ---- files ----------------------------------------------------------------------------------------------------------------

// Decodes bytes in the character set `set`; false when some of them would be lost.
bool decode_text(const std::string& bytes, t_symbol*& set, juce::String& text);
std::string encode_text(const juce::String& text, t_symbol*& set);      // in "utf-8" when the set has no place for all of it

juce::String with_line_breaks(const juce::String& text, const char* line_break);
