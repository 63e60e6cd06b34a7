// The files of "seq" and "follow".
#include <kiv/filedialog.h>
#include <kiv/missingfile.h>
#include <kiv/post.h>
#include <kiv/queue.h>

#include <algorithm>
#include <string>

#include "core/atoms/known_symbols.h"
#include "core/hooks.h"
#include "core/text/binbuf.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "objects/common/conversions.h"
#include "objects/common/to_text_window.h"
#include "objects/sequencing/sequencer.h"
#include "patcher/document/contents.h"

static constexpr uint32_t midi_file = kiv::file_type("Midi"), track_file = kiv::file_type("9n8n"),
                          text_file = kiv::file_type("TEXT");
static constexpr uint32_t readable[] = { track_file, midi_file, text_file };

void Sequencer::write(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty())
        defer_question(static_cast<t_object*>(this), kiv::gimme_method<&Sequencer::write_chosen>, nullptr, 0, nullptr);
    else
        m_writes.write(symbol_from(atoms[0]), sequence());
}

// ---- reading -----------------------------------------------------------------------------------------------------
void Sequencer::read(t_symbol*, kiv::Atoms atoms)
{
    if (!atoms.empty()) {
        auto* file = symbol_from(atoms[0]);
        if (read_named(file))
            return;
        object_error(this, "can't find file %s%s", file->name, kiv::hint_at_quotes(file->name));
        defer_question(static_cast<t_object*>(this), kiv::gimme_method<&Sequencer::read_chosen>, file, 0, nullptr);
        return;
    }
    read_chosen(sym::empty, {});
}

// Whoever is asked for a file in the place of a missing one may know nothing of that.
void Sequencer::read_chosen(t_symbol* missing, kiv::Atoms)
{
    if (missing != sym::empty)
        saveas_promptset((missing->name + std::string(" was not found. Choose another file, or cancel.")).c_str());
    char name[name_size] = "";
    t_pathid path = 0;
    uint32_t type = 0;
    if (open_dialog(name, &path, &type, readable, std::size(readable)) == 0)
        read_found(name, path, type);
}

static bool find_file(t_symbol* file, char* name, t_pathid& path, uint32_t& type)
{
    return put_name(name, file->name) && kiv::locate_file(name, &path, &type, readable) == 0;
}

bool Sequencer::read_named(t_symbol* file)
{
    char name[name_size];
    t_pathid path;
    uint32_t type;
    if (!find_file(file, name, path, type))
        return false;
    read_found(name, path, type);
    return true;
}

bool Sequencer::begin_with(t_symbol* file)
{
    char name[name_size];
    t_pathid path;
    uint32_t type;
    if (begins_with_file(this, file, find_file(file, name, path, type) ? std::to_string(path) + ' ' + name : ""))
        return read_named(file);
    m_file_name = gensym(std::string(last_component(file->name)).c_str());
    return true;
}

bool Sequencer::read_found(const char* name, t_pathid path, uint32_t type)
{
    if (std::ranges::find(readable, type) == std::end(readable)) {
        object_error(this, "%s: not a MIDI file", name);
        return false;
    }
    MidiSequence sequence;
    bool is_read = type == text_file ? read_text(sequence, name, path) : read_midi(sequence, name, path, type == midi_file);
    if (!is_read)
        return false;
    stop();
    set_sequence(std::move(sequence));
    m_file_name = gensym(name);
    return true;
}

bool Sequencer::read_midi(MidiSequence& sequence, const char* name, t_pathid path, bool has_header)
{
    std::string bytes;
    if (::read_file(name, path, bytes) != 0) {
        object_error(this, "%s: can't open", name);
        return false;
    }
    auto result = sequence.read_file(bytes, has_header);
    switch (result) {
    case MidiSequence::FileResult::READ:
    case MidiSequence::FileResult::BROKEN_OFF: break;
    case MidiSequence::FileResult::NO_MIDI_FILE: object_error(this, "%s: bad midi file", name); return false;
    case MidiSequence::FileResult::BAD_HEADER: hooks.alert((name + std::string(": bad midi file")).c_str()); return false;
    case MidiSequence::FileResult::MANY_TRACKS:
        hooks.alert((name + std::string(": sorry, I take single-track files only")).c_str());
        return false;
    }
    object_post(this, "reading: %s", name);
    if (result == MidiSequence::FileResult::BROKEN_OFF)
        object_warn(this, "%s: bad MIDI file (truncated)", name);
    return true;
}

bool Sequencer::read_text(MidiSequence& sequence, const char* name, t_pathid path)
{
    object_post(this, "reading %s", name);
    std::string bytes;
    auto* text = binbuf_new();
    bool is_read = ::read_file(name, path, bytes) == 0 && binbuf_read_text(text, bytes, true);
    if (!is_read)
        error("%s: read failed", name);
    else if (!sequence.read_text(text->atoms))
        hooks.alert("bad MIDI file (truncated)");
    object_free(text);
    return is_read;
}

// ---- writing -----------------------------------------------------------------------------------------------------
void Sequencer::write_chosen(t_symbol*, kiv::Atoms)
{
    char name[name_size] = "Untitled.mid";
    if (m_file_name)
        put_name(name, m_file_name->name);
    t_pathid path = 0;
    uint32_t type = midi_file;
    constexpr uint32_t types[] = { midi_file, text_file };
    saveas_promptset("Save As .mid or .txt");
    if (saveasdialog_extended(name, &path, &type, types, 2) == 0)
        write_to(name, path, type, sequence());
}

int32_t Sequencer::write_named(t_symbol* file, const MidiSequence& sequence)
{
    char name[name_size] = "";
    put_name(name, file->name);
    auto suffix = suffix_of(name);
    bool is_text = suffix == ".txt" || suffix == ".text" || suffix == ".TXT" || suffix == ".TEXT";
    return write_to(name, 0, is_text ? text_file : midi_file, sequence);
}

int32_t Sequencer::write_to(const char* name, t_pathid path, uint32_t type, const MidiSequence& sequence)
{
    object_post(this, "writing: %s", name);
    if (type == text_file) {
        auto* text = binbuf_new();
        text->atoms = sequence.text();
        int32_t result = binbuf_write(text, name, path, false);      // posts its own errors
        object_free(text);
        return result;
    }
    int32_t result = ::write_file(name, path, sequence.file());
    if (result != 0)
        object_error(this, "%s: can't create", name);
    return result;
}

void Sequencer::dump()
{
    char name[name_size] = "";
    if (m_file_name)
        put_name(name, m_file_name->name);
    t_pathid path = 0;
    uint32_t type = 0;
    constexpr uint32_t types[] = { track_file, midi_file };
    if (open_dialog(name, &path, &type, types, 2) != 0)
        return;
    std::string bytes, text;
    if (::read_file(name, path, bytes) != 0)
        return object_error(this, "%s: can't open", name);
    for (size_t i = 0; i < bytes.size(); ++i) {
        text += std::to_string(uint8_t(bytes[i])) + ' ';
        if (i % 8 == 7)
            text += '\n';
    }
    if (auto* editor = object_new(sym::nobox, sym::jed, nullptr)) {
        object_attr_setsym(editor, sym::title, gensym((name + std::string(".txt")).c_str()));
        to_text_window::inserttext(editor, text.c_str(), sym::utf_8);
    }
}
