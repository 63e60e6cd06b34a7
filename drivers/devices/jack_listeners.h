// JACK's library gives each client a thread that listens to the server, and cancels it when the client closes, wherever it is. While that
// thread takes in that another program has come or gone, it holds a lock. Cancelled just then, it would leave the lock behind, and the
// program could neither close this client nor ever open another. So a client closes only while its listener waits for news.
#pragma once

#include <pthread.h>
#include <sys/types.h>

namespace devices {

// For jack_set_thread_creator.
int create_jack_thread(pthread_t* thread, const pthread_attr_t* attributes, void* (*function)(void*), void* argument);

// The last thread that the library has made for the caller: after a client was opened, its listener.
pid_t newest_jack_thread();
void wait_for_listener(pid_t listener);

}
