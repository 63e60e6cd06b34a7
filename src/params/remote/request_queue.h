// The requests that wait for the main thread. The queue belongs to the process, not to a server: a request may free the
// server while the main thread is walking the queue or waiting on it.
#pragma once

struct t_kivservercontext;

void open_request_queue();
void close_request_queue();      // waiting requests, and those that come later, are done without having run

void queue_request(t_kivservercontext* request);      // from any thread

// Runs the waiting requests on the main thread. From a read, those with REMOTE_FLAG_NOT_WHILE_WAITING stay in the queue.
void kivserver_serviceconnections(bool is_from_read);

// The main thread runs requests as they come, until another thread passes the same flag to the second function.
void serve_while_waiting(const bool& is_done);
void end_serving_while_waiting(bool& is_done);
