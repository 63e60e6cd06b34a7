// Boxes that show things as trees: their start-up steps.
#pragma once

void dictionaryview_initclass();      // "dict.view" and "dvwindow"
void jdatatree_initclass();
void jdatatreetest_initclass();
