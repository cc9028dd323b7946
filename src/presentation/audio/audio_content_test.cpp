// Hears the game's own sounds with numbers.

#include "engine/audio/openal/openal_output.h"
#include "engine/audio/sound_system.h"
#include "engine/content/assets.h"
#include "engine/registry/type_info.h"
#include "presentation/audio/audio_event_database.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <set>
#include <span>

namespace game::Audio {
namespace {

// The greatest distance from zero on either side. An empty recording gives 0 and so fails the
// lower bound below.
float LoudestOf(const std::vector<float>& heard) {
    float most = 0;
    for (const float sample : heard) most = std::max(most, std::abs(sample));
    return most;
}

// Plays each entry of the database into a recorder, and checks that no key is listed twice and
// that its peak lies between 0.02 and 1.0.
TEST(AudioContent, EveryKeyIsHeardAndNoneIsCutOff) {
    const Ref<AudioEventDatabase> database = Load<AudioEventDatabase>("Audio/AudioEventDatabase");
    ASSERT_TRUE(database);
    std::set<AudioKey> keys;
    std::vector<float> heard;
    SoundSystem& sounds = SoundSystem::Shared();
    // The shared system is replaced by a fresh one, so that nothing left over from another test is
    // recorded.
    sounds = SoundSystem();
    sounds.SetOutput(OpenSoundRecorder(heard));
    for (const AudioEventEntry& entry : database->events) {
        const std::string name = EnumName(entry.Key);
        EXPECT_TRUE(keys.insert(entry.Key).second) << name;
        heard.clear();
        const SoundInstance sound = sounds.Create(entry.EventReference);
        EXPECT_TRUE(sound.IsValid()) << name;
        sound.Start();
        // 40 steps of 0.02 make 0.8 seconds, within which the event has to be heard.
        for (int frame = 0; frame < 40; ++frame) sounds.Update(0.02);
        EXPECT_GT(LoudestOf(heard), 0.02f) << name;
        EXPECT_LT(LoudestOf(heard), 1.0f) << name;
        sound.Stop(SoundStop::AtOnce);
        sound.Release();
        // One more step lets the stopped sound run out before the recording is cleared for the
        // next entry.
        sounds.Update(0.05);
    }
    // None stands for no event, hence the one less. A set of this size that also lacks None must
    // hold every other key.
    EXPECT_EQ(keys.size(), EnumOf<AudioKey>().Members().size() - 1);
    EXPECT_FALSE(keys.contains(AudioKey::None));
    // The recorder writes into the local vector, so the shared system has to let go of it before
    // the vector is destroyed.
    sounds = SoundSystem();
}

// A refusal that sounds like a gain is taken for one, and the loss of a gun for an enemy's.
TEST(AudioContent, BadNewsSharesItsSoundWithNothingElse) {
    // The first map leads from a clip to the paths of all events that use it, the second from an
    // event to its clip.
    std::map<std::string, std::set<std::string>> eventsOfClip;
    std::map<SoundEventId, std::string> clipOf;
    for (const Ref<SoundBank>& bank : LoadAll<SoundBank>("Audio/Events"))
        for (const auto& event : bank->events)
            for (const Ref<SoundClip>& clip : event->clips) {
                eventsOfClip[clip->AssetName()].insert(event->path);
                clipOf[SoundEventId::OfPath(event->path)] = clip->AssetName();
            }
    std::vector<SoundEventId> badNews = {
        SoundEventId::OfPath("event:/Fight/DragonHurt"), SoundEventId::OfPath("event:/Fight/ItemLost"),
        SoundEventId::OfPath("event:/Fight/ItemHurt"), SoundEventId::OfPath("event:/Interface/CoinCost")};
    for (const AudioEventEntry& entry : Load<AudioEventDatabase>("Audio/AudioEventDatabase")->events)
        if (entry.Key == AudioKey::_SFX_Interact_Skill_Cooling) badNews.push_back(entry.EventReference);
    // Four paths and exactly one entry for the cooling key; a missing or doubled entry would give
    // 4 or 6.
    ASSERT_EQ(badNews.size(), 5u);
    // A size of 1 means that the event is the only user of its clip. An event found in no bank
    // gets 0 and fails too.
    for (const SoundEventId& event : badNews)
        EXPECT_EQ(eventsOfClip[clipOf[event]].size(), 1u) << clipOf[event];
}

// Over 0.4 seconds, in decibels: about as long as the ear needs to judge it.
double LoudnessOf(const std::vector<float>& heard) {
    // Two interleaved channels for two fifths of a second. At a rate of 48000 that is 38400
    // samples with a step of 9600, so the windows overlap by three quarters and a short loud
    // stretch is not split between them.
    constexpr std::size_t kWindow = 2 * kRecorderRate * 2 / 5, kStep = kWindow / 4;
    double loudest = 0;
    for (std::size_t start = 0; start + kWindow <= heard.size(); start += kStep) {
        double energy = 0;
        for (const float sample : std::span(heard).subspan(start, kWindow))
            energy += static_cast<double>(sample) * static_cast<double>(sample);
        // Divided by the frames, not the samples, so the channels add up: a mean of 0.01 in each
        // gives 0.02.
        loudest = std::max(loudest, energy / (kWindow / 2));
    }
    // A mean energy of 0.01 gives -20. Silence gives minus infinity, which lies below any bound.
    return 10 * std::log10(loudest);
}

// A hero's horn was twice as loud as the one that begins a fight, and came every ten seconds of a last round.
TEST(AudioContent, NoEffectStartles) {
    // Equals a mean energy of about 0.016, both channels together.
    constexpr double kLoudest = -18;
    std::vector<float> heard;
    SoundSystem& sounds = SoundSystem::Shared();
    sounds = SoundSystem();
    sounds.SetOutput(OpenSoundRecorder(heard));
    for (const Ref<SoundBank>& bank : LoadAll<SoundBank>("Audio/Events"))
        for (const auto& event : bank->events) {
            if (!event->IsEffect()) continue;
            heard.clear();
            const SoundInstance sound = sounds.Create(event);
            sound.Start();
            // 1.6 seconds of sound, long enough for several windows of LoudnessOf.
            for (int frame = 0; frame < 80; ++frame) sounds.Update(0.02);
            sound.Stop(SoundStop::AtOnce);
            sound.Release();
            EXPECT_LT(LoudnessOf(heard), kLoudest) << event->path;
        }
    sounds = SoundSystem();
}

// The mean frequency, weighted by energy.
double HertzOf(const SoundClip& clip) {
    // In a sine of frequency f, the steps between samples are about 2 pi f / rate times as strong
    // as the samples themselves. Solving for f gives the result: at a rate of 48000, a ratio of
    // 0.1047 means 800 hertz. A silent clip divides 0 by 0, and the result passes no comparison.
    constexpr double kTwoPi = 6.283185307179586;
    const std::vector<std::int16_t>& samples = clip.Samples();
    double energy = 0, changes = 0;
    for (std::size_t i = 1; i < samples.size(); ++i) {
        energy += std::pow(samples[i], 2);
        changes += std::pow(samples[i] - samples[i - 1], 2);
    }
    return std::sqrt(changes / energy) * clip.Format().rate / kTwoPi;
}

// The prism glove's ray thudded like a fist.
TEST(AudioContent, RaysSoundBright) {
    // Holds effects only, each by its first clip. The at() below throws if a ray's event is not
    // among them.
    std::map<SoundEventId, Ref<SoundClip>> clipOf;
    for (const Ref<SoundBank>& bank : LoadAll<SoundBank>("Audio/Events"))
        for (const auto& event : bank->events)
            if (event->IsEffect()) clipOf[event->id] = event->clips.front();
    for (const AudioEventEntry& entry : Load<AudioEventDatabase>("Audio/AudioEventDatabase")->events)
        if (entry.Key == AudioKey::_SFX_Weapon_LaserGun || entry.Key == AudioKey::_SFX_Character_Char_Glove)
            EXPECT_GT(HertzOf(*clipOf.at(entry.EventReference)), 800) << EnumName(entry.Key);
}

// Compares the end of each clip with what the file plays next, and makes sure that no two clips
// hold the same samples.
TEST(AudioContent, ClipsBeginAndEndWithoutAClick) {
    const std::vector<Ref<SoundClip>> clips = LoadAll<SoundClip>("Sounds");
    ASSERT_GT(clips.size(), 20u);
    std::set<std::vector<std::int16_t>> all;
    for (const Ref<SoundClip>& clip : clips) {
        const std::vector<std::int16_t>& samples = clip->Samples();
        const auto channels = static_cast<std::size_t>(clip->Format().channels);
        ASSERT_GT(samples.size(), 1000u) << clip->AssetName();
        // What loops, which is music and the fire, goes on there instead.
        const std::unique_ptr<WaveFile> file = clip->OpenFile();
        // Room for one frame, that is one sample per channel.
        std::vector<std::int16_t> next(channels);
        file->Rewind();
        ASSERT_EQ(file->Read(next), channels);
        // Both values belong to the first channel: with 2 channels and 1200 samples, index 1198 is
        // set against next[0].
        const int step = std::abs(samples[samples.size() - channels] - next[0]);
        EXPECT_LT(step, 1500) << clip->AssetName();
        EXPECT_TRUE(all.insert(samples).second) << clip->AssetName() << " sounds like another one";
    }
}

}  // namespace
}  // namespace game::Audio
