// The words by which a sketch's messages name OpenGL's enumerations.
#pragma once

#include <span>

#include "graphics/sketch/arguments.h"
#include "graphics/sketch/gl_context.h"

struct Keyword {
    std::string_view word;
    GLenum value;
    int32_t index = -1;      // the number that may stand for the word, if any
};

// The enumeration that an argument names, or `otherwise`.
inline GLenum choose(std::span<const Keyword> keywords, Arguments arguments, size_t at, GLenum otherwise)
{
    auto found = keywords.end();
    if (!arguments.is_number(at))
        found = std::ranges::find(keywords, arguments.word(at), &Keyword::word);
    else if (arguments.integer(at) >= 0)
        found = std::ranges::find(keywords, arguments.integer(at), &Keyword::index);
    return found != keywords.end() ? found->value : otherwise;
}

namespace keywords {

constexpr Keyword primitives[] = { { "points", GL_POINTS }, { "lines", GL_LINES }, { "line_strip", GL_LINE_STRIP },
    { "line_loop", GL_LINE_LOOP }, { "triangles", GL_TRIANGLES }, { "tri_strip", GL_TRIANGLE_STRIP },
    { "tri_grid", GL_TRIANGLE_STRIP }, { "tri_fan", GL_TRIANGLE_FAN }, { "quads", GL_QUADS }, { "quad_strip", GL_QUAD_STRIP },
    { "quad_grid", GL_QUAD_STRIP }, { "polygon", GL_POLYGON } };

// "glbegin" knows these too, "shapeprim" does not.
constexpr Keyword long_primitives[] = { { "triangle_strip", GL_TRIANGLE_STRIP }, { "triangle_fan", GL_TRIANGLE_FAN } };

constexpr Keyword buffers[] = { { "color", GL_COLOR_BUFFER_BIT }, { "depth", GL_DEPTH_BUFFER_BIT },
    { "stencil", GL_STENCIL_BUFFER_BIT }, { "accum", GL_ACCUM_BUFFER_BIT } };

constexpr Keyword faces[] = { { "back", GL_BACK, 1 }, { "front", GL_FRONT, 2 }, { "front_and_back", GL_FRONT_AND_BACK, 3 } };

constexpr Keyword materials[] = { { "ambient", GL_AMBIENT }, { "diffuse", GL_DIFFUSE }, { "specular", GL_SPECULAR },
    { "emission", GL_EMISSION }, { "shininess", GL_SHININESS }, { "ambient_and_diffuse", GL_AMBIENT_AND_DIFFUSE } };

constexpr Keyword lights[] = { { "light0", GL_LIGHT0, 0 }, { "light1", GL_LIGHT1, 1 }, { "light2", GL_LIGHT2, 2 },
    { "light3", GL_LIGHT3, 3 }, { "light4", GL_LIGHT4, 4 }, { "light5", GL_LIGHT5, 5 }, { "light6", GL_LIGHT6, 6 },
    { "light7", GL_LIGHT7, 7 } };

constexpr Keyword light_parameters[] = { { "ambient", GL_AMBIENT }, { "diffuse", GL_DIFFUSE }, { "specular", GL_SPECULAR },
    { "position", GL_POSITION }, { "spot_direction", GL_SPOT_DIRECTION }, { "spot_exponent", GL_SPOT_EXPONENT },
    { "spot_cutoff", GL_SPOT_CUTOFF }, { "constant_attenuation", GL_CONSTANT_ATTENUATION },
    { "linear_attenuation", GL_LINEAR_ATTENUATION }, { "quadratic_attenuation", GL_QUADRATIC_ATTENUATION } };

constexpr Keyword light_models[] = { { "ambient", GL_LIGHT_MODEL_AMBIENT }, { "local_viewer", GL_LIGHT_MODEL_LOCAL_VIEWER },
    { "two_side", GL_LIGHT_MODEL_TWO_SIDE } };

constexpr Keyword clip_planes[] = { { "clip_plane0", GL_CLIP_PLANE0, 0 }, { "clip_plane1", GL_CLIP_PLANE1, 1 },
    { "clip_plane2", GL_CLIP_PLANE2, 2 }, { "clip_plane3", GL_CLIP_PLANE3, 3 }, { "clip_plane4", GL_CLIP_PLANE4, 4 },
    { "clip_plane5", GL_CLIP_PLANE5, 5 } };

// Besides the lights and the clip planes.
constexpr Keyword capabilities[] = { { "fog", GL_FOG }, { "lighting", GL_LIGHTING }, { "texture", GL_TEXTURE_2D },
    { "line_stipple", GL_LINE_STIPPLE }, { "polygon_stipple", GL_POLYGON_STIPPLE }, { "cull_face", GL_CULL_FACE },
    { "alpha_test", GL_ALPHA_TEST }, { "blend", GL_BLEND }, { "index_logic_op", GL_INDEX_LOGIC_OP },
    { "color_logic_op", GL_COLOR_LOGIC_OP }, { "dither", GL_DITHER }, { "stencil_test", GL_STENCIL_TEST },
    { "depth_test", GL_DEPTH_TEST }, { "texture_gen_s", GL_TEXTURE_GEN_S }, { "texture_gen_t", GL_TEXTURE_GEN_T },
    { "texture_gen_r", GL_TEXTURE_GEN_R }, { "texture_gen_q", GL_TEXTURE_GEN_Q }, { "point_smooth", GL_POINT_SMOOTH },
    { "line_smooth", GL_LINE_SMOOTH }, { "polygon_smooth", GL_POLYGON_SMOOTH }, { "scissor_test", GL_SCISSOR_TEST },
    { "color_material", GL_COLOR_MATERIAL }, { "normalize", GL_NORMALIZE }, { "auto_normal", GL_AUTO_NORMAL },
    { "polygon_offset_point", GL_POLYGON_OFFSET_POINT }, { "polygon_offset_line", GL_POLYGON_OFFSET_LINE },
    { "polygon_offset_fill", GL_POLYGON_OFFSET_FILL } };

constexpr Keyword blend_factors[] = { { "zero", GL_ZERO, 0 }, { "one", GL_ONE, 1 }, { "dst_color", GL_DST_COLOR, 2 },
    { "src_color", GL_SRC_COLOR, 3 }, { "one_minus_dst_color", GL_ONE_MINUS_DST_COLOR, 4 },
    { "one_minus_src_color", GL_ONE_MINUS_SRC_COLOR, 5 }, { "src_alpha", GL_SRC_ALPHA, 6 },
    { "one_minus_src_alpha", GL_ONE_MINUS_SRC_ALPHA, 7 }, { "dst_alpha", GL_DST_ALPHA, 8 },
    { "one_minus_dst_alpha", GL_ONE_MINUS_DST_ALPHA, 9 }, { "src_alpha_saturate", GL_SRC_ALPHA_SATURATE, 10 } };

constexpr Keyword logic_operations[] = { { "clear", GL_CLEAR }, { "and", GL_AND }, { "and_inverse", GL_AND_REVERSE },
    { "copy", GL_COPY }, { "noop", GL_NOOP }, { "xor", GL_XOR }, { "or", GL_OR }, { "nor", GL_NOR }, { "equiv", GL_EQUIV },
    { "invert", GL_INVERT }, { "or_reverse", GL_OR_REVERSE }, { "copy_inverted", GL_COPY_INVERTED },
    { "or_inverted", GL_OR_INVERTED }, { "nand", GL_NAND }, { "set", GL_SET } };

constexpr Keyword hint_targets[] = { { "perspective_correction", GL_PERSPECTIVE_CORRECTION_HINT },
    { "point_smooth", GL_POINT_SMOOTH_HINT }, { "line_smooth", GL_LINE_SMOOTH_HINT },
    { "polygon_smooth", GL_POLYGON_SMOOTH_HINT }, { "fog", GL_FOG_HINT } };

constexpr Keyword hint_modes[] = { { "dont_care", GL_DONT_CARE }, { "fastest", GL_FASTEST }, { "nicest", GL_NICEST } };

constexpr Keyword fog_modes[] = { { "linear", GL_LINEAR }, { "exp", GL_EXP }, { "exp2", GL_EXP2 } };

constexpr Keyword matrices[] = { { "modelview", GL_MODELVIEW }, { "projection", GL_PROJECTION, 1 },
    { "texture", GL_TEXTURE, 2 } };

constexpr Keyword polygon_modes[] = { { "fill", GL_FILL }, { "line", GL_LINE, 1 }, { "point", GL_POINT, 2 } };

constexpr Keyword texture_parameters[] = { { "mag_filter", GL_TEXTURE_MAG_FILTER }, { "min_filter", GL_TEXTURE_MIN_FILTER },
    { "wrap_s", GL_TEXTURE_WRAP_S }, { "wrap_t", GL_TEXTURE_WRAP_T }, { "border_color", GL_TEXTURE_BORDER_COLOR } };

constexpr Keyword texture_values[] = { { "nearest", GL_NEAREST }, { "linear", GL_LINEAR }, { "clamp", GL_CLAMP },
    { "repeat", GL_REPEAT } };

constexpr Keyword texture_coordinates[] = { { "s", GL_S, 0 }, { "t", GL_T, 1 }, { "r", GL_R, 2 }, { "q", GL_Q, 3 } };

constexpr Keyword generation_parameters[] = { { "texture_gen_mode", GL_TEXTURE_GEN_MODE }, { "object_plane", GL_OBJECT_PLANE, 1 },
    { "eye_plane", GL_EYE_PLANE, 2 } };

constexpr Keyword generation_modes[] = { { "object_linear", GL_OBJECT_LINEAR }, { "sphere_map", GL_SPHERE_MAP, 2 },
    { "eye_linear", GL_EYE_LINEAR, 3 } };

constexpr Keyword environment_modes[] = { { "modulate", GL_MODULATE }, { "decal", GL_DECAL }, { "blend", GL_BLEND },
    { "replace", GL_REPLACE } };

}
