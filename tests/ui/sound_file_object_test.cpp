// The class "jsoundfile", driven as a plug-in drives it.
#include <gtest/gtest.h>
#include <kiv/object.h>
#include <sys/stat.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <utility>

#include "support/file_tree.h"
#include "support/folders.h"
#include "support/sound_files.h"
#include "support/support.h"

using namespace sound_files;
using kiv::file_type;

namespace {

using Floats = std::vector<float>;
using Counts = std::vector<int>;

// Each page of an Ogg file has a sum over its bytes.
void correct_sum(std::string& file, size_t page, size_t end)
{
    file.replace(page + 22, 4, 4, 0);
    uint32_t sum = 0;
    for (size_t i = page; i < end; ++i) {
        sum ^= uint32_t(uint8_t(file[i])) << 24;
        for (int bit = 0; bit < 8; ++bit)
            sum = sum << 1 ^ (sum >> 31 ? 0x04c11db7 : 0);
    }
    file.replace(page + 22, 4, little(sum, 4));
}

// The last page says how many frames there are.
std::string with_ogg_length(std::string file, uint64_t frames)
{
    auto page = file.rfind("OggS");
    file.replace(page + 6, 8, little(frames, 8));
    correct_sum(file, page, file.size());
    return file;
}

// Sounds behind each other in one file have a number each.
std::string numbered_ogg(std::string file, uint32_t number)
{
    for (size_t page = 0, end; page < file.size(); page = end) {
        end = std::min(file.find("OggS", page + 4), file.size());
        file.replace(page + 14, 4, little(number, 4));
        correct_sum(file, page, end);
    }
    return file;
}

class SoundFileObject : public testing::Test {
protected:
    SoundFileObject()
    {
        start_core();
        x = object_new(sym::nobox, gensym("jsoundfile"));
    }
    ~SoundFileObject() override { object_free(x); }

    template<class... Args> int32_t ask(const char* message, Args... args)
    {
        return int32_t(object_method(x, gensym(message), args...));
    }
    int32_t open(const char* name, int32_t channels = 0, int32_t size = 0)
    {
        return ask("open", files.path(""), name, channels, size);
    }
    Floats read(int32_t start, int32_t count, int32_t channels)
    {
        Floats samples(size_t(count * channels), 9);
        ask("readfloats", samples.data(), start, count, channels);
        return samples;
    }
    // The first of two channels, as 16-bit values.
    Counts play(size_t count)
    {
        std::vector<double> first(count, 9), second(count, 9);
        double* outputs[] = { first.data(), second.data() };
        ask("playsamples", 2, count, outputs);
        Counts counts;
        for (double sample : first)
            counts.push_back(int(std::lround(sample * 32768)));
        return counts;
    }
    void set_speed(double speed) { ask("speed", &speed); }

    FileTree files;
    void* x;
};

TEST_F(SoundFileObject, ReadsFramesAndWhatTheHeaderSays)
{
    files.write("a.wav", wave(little(0x2000, 2) + little(0x4000, 2), 2, 16, 1, 22050));
    ASSERT_EQ(open("a.wav"), 0);
    EXPECT_EQ((Counts { ask("getsr"), ask("getchannelcount"), ask("getlength") }), (Counts { 22050, 2, 1 }));
    EXPECT_EQ(read(0, 2, 2), (Floats { 0.25, 0.5, 0, 0 }));
    EXPECT_EQ(read(-1, 2, 1), (Floats { 0, 0.375 }));

    files.write("a.aif", aiff(counting(10, 1, big), 16, aiff_loop(2, 8)));
    ASSERT_EQ(open("a.aif"), 0);
    EXPECT_EQ(
        (Counts { ask("getbasepitch"), ask("getdetune"), ask("gethighvelocity"), ask("getgain"), ask("getsustainloopend") }),
        (Counts { 60, 253, 126, -6, 9 }));

    mkfifo((files.name + "/pipe.wav").c_str(), 0600);
    EXPECT_EQ(open("pipe.wav"), -1);
    EXPECT_EQ(ask("open", 0, (files.name + "/pipe.wav").c_str(), 0, 0), -1);

    files.write("a.bin", little(0x40000000, 4) + little(0x80000000, 4) + "..");
    EXPECT_EQ(open("a.bin"), -1);
    EXPECT_EQ(ask("getsr"), 0);
    ASSERT_EQ(ask("open", 0, (files.name + "/a.bin").c_str(), 0, 0), 0);
    EXPECT_EQ(uint32_t(ask("getformat")), file_type("DATA"));
    EXPECT_EQ(read(0, 3, 1), (Floats { 0.5, -1, 0 }));
}

// Each of these headers made a reader divide by zero, overflow a division, read on for ever, or fill the memory.
TEST_F(SoundFileObject, RefusesFramesThatNoReaderCanGoThrough)
{
    auto changed = [](std::string file, size_t place, const std::string& bytes) {
        return file.replace(place, bytes.size(), bytes);
    };
    auto plain_aiff = aiff(std::string(64, 'x'), 16), plain_wave = wave(std::string(64, 'x'));
    constexpr size_t aiff_bits = 26, aiff_data_size = 42, wave_rate = 24, wave_bits = 34;
    const std::pair<const char*, std::string> cases[] = {
        { "no bits.aif", changed(plain_aiff, aiff_bits, big(0, 2)) },
        { "four bits.aif", changed(plain_aiff, aiff_bits, big(4, 2)) },
        { "large frames.aif", changed(changed(plain_aiff, aiff_bits, big(0x8000, 2)), aiff_data_size, big(0xffffffff, 4)) },
        { "rate.wav", changed(changed(plain_wave, wave_rate, little(0x80000000ffffffff, 8)), wave_bits, little(0xffff, 2)) },
        { "cues.wav", std::string(plain_wave).insert(12, "cue " + little(0x7ffffff07fffffff, 8)) },
    };
    for (auto& [name, bytes] : cases) {
        files.write(name, bytes);
        EXPECT_EQ(open(name), -1) << name;
        if (ask("open", 0, (files.name + '/' + name).c_str(), 0, 0) == 0) {      // by what is in it, not by its name
            EXPECT_EQ(uint32_t(ask("getformat")), file_type("DATA")) << name;
        }
    }
}

// What a file says about itself would keep JUCE's readers busy for minutes.
TEST_F(SoundFileObject, TakesNoLongerThanAFileIsWorth)
{
    std::string comments;
    for (int i = 0; i < 3000; ++i)
        comments += aiff_chunk(i % 3 == 0 ? "MARK" : i % 3 == 1 ? "cate" : "COMT", "");
    files.write("a.aif", aiff(counting(10, 1, big), 16, comments + aiff_loop(2, 8)));
    ASSERT_EQ(open("a.aif"), 0);
    EXPECT_EQ(ask("getbasepitch"), 60);
    EXPECT_EQ(ask("getlength"), 10);

    auto labels = "LIST" + little(INT32_MAX - 1, 4) + "adtl";
    files.write("a.wav", wave(counting(10)) + labels);
    ASSERT_EQ(open("a.wav"), 0);
    EXPECT_EQ(ask("getlength"), 10);
}

// The decoder would make room for them on the stack.
TEST_F(SoundFileObject, RefusesAVorbisHeaderOfFourMillionCodes)
{
    auto name = in_source_folder("tests/data/four_million_codes.ogg");
    ASSERT_TRUE(std::filesystem::exists(name));
    EXPECT_TRUE(ask("open", 0, name.c_str(), 0, 0) != 0 || uint32_t(ask("getformat")) == file_type("DATA"));
}

// The decoder looks for the beginning of each.
TEST_F(SoundFileObject, GivesUpAFileOfVeryManySounds)
{
    const float sample = 0.5;
    ask("sr", 44100.0);
    open("a.ogg");
    ask("format", file_type("OggS"));
    ASSERT_EQ(ask("writefloats", &sample, 1, 1, 32), 0);
    auto bytes = files.read("a.ogg");
    for (uint32_t count : { 3, 50, 1000 }) {
        std::string many;
        for (uint32_t i = 0; i < count; ++i)
            many += numbered_ogg(bytes, i);
        files.write("many.ogg", many);
        EXPECT_EQ(open("many.ogg"), count < 1000 ? 0 : -1);
    }
}

TEST_F(SoundFileObject, OpensAFileWhoseNameIsNoUtf8)
{
    for (const char* name : { "\xe0 la carte.wav", "caf\xe9.wav", "kick \xf0.wav" }) {
        files.write(name, wave(counting(10)));
        EXPECT_EQ(open(name), 0) << name;
        EXPECT_EQ(ask("getlength"), 10);
    }
}

// The frames that it has are read, and few of those that it only claims to have.
TEST_F(SoundFileObject, EndsWhereNothingCanBeDecoded)
{
    constexpr int frames = 3000000, silence = frames - 5000, claimed = 500000000, block = 65536;
    Floats samples(frames);
    for (int i = silence; i < frames; ++i)
        samples[size_t(i)] = float(i % 1000) / 1000;
    ask("sr", 44100.0);
    for (std::string name : { "a.flac", "a.ogg" }) {
        bool is_flac = name == "a.flac";
        open(name.c_str());
        ask("format", is_flac ? file_type("FLAC") : file_type("OggS"));
        ASSERT_EQ(ask("writefloats", samples.data(), frames, 1, is_flac ? 24 : 32), 0);
        auto bytes = files.read(name);
        files.write(name, is_flac ? bytes.replace(22, 4, big(claimed, 4)) : with_ogg_length(bytes, claimed));
        ASSERT_EQ(open(name.c_str()), 0);
        EXPECT_EQ(ask("getlength"), claimed);
        int32_t done = 0;
        float highest = 0;
        for (; done < ask("getlength"); done += block)
            highest = std::max(highest, std::ranges::max(read(done, block, 1)));
        EXPECT_NEAR(highest, 1, 0.2) << name;      // behind a long silence
        EXPECT_LT(ask("getlength"), 10 * frames) << name;
    }
}

// Noise, so that all of the file counts.
TEST_F(SoundFileObject, LosesOnlyWhatIsDamaged)
{
    constexpr int frames = 2000000, block = 4096;
    Floats samples(frames);
    uint32_t random = 1;
    for (auto& sample : samples)
        sample = float(int32_t(random = random * 1664525 + 1013904223)) * 0x1p-32f;
    ask("sr", 44100.0);
    for (std::string name : { "a.flac", "a.ogg" }) {
        open(name.c_str());
        ask("format", name == "a.flac" ? file_type("FLAC") : file_type("OggS"));
        ASSERT_EQ(ask("writefloats", samples.data(), frames, 1, name == "a.flac" ? 24 : 32), 0);
        auto bytes = files.read(name);
        for (size_t place = 100000; place < bytes.size(); place += bytes.size() / 20)
            bytes.replace(place, 100, 100, 'x');
        files.write(name, bytes);
        ASSERT_EQ(open(name.c_str()), 0);
        int silent = 0;
        for (int32_t done = 0; done < frames; done += block)
            silent += std::ranges::max(read(done, block, 1)) == 0;
        EXPECT_LT(silent, frames / block / 10) << name;
        EXPECT_EQ(ask("getlength"), frames) << name;
    }
}

TEST_F(SoundFileObject, WritesClippedIntegersOrFloatsAndKeepsTheOldFileOnFailure)
{
    const Floats samples { 0.5, -0.25, 2, -2 };
    const struct {
        const char* name;
        uint32_t format;
        int32_t bits;
        float highest;
    } cases[] = { { "a.flac", file_type("FLAC"), 0, 1 }, { "a.aif", file_type("AIFF"), 16, 1 },
        { "a.wav", file_type("WAVE"), 32, 2 } };
    EXPECT_EQ(ask("writefloats", samples.data(), 2, 2, 0), -1);
    ask("sr", 48000.0);
    for (auto& c : cases) {
        open(c.name);
        ask("format", c.format);
        ASSERT_EQ(ask("writefloats", samples.data(), 2, 2, c.bits), 0);
        ASSERT_EQ(open(c.name), 0);
        EXPECT_EQ(ask("getsr"), 48000);
        Floats wanted { 0.5, -0.25, c.highest, -c.highest }, got = read(0, 2, 2);
        for (size_t i = 0; i < wanted.size(); ++i)
            EXPECT_NEAR(got[i], wanted[i], 1e-4) << c.name;
    }
    auto before = files.read("a.wav");
    EXPECT_EQ(ask("writefloats", samples.data(), 2, 2, 13), -1);
    ask("format", file_type("DATA"));
    EXPECT_EQ(ask("writefloats", samples.data(), 2, 2, 16), -1);
    EXPECT_EQ(posted(), std::vector<std::string> { "jsoundfile_writefloats: bogus format specified" });
    EXPECT_EQ(files.read("a.wav"), before);
}

TEST_F(SoundFileObject, PlaysBothWaysWithoutGapsAndReportsItsEndOnce)
{
    constexpr int length = 60000;
    files.write("a.wav", wave(counting(length, 3), 3));
    ASSERT_EQ(open("a.wav", 3, 4096), 0);      // more channels than the caller has
    int ends = 0;
    ask(
        "setcallback", &ends, +[](void* count) { ++*static_cast<int*>(count); });
    auto counts = [](int first, int step, int count) {
        Counts values;
        for (int i = 0; i < count; ++i)
            values.push_back(count_at((first + i * step + length) % length));
        return values;
    };
    ask("start");
    EXPECT_EQ(play(length), counts(0, 1, length));
    EXPECT_EQ(play(64), Counts(64));
    EXPECT_EQ(ends, 1);

    ask("loop", 1);
    set_speed(-1);
    ask("start");
    EXPECT_EQ(play(length + 100), counts(length - 1, -1, length + 100));
    set_speed(1);
    auto turned = play(64);
    EXPECT_EQ(turned[11] - turned[10], 1);
    ask("stop");
    EXPECT_EQ(play(64).back(), 0);
    EXPECT_EQ(ends, 1);
    ask("start");
    EXPECT_EQ(play(64), counts(0, 1, 64)) << "it goes on where it was stopped";
    ask("stop");

    ask("loop", 0);
    set_speed(-1);
    ask("resume");
    EXPECT_EQ(play(length).back(), 0);
    EXPECT_EQ(ends, 2);

    files.write("empty.wav", wave(""));
    ASSERT_EQ(open("empty.wav", 1, 512), 0);
    ask("loop", 1);
    ask("start");
    EXPECT_EQ(play(8), Counts(8));
}

}
