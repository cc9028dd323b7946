/*
 * Tests the sound system without a sound card. SoundTest plays on the silent output and checks
 * states and counts as time is stepped in frames of 0.02 seconds. HeardSoundTest puts a recorder
 * in its place and measures how strong single tones are in what was recorded, so each clip is a
 * pure tone that can be told from the others. SoundServer plays a device that goes away and comes
 * back. The remaining tests read event ids and wave files, some of them cut short. The fixtures
 * work on the shared system, which is replaced before and after each test.
 */
#include "engine/audio/openal/openal_output.h"
#include "engine/audio/sound_system.h"
#include "engine/base/log.h"
#include "engine/base/numbers.h"
#include "engine/scene/object.h"
#include "engine/scene/world.h"
#include "engine/storage/files.h"
#include "engine/storage/persistent_directory.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace engine {
namespace {

// A sine at 44100 samples a second: 0.5 seconds give 22050 samples. The tones used here fit a
// whole number of waves into their clip, 220 of them for 440 hertz in half a second, so a loop has
// no jump at its seam.
std::unique_ptr<SoundClip> MakeTone(double seconds, double hertz = 440, double loudness = 0.5) {
    std::vector<std::int16_t> samples;
    for (int i = 0; i < static_cast<int>(seconds * 44100); ++i)
        samples.push_back(
            static_cast<std::int16_t>(32767 * loudness * std::sin(2 * std::numbers::pi * hertz * i / 44100)));
    return std::make_unique<SoundClip>(SoundFormat(), std::move(samples));
}

// Also on a machine with a sound card; the library reads it once.
[[maybe_unused]] const int kWithoutCard = setenv("ALSOFT_DRIVERS", "null", 1);

class SoundTest : public testing::Test {
protected:
    // Assigning replaces the contents of the shared system in place, so the reference `sounds`
    // stays good.
    SoundTest() { SoundSystem::Shared() = SoundSystem(); }
    // This runs before the clips below are destroyed, so the sounds that play them are gone first.
    ~SoundTest() override { SoundSystem::Shared() = SoundSystem(); }

    // The returned event is the same object that the system holds, so tests can go on changing it
    // after it was added. Only the path is set here; OnAssetEnabled must come before AddBank,
    // which files the event under its id. The interval of 0 lets many starts in one moment
    // through.
    SoundEvent& Add(const std::string& path, std::vector<Ref<SoundClip>> clips) {
        auto event = std::make_shared<SoundEvent>();
        event->path = path;
        event->clips = std::move(clips);
        event->shortestInterval = 0;
        SoundBank bank;
        bank.events.push_back(event);
        bank.OnAssetEnabled();
        sounds.AddBank(bank);
        return *event;
    }
    SoundEvent& AddMusic(const std::string& path, std::vector<Ref<SoundClip>> clips) {
        SoundEvent& event = Add(path, std::move(clips));
        event.bus = "bus:/BGM";
        event.isMusic = event.isLooping = true;
        event.releaseSeconds = 1;
        return event;
    }
    // Rounded, so that a product that falls just short of a whole number doesn't lose a frame: 0.3
    // seconds are 15 frames.
    void Run(double seconds) {
        for (int frame = 0; frame < static_cast<int>(std::lround(seconds * 50)); ++frame) sounds.Update(0.02);
    }

    SoundSystem& sounds = SoundSystem::Shared();
    std::unique_ptr<SoundClip> tone = MakeTone(0.5), low = MakeTone(0.5, 220), high = MakeTone(0.5, 1760);
};

TEST_F(SoundTest, OldMusicFadesWhileNewMusicPlaysAlsoWhenTimeStandsStill) {
    AddMusic("event:/Old", {*tone});
    AddMusic("event:/New", {*low});
    World world;
    SoundSystem::ConnectTo(world);
    // The world's clock stands still from here on, yet the fade has to go on, because sound takes
    // the unscaled time.
    world.Clock().SetTimeScale(0);
    const auto run = [&](double seconds) {
        for (int frame = 0; frame < seconds * 50; ++frame) world.Step(0.02);
    };

    const SoundInstance old = sounds.Create("event:/Old"), next = sounds.Create("event:/New");
    old.Start();
    run(1);
    // The release lasts 1 second. After 0.5 the old music is still fading, and after 1.1 it is
    // over; as it was released, Update has then erased it.
    old.Stop(SoundStop::WithRelease);
    old.Release();
    next.Start();
    run(0.5);
    EXPECT_EQ(old.State(), SoundState::Stopping);
    EXPECT_EQ(next.State(), SoundState::Playing);
    // Were the fade to begin anew here, it would last past the check below.
    old.Stop(SoundStop::WithRelease);
    run(0.6);
    EXPECT_FALSE(old.IsValid());
    EXPECT_EQ(next.State(), SoundState::Playing);
    // The handle is invalid by now, and stopping it must not touch the music that plays.
    old.Stop(SoundStop::AtOnce);
    EXPECT_EQ(next.State(), SoundState::Playing);
    EXPECT_EQ(world.Clock().Time(), 0);
}

TEST_F(SoundTest, SilentSoundsLastAsLongAsTheyWouldBeHeard) {
    // At double pitch the clip of 0.5 seconds lasts 0.25. It plays for 0.2, and the second spent
    // paused doesn't count; 0.04 more make 0.24, still playing, and another 0.06 pass the end.
    Add("event:/Tone", {*tone}).pitch = {2, 2};
    const SoundInstance sound = sounds.Create("event:/Tone");
    EXPECT_EQ(sound.State(), SoundState::Stopped);
    sound.Start();
    Run(0.2);
    sound.SetPaused(true);
    Run(1);
    EXPECT_EQ(sound.State(), SoundState::Playing);
    sound.SetPaused(false);
    Run(0.04);
    EXPECT_EQ(sound.State(), SoundState::Playing);
    Run(0.06);
    EXPECT_EQ(sound.State(), SoundState::Stopped);
    // Ending alone doesn't invalidate a handle. It takes the release, which erases a stopped sound
    // at once.
    EXPECT_TRUE(sound.IsValid());
    sound.Release();
    EXPECT_FALSE(sound.IsValid());
}

TEST_F(SoundTest, WhatIsUnknownOrGoneDoesNothing) {
    // No bank was added, so this lookup goes to the game's own event folder, where the name must
    // not exist.
    const SoundInstance none = sounds.Create("event:/Nowhere");
    EXPECT_FALSE(none.IsValid());
    none.Start();
    none.SetParameter("Speed", 1);
    none.SetPaused(true);
    none.Stop(SoundStop::WithRelease);
    none.Release();
    sounds.PlayOnce(SoundEventId());
    sounds.Buses().SetVolume("bus:/Nowhere", 0);
    sounds.SetParameter("Nothing", 1);
    Run(0.1);
    EXPECT_EQ(sounds.PlayingCount(), 0);
}

TEST_F(SoundTest, PausedMusicThatIsStoppedDoesNotLinger) {
    AddMusic("event:/Music", {*tone});
    const SoundInstance music = sounds.Create("event:/Music");
    music.Start();
    music.SetPaused(true);
    // The event has a release of 1 second, but a fade can't get anywhere while its sound is
    // paused. The stop must therefore work at once, so that Release erases the sound without any
    // Update.
    music.Stop(SoundStop::WithRelease);
    music.Release();
    EXPECT_FALSE(music.IsValid());
}

TEST_F(SoundTest, ManyHitsAtOnceNeitherDropMusicNorLoopsNorPassTheLimits) {
    AddMusic("event:/Music", {*tone});
    Add("event:/Fire", {*tone}).isLooping = true;
    for (int kind = 0; kind < 12; ++kind) Add("event:/Hit" + std::to_string(kind), {*tone}).mostVoices = 4;
    Add("event:/Shot", {*tone}).shortestInterval = 0.1f;

    const SoundInstance music = sounds.Create("event:/Music"), fire = sounds.Create("event:/Fire");
    music.Start();
    fire.Start();
    for (int i = 0; i < 100; ++i) sounds.PlayOnce(SoundEventId::OfPath("event:/Hit0"));
    // Music and the loop aren't effects, so they come on top of the 4 voices that one kind of hit
    // may have.
    EXPECT_EQ(sounds.PlayingCount(), 2 + 4);
    for (int i = 0; i < 300; ++i)
        sounds.PlayOnce(SoundEventId::OfPath("event:/Hit" + std::to_string(i % 12)));
    // Twelve kinds with 4 voices each could make 48, but the limit for all effects holds them at
    // 32.
    EXPECT_EQ(sounds.PlayingCount(), 2 + 32);
    Run(0.1);
    EXPECT_EQ(music.State(), SoundState::Playing);
    EXPECT_EQ(fire.State(), SoundState::Playing);

    // Long enough for the hits of 0.5 seconds to end, so that only music and fire are left.
    Run(1);
    // Ten tries, 0.02 seconds apart, at an interval of 0.1: the first is heard and one more after
    // the interval has passed. A third would need more than the 0.2 seconds that this takes, and
    // both shots are still playing at the end.
    for (int i = 0; i < 10; ++i) {
        sounds.PlayOnce(SoundEventId::OfPath("event:/Shot"));
        Run(0.02);
    }
    EXPECT_EQ(sounds.PlayingCount(), 2 + 2);
}

TEST_F(SoundTest, AQuietNewcomerDoesNotSilenceLouderSounds) {
    for (int kind = 0; kind < 40; ++kind) Add("event:/Near" + std::to_string(kind), {*tone});
    Add("event:/Far", {*tone}).isPositional = true;
    // Thirty-two different events fill the limit for all effects, while none comes near its own
    // limit of 6.
    for (int kind = 0; kind < 32; ++kind)
        sounds.PlayOnce(SoundEventId::OfPath("event:/Near" + std::to_string(kind)));
    const SoundInstance far = sounds.Create("event:/Far");
    // At 20 of its 24 units of reach it is far quieter than the others, so it is refused. At the
    // listener's place it is as loud as they are, and a tie lets the newcomer in.
    far.SetPosition({20, 0, 0});
    far.Start();
    EXPECT_EQ(far.State(), SoundState::Stopped);
    far.SetPosition({});
    far.Start();
    EXPECT_EQ(far.State(), SoundState::Playing);
}

// A sound server that can be ended and started.
struct SoundServer {
    bool isRunning = true;
    int opened = 0;

    // Gives null while the server is down, and counts only the connections that were made. Each
    // connection plays on a silent output of its own. Once a second one is opened, the first has
    // number 1 against a count of 2 and remains lost.
    std::unique_ptr<SoundOutput> TryOpen() {
        class Connection final : public SoundOutput {
        public:
            explicit Connection(SoundServer& server) : server_(server), number_(++server.opened) {}
            std::unique_ptr<SoundVoice> Prepare(const SoundClip& clip, bool isLooping,
                                                const VoiceMix& mix) override {
                return voices_->Prepare(clip, isLooping, mix);
            }
            void Run(std::span<SoundVoice* const> voices) override { voices_->Run(voices); }
            void Pause(std::span<SoundVoice* const> voices) override { voices_->Pause(voices); }
            void Update(double seconds) override { voices_->Update(seconds); }
            // Who lost his server isn't taken back by the next one.
            bool IsLost() const override { return !server_.isRunning || number_ < server_.opened; }

        private:
            SoundServer& server_;
            int number_;
            std::unique_ptr<SoundOutput> voices_ = OpenSilent();
        };
        return isRunning ? std::make_unique<Connection>(*this) : nullptr;
    }
};

TEST_F(SoundTest, MusicAndLoopsGoOnOnceALostSoundServerIsThereAgain) {
    SoundServer server;
    sounds.SetOutput(server.TryOpen(), [&] { return server.TryOpen(); });
    AddMusic("event:/Music", {*tone});
    Add("event:/Fire", {*tone}).isLooping = true;
    Add("event:/Shot", {*tone});
    const SoundInstance music = sounds.Create("event:/Music"), fire = sounds.Create("event:/Fire");
    music.Start();
    fire.Start();
    sounds.PlayOnce(SoundEventId::OfPath("event:/Shot"));
    Run(0.1);

    // Captures the log from here on. In the 10 seconds without a server there are several
    // searches, but only the loss itself is logged, and the failed ones don't raise `opened`.
    const LogCapture log;
    server.isRunning = false;
    Run(10);
    EXPECT_EQ(sounds.PlayingCount(), 2);
    EXPECT_EQ(log.Count(LogType::Warning), 1);
    EXPECT_EQ(server.opened, 1);
    server.isRunning = true;
    // Longer than the 2 seconds between two searches, so at least one falls into it.
    Run(2.5);
    EXPECT_EQ(server.opened, 2);
    EXPECT_EQ(music.State(), SoundState::Playing);
    EXPECT_EQ(fire.State(), SoundState::Playing);
    // A search that succeeds ends the searching: no third connection may be opened.
    Run(10);
    EXPECT_EQ(server.opened, 2);
    // The output and the reopening function refer to `server`, which ends with this test, before
    // the fixture cleans up. The system has to let go of both here.
    sounds = SoundSystem();
}

TEST(SoundEventId, ReadsPathsAndDigits) {
    const SoundEventId id = SoundEventId::OfPath("event:/Interface/Click");
    EXPECT_EQ(SoundEventId::Parse(id.ToText()), id);
    EXPECT_EQ(SoundEventId::Parse("event:/Interface/Click"), id);
    // Too few digits, a letter that is no hexadecimal digit, and one digit too many all give none.
    for (const char* wrong :
         {"", "12", "0123456789abcdef0123456789abcdeg", "0123456789abcdef0123456789abcdef0"})
        EXPECT_TRUE(SoundEventId::Parse(wrong).IsNone()) << wrong;
}

TEST(WaveFile, DamagedFilesAreRefusedOrPlayedAsFarAsTheyGo) {
    const FilePath path = PersistentDirectory() / "sound_test.wav";
    // The length is passed along because the zero bytes inside would otherwise end the string
    // early.
    std::string whole(
        "RIFF\x2c\0\0\0WAVEfmt \x10\0\0\0\x01\0\x01\0\x44\xac\0\0\x88\x58\x01\0\x02\0\x10\0data\x08\0\0\0",
        44);
    whole += std::string("\x01\0\x02\0\x03\0\x04\0", 8);
    const auto read = [&](const std::string& content) {
        WriteFile(path, content);
        return SoundClip(path).Samples();
    };
    EXPECT_EQ(read(whole), (std::vector<std::int16_t>{1, 2, 3, 4}));
    // After the 44 bytes of the header, 5 are left: two whole samples, and half of a third that is
    // dropped.
    EXPECT_EQ(read(whole.substr(0, 49)), (std::vector<std::int16_t>{1, 2}));
    // These cuts fall inside the headers: before the first 12 bytes are complete, before the
    // contents of the format, and before the size of the data.
    for (const std::size_t length : {0, 11, 20, 40})
        EXPECT_THROW(read(whole.substr(0, length)), Error) << length;
    std::string noChannels = whole;
    // Byte 22 is the low byte of the channel count.
    noChannels[22] = 0;
    EXPECT_THROW(read(noChannels), Error);
    DeleteFile(path);
}

TEST(WaveFile, ALoopGoesBackToThePlaceThatTheFileNames) {
    const FilePath path = PersistentDirectory() / "loop_test.wav";
    const auto again = [&](char loopStart) {
        std::string content(
            "RIFF\x70\0\0\0WAVEfmt "
            "\x10\0\0\0\x01\0\x01\0\x44\xac\0\0\x88\x58\x01\0\x02\0\x10\0smpl\x3c\0\0\0",
            44);
        // The `smpl` chunk holds 60 bytes: the number of loops is at 28, and the start of the
        // first loop at 44.
        std::string loop(60, '\0');
        loop[28] = 1;
        loop[44] = loopStart;
        content += loop + std::string("data\x08\0\0\0\x01\0\x02\0\x03\0\x04\0", 16);
        WriteFile(path, content);
        WaveFile file(path);
        std::vector<std::int16_t> samples(4);
        EXPECT_EQ(file.Read(samples), 4u);
        // The file doesn't wrap round by itself: Read gives 0 at the end until Rewind is called,
        // which goes to the start of the loop and not of the file.
        EXPECT_EQ(file.Read(samples), 0u);
        file.Rewind();
        samples.resize(file.Read(samples));
        return samples;
    };
    EXPECT_EQ(again(0), (std::vector<std::int16_t>{1, 2, 3, 4}));
    // Counted from 0, place 2 is the third sample, so 3 and 4 are what is left after the rewind.
    EXPECT_EQ(again(2), (std::vector<std::int16_t>{3, 4}));
    // A place past the end would be silence for ever.
    EXPECT_EQ(again(4), (std::vector<std::int16_t>{1, 2, 3, 4}));
    DeleteFile(path);
}

// ---- what is really heard

class HeardSoundTest : public SoundTest {
protected:
    // No way to reopen is passed, so the system stays on the recorder.
    HeardSoundTest() { sounds.SetOutput(OpenSoundRecorder(heard)); }

    // How strong one tone is in the last 0.2 seconds on one side; a tone at full strength gives 1.
    double Level(double hertz, int side = 0) const {
        // Compares the samples with a sine and a cosine, so that it doesn't matter where in its
        // wave the tone is. The 0.2 seconds hold whole waves of each tone used here, 88 at 440
        // hertz, so the tones don't disturb each other. At least 0.2 seconds must have been
        // recorded, or the index would run off the front.
        constexpr int kFrames = kRecorderRate / 5;
        double sine = 0, cosine = 0;
        for (int i = 0; i < kFrames; ++i) {
            const double angle = 2 * std::numbers::pi * hertz * i / kRecorderRate;
            // Left and right alternate, left first: the last frame has its left sample 2 from the
            // end and its right one 1 from the end.
            const double sample =
                static_cast<double>(heard[heard.size() - static_cast<std::size_t>(2 * (kFrames - i) - side)]);
            sine += sample * std::sin(angle);
            cosine += sample * std::cos(angle);
        }
        return 2 * std::hypot(sine, cosine) / kFrames;
    }
    SoundInstance Play(const std::string& path) {
        const SoundInstance sound = sounds.Create(path);
        sound.Start();
        return sound;
    }

    std::vector<float> heard;
};

TEST_F(HeardSoundTest, AMonoClipInTheMiddleIsHeardOnEachSideAsItsFileHasIt) {
    // Music is stereo, and is passed on as it is: were effects spread more softly, it would drown them.
    SoundEvent& event = AddMusic("event:/Tone", {*tone});
    // The tone has half of full strength, so 0.25, 0.5 and 0.75 are expected, on both sides alike.
    for (const float volume : {1.0f, 0.5f, 1.5f}) {
        event.volume = volume;
        const SoundInstance sound = Play("event:/Tone");
        Run(0.3);
        for (const int side : {0, 1})
            EXPECT_NEAR(Level(440, side), 0.5 * static_cast<double>(volume), 0.01) << volume;
        // Without this the next round would measure two tones at once.
        sound.Stop(SoundStop::AtOnce);
        sound.Release();
    }
}

TEST_F(HeardSoundTest, WhileAllWaitsNothingIsHeardAndMusicGoesOnWhereItWas) {
    Add("event:/Tone", {*tone});
    Add("event:/High", {*high});
    const SoundInstance before = Play("event:/Tone");
    Run(0.3);
    sounds.SetPaused(true);
    // Started during the pause, it has to wait as well, and begins only when the pause ends.
    const SoundInstance meanwhile = Play("event:/High");
    Run(2);
    EXPECT_LT(Level(440) + Level(1760), 0.001);
    sounds.SetPaused(false);
    // The first tone has now had 0.4 of its 0.5 seconds, and 0.6 after the next run. The second
    // has had 0.3 by then and still plays.
    Run(0.1);
    EXPECT_EQ(before.State(), SoundState::Playing);
    Run(0.2);
    EXPECT_EQ(before.State(), SoundState::Stopped);
    EXPECT_GT(Level(1760), 0.2);
    EXPECT_EQ(meanwhile.State(), SoundState::Playing);
}

TEST_F(HeardSoundTest, AParameterChoosesTheLayerWithoutARestart) {
    AddMusic("event:/Level", {*low, *tone, *high}).parameters = {
        {.name = "LevelType", .drives = SoundParameter::Drives::Layer, .crossFadeSeconds = 0.4f}};
    const SoundInstance music = Play("event:/Level");
    Run(0.3);
    const double full = Level(220);
    EXPECT_GT(full, 0.2);
    EXPECT_LT(Level(440), 0.01);

    music.SetParameter("LevelType", 2);
    // Halfway through the cross-fade of 0.4 seconds, both layers must be heard. After 0.7 only the
    // chosen one is left, as strong as the first was.
    Run(0.2);
    EXPECT_GT(Level(220), 0.1);
    EXPECT_GT(Level(1760), 0.1);
    Run(0.5);
    EXPECT_LT(Level(220), 0.01);
    EXPECT_LT(Level(440), 0.01);
    EXPECT_NEAR(Level(1760), full, 0.02);
}

TEST_F(HeardSoundTest, ParametersMoveAtTheirSpeedAndBeginWhereTheyWereSet) {
    SoundEvent& event = AddMusic("event:/Wind", {*tone});
    event.parameters = {{.name = "Strength", .initial = 0, .seekSpeed = 1}};
    const SoundInstance wind = Play("event:/Wind");
    // Set before the first Update, the value is taken at once. Had it climbed from 0 at 1 per
    // second, the level would be about 0.1 here.
    wind.SetParameter("Strength", 1);
    Run(0.3);
    const double full = Level(440);
    EXPECT_GT(full, 0.2);
    wind.SetParameter("Strength", 0);
    // Level looks at the time from 0.4 to 0.6 seconds, in which the value falls from 0.6 to 0.4:
    // half the strength on average.
    Run(0.6);
    EXPECT_NEAR(Level(440), full / 2, 0.06);
    Run(0.7);
    EXPECT_LT(Level(440), 0.01);
    // This sound had the parameter set for itself, so the value for the whole game must not reach
    // it, though 1.3 seconds would be enough for the climb.
    sounds.SetParameter("Strength", 1);
    Run(1.3);
    EXPECT_LT(Level(440), 0.01);
}

TEST_F(HeardSoundTest, BusesSetBeforeAnySoundHoldAndMutingKeepsTheVolume) {
    AddMusic("event:/Music", {*tone});
    sounds.Buses().SetVolume("bus:/BGM", 0.5f);
    // Muting the root bus silences the music on the bus below it, and the 0.5 set there must still
    // hold afterwards.
    sounds.Buses().SetMuted("bus:/", true);
    Play("event:/Music");
    Run(0.3);
    EXPECT_LT(Level(440), 0.001);
    sounds.Buses().SetMuted("bus:/", false);
    Run(0.3);
    const double half = Level(440);
    sounds.Buses().SetVolume("bus:/BGM", 1);
    Run(0.3);
    EXPECT_GT(half, 0.1);
    EXPECT_NEAR(Level(440), 2 * half, 0.01);
}

TEST_F(HeardSoundTest, ASnapshotMufflesByItsIntensityUntilItStops) {
    // A snapshot's treble acts on high tones, so the test needs one at 8000 hertz.
    const auto shrill = MakeTone(0.5, 8000);
    AddMusic("event:/Shrill", {*shrill});
    SoundEvent& snapshot = Add("snapshot:/Muffle", {});
    snapshot.changes = {{.bus = "bus:/BGM", .treble = 0.05f}};
    snapshot.parameters = {{.name = "Intensity", .initial = 1}};
    Play("event:/Shrill");
    Run(0.3);
    const double clear = Level(8000);

    const SoundInstance muffle = Play("snapshot:/Muffle");
    Run(0.3);
    const double muffled = Level(8000);
    EXPECT_LT(muffled, 0.4 * clear);
    // At half its strength the snapshot must lie between fully muffled and clear.
    muffle.SetParameter("Intensity", 0.5f);
    Run(0.3);
    EXPECT_GT(Level(8000), muffled * 1.2);
    EXPECT_LT(Level(8000), clear * 0.95);
    muffle.Stop(SoundStop::AtOnce);
    Run(0.3);
    EXPECT_NEAR(Level(8000), clear, 0.01);
}

TEST_F(HeardSoundTest, OnlyPositionalSoundsDependOnThePlaceAndFollowTheirObject) {
    Add("event:/Flat", {*low}).isLooping = true;
    SoundEvent& placed = Add("event:/Placed", {*tone});
    placed.isPositional = placed.isLooping = true;
    World world;
    SceneObject& ears = world.Create("Ears");
    // The owner is still 500 units away, far beyond the reach of 24, so the placed tone is silent
    // while the flat one is heard.
    ears.Transform().SetPosition({500, 0, 0});
    sounds.SetListener(ears);
    SceneObject& owner = world.Create("Fire");
    Play("event:/Flat");
    Play("event:/Placed").Follow(owner);
    Run(0.3);
    EXPECT_GT(Level(220), 0.2);
    EXPECT_LT(Level(440), 0.001);

    // Now 6 units to the right of the ears: a quarter of the reach, so still at full volume, but
    // stronger on the right.
    owner.Transform().SetPosition({506, 0, 0});
    Run(0.3);
    EXPECT_GT(Level(440, 0), 0.05);
    EXPECT_GT(Level(440, 1), Level(440, 0) * 1.2);
    const double right = Level(440, 1);
    // The sound outlives the object and stays at its last place, so the level must not change.
    world.DestroyNow(owner);
    Run(0.3);
    EXPECT_NEAR(Level(440, 1), right, 0.02);
}

TEST_F(HeardSoundTest, NothingClicksWhenItIsCutOff) {
    AddMusic("event:/Music", {*tone});
    const SoundInstance music = Play("event:/Music");
    for (const auto& cut :
         std::vector<std::function<void()>>{[&] { music.SetPaused(true); }, [&] { music.SetPaused(false); },
                                            [&] { music.Stop(SoundStop::AtOnce); }}) {
        Run(0.3);
        heard.clear();
        cut();
        Run(0.1);
        float widest = 0;
        // Sides alternate, so the neighbour on the same side is two places back. A hard cut at the
        // crest of the tone would jump by about 0.5, ten times the limit.
        for (std::size_t i = 2; i < heard.size(); ++i)
            widest = std::max(widest, std::abs(heard[i] - heard[i - 2]));
        // The tone itself moves by 0.03 from one sample to the next.
        EXPECT_LT(widest, 0.05f);
    }
}

TEST_F(HeardSoundTest, LongMusicFromDiskLoopsWithoutAGap) {
    const FilePath path = PersistentDirectory() / "music_test.wav";
    const auto music = MakeTone(9, 440);
    std::string content(
        "RIFF\0\0\0\0WAVEfmt \x10\0\0\0\x01\0\x01\0\x44\xac\0\0\x88\x58\x01\0\x02\0\x10\0data", 40);
    // The size of the data goes into the file just as it lies in memory, which fits a
    // little-endian machine.
    const auto length = static_cast<std::uint32_t>(music->Samples().size() * 2);
    content.append(reinterpret_cast<const char*>(&length), 4);
    content.append(reinterpret_cast<const char*>(music->Samples().data()), length);
    WriteFile(path, content);
    {
        SoundClip clip(path);
        EXPECT_TRUE(clip.IsStreamed());
        AddMusic("event:/Music", {clip});
        Play("event:/Music");
        double least = 1;
        // Ten seconds in steps of 0.2 pass the seam at 9 seconds. A gap there would pull down the
        // weakest step.
        for (int i = 0; i < 50; ++i) {
            Run(0.2);
            least = std::min(least, Level(440));
        }
        EXPECT_GT(least, 0.2);
        SoundEvent& once = Add("event:/Once", {clip});
        once.isMusic = true;
        const SoundInstance sound = Play("event:/Once");
        // Played once, the same clip is still running after 8.5 of its 9 seconds and over after
        // 9.5, while the looping music goes on beside it.
        Run(8.5);
        EXPECT_EQ(sound.State(), SoundState::Playing);
        Run(1);
        EXPECT_EQ(sound.State(), SoundState::Stopped);
    }
    // The clip, which reads from this file as it plays, has ended with the block above.
    DeleteFile(path);
}

TEST(SoundOutput, AMachineWithoutASoundCardIsToldOnceAndPlaysSilently) {
    const LogCapture log;
    const auto output = SoundOutput::Open();
    ASSERT_NE(output, nullptr);
    EXPECT_EQ(log.Count(LogType::Warning), 1);
    const auto tone = MakeTone(0.1);
    // Declared after the output, the voice is destroyed before it, as voices must be.
    const auto voice = output->Prepare(*tone, false, {});
    SoundVoice* const voices[] = {voice.get()};
    output->Run(voices);
    // The clip lasts 0.1 seconds, and being told of 0.2 is enough to end it without any real
    // waiting.
    output->Update(0.2);
    EXPECT_TRUE(voice->HasEnded());
}

}  // namespace
}  // namespace engine
