// Remote control: objects in another process that speaks the same protocol, and this process's own server. A URL is
// "kivremote://host:port" or the name of a pipe. Each call connects, sends one request and blocks until the response is
// there; the main thread goes on serving the peer's requests meanwhile. A result is 0, the peer's error, or -1 when the
// exchange failed. `content` goes with the request as raw bytes, unless it is null or its size is 0.
#pragma once

#include <kiv/object.h>

// A proxy for an object of the peer, used by one thread at a time. object_free frees it, and with it the peer's object when
// that was made through the proxy.
typedef struct t_remoteobject t_remoteobject;

enum { REMOTE_FLAG_NOT_WHILE_WAITING = 1 };      // the peer holds the request back while it waits for a response itself

KIV_BEGIN

// These four answer null when they fail.
t_remoteobject* remote_object_new_typed(const char* url, t_symbol* name_space, t_symbol* class_name, int32_t argc,
    const t_atom* argv, int32_t content_size, const char* content) noexcept;
t_remoteobject* remote_object_new_typed_flags(const char* url, t_symbol* name_space, t_symbol* class_name, int32_t argc,
    const t_atom* argv, int32_t flags, int32_t content_size, const char* content) noexcept;
t_remoteobject* remote_object_get(const char* url, t_symbol* name, int32_t content_size, const char* content) noexcept;
t_remoteobject* remote_object_get_flags(
    const char* url, t_symbol* name, int32_t flags, int32_t content_size, const char* content) noexcept;

// `result` may be null. An object in it is a copy of the one that the method returned, and the caller frees it.
int32_t remote_object_method_typed(t_remoteobject* x, t_symbol* selector, int32_t argc, const t_atom* argv, t_atom* result,
    int32_t content_size, const char* content) noexcept;
int32_t remote_object_method_typed_flags(t_remoteobject* x, t_symbol* selector, int32_t argc, const t_atom* argv, t_atom* result,
    int32_t flags, int32_t content_size, const char* content) noexcept;

int32_t remote_object_attr_setvalueof(
    t_remoteobject* x, t_symbol* attribute, int32_t argc, const t_atom* argv, int32_t content_size, const char* content) noexcept;
int32_t remote_object_attr_setvalueof_flags(t_remoteobject* x, t_symbol* attribute, int32_t argc, const t_atom* argv,
    int32_t flags, int32_t content_size, const char* content) noexcept;

// The caller frees the atoms with sysmem_freeptr.
int32_t remote_object_attr_getvalueof(
    t_remoteobject* x, t_symbol* attribute, int32_t* argc, t_atom** argv, int32_t content_size, const char* content) noexcept;
int32_t remote_object_attr_getvalueof_flags(t_remoteobject* x, t_symbol* attribute, int32_t* argc, t_atom** argv, int32_t flags,
    int32_t content_size, const char* content) noexcept;

// For a method that a peer has called: the content of its request, valid until the method returns. -1 outside a request.
int32_t kivserver_getcontent(int32_t* size, char** content) noexcept;

// Where the peer's server is expected, or null without a server of our own. When there is none yet and the program was
// started with "/sms" and a port or a name, this starts it.
t_symbol* kivserver_getremoteurl(void) noexcept;

KIV_END
