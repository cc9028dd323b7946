/*
 * Plays the game and checks its sound, by the loudness of the recorded mix, by the count of
 * playing sounds or by the current music. Most tests set up a board, mute the music, call Record,
 * cause one event and measure a short window with Listen. Listen advances the game while it
 * measures, so successive calls cover successive stretches of time, and the lengths of the waits
 * between them matter.
 */
#include "economy/coin_manager.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "engine/audio/openal/openal_output.h"
#include "engine/base/scope_exit.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/audio/clips/clip_audio_manager.h"
#include "presentation/music/level_audio.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "skills/skill.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

#include <numeric>

namespace game {
namespace {

class Hearing : public PlayFixture {
protected:
    struct Level {
        float peak = 0, mean = 0;
    };

    // The recorder writes into `heard_`, so the shared output is replaced here, before that member
    // is destroyed.
    ~Hearing() override { SoundSystem::Shared().SetOutput(SoundOutput::OpenSilent()); }

    static Audio::AudioManager& Sounds() { return Audio::AudioManager::Instance(); }
    // Gives -1 when another piece plays or the parameter can't be read, which no value of
    // Audio_LevelType equals.
    static float LevelType() {
        float type = -1;
        return Sounds().IsCurrentBGM(AudioKey::_BGM_LevelBGM) &&
                       Sounds().TryGetBGMParameter("LevelType", type)
                   ? type
                   : -1;
    }
    // From now on the real mixer writes into memory. Of what was playing only music and loops go on.
    void Record() { SoundSystem::Shared().SetOutput(OpenSoundRecorder(heard_)); }
    // Measures only what is written during this call, as the buffer is emptied first. Record must
    // have been called before: with no samples the mean would be 0 divided by 0.
    Level Listen(double seconds) {
        heard_.clear();
        Run(seconds);
        Level level;
        double energy = 0;
        for (const float sample : heard_) {
            level.peak = std::max(level.peak, std::abs(sample));
            energy += sample * sample;
        }
        // The root of the mean square, so samples of either sign count alike: 0.3 and -0.3 give
        // 0.3, where a plain average would give 0.
        level.mean = static_cast<float>(std::sqrt(energy / static_cast<double>(heard_.size())));
        return level;
    }

private:
    std::vector<float> heard_;
};

TEST_F(Hearing, EachSceneAndPhaseHasItsMusic) {
    StartAtTitle(*this);
    EXPECT_TRUE(Sounds().IsCurrentBGM(AudioKey::_BGM_MainMenu));
    ChangeScene(*this, TransitionManager::Instance()->campIndex);
    EXPECT_TRUE(Sounds().IsCurrentBGM(AudioKey::_BGM_Camp));
    ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
    WaitForState(*this, LevelState::Shop);
    // The numbers checked here are those of Audio_LevelType: 0 shop, 1 battle, 2 boss.
    EXPECT_EQ(LevelType(), 0);
    Run(3);
    StartFight(*this);
    EXPECT_EQ(LevelType(), 1);
    EXPECT_EQ(Find<AudioListenerTracker>().Transform().Position().XY(),
              PlayerController::MainPlayer()->Transform().Position().XY());
    WinFight(*this);
    // Winning doesn't move the parameter; it stays at battle until the shop opens.
    EXPECT_EQ(LevelType(), 1);
    PlayToNextShop(*this);
    EXPECT_EQ(LevelType(), 0);

    // Skips ahead so that the next fight is a boss wave.
    LevelManager::Instance()->SetRound(LevelManager::Instance()->MaxRound() - 1);
    StartFight(*this);
    EXPECT_EQ(LevelType(), 2);
    LevelManager::Instance()->Defeat();
    EXPECT_TRUE(RunUntil([] { return Sounds().IsCurrentBGM(AudioKey::_BGM_Lose); }));
    // For as long as the player reads what came of the run.
    Record();
    Run(90);
    // Ten windows of a second are judged one by one, so a gap in the music can't be hidden by
    // louder seconds around it.
    for (int i = 0; i < 10; ++i) EXPECT_GT(Listen(1).mean, 0.005f);
}

TEST_F(Hearing, TheDragonCriesWhileItIsBittenButNotAtEachBite) {
    StartOnOpenBoard(*this);
    StartEmptyFight(*this);
    CeaseFire(*this);
    Sounds().SetBGMVolume(0);
    Record();
    Run(3);
    // Proves the silence before the wolves come, so that the peaks counted later belong to the
    // fight.
    EXPECT_LT(Listen(1).peak, 0.001f);
    auto& dragon = DragonUnit().Get<TowerBase>();
    // Enough health to outlast the ten seconds that are measured.
    dragon.SetMaxHp(100'000);
    dragon.SetHp(100'000);
    int bites = 0;
    const Subscription counter = dragon.OnDamaged.Subscribe([&] { ++bites; });
    for (int i = 0; i < 12; ++i)
        PutEnemy(*this, "Wolf", {i % 2 == 0 ? 1.5f : -1.5f, 0.3f * static_cast<float>(i) - 1.8f});
    ASSERT_TRUE(RunUntil([&] { return bites > 0; }));

    int cries = 0;
    bool isQuiet = true;
    bites = 0;
    // 200 slices of 0.05 seconds make ten seconds. A cry is counted when the peak passes 0.1 after
    // a slice below 0.05. Peaks of 0.02, 0.2, 0.07 and 0.2 are one cry, since 0.07 is not quiet
    // enough to arm the count again.
    for (int slice = 0; slice < 200; ++slice) {
        const float peak = Listen(0.05).peak;
        if (isQuiet && peak > 0.1f) ++cries;
        isQuiet = peak < 0.05f;
    }
    // Many more bites than cries, and one to two cries a second, show that the cry is limited in
    // rate.
    EXPECT_GT(bites, 40);
    EXPECT_GE(cries, 10);
    EXPECT_LE(cries, 20);
}

TEST_F(Hearing, ACharmIsHeardOnceItsHealthIsHalfBittenAwayAndAWallIsNot) {
    for (const char* id : {"P_Spring", "T_SapphireWall"}) {
        StartOnOpenBoard(*this);
        auto& item = PutUnit(*this, id, {1, 3}).Get<FieldItem>();
        StartEmptyFight(*this);
        CeaseFire(*this);
        Sounds().SetBGMVolume(0);
        PutEnemy(*this, "Common", {-7, -0.5f});
        Record();
        const std::int32_t whole = item.Hp();
        ASSERT_TRUE(RunUntil([&] { return item.Hp() < whole; }, 60));
        // The first bite must leave more than half, or the quiet window below would test the wrong
        // case.
        ASSERT_GT(2 * item.Hp(), whole);
        EXPECT_LT(Listen(0.2).peak, 0.03f) << id;
        // Doubling avoids rounding: of 15, a rest of 8 gives 16 and waits on, while 7 gives 14 and
        // passes.
        ASSERT_TRUE(RunUntil([&] { return 2 * item.Hp() <= whole; }, 60));
        ASSERT_GT(item.Hp(), 0);
        // What is expected follows from the component: an item with a GeneBase is heard, one
        // without it is not.
        EXPECT_EQ(Listen(0.2).peak > 0.03f, item.TryGet<GeneBase>() != nullptr) << id;
        // The next item's board is set up unrecorded, and Record starts afresh for it.
        SoundSystem::Shared().SetOutput(SoundOutput::OpenSilent());
    }
}

TEST_F(Hearing, AGunThatOneBlowDestroysIsMournedWithoutAWarning) {
    // Counts the sounds that one deadly blow starts. From 20 health it passes all lower levels at
    // once, from 1 it only kills; equal counts mean that the levels passed on the way add no
    // sound.
    const auto soundsOfLosing = [&](int health) {
        StartOnOpenBoard(*this);
        TowerBase& gun = PutTower(*this, "T_Pistol", {1, 3});
        StartQuietFight(*this);
        gun.SetHp(health);
        Run(2);
        // No frame runs between the two counts, so the difference comes from the blow alone.
        const int before = SoundSystem::Shared().PlayingCount();
        DamageInfo blow{.damage = 1000, .sourceKind = DamageSourceKind::EnemyAttack};
        gun.TakeCombatDamage(blow);
        return SoundSystem::Shared().PlayingCount() - before;
    };
    EXPECT_EQ(soundsOfLosing(20), soundsOfLosing(1));
}

// Its bang is over by then; a mine and a bomb have the same.
TEST_F(Hearing, ALostItemIsHeardLongerThanABang) {
    StartOnOpenBoard(*this);
    // Held by a Ref, because the item may be destroyed during the wait; the condition below asks
    // for that first.
    const Ref<FieldItem> charm(PutGene(*this, "P_Spring", {1, 3}));
    StartEmptyFight(*this);
    CeaseFire(*this);
    Sounds().SetBGMVolume(0);
    PutEnemy(*this, "Strong", {-7, -0.5f});
    Record();
    ASSERT_TRUE(RunUntil([&] { return !charm || charm->IsDead(); }, 60));
    // The window covers 0.4 to 0.6 seconds after the loss.
    Run(0.4);
    EXPECT_GT(Listen(0.2).peak, 0.03f);
}

TEST_F(Hearing, AnItemThatARiderKnocksOffTheBoardIsHeard) {
    StartOnOpenBoard(*this);
    const Ref<FieldItem> charm(PutGene(*this, "P_Spring", {1, 3}));
    StartEmptyFight(*this);
    CeaseFire(*this);
    Sounds().SetBGMVolume(0);
    PutEnemy(*this, "Rider", {-7, -0.5f});
    Record();
    // Waits until the object itself is gone; being dead is not asked for here, unlike in the test
    // above.
    ASSERT_TRUE(RunUntil([&] { return !charm; }, 60));
    EXPECT_GT(Listen(0.3).peak, 0.03f);
}

TEST_F(Hearing, ASkillThatIsReadyAgainIsHeard) {
    StartOnOpenBoard(*this);
    const Skill& skill = GrantSkill(*this, "S_Feather");
    StartEmptyFight(*this);
    CeaseFire(*this);
    Sounds().SetBGMVolume(0);
    PressKey(key::kSpace);
    // Leaves time to start the recorder well before the cooldown ends.
    ASSERT_GT(skill.Cooldown(), 3);
    Record();
    ASSERT_TRUE(RunUntil([&] { return skill.Cooldown() < 0.5f; }));
    // With just under 0.5 seconds left, this window ends at about 0.2, still silent. The next one,
    // of 0.4 seconds, spans the end of the cooldown.
    EXPECT_LT(Listen(0.3).peak, 0.001f);
    EXPECT_GT(Listen(0.4).peak, 0.03f);
    Run(1);
    // The signal comes once and doesn't repeat while the skill stays ready.
    EXPECT_LT(Listen(1).peak, 0.001f);
}

TEST_F(Hearing, AGhostDiesWithAWailAndOthersWithAPop) {
    StartAtFirstShop(*this);
    StartEmptyFight(*this);
    CeaseFire(*this);
    Sounds().SetBGMVolume(0);
    Record();
    Run(3);
    for (const bool isGhost : {true, false}) {
        HitEnemy(PutEnemy(*this, isGhost ? "GhostEnemy" : "Common", {6, 3}), 100'000);
        EXPECT_GT(Listen(0.25).peak, 0.03f);
        // Both deaths are heard in the first quarter of a second, but only the wail lasts into the
        // window from 0.25 to 0.45.
        EXPECT_EQ(Listen(0.2).peak > 0.03f, isGhost);
        Run(2);
    }
}

// He comes from beyond the screen, and falls among many others.
TEST_F(Hearing, AHeroIsHeardWhenHeComesAndWhenHeFalls) {
    StartOnOpenBoard(*this);
    StartEmptyFight(*this);
    CeaseFire(*this);
    Sounds().SetBGMVolume(0);
    Record();
    Run(3);
    for (const char* id : {"Knight", "B_ShieldHero", "B_SwordHero", "B_BowHero", "B_SummonerHero"}) {
        EnemyBase& enemy = PutEnemy(*this, id, {12, 3});
        // Taken from the enemy's data, so the list can mix bosses with others, which must stay
        // quiet in the same windows.
        const bool isHero = enemy.Data()->IsBoss;
        EXPECT_EQ(Listen(0.5).peak > 0.03f, isHero) << id << " comes.";
        Run(2);
        while (!enemy.IsDead()) HitEnemy(enemy, 100'000);
        // Passes over the first 0.4 seconds, so that a short death sound is not taken for a
        // hero's.
        Run(0.4);
        EXPECT_EQ(Listen(0.2).peak > 0.03f, isHero) << id << " falls.";
        Run(2);
    }
}

// Its thud came with the swing, four tenths of a second early.
TEST_F(Hearing, ThePrincessesHammerThudsWhereItLands) {
    StartOnOpenBoard(*this);
    StartEmptyFight(*this);
    GivePrincess(*this, "SledgeHammer");
    Sounds().SetBGMVolume(0);
    PlayerController::MainPlayer()->TeleportTo({-6, 0});
    EnemyBase& enemy = PutEnemy(*this, "Knight", {-7.2f, 0});
    enemy.FillHpTo(100'000);
    bool hasHit = false;
    const Subscription watch = enemy.OnHPChanged.Subscribe([&](DamageInfo&) { hasHit = true; });
    Record();
    float before = 0, now = 0;
    // Listens frame by frame. `before` keeps the loudest frame ahead of the hit and `now` the
    // frame of the hit itself: peaks of 0.02, 0.05 and 0.4 with the hit in the third leave 0.05
    // and 0.4.
    for (int frame = 0; frame < 300 && !hasHit; ++frame) {
        before = std::max(before, now);
        now = Listen(kFrameSeconds).peak;
    }
    ASSERT_TRUE(hasHit);
    EXPECT_LT(before, 0.15f);
    // The thud may begin in the frame of the hit or just after it, so the next 0.1 seconds count
    // too.
    EXPECT_GT(std::max(now, Listen(0.1).peak), 0.3f);
}

TEST_F(Hearing, AGrenadeBurstsWithABang) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_GrenadeLauncher", {1, 1});
    StartEmptyFight(*this);
    CeaseFire(*this);
    Sounds().SetBGMVolume(0);
    EnemyBase& enemy = PutEnemy(*this, "Knight", {-4, 1});
    // The target survives, so no death sound mixes with the bang.
    enemy.FillHpTo(100'000);
    bool isHit = false;
    const Subscription watch = enemy.OnHPChanged.Subscribe([&](DamageInfo&) { isHit = true; });
    Record();
    ASSERT_TRUE(RunUntil([&] { return isHit; }));
    // The hit alone is a click of half of that.
    EXPECT_GT(Listen(0.15).mean, 0.018f);
}

TEST_F(Hearing, BirdsSingAroundTheCamp) {
    StartAtTitle(*this);
    ChangeScene(*this, TransitionManager::Instance()->campIndex);
    Run(3);
    const auto playing = [] { return SoundSystem::Shared().PlayingCount(); };
    // The sounds that go on all the time, as a base for the counts below.
    const int always = playing();
    for (int song = 0; song < 3; ++song) {
        // The longest default pause is 30 seconds, so 31 must bring a song. It has to end within
        // 3, well before the shortest pause of 10 is over.
        EXPECT_TRUE(RunUntil([&] { return playing() > always; }, 31));
        EXPECT_TRUE(RunUntil([&] { return playing() == always; }, 3));
    }
}

TEST_F(Hearing, ARoundIsHeardAndAHundredDeathsAtOnceDontClip) {
    StartOnOpenBoard(*this);
    for (const int y : {1, 3, 5}) PutTower(*this, "T_AK47", {8, y});
    PutTower(*this, "T_ShotGun", {2, 3});
    Record();
    StartEmptyFight(*this);
    // One of her shots in twenty kills outright, and the targets are counted in the end.
    GivePrincess(*this, "");
    // Measured before any target stands on the field.
    const Level music = Listen(3);
    EXPECT_GT(music.mean, 0.005f);

    // Without the music, what is heard is the fight.
    Sounds().SetBGMVolume(0);
    for (const float y : {-2.0f, 0.0f, 2.0f}) PutDummy(*this, {5.5f, y});
    PutDummy(*this, {-5, 0});
    const Level shots = Listen(2);
    EXPECT_GT(shots.peak, 0.05f);

    Sounds().SetBGMVolume(1);
    std::vector<EnemyBase*> crowd;
    // A block of ten by ten, 0.3 apart, from {-4, -4} to {-1.3, -1.3}.
    for (int i = 0; i < 100; ++i)
        crowd.push_back(
            &PutEnemy(*this, "Common", Vector2Int{i % 10, i / 10}.ToFloat() * 0.3f - Vector2{4, 4}));
    // All are hit without a frame between them, so their deaths fall together in the mix.
    for (EnemyBase* enemy : crowd) HitEnemy(*enemy, 100'000);
    const Level deaths = Listen(2);
    // The four dummies are left; all hundred of the crowd are dead.
    EXPECT_EQ(EnemiesOnField().size(), 4u);
    EXPECT_GT(deaths.peak, 0.05f);
    // 1 is full scale, beyond which the mix would be cut off.
    EXPECT_LT(deaths.peak, 1);
}

TEST_F(Hearing, AButtonOfTheLootClicks) {
    StartAtFirstShop(*this);
    SkipToLoot(*this);
    OpenChest(*this);
    Sounds().SetBGMVolume(0);
    Record();
    // Silence first, so that the sound after it can only come from the click.
    EXPECT_LT(Listen(1).peak, 0.001f);
    Click(Find("HideButton/OpenEye"));
    EXPECT_GT(Listen(0.3).peak, 0.02f);
}

TEST_F(Hearing, AnOfferThatIsTooDearSaysSo) {
    StartAtFirstShop(*this);
    WaitForShop(*this);
    StockShop(*this, {"T_AK47"});
    CoinManager::Instance()->SetCoin(0);
    Sounds().SetBGMVolume(0);
    const ShopItem& offer = *ShopSlotAt(0).ShopItem();
    MoveTo(offer);
    Record();
    // Gives any sound of the pointer reaching the offer time to end before the silence is checked.
    Run(2);
    EXPECT_LT(Listen(1).peak, 0.001f);
    BeginDrag(offer);
    EXPECT_GT(Listen(0.3).peak, 0.02f);
    Drop();
}

TEST_F(Hearing, TheOlderPlayerIsHeardAndObeysTheVolumes) {
    StartAtFirstShop(*this);
    Run(8);
    Sounds().SetBGMVolume(0);
    Record();
    // This is not the Audio::AudioManager behind Sounds(), yet the volume set there must govern it
    // as well.
    game::AudioManager::PlayOneShot("OnSkillCast");
    EXPECT_GT(Listen(2).peak, 0.02f);
    Sounds().SetSFXVolume(0);
    game::AudioManager::PlayOneShot("OnSkillCast");
    EXPECT_LT(Listen(1).peak, 0.001f);
}

}  // namespace
}  // namespace game
