// The receiver of the commands in the menu "Project". It passes them on to the project of the window in front, which is the project's
// own window or that of a patcher that belongs to it. Without such a project they are disabled.
#pragma once

void projectmenu_initclass();
