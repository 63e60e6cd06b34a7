#include "params/remote/remote.h"

#include <kiv/remote.h>

#include <algorithm>

#include "app/kiv/kiv_messages.h"
#include "app/lifecycle/program_info.h"
#include "core/atoms/known_symbols.h"
#include "core/text/atom_text.h"
#include "files/hooks.h"
#include "params/remote/client.h"
#include "params/remote/connection.h"
#include "params/remote/log.h"
#include "params/remote/protocol.h"
#include "params/remote/request.h"
#include "params/remote/server.h"

namespace {

void start_server(t_symbol*, kiv::Atoms atoms)
{
    if (auto* server = kivserver_new())
        kivserver_start(server, atoms.empty() ? 0 : 1, atoms.data());
}

void set_logging(int32_t flag) { is_remote_log_on = flag != 0; }

constexpr KivMessage messages[] = {
    on_main_thread<start_server>("startkivserver"),
    on_main_thread<kivserver_free>("stopkivserver"),
    for_everybody<set_logging>("debugipc"),
};

void start_from_command_line()
{
    auto& words = command_line_words();
    auto option = std::find(words.begin(), words.end(), "/sms");
    if (words.end() - option < 2)
        return;
    t_atom port_or_name;
    bool has_atom = AtomReader(option[1]).next(port_or_name);
    typedmess(sym::kiv->thing, sym::startkivserver, has_atom ? 1 : 0, &port_or_name);
}

}

t_symbol* kivserver_getremoteurl() noexcept
{
    if (!kivserver_remoteurl())
        start_from_command_line();
    return kivserver_remoteurl();
}

void kivremote_initclasses()
{
    tcpconnection_initclass();
    namedpipeconnection_initclass();
    kivremote_clientcontext_initclass();
    kivserver_initclass();
    kivservercontext_initclass();
    served_objects_initclasses();
    remoteobject_initclass();
    kiv_addmessages(messages);
}

void kivremote_watchsearchpath()
{
    file_hooks.search_path_changed = [] { kivserver_getremoteurl(); };
}
