#pragma once

void loadbang_initclass();
