// What a sketch's messages cost beside the same OpenGL calls on a context that is held.
#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "graphics/sketch/gl_context.h"
#include "support/sketches.h"

namespace {

constexpr int lines = 10000, spheres = 20, slices = 40;
constexpr int bitmap_side = 1024;      // of a sketch of 512 by 512

template<class... Values> void send(void* sketch, t_symbol* message, Values... values)
{
    auto atoms = atoms_of(values...);
    object_method_typed(sketch, message, int32_t(atoms.size()), atoms.data(), nullptr);
}

// A walk of short steps over the canvas.
float line_x(int i) { return float(i % 200 < 100 ? i % 100 : 100 - i % 100) / 50 - 1; }
float line_y(int i) { return float(i) / lines * 2 - 1; }

float sphere_x(int i) { return float(i % 5) * 0.4f - 0.8f; }
float sphere_y(int i) { return float(i / 5) * 0.4f - 0.6f; }

void draw_lines(benchmark::State& state)
{
    start_core();
    Driven sketch("sketch", "512 512");
    auto* lineto = gensym("lineto");
    for (auto _ : state) {
        for (int i = 0; i < lines; i++)
            send(sketch, lineto, line_x(i), line_y(i));
        sketch.send("glfinish");
    }
}
BENCHMARK(draw_lines)->Name("sketch/lines")->MeasureProcessCPUTime();

void draw_lines_directly(benchmark::State& state)
{
    start_core();
    Driven sketch("sketch", "512 512");
    sketch.send("setcontext");
    for (auto _ : state) {
        for (int i = 0; i < lines; i++) {
            glBegin(GL_LINES);
            glVertex3f(line_x((i + lines - 1) % lines), line_y((i + lines - 1) % lines), 0);
            glVertex3f(line_x(i), line_y(i), 0);
            glEnd();
        }
        glFinish();
    }
}
BENCHMARK(draw_lines_directly)->Name("sketch/lines-directly")->MeasureProcessCPUTime();

void draw_frame(benchmark::State& state)
{
    start_core();
    Driven sketch("sketch", "512 512");
    sketch.send("glcolor 1 0 0, default3d");
    auto *moveto = gensym("moveto"), *sphere = gensym("sphere");
    for (auto _ : state) {
        sketch.send("glclear");
        for (int i = 0; i < spheres; i++) {
            send(sketch, moveto, sphere_x(i), sphere_y(i));
            send(sketch, sphere, 0.2f);
        }
        benchmark::DoNotOptimize(object_method(sketch, gensym("getoffscreen")));
    }
}
BENCHMARK(draw_frame)->Name("sketch/frame")->MeasureProcessCPUTime();

void draw_sphere_directly(float radius)
{
    float sines[2 * slices + 1], cosines[2 * slices + 1];      // of a whole turn
    for (int i = 0; i <= 2 * slices; i++) {
        sines[i] = std::sin(std::numbers::pi_v<float> * float(i) / slices);
        cosines[i] = std::cos(std::numbers::pi_v<float> * float(i) / slices);
    }
    for (int stack = 0; stack < slices; stack++) {
        glBegin(GL_QUAD_STRIP);
        for (int i = 0; i <= slices; i++)
            for (int k : { stack, stack + 1 }) {
                float x = sines[k] * cosines[2 * i], y = sines[k] * sines[2 * i], z = cosines[k];
                glNormal3f(x, y, z);
                glTexCoord2f(float(i) / slices, float(k) / slices);
                glVertex3f(radius * x, radius * y, radius * z);
            }
        glEnd();
    }
}

void draw_frame_directly(benchmark::State& state)
{
    start_core();
    Driven sketch("sketch", "512 512");
    sketch.send("glcolor 1 0 0, default3d, setcontext");
    std::vector<uint32_t> pixels(bitmap_side * bitmap_side);
    for (auto _ : state) {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        for (int i = 0; i < spheres; i++) {
            glPushMatrix();
            glTranslatef(sphere_x(i), sphere_y(i), 0);
            draw_sphere_directly(0.2f);
            glPopMatrix();
        }
        glReadPixels(0, 0, bitmap_side, bitmap_side, GL_BGRA, GL_UNSIGNED_BYTE, pixels.data());
    }
}
BENCHMARK(draw_frame_directly)->Name("sketch/frame-directly")->MeasureProcessCPUTime();

// OpenGL and text in turn: the size of the canvas should matter little.
void draw_labels(benchmark::State& state)
{
    start_core();
    auto side = std::to_string(state.range());
    Driven sketch("sketch", side + " " + side);
    auto *moveto = gensym("moveto"), *line = gensym("line"), *text = gensym("text"), *label = gensym("label");
    for (auto _ : state)
        for (int i = 0; i < 100; i++) {
            send(sketch, moveto, float(i % 10) * 0.17f - 0.9f, float(i / 10) * 0.18f - 0.9f);
            send(sketch, line, 0.02f, 0.02f);
            send(sketch, text, label);
        }
}
BENCHMARK(draw_labels)->Name("sketch/labels")->Arg(128)->Arg(1024)->MeasureProcessCPUTime();

}
