// The class "colorpopup": edits the colour of several boxes or cords in the colour panel, each gesture as one step of undo. It
// is made with its owner (a view), a count and the atoms of the targets, and frees itself when they are no longer meant.
#pragma once

void colorpopup_initclass();
