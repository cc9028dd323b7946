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

namespace game::Audio {
namespace {

float LoudestOf(const std::vector<float>& heard) {
    float most = 0;
    for (const float sample : heard) most = std::max(most, std::abs(sample));
    return most;
}

TEST(AudioContent, EveryKeyIsHeardAndNoneIsCutOff) {
    const Ref<AudioEventDatabase> database = Load<AudioEventDatabase>("Audio/AudioEventDatabase");
    ASSERT_TRUE(database);
    std::set<AudioKey> keys;
    std::vector<float> heard;
    SoundSystem& sounds = SoundSystem::Shared();
    sounds = SoundSystem();
    sounds.SetOutput(OpenSoundRecorder(heard));
    for (const AudioEventEntry& entry : database->events) {
        const std::string name = EnumName(entry.Key);
        EXPECT_TRUE(keys.insert(entry.Key).second) << name;
        heard.clear();
        const SoundInstance sound = sounds.Create(entry.EventReference);
        EXPECT_TRUE(sound.IsValid()) << name;
        sound.Start();
        for (int frame = 0; frame < 40; ++frame) sounds.Update(0.02);
        EXPECT_GT(LoudestOf(heard), 0.02f) << name;
        EXPECT_LT(LoudestOf(heard), 1.0f) << name;
        sound.Stop(SoundStop::AtOnce);
        sound.Release();
        sounds.Update(0.05);
    }
    EXPECT_EQ(keys.size(), EnumOf<AudioKey>().Members().size() - 1);
    EXPECT_FALSE(keys.contains(AudioKey::None));
    sounds = SoundSystem();
}

// A refusal that sounds like a gain is taken for one, and the loss of a gun for an enemy's.
TEST(AudioContent, BadNewsSharesItsSoundWithNothingElse) {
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
    ASSERT_EQ(badNews.size(), 5u);
    for (const SoundEventId& event : badNews)
        EXPECT_EQ(eventsOfClip[clipOf[event]].size(), 1u) << clipOf[event];
}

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
        std::vector<std::int16_t> next(channels);
        file->Rewind();
        ASSERT_EQ(file->Read(next), channels);
        const int step = std::abs(samples[samples.size() - channels] - next[0]);
        EXPECT_LT(step, 1500) << clip->AssetName();
        EXPECT_TRUE(all.insert(samples).second) << clip->AssetName() << " sounds like another one";
    }
}

}  // namespace
}  // namespace game::Audio
