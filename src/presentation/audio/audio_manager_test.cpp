#include "presentation/audio/audio_manager.h"

#include "core/logging/game_log.h"
#include "engine/content/assets.h"
#include "engine/registry/type_info.h"
#include "engine/scene/world.h"
#include "presentation/audio/audio_event_database.h"

#include <gtest/gtest.h>

namespace game::Audio {
namespace {

constexpr const char* kUiFilter = "snapshot:/UI_Open_Filter";

class AudioManagerTest : public testing::Test {
protected:
    AudioManagerTest() { SoundSystem::Shared() = SoundSystem(); }
    ~AudioManagerTest() override { SoundSystem::Shared() = SoundSystem(); }

    void Run(double seconds) {
        for (int frame = 0; frame < seconds * 50; ++frame) SoundSystem::Shared().Update(0.02);
    }
    int PlayingCount() const { return SoundSystem::Shared().PlayingCount(); }

    engine::LogCapture log;
    AudioManager manager;
};

TEST_F(AudioManagerTest, OneShotsAreLoggedOnlyAsTracesAndUnmappedKeysAreSilent) {
    log.Clear();
    GameLog::EnableCombatHotPathLogs = true;
    manager.PlayOneShotSFX(AudioKey::_SFX_Interact_Coin_Get);
    manager.PlayCheckBoxSFX(false);
    GameLog::EnableCombatHotPathLogs = false;
    EXPECT_TRUE(log.Has(engine::LogType::Log, "[AudioManager] Playing SFX: _SFX_Interact_Coin_Get"));
    EXPECT_TRUE(log.Has(engine::LogType::Log, "[AudioManager] Playing SFX: _SFX_Interact_OnCheckBoxClose"));
    EXPECT_EQ(PlayingCount(), 2);

    log.Clear();
    manager.PlayOneShotSFXAtPoint(AudioKey::_SFX_Weapon_Pistol, {5, 5, 0});
    manager.PlayOneShotSFX(AudioKey::_SFX_Weapon_Shotgun);
    EXPECT_EQ(PlayingCount(), 4);
    manager.PlayOneShotSFX(AudioKey::None);
    manager.PlayBGM(AudioKey::None, true);
    EXPECT_EQ(manager.PlayLoopingSFX(AudioKey::None), nullptr);
    EXPECT_EQ(PlayingCount(), 4);
    EXPECT_TRUE(log.Entries().empty());
}

TEST_F(AudioManagerTest, MusicRemembersItsParametersUntilItBeginsAnewOrEnds) {
    float type = -1;
    log.Clear();
    manager.SetBGMParameter("LevelType", 1);
    EXPECT_TRUE(log.Has(engine::LogType::Warning,
                        "[AudioManager] Cannot set BGM parameter 'LevelType': BGM instance is not valid!"));
    EXPECT_FALSE(manager.TryGetBGMParameter("LevelType", type));

    manager.PlayBGM(AudioKey::_BGM_LevelBGM, true);
    manager.SetBGMParameter("LevelType", 1);
    manager.SetBGMParameter("LevelType", 2);
    EXPECT_TRUE(manager.TryGetBGMParameter("LevelType", type));
    EXPECT_EQ(type, 2);
    manager.PlayBGM(AudioKey::None, true);
    EXPECT_TRUE(manager.IsCurrentBGM(AudioKey::_BGM_LevelBGM));
    EXPECT_TRUE(manager.TryGetBGMParameter("LevelType", type));

    Run(0.1);
    manager.PlayBGM(AudioKey::_BGM_LevelBGM, true);
    EXPECT_FALSE(manager.TryGetBGMParameter("LevelType", type));
    EXPECT_TRUE(manager.IsCurrentBGM(AudioKey::_BGM_LevelBGM));
    manager.SetBGMParameter("LevelType", 1);
    manager.StopBGM(true);
    EXPECT_FALSE(manager.IsBGMPlaying());
    EXPECT_FALSE(manager.IsCurrentBGM(AudioKey::_BGM_LevelBGM));
    EXPECT_FALSE(manager.TryGetBGMParameter("LevelType", type));
}

TEST_F(AudioManagerTest, AMelodyThatEndedByItselfIsNoLongerTheCurrentMusic) {
    constexpr AudioKey kHorn = AudioKey::_SFX_Interact_StartBattle;
    manager.PlayBGM(kHorn, true);
    Run(0.5);
    EXPECT_TRUE(manager.IsCurrentBGM(kHorn));
    manager.PauseBGM();
    Run(30);
    EXPECT_TRUE(manager.IsBGMPlaying());
    manager.ResumeBGM();
    Run(3);
    EXPECT_FALSE(manager.IsCurrentBGM(kHorn));
    manager.ReleaseAll();
    EXPECT_EQ(PlayingCount(), 0);
}

TEST_F(AudioManagerTest, ALoopGoesWithItsParentUntilItsOwnerStopsIt) {
    World world;
    SceneObject& fire = world.Create("Fire");
    const std::unique_ptr<AudioInstance> loop =
        manager.PlayLoopingSFX(AudioKey::_SFX_Level_Camp_Fire, &fire.Transform());
    ASSERT_NE(loop, nullptr);
    world.DestroyNow(fire);
    Run(10);
    EXPECT_TRUE(loop->IsPlaying());
    loop->Stop(false);
    EXPECT_FALSE(loop->IsPlaying());
    EXPECT_EQ(PlayingCount(), 0);
    loop->Stop(true);
    loop->Resume();
    EXPECT_FALSE(loop->IsPlaying());
}

TEST_F(AudioManagerTest, OneSnapshotServesAllWindowsAndTheFirstToCloseEndsIt) {
    const auto snapshot = manager.StartSnapshot(kUiFilter, 1.7f);
    EXPECT_EQ(snapshot->Intensity(), 1);
    EXPECT_TRUE(manager.IsSnapshotActive(kUiFilter));
    EXPECT_EQ(manager.StartSnapshot(kUiFilter, -0.2f), snapshot);
    EXPECT_EQ(snapshot->Intensity(), 0);
    manager.StopSnapshot(kUiFilter, true);
    EXPECT_FALSE(manager.IsSnapshotActive(kUiFilter));
    EXPECT_EQ(manager.GetActiveSnapshot(kUiFilter), nullptr);
    snapshot->SetIntensity(0.5f);
    EXPECT_EQ(snapshot->Intensity(), 0);
    manager.StopSnapshot(kUiFilter, true);

    manager.StartSnapshot(kUiFilter, 1);
    log.Clear();
    manager.ReleaseAll();
    EXPECT_TRUE(log.Has(engine::LogType::Log, "[AudioManager] Stopped all Snapshots"));
    EXPECT_FALSE(manager.IsSnapshotActive(kUiFilter));
}

TEST_F(AudioManagerTest, WithoutADatabaseEveryKeyIsSilent) {
    ForgetLoadedAssets();
    SetContentFolders({});
    {
        log.Clear();
        AudioManager empty;
        EXPECT_EQ(log.Count(engine::LogType::Error), 1);
        empty.PlayOneShotSFX(AudioKey::_SFX_Interact_Coin_Get);
        empty.PlayBGM(AudioKey::_BGM_Camp, true);
        EXPECT_FALSE(empty.IsBGMPlaying());
    }
    SetContentFolders({"content", "build/assets"});
    ForgetLoadedAssets();
}

}  // namespace
}  // namespace game::Audio
