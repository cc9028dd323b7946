#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/content/scene_files.h"
#include "presentation/audio/clips/clip_audio_manager.h"

#include <gtest/gtest.h>

namespace game {
namespace {

class ClipAudioTest : public testing::Test {
protected:
    ClipAudioTest() {
        SoundSystem::Shared() = SoundSystem();
        SoundSystem::ConnectTo(world);
        manager = &Instantiate(*Load<AudioManager>("Prefabs/Audio/AudioManager"));
    }
    ~ClipAudioTest() override { SoundSystem::Shared() = SoundSystem(); }

    void Run(double seconds) {
        for (int frame = 0; frame < seconds * 50; ++frame) world.Step(0.02);
    }
    int SoundCount() const { return SoundSystem::Shared().PlayingCount(); }
    int PlayerCount() const { return static_cast<int>(manager->_ontShotPlayersParent->ChildCount()); }
    AudioPlayer& Player() const { return *manager->_loopAudioPlayerPool->GetActiveItem(kKey); }

    static constexpr std::string_view kKey = "OnSkillCast";
    engine::LogCapture log;
    World world;
    AudioManager* manager;
};

TEST_F(ClipAudioTest, AKeyIsHeardOnceWithinItsCooldownAndPlayersAreMadeWhenAllAreBusy) {
    world.Clock().SetTimeScale(1);
    AudioManager::PlayOneShot(kKey);
    AudioManager::PlayOneShot(kKey);
    EXPECT_EQ(SoundCount(), 1);
    EXPECT_EQ(PlayerCount(), 5);
    for (int i = 0; i < 5; ++i) {
        Run(0.06);
        AudioManager::PlayOneShot(kKey);
    }
    EXPECT_EQ(SoundCount(), 6);
    EXPECT_EQ(PlayerCount(), 6);
    Run(3);
    EXPECT_EQ(SoundCount(), 0);
    EXPECT_EQ(PlayerCount(), 6);
    AudioManager::PlayOneShot("Nothing");
    EXPECT_TRUE(log.Has(engine::LogType::Warning, "字典键不存在: Key = Nothing"));
}

TEST_F(ClipAudioTest, LoopsFadeWhenPausedAndResumedAlsoWhenTimeStandsStill) {
    world.Clock().SetTimeScale(0);
    AudioManager::PlayLoop(kKey);
    AudioManager::PlayLoop(kKey);
    EXPECT_EQ(SoundCount(), 1);
    EXPECT_TRUE(AudioManager::IsPlayingLoop(kKey));
    Run(3);
    auto& source = Player().Get<AudioSource>();
    EXPECT_TRUE(source.IsPlaying());

    AudioManager::PauseLoop(kKey);
    Run(0.3);
    AudioManager::PauseLoop(kKey);
    EXPECT_TRUE(source.IsPlaying());
    EXPECT_LT(source.Volume(), 0.9f);
    Run(0.3);
    EXPECT_FALSE(source.IsPlaying());
    AudioManager::ResumeLoop(kKey);
    EXPECT_TRUE(source.IsPlaying());
    Run(0.6);
    EXPECT_EQ(source.Volume(), 1);

    AudioManager::StopAllLoops();
    EXPECT_FALSE(AudioManager::IsPlayingLoop(kKey));
    EXPECT_EQ(SoundCount(), 0);
}

TEST_F(ClipAudioTest, SwitchingFadesOutStartsTheNextAndFadesIn) {
    AudioManager::SwitchLoop(kKey);
    Run(0.9);
    EXPECT_FALSE(AudioManager::IsPlayingLoop(kKey));
    EXPECT_LT(SoundSystem::Shared().Buses().MixOf("bus:/BGM/Clips").volume, 0.01f);
    Run(0.2);
    EXPECT_TRUE(AudioManager::IsPlayingLoop(kKey));
    Run(1.1);
    EXPECT_FLOAT_EQ(SoundSystem::Shared().Buses().MixOf("bus:/BGM/Clips").volume, 1);
}

TEST_F(ClipAudioTest, DecibelsStayBetweenSilenceAndTheMost) {
    const auto volume = [] { return SoundSystem::Shared().Buses().MixOf("bus:/SFX/Clips").volume; };
    AudioManager::SetSFXVolume(5);
    EXPECT_FLOAT_EQ(volume(), 1);
    AudioManager::SetSFXVolume(-20);
    EXPECT_FLOAT_EQ(volume(), 0.1f);
    AudioManager::SetSFXVolume(-100);
    EXPECT_EQ(volume(), 0);
}

}  // namespace
}  // namespace game
