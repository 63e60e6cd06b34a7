#pragma once

void textfield_initclass();
