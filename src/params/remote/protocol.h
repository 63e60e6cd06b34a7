// The messages of the remote control, written to and read from any object that answers "write", "readline" and "read":
//
//     remote [flags N ][content-length N ]message SELECTOR[ ATOMS\0]\r\n[CONTENT\r\n]
//
// Peers rely on every byte of this, the zero behind the atoms too. Symbols are always quoted.
#pragma once

#include <kiv/atom.h>
#include <kiv/memory.h>

#include <span>

constexpr int32_t largest_remote_content = 256 << 20;

// 0, or -1 when a write was short. A message that the format can't carry, such as a symbol with a line end in it, gives -1
// before anything is written.
int32_t kivremote_sendmessage(int32_t flags, void* connection, t_symbol* selector, int32_t argc, const t_atom* argv,
    int32_t content_size, const char* content);

// Reads one message on the calling thread. Only the connection and the selector are required. The caller frees the atoms
// and the content with sysmem_freeptr, whatever the result.
int32_t kivremote_readmessage_direct(
    void* connection, t_symbol** selector, int32_t* argc, t_atom** argv, int32_t* flags, int32_t* content_size, char** content);

// As kivremote_readmessage_direct, but the main thread leaves the reading to another and runs the server's requests
// meanwhile, so that two processes can call each other at the same time.
int32_t kivremote_readmessage(
    void* connection, t_symbol** selector, int32_t* argc, t_atom** argv, int32_t* flags, int32_t* content_size, char** content);

// A message that was read, and the owner of its atoms and content.
struct RemoteMessage {
    RemoteMessage() = default;
    ~RemoteMessage() { clear(); }
    RemoteMessage(const RemoteMessage&) = delete;
    RemoteMessage& operator=(const RemoteMessage&) = delete;

    int32_t read(void* connection, decltype(kivremote_readmessage) reader = kivremote_readmessage);
    void clear();
    std::span<t_atom> atoms() const { return { argv, size_t(argc) }; }

    t_symbol* selector = nullptr;
    int32_t argc = 0;
    t_atom* argv = nullptr;
    int32_t flags = 0;
    int32_t content_size = 0;
    char* content = nullptr;
};

void kivremote_clientcontext_initclass();
