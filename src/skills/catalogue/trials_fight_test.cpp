// Rows of the table of skills: what changes the hits of a fight, and what is dropped into it.
#include <map>
#include "combat/statuses/poison_runtime_service.h"
#include "economy/coin_manager.h"
#include "engine/animation/feedback_player.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "mechanics/towers/guard_combat_runtime_service.h"
#include "mechanics/towers/guard_commander_mark_service.h"
#include "mechanics/towers/guard_phantom_registry.h"
#include "mechanics/weight/weight_manager.h"
#include "player/weapon_base.h"
#include "run/loop/level_manager.h"
#include "run/waves/wave_manager.h"
#include "seeds/seed_manager.h"
#include "skills/catalogue/decoy_puppet_armor.h"
#include "skills/catalogue/skill_kit.h"
#include "skills/focus_lens_temporary_controller.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/skill_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_grid.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "testing/skill_scenes.h"

namespace game {
namespace {

using namespace skill_scenes;
using Helpers = NewMetaSkillHelpers;

// The share of many enemies for which this holds.
double ShareOfDummies(Stage& s, FunctionRef<bool(EnemyBase&)> holds) {
    constexpr int kDummies = 400;
    double count = 0;
    for (int i = 0; i < kDummies; ++i) {
        const Ref<EnemyBase> dummy = s.Dummy(kFarOff);
        if (holds(*dummy)) ++count;
        if (dummy && !dummy->IsDead()) Stage::Kill(*dummy);
    }
    return count / kDummies;
}

void RipenFruit(Stage& s, Vector2 place) {
    auto& seeds = s.game.Find<SeedManager>();
    seeds.ActivateSeedFromStoredSource(seeds.PlaceSeed({place, 0}, false, 10));
}

// Fast beams, which cross the view many times a second.
void ArmLaser(Stage& s) {
    s.Fight();
    s.DummyBeside();
    Stage::Boost(s.Item(), BulletSpeed, 60);
}

const SkillTrials weapon{
    {.id = "S_ArtificialHeart",
     .play =
         [](Stage& s) {
             s.Fight(true);
             const std::int32_t usual = PrincessWeapon().CurrentDamage();
             auto& dragon = DragonUnit().Get<TowerBase>();
             dragon.SetHp(1);
             dragon.RecoverHp(1);
             s.game.Step();
             return s.SecondsWhile([&] { return PrincessWeapon().CurrentDamage() == 2 * usual; });
         },
     .expected = &PlusFirst,
     .tolerance = Stage::kFewFrames},
    {.id = "S_AtrocityMedal",
     .play = [](Stage& s) -> double {
         s.Fight();
         GivePrincess(s.game, "MagicWand");
         WoundedDummy(s, kFarOff, 40);
         s.game.Step(2);
         return PrincessWeapon().Get<TowerBase>().ReadPropertyValue(AttackSpeed);
     },
     .expected = [](double without, Values v) { return without * (1 + std::min(40 * 0.02f, v[0])); }},
    {.id = "S_BloodCollector",
     .play = [](Stage& s) -> double {
         s.Fight(true);
         for (const std::int32_t wounds : {0, 1, 4}) WoundedDummy(s, kFarOff, wounds);
         s.game.Step(2);
         return PrincessWeapon().CurrentDamage();
     },
     .expected = [](double without, Values v) { return without + 2 * v[0]; }},
    {.id = "S_ImpactDrill",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight(true);
         WeightManager::SetBonusWeightContribution(&s.Item().Object(), "Stage",
                                                   101 - WeightManager::GetTotalWeight());
         s.game.Step(2);
         return PrincessWeapon().CurrentDamage();
     },
     .expected = [](double without, Values v) { return without + 100 * v[0]; }},
};

const SkillTrials statuses{
    {.id = "S_BioSample",
     .play =
         [](Stage& s) {
             s.Fight();
             return ShareOfDummies(s, [](EnemyBase& dummy) {
                 dummy.PoisonRuntime()->TryApplyPoison(&dummy, nullptr, nullptr, 1);
                 return dummy.PoisonRuntime()->GetPoisonStack(&dummy) == 2;
             });
         },
     .expected = &PlusFirst,
     .tolerance = 0.1},
    {.id = "S_BloodlustCharm",
     .play = [](Stage& s) -> double {
         s.Fight();
         EnemyBase& dummy = s.Dummy(kFarOff);
         for (int i = 0; i < 3; ++i) HitEnemy(dummy, 1);
         return SkillUtils::GetWoundStack(&dummy);
     },
     .expected = &PlusFirst},
    {.id = "S_MineralSalts",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             return s.FirstHitOn(WoundedDummy(s, Stage::PlaceOf(s.Item()) + Vector2{2.5f, 0}, 5));
         },
     .expected = [](double without, Values v) { return without + 5 * v[0]; }},
    {.id = "S_DecayBlade",
     .play =
         [](Stage& s) {
             s.Fight();
             // Without a wounded enemy the cast is free.
             s.Cast();
             const EnemyBase& dummy = WoundedDummy(s, kFarOff, 5);
             s.Cast();
             return Stage::Lost(dummy) / static_cast<double>(dummy.MaximumHealth());
         },
     .expected = [](double, Values v) -> double { return 5 * v[0]; }},
    {.id = "S_SnowSalt",
     .play =
         [](Stage& s) {
             s.Fight();
             const EnemyBase& dummy = FrozenDummy(s, kFarOff, 0.3f);
             return s.FirstHitOn(dummy, 1) / static_cast<double>(dummy.MaximumHealth());
         },
     .expected = &PlusFirst},
    {.id = "S_Funnel",
     .play =
         [](Stage& s) {
             s.Fight();
             return ShareOfDummies(s, [](EnemyBase& dummy) {
                 const double puddles = CountBullets(BulletKind::Area);
                 Helpers::Freeze(dummy, nullptr, 5, 2);
                 Stage::Kill(dummy);
                 return CountBullets(BulletKind::Area) > puddles;
             });
         },
     .expected = &PlusFirst,
     .tolerance = 0.1},
    {.id = "S_FrostMirror",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             s.Item().SetArmor(40);
             EnemyBase& dummy = s.DummyBeside();
             Helpers::Freeze(dummy, nullptr, 5, 2);
             return s.FirstHitOn(dummy);
         },
     .expected = [](double without, Values v) { return without + 40 * v[0]; }},
    {.id = "S_FrostYoYo",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         Stage::Boost(s.Item(), BulletImpulseStrenth, 10);
         EnemyBase& dummy = s.DummyBeside();
         dummy.Rb()->SetBodyType(LightBodyType::Dynamic);
         Helpers::Freeze(dummy, nullptr, 5, 2);
         const Vector2 before = Stage::PlaceOf(dummy);
         s.FirstHitOn(dummy);
         s.game.Run(0.3);
         return Distance(before, Stage::PlaceOf(dummy));
     },
     .tolerance = 0.08},
    {.id = "S_FullmoonFlask",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         return AtNight([&] {
             EnemyBase& sheep = PutSheep(s, kFarOff);
             sheep.FillHpTo(10'000);
             return HitByShot(s, sheep);
         });
     },
     .expected = [](double without, Values v) { return without + 10'000 * v[0]; },
     .tolerance = 1},
    {.id = "S_GoldenIdol",
     .play = [](Stage& s) -> double {
         EnemySpawnDataPerPoint bosses;
         bosses.ID = "B_ShieldHero";
         bosses.Count = 2;
         CoinManager::Instance()->SetCoin(90);
         StartWaveOf(s.game, {bosses});
         // Its slot tells where the coins went.
         bool hasBounced = false;
         const auto hasCome = [&] {
             const Skill* idol = SkillManager::Instance()->FindSkillById("S_GoldenIdol");
             hasBounced |= idol && idol->LinkedItemUI()->feedbackBounce->IsPlaying();
             return !EnemiesOnField().empty();
         };
         if (!s.game.RunUntil(hasCome)) return -1;
         const int paid = 90 - CoinManager::Instance()->Coin();
         return hasBounced == paid > 0 ? paid : -1;
     },
     .expected = &PlusFirst},
};

const SkillTrials shots{
    {.id = "S_Copier",
     .units = kGun,
     .play =
         [](Stage& s) {
             constexpr int kAttacks = 150;
             FightWithAttackOf100(s);
             MakeRapid(s);
             const EnemyBase& dummy = s.DummyBeside(0, 1.8f);
             int attacks = 0;
             const Subscription counting = s.Tower().OnTowerAttack.Subscribe([&] { ++attacks; });
             s.SecondsWhile([&] { return attacks < kAttacks; }, 30);
             return Stage::Lost(dummy) / (100 * attacks);
         },
     .expected = &GrownByFirst,
     .tolerance = 0.08},
    {.id = "S_LaserScalpel",
     .units = kLaser,
     .play =
         [](Stage& s) {
             FightWithAttackOf100(s);
             return s.FirstHitOn(WoundedDummy(s, Stage::PlaceOf(s.Item()) + Vector2{2.5f, 0}, 1));
         },
     .expected = [](double without, Values v) { return without + 100 * v[0]; },
     .tolerance = 1.5},
    {.id = "S_Magnifier",
     .units = kLaser,
     .play =
         [](Stage& s) {
             FightWithAttackOf100(s);
             for (const float distance : {2.0f, 2.8f}) s.DummyBeside(0, distance);
             return s.FirstHitOn(s.DummyBeside(0, 3.6f));
         },
     .expected = [](double without, Values v) { return without * (1 + 2 * v[0]); },
     .tolerance = 1.5},
    {.id = "S_Kaleidoscope",
     .units = kLaser,
     .play =
         [](Stage& s) {
             GrantSkill(s.game, "S_Skillet");
             ArmLaser(s);
             MakeRapid(s);
             std::map<std::pair<std::int32_t, std::int32_t>, double> ways;
             s.MostOfBullets(20, [&](const BulletRuntime& beam) {
                 return ways[{beam.Identity.InstanceId, beam.Identity.Version}] =
                            beam.Motion.TraveledDistance;
             });
             double sum = 0;
             for (const auto& [beam, way] : ways) sum += way;
             return sum / static_cast<double>(ways.size());
         },
     .tolerance = 1},
    {.id = "S_InfinityMirror",
     .units = kLaser,
     .play =
         [](Stage& s) {
             GrantSkill(s.game, "S_Skillet");
             ArmLaser(s);
             // It is cast with a shot, or the gun would load for some of its time.
             bool hasFired = false;
             const Subscription firing = s.Tower().OnTowerAttack.Subscribe([&] { hasFired = true; });
             s.SecondsWhile([&] { return !hasFired; });
             s.Cast();
             return s.MostOfBullets(6,
                                    [](const BulletRuntime& shot) { return shot.Motion.TraveledDistance; });
         },
     .tolerance = 5},
    {.id = "S_PrismRail",
     .units = {{"T_Pistol", {0, 0}}},
     .play =
         [](Stage& s) {
             FightWithAttackOf100(s);
             // The shot crosses the line whichever way it lies.
             s.StandAt(Stage::PlaceOf(s.Item()) + Vector2{1.2f, 1});
             s.Cast();
             s.StandAt(Stage::kAside);
             return s.FirstHitOn(s.Dummy(Stage::PlaceOf(s.Item()) + Vector2{2.3f, 2.3f}));
         },
     .expected = &GrownByFirst,
     .tolerance = 1.5},
    {.id = "S_HoloLens",
     .units = kGun,
     .play = [](Stage& s) -> double {
         FightWithAttackOf100(s);
         s.StandAt(Stage::PlaceOf(s.Item()) + Vector2{1.3f, 0});
         const double seconds =
             s.SecondsWhile([&] { return !s.game.World().FindFirst<FocusLensTemporaryController>(); }, 11);
         s.game.Run(0.5);
         return s.FirstHitOn(s.DummyBeside()) > 100 ? seconds : 0;
     },
     .expected = &PlusFirst,
     .tolerance = 0.25},
    {.id = "S_CompoundEye",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             double eyes = 0;
             s.StandAt(Stage::PlaceOf(s.Item()) + Vector2{1.3f, 0});
             for (int i = 0; i < 5; ++i) s.Cast();
             for (const auto& skill : SkillManager::Instance()->ActiveSkills()) eyes += skill->UseTimesMax();
             s.DummyBeside(0, 3.5f);
             const double most = s.MostOfBullets(
                 1, [](const BulletRuntime&) { return CountBullets(BulletKind::Projectile); });
             return most >= 20 ? eyes : 0;
         },
     .expected = &PlusFirst},
};

const SkillTrials guards{
    {.id = "S_ChargeBanner",
     .units = {{"T_StdSentry"}, {"T_StdSentry", {4, 1}}},
     .play = [](Stage& s) -> double {
         s.Fight();
         return Stage::Princess().EffectiveMoveSpeed();
     },
     .expected = [](double without, Values v) { return without * (1 + 2 * v[0]); }},
    {.id = "S_CommandWhistle",
     .units = kGuard,
     .play =
         [](Stage& s) {
             s.Fight();
             EnemyBase& dummy = s.Dummy(kFarOff);
             for (int marks = 0; marks < 3; ++marks) dummy.GuardCommanderMarks()->Apply(&dummy);
             return HitByShot(s, dummy);
         },
     .expected = [](double without, Values v) { return without + 100 * 3 * v[0]; },
     .tolerance = 1.5},
    {.id = "S_DoubleYolk",
     .units = kGuard,
     .play =
         [](Stage& s) {
             constexpr int kCasts = 60;
             Skill& pet = GrantSkill(s.game, "S_ShadowPet");
             s.Fight();
             double phantoms = 0;
             const Subscription counting =
                 s.Item().GuardPhantoms()->PhantomCreated.Subscribe([&](auto&&...) { ++phantoms; });
             for (int i = 0; i < kCasts; ++i) {
                 pet.ResetResources();
                 s.Cast();
             }
             return phantoms / kCasts;
         },
     .expected = &GrownByFirst,
     .tolerance = 0.13},
    {.id = "S_PatrolMap",
     .units = kGuard,
     .play =
         [](Stage& s) {
             s.Fight();
             s.game.Run(2.5);
             s.Cast();
             // Until it has come back from the border to her side.
             const Ref<SpriteRenderer> figure =
                 s.Tower().GuardCombat()->TryGetGuardVisualRenderer(&s.Tower());
             const auto isOnBorder = [&] {
                 const Vector2 place = Stage::PlaceOf(*figure);
                 return std::abs(place.x) > 5.5f || std::abs(place.y) > 3.5f;
             };
             s.game.Run(3);
             return isOnBorder() ? 3 + s.SecondsWhile(isOnBorder) : 0;
         },
     .expected = &PlusFirst,
     .tolerance = 1},
};

const SkillTrials dropped{
    {.id = "S_AcidSprayer",
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Cast();
         const double pools = CountBullets(BulletKind::Area);
         return s.FirstHitOn(s.Dummy(Stage::kAside + Vector2{0.5f, 0}), 1) > 0 ? pools : 0;
     },
     .expected = [](double, Values v) -> double { return std::ceil(8 * v[0]); }},
    {.id = "S_CobraEye",
     .units = {{"T_AcidGun"}},
     .play =
         [](Stage& s) {
             s.Fight();
             s.DummyBeside();
             return s.MostOfBullets(2, [](const BulletRuntime& pool) { return pool.Collision.TickInterval; });
         },
     .expected = &ShrunkByFirst},
    {.id = "S_CoinBomb",
     .play = &HitOfCoinBomb,
     .expected = [](double, Values v) -> double { return v[0] * (20 + v[1]); }},
    {.id = "S_DecoyDoll",
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Cast();
         const Ref<DecoyPuppetArmor> puppet = s.game.World().FindFirst<DecoyPuppetArmor>();
         if (!puppet) return 0;
         const std::int32_t armor = puppet->Armor();
         s.StandAt(kFarOff);
         // The dragon lies the other way.
         PutEnemy(s.game, "Common", Stage::kAside + Vector2{-2, 0});
         return s.game.RunUntil([&] { return puppet->Armor() < armor; }) ? armor : 0;
     },
     .expected = &PlusFirst},
};

const SkillTrials fruit{
    {.id = "S_Beetle",
     .play =
         [](Stage& s) {
             s.Fight();
             const auto& seeds = s.game.Find<SeedManager>();
             return ShareOfDummies(s, [&](EnemyBase& dummy) {
                 const auto before = seeds.SeedCount();
                 Stage::Kill(dummy);
                 return seeds.SeedCount() > before;
             });
         },
     .expected = &PlusFirst,
     .tolerance = 0.1},
    {.id = "S_Ethylene",
     .play = [](Stage& s) -> double {
         s.Fight();
         auto& seeds = s.game.Find<SeedManager>();
         // Without a seed the cast is free.
         s.Cast();
         for (int i = 0; i < 6; ++i) {
             seeds.PlaceSeed({kFarOff, 0}, false, 10);
             s.Cast();
         }
         return seeds.FruitCount();
     },
     .expected = &PlusFirst},
    {.id = "S_Garlic",
     .play =
         [](Stage& s) {
             s.Fight();
             RipenFruit(s, {-7, 0});
             s.game.Run(1);
             EnemyBase& enemy = PutEnemy(s.game, "Common", {-7, 0});
             enemy.FillHpTo(1000);
             s.SecondsWhile([&] { return enemy.Health() == 1000; }, 2);
             s.game.Step(6);
             return s.SecondsWhile([&] { return enemy.Rb()->LinearVelocity().x < 0; });
         },
     .expected = &PlusFirst,
     .tolerance = 0.3},
    {.id = "S_JuicyBerry",
     .units = kWall,
     .play =
         [](Stage& s) {
             // So many throws of the dice that luck is a hundredth.
             constexpr int kFruits = 1500;
             s.Fight();
             Stage::Boost(s.Item(), MaxHp, kFruits);
             s.Item().SetHp(1);
             for (int i = 0; i < kFruits; ++i) RipenFruit(s, kFarOff);
             s.game.Run(1);
             const EnemyBase& dummy = s.Dummy(kFarOff);
             s.game.Run(1);
             return (s.Item().Hp() - 1) / (Stage::Lost(dummy) / 10);
         },
     .expected = &PlusFirst,
     .tolerance = 0.1},
};

}  // namespace
}  // namespace game
