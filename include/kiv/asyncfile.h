// Files that are read and written on a thread of their own, so that audio and scheduler threads never wait for the
// disk. Requests run in the order in which they came. The caller owns a request and keeps it, and its buffer, until it
// is done.
#pragma once

#include <kiv/api.h>

typedef struct t_asyncfile t_asyncfile;
typedef struct t_asyncfile_params t_asyncfile_params;
typedef void (*t_asyncfile_callback)(t_asyncfile_params* request);      // on the file thread

enum { ASYNCFILE_WAIT = 1 };      // reading or writing returns when it is done

struct t_asyncfile_params {
    t_asyncfile* file;
    int32_t operation;      // set by the call
    int32_t flags;
    int64_t count;      // bytes wanted, then bytes transferred
    int64_t transferred;
    void* buffer;
    int64_t position;                   // from the start of the file
    t_asyncfile_callback callback;      // or null
    void* user_data;
    int32_t result;      // 0, an error code, or -1 when the file is not open
    int32_t state;       // private to the system
};

KIV_BEGIN

void asyncfile_init(void) noexcept;      // asyncfile_create does it when needed

// `permission` is 1 to read, 2 or 3 to make a new file of that four-character type. `value` is kept for the caller.
// When the file can't be opened, the answer is the error code, and `file` must still be closed.
int32_t asyncfile_create(
    const char* name, int16_t path, int32_t permission, uint32_t type, t_asyncfile** file, t_word value) noexcept;
int32_t asyncfile_close(t_asyncfile* file) noexcept;      // waits for the file's requests; not 0 on a full disk

int32_t asyncfile_read(t_asyncfile_params* request) noexcept;      // -1 when 4096 requests are waiting already
int32_t asyncfile_write(t_asyncfile_params* request) noexcept;
int32_t asyncfile_geteof(t_asyncfile* file, int64_t* size) noexcept;      // getting and setting the size both wait
int32_t asyncfile_seteof(t_asyncfile* file, int64_t size) noexcept;

t_asyncfile_params* asyncfile_params_new(void) noexcept;
t_asyncfile_params* asyncfile_params_default(t_asyncfile_params* request) noexcept;      // sets all fields to 0
void asyncfile_params_free(t_asyncfile_params* request) noexcept;

// A callback is the plain function itself.
t_asyncfile_callback asyncfile_callback_new(t_asyncfile_callback function) noexcept;
void asyncfile_callback_free(t_asyncfile_callback callback) noexcept;

KIV_END
