#include "app/services/about.h"

#include <kiv/attribute.h>
#include <kiv/convenience.h>
#include <kiv/dictionary.h>
#include <kiv/jpatcher.h>
#include <kiv/screen.h>
#include <kiv/translation.h>

#include "app/kiv/kiv_messages.h"
#include "app/lifecycle/identity.h"
#include "app/menus/command_table.h"
#include "app/menus/to_command_target.h"
#include "app/services/tool_patcher.h"
#include "core/atoms/known_symbols.h"

std::string sysabout_versiontext() { return std::string(str_tr("Version")) + ' ' + version_text; }

namespace {

constexpr double width = 545, height = 499;      // of the picture, which fills the window

constexpr const char* credits = "Made by the people of the KivRT project,\n"
                                "for everybody who would rather draw a program than write it.\n"
                                "Thanks to those who gave away what it stands on, among them the makers of\n"
                                "JUCE, FreeType, Fontconfig, Expat, PCRE, zlib, SQLite and ALSA.";

constexpr const char* legal_notice = "KivRT is free software: you can redistribute it and change it under the terms of\n"
                                     "the GNU General Public License, version 3 or, at your option, any later version.\n"
                                     "It comes in the hope that it will be useful, but without any warranty.";

class SysAbout : public kiv::Object {
public:
    static SysAbout* create() { return kiv::make<SysAbout>(); }

    SysAbout();
    void closed();
    void show();
    void notify(t_symbol*, t_symbol* message, void* sender, void*) { m_window.was_freed(message, sender); }

private:
    void build();
    void add_boxes();

    ToolPatcher m_window { this };
};

SysAbout* about;      // the only one, from the first "about" on

SysAbout::SysAbout()
{
    about = this;
    build();
}

void SysAbout::closed()
{
    m_window.close();
    about = nullptr;
}

void SysAbout::show()
{
    if (!m_window)
        build();
    m_window.show();
}

void SysAbout::build()
{
    t_rect display {};
    jmonitor_getdisplayrect(1, 0, &display);
    double x = display.x + display.width * 0.5 - 272, y = display.y + display.height * 0.5 - 249;
    m_window.open(make_tool_patcher({ x, y, width, height }, "About Kiv 6", sym::empty));
    object_attr_setlong(m_window, sym::noedit, 1);
    for (auto* words : { "flags nozoom", "flags nominimize", "flags nogrow", "nomenu", "exec" })
        object_method_parse(m_window, sym::window, words, nullptr);
    add_boxes();
}

// Each box lies behind the one before it, the picture behind them all.
void SysAbout::add_boxes()
{
    newobject_sprintf(m_window,
        "@kivclass comment @patching_rect 17 0 220 12 @fixwidth 1 @text \"%s (64-bit)\" "
        "@textcolor .96 .96 .96 1. @bgcolor 1. 1. 1. 0.",
        sysabout_versiontext().c_str());
    newobject_sprintf(m_window,
        "@kivclass textbutton @varname about_tb @patching_rect 255. 3. 240. 12. "
        "@text \"Copy support information to clipboard\" @bgovercolor 0. 0. 0. 0. @bgoncolor 0. 0. 0. 0. @bgoveroncolor 0. 0. 0. "
        "0. "
        "@textcolor 0.96 0.96 0.96 1. @textovercolor 1. 1. 1. 1. @textoncolor 0.196 0.81 .976 1. @bgcolor 0. 0. 0. 0. "
        "@underline 1 @border 0");
    newobject_sprintf(m_window,
        "@kivclass message @hidden 1 @varname about_mm @patching_rect 301. 239. 180. 32. "
        "@text \";kiv copysupportinfotoclipboard\"");
    for (auto [top, text] : { std::pair(294, credits), std::pair(385, legal_notice) })
        newobject_sprintf(m_window,
            "@kivclass comment @patching_position 17 %d @fixwidth 1 @text \"%s\" @fontname Arial "
            "@fontsize 11.6 @textcolor .9 .9 .9 1. @bgcolor 1. 1. 1. 0.",
            top, text);
    newobject_sprintf(m_window, "@kivclass fpic @patching_rect 0. 0. 545 499 @pic \"kiv6about.png\" @autofit 1");
    object_method_parse(m_window, sym::script, "hidden connect about_tb 0 about_mm 0", nullptr);
}

void sysabout_initclass()
{
    kiv::Class<SysAbout>("sysabout", sym::nobox)
        .raw<&SysAbout::notify>("notify")
        .on<update_own_command>(to_command_target::updatecommand);
}

void sysabout_show()
{
    if (!kiv::class_of<SysAbout>)
        sysabout_initclass();
    if (!about)
        kiv::make<SysAbout>();
    about->show();
}

void show_about(t_symbol*, kiv::Atoms) { sysabout_show(); }      // the menu adds its entry's id

constexpr KivMessage messages[] = { on_main_thread<show_about>("about") };

}

std::span<const KivMessage> about_messages() { return messages; }
