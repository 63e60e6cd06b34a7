// Pictures as their files hold them, before anything draws with them.
#pragma once

#include <juce_graphics/juce_graphics.h>

#include <optional>
#include <span>

struct Picture {
    juce::Image image;            // RGB, or ARGB whose colours are not multiplied by alpha; none when the file can't be read
    bool is_complete = true;      // false when the file was cut or damaged, and only a part of the image was filled
};

bool begins_with(std::span<const uint8_t> bytes, std::string_view signature);

// Nothing when the bytes begin like neither of the two.
std::optional<Picture> read_png_or_jpeg(std::span<const uint8_t> bytes);

// The name of the gdk-pixbuf loader for a GIF, BMP, TIFF or TGA file; null for any other.
const char* pixbuf_type_of(std::span<const uint8_t> bytes);

// Whether gdk-pixbuf is installed. The first call loads it.
bool qtimage_checkquicktime();

// Of an animation the frame at that time, or else its first or last one. gdk-pixbuf must be installed.
Picture read_with_pixbuf(std::span<const uint8_t> bytes, const char* type, double milliseconds);
