// What playing a sound file costs: one vector against a plain loop, whole renders, and folders read into a collection.
#include <benchmark/benchmark.h>

#include <fstream>
#include <mutex>

#include "support/player_stage.h"
#include "support/sound_files.h"
#include "wendle/playback.h"

using namespace sound_files;

namespace {

constexpr int32_t vector_size = 64;
constexpr int file_frames = 1024 * vector_size;      // all in memory, so that no disk is measured

void plain_loop(benchmark::State& state)
{
    auto bytes = counting(file_frames, 2);
    auto* samples = reinterpret_cast<const int16_t*>(bytes.data());
    float left[vector_size], right[vector_size];
    int frame = 0;
    for (auto _ : state) {
        for (int32_t i = 0; i < vector_size; ++i) {
            left[i] = float(samples[2 * (frame + i)]) / 32768;
            right[i] = float(samples[2 * (frame + i) + 1]) / 32768;
        }
        frame = (frame + vector_size) % file_frames;
        benchmark::DoNotOptimize(left);
        benchmark::DoNotOptimize(right);
    }
}

// A vector as the player's routine fills it, under a lock, from a looping cue.
void stereo16(benchmark::State& state, double speed)
{
    PlayerStage stage("2");
    stage.files.write("a.wav", wave(counting(file_frames, 2), 2));
    CueList cues(stage.player, int32_t(refill_factor * usual_buffer_size));
    auto sound = HeldSound::of_file(cues.open(gensym("a.wav"), false));
    sound->keep(CUEPART_START, 0, file_frames);
    sound->load_now();
    std::vector<uint8_t> ring(2 * refill_factor * usual_buffer_size);
    float left[vector_size], right[vector_size];
    Playback playback(stage.player, cues, ring.data(), int64_t(ring.size()));
    playback.channels = 2;
    playback.outputs = { left, right };
    playback.loops = true;
    playback.set_first_cue(sound);
    playback.set_speed(speed);
    playback.play(1);
    std::mutex lock;
    for (auto _ : state) {
        std::lock_guard guard(lock);
        playback.fill_vector(nullptr, nullptr, vector_size);
        benchmark::DoNotOptimize(playback.take_news());
    }
    if (playback.state() != Playback::PLAYING)
        state.SkipWithError("the cue has stopped");
    playback.close();
    cues.close();
}

// The most memory that the process has had since the last call, in KB.
double take_peak_memory()
{
    std::ifstream status("/proc/self/status");
    std::string word;
    while (status >> word && word != "VmHWM:") { }
    double peak = 0;
    status >> peak;
    std::ofstream("/proc/self/clear_refs") << "5";
    return peak;
}

// So many minutes of a stereo file that is streamed from the disk again and again.
void render_length(benchmark::State& state)
{
    PlayerStage stage("2");
    stage.files.write("a.wav", wave(counting(20 * 44100, 2), 2));
    stage.send("open a.wav, loop 1, 1");
    double seconds = 60.0 * double(state.range(0));
    take_peak_memory();
    for (auto _ : state)
        if (!stage.render_to(stage.files.name + "/rendered.wav", int64_t(seconds * 44100)))
            state.SkipWithError("the render has failed");
    state.counters["peak_KB"] = take_peak_memory();
    state.counters["seconds_of_sound"] = benchmark::Counter(seconds, benchmark::Counter::kIsIterationInvariantRate);
}

void read_folder(benchmark::State& state)
{
    start_core();
    FileTree files;
    for (int i = 0; i < state.range(0); ++i)
        files.write(std::to_string(i) + ".wav", wave(counting(100)));
    void* collection = object_new_parse(sym::nobox, gensym("cressel"), "bench.sounds");
    for (auto _ : state)
        object_method_sym(collection, gensym("readfolder"), gensym(files.name.c_str()), nullptr);
    if (object_attr_getlong(collection, gensym("count")) != state.range(0))
        state.SkipWithError("files are missing");
    object_free(collection);
}

}

BENCHMARK(plain_loop)->Name("player/plain_loop");
BENCHMARK_CAPTURE(stereo16, one, 1.0)->Name("player/stereo16/speed_1");
BENCHMARK_CAPTURE(stereo16, faster, 1.5)->Name("player/stereo16/speed_1.5");
BENCHMARK(render_length)->Name("render/length")->Arg(1)->Arg(10)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(read_folder)->Name("cressel/readfolder")->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);
