// The window of a project: the patcher "kivproject.kivpat" with a project view, and below that the details pane. It is made when the
// user asks for it, and keeps the project alive while it is open.
#pragma once

#include "docs/projects/project.h"

void project_showwindow(t_project* x);          // an open one comes to the front
void project_closewindow(t_project* x);         // the project stays, used or not
void project_takewindowrect(t_project* x);      // into view_rect, when the window is open
void project_layoutwindow(t_project* x);
void project_toggledetails(t_project* x);

// Shows an item in the details pane, or without one a plain text.
void project_showdetails(t_project* x, t_projectitem* item, const char* text = nullptr);

// For the project's notifications: true when the sender was the window or its view.
bool project_notifywindow(t_project* x, t_symbol* message, t_object* sender, void* data);
