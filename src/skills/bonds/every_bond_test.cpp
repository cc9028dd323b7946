// The table of bonds. Each row is a scene that gives one number. It is played with both skills of the bond
// while the bond is locked, so that the bond alone makes the difference when it is played again.
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/statuses/water_puddle_service.h"
#include "economy/coin_manager.h"
#include "engine/base/scope_exit.h"
#include "engine/base/test_mode.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "mechanics/towers/guard_phantom_registry.h"
#include "mechanics/weight/weight_manager.h"
#include "save/save_manager.h"
#include "seeds/seed_manager.h"
#include "skills/bonds/bond_kit.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/catalogue/decoy_puppet_armor.h"
#include "skills/companions/compound_eye_temporary_view.h"
#include "skills/lava_ground_bullet_utility.h"
#include "skills/loot/skill_option_ui.h"
#include "skills/night_market_piggy_growth.h"
#include "skills/skill_ui_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_next_run.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "testing/skill_scenes.h"

namespace game {
namespace {

using namespace skill_scenes;
using skill_kit::BondEffects;
using skill_kit::Bonds;
using skill_kit::Helpers;

double Happens(double, Values) {
    return 1;
}

Skill& OwnedSkill(std::string_view id) {
    return *SkillManager::Instance()->FindSkillById(id);
}

// What the bond gives for one fight: its count now, or -1 when more than `rest` outlives the fight.
double UntilFightEnds(Stage& s, FunctionRef<double()> count, double rest = 0) {
    const double during = count();
    WinFight(s.game);
    s.game.Run(0.5);
    return count() > rest ? -1 : during;
}

// What a wounded enemy takes from the twenty and more spikes of the wall that it strikes.
double PrickedByWall(Stage& s) {
    s.Fight();
    SpikeHostCommands::AddTemporary(&s.Item().Object(), 20);
    EnemyBase& attacker = s.DummyBeside();
    s.Cast();
    Helpers::Wound(attacker, nullptr, 1);
    for (int blow = 0; blow < 20 && Stage::Lost(attacker) == 0; ++blow) Stage::Strike(s.Item(), attacker);
    return Stage::Lost(attacker);
}

void Dash(Stage& s) {
    s.Cast();
    s.SecondsWhile([] { return Stage::Princess().IsDashing(); });
}

EnemyBase& LooseDummy(Stage& s, Vector2 place) {
    EnemyBase& dummy = s.Dummy(place);
    dummy.Rb()->SetBodyType(LightBodyType::Dynamic);
    Stage::Boost(dummy, MoveSpeed, -dummy.ReadPropertyValue(MoveSpeed));
    return dummy;
}

double ThornDamage() {
    return SkillRecord("S_Thorns").GetSkillAttributeValues(1)[0];
}

const std::vector<SkillTrial> kBondTrials{
    // ---- the dash and the thorns
    {.id = "B_ThornRush",
     .play =
         [](Stage& s) {
             s.Fight();
             Dash(s);
             return s.FirstHitOn(s.Dummy(Stage::Princess().VisualCenterPosition().XY() + Vector2{0, -1.6f}),
                                 1);
         },
     .expected = [](double, Values v) { return ThornDamage() * v[1] / 100; }},
    {.id = "B_WindCourier",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         const float before = s.Stat();
         Dash(s);
         return s.Stat() - before;
     }},
    {.id = "B_CrushRoller",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             WeightManager::SetBonusWeightContribution(&s.Item().Object(), "Stage",
                                                       200 - WeightManager::GetTotalWeight());
             const EnemyBase &left = s.Dummy(Stage::kAside - Vector2{1.5f, 0}),
                             &right = s.Dummy(Stage::kAside + Vector2{1.5f, 0});
             Dash(s);
             return Stage::Lost(left) + Stage::Lost(right);
         },
     .expected = [](double, Values v) -> double { return 2 * v[0]; }},
    {.id = "B_HeavyThorns",
     .play =
         [](Stage& s) {
             s.Fight();
             const EnemyBase& dummy = s.Dummy(Stage::kAside + Vector2{0.3f, 0});
             return 100 * s.FirstHitOn(dummy, 0.4) / static_cast<double>(dummy.MaximumHealth());
         },
     .expected = &First},
    {.id = "B_ThornBloom",
     .units = {{"T_SeedSower"}},
     .play =
         [](Stage& s) {
             s.Fight();
             return HitByShot(s, s.Dummy(kFarOff));
         },
     .expected = [](double without, Values v) { return without + ThornDamage() * v[0] / 100; }},

    // ---- shots
    {.id = "B_SonicLock",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             s.Cast();
             s.DummyBeside();
             return s.MostOfBullets(1,
                                    [](const BulletRuntime& shot) { return shot.Combat.PenetrationLimit; });
         },
     .expected = &PlusFirst},
    {.id = "B_TwinFireworks",
     .units = kGun,
     .play =
         [](Stage& s) {
             FightWithAttackOf100(s);
             s.Cast();
             const EnemyBase& target = s.DummyBeside();
             return s.FirstHitOn(s.Dummy(Stage::PlaceOf(target) + Vector2{0.5f, 1.2f}), 1);
         }},
    {.id = "B_EndlessRefraction",
     .units = kLaser,
     .play =
         [](Stage& s) {
             GrantSkill(s.game, "S_Skillet");
             s.Fight();
             s.DummyBeside();
             Stage::Boost(s.Item(), Atk, 100 - s.Stat());
             Stage::Boost(s.Item(), BulletSpeed, 60);
             s.Cast();
             return s.MostOfBullets(2, [](const BulletRuntime& shot) { return shot.Combat.Damage; });
         }},
    {.id = "B_KaleidoRail",
     .units = {{"T_Pistol", {0, 0}}},
     .play =
         [](Stage& s) {
             s.Fight();
             s.StandAt(Stage::PlaceOf(s.Item()) + Vector2{1.2f, 1});
             s.Cast();
             s.StandAt(Stage::kAside);
             s.Dummy(Stage::PlaceOf(s.Item()) + Vector2{2.3f, 2.3f});
             s.SecondsWhile([] { return CountBullets(BulletKind::Projectile) == 0; });
             Stage::Boost(s.Item(), AttackRange, -s.Stat(AttackRange));
             return s.MostOfBullets(
                 1, [](const BulletRuntime&) { return CountBullets(BulletKind::Projectile); });
         }},
    {.id = "B_BountyKill",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         MakeRapid(s);
         return s.CoinsFrom([&] {
             for (int i = 0; i < 30; ++i) {
                 OwnedSkill("S_LuckyBall").ResetResources();
                 s.Cast();
                 const Ref<EnemyBase> dummy = s.DummyBeside(0, 1.2f);
                 s.SecondsWhile([&] { return dummy && !dummy->IsDead(); }, 1);
             }
         });
     },
     .expected = [](double without, Values v) { return without + v[1]; }},
    {.id = "B_ThawVerdict",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         MakeRapid(s);
         const Ref<EnemyBase> dummy = s.DummyBeside();
         const auto lives = [&] {
             if (!dummy || dummy->IsDead()) return false;
             if (!dummy->HasFrozenStatus()) Helpers::Freeze(*dummy, nullptr, 5, 2);
             return true;
         };
         if (s.SecondsWhile(lives, 3) < 3) return -1;
         s.StandAt(Stage::PlaceOf(s.Item()) + Vector2{0, 1});
         s.game.HoldKey(key::kDown);
         s.SecondsWhile(lives, 90);
         s.game.ReleaseKey(key::kDown);
         return !lives();
     },
     .expected = &Happens},
    {.id = "B_MoonFlock",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             return AtNight([&] { return HitByShot(s, s.Dummy(kFarOff)); });
         }},
    {.id = "B_CompoundStorm",
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Cast();
         s.StandAt(kFarOff);
         s.game.Run(0.5);
         return Distance(Stage::PlaceOf(s.game.Find<CompoundEyeTemporaryView>()), kFarOff) < 2;
     },
     .expected = &Happens},

    // ---- attack
    {.id = "B_AceAirspace",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         return s.Stat() / static_cast<float>(skill_kit::CountEmptyTiles());
     },
     .expected = &PlusFirst,
     .tolerance = 0.015},
    {.id = "B_GildedFire",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         CoinManager::Instance()->SetCoin(0);
         s.game.Step(2);
         const float base = s.Stat();
         CoinManager::Instance()->SetCoin(35);
         s.game.Step(2);
         const float before = s.Stat();
         s.Cast();
         const float burning = s.Stat();
         s.SecondsWhile([&] { return s.Stat() > before; });
         return s.Stat() == before ? 100 * (burning - before) / base : -1;
     },
     .expected = [](double without, Values v) { return without + std::floor(35 / v[0]) * v[1]; },
     .tolerance = 0.1},
    {.id = "B_RustEdge",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         for (int i = 0; i < 10; ++i) Stage::Kill(WoundedDummy(s, kFarOff, 10));
         return s.Stat();
     }},
    {.id = "B_OiledClock",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Touch();
         return OwnedSkill("S_EdibleOil").Cooldown();
     },
     .expected = [](double without, Values v) { return without - v[0]; },
     .tolerance = Stage::kFewFrames},
    {.id = "B_ChaliceLink",
     .units = {{"T_BloodPistol"}, {"P_RotPotion", {2, 1}}},
     .play = &LifestealAfterCast,
     .expected = &PlusFirst},
    {.id = "B_Saltblade",
     .play =
         [](Stage& s) {
             s.Fight();
             const EnemyBase& dummy = WoundedDummy(s, kFarOff, 5);
             s.Cast();
             return Stage::Lost(dummy);
         },
     .expected = &GrownByPercent,
     .tolerance = 20},

    // ---- walls, armor and care
    {.id = "B_ArmorBond",
     .units = kWall,
     .play = [](Stage& s) -> double {
         s.Fight();
         s.StandAt({1, 0});
         return s.Item().Armor();
     },
     .expected = &PlusFirst},
    {.id = "B_BarbedArmor",
     .units = kWall,
     .play =
         [](Stage& s) {
             s.Fight();
             const double usual = SpikesOf(s.Item());
             EnemyBase& attacker = s.Dummy({6, -2});
             s.Item().SetArmor(50);
             for (std::int32_t before = 50; s.Item().Armor() <= before && before > 0;) {
                 before = s.Item().Armor();
                 Stage::Strike(s.Item(), attacker);
                 if (SpikesOf(s.Item()) > usual) break;
             }
             return UntilFightEnds(
                 s, [&] { return SpikesOf(s.Item()); }, usual);
         },
     .expected = &PlusFirst},
    {.id = "B_ClownSpikes", .units = kWall, .play = &PrickedByWall, .expected = &GrownByPercent},
    {.id = "B_SaltedSpines",
     .units = kWall,
     .play = &PrickedByWall,
     .expected = &GrownByPercent,
     .tolerance = 1.5},
    {.id = "B_SpikeWave",
     .units = kWall,
     .play =
         [](Stage& s) {
             s.Fight();
             EnemyBase& attacker = s.Dummy({6, -2});
             for (int blow = 0; blow < 50; ++blow) {
                 s.Item().SetHp(s.Item().MaxHp());
                 Stage::Strike(s.Item(), attacker);
             }
             s.game.Run(0.3);
             return CountBullets(BulletKind::Projectile);
         },
     .expected = [](double, Values v) -> double { return v[2]; }},
    {.id = "B_MagneticShell",
     .units = {{"T_SapphireWall"}, {"T_Pistol", {1, 4}}},
     .play =
         [](Stage& s) {
             s.Item(1).SetArmor(100);
             return ArmorKeptUntilNextShop(s) / s.Item(1).Armor();
         },
     .expected = [](double without, Values) { return 2 * without; }},
    {.id = "B_SilverReach",
     .units = kWall,
     .play = [](Stage& s) -> double {
         s.Fight();
         s.game.Run(2.2);
         return s.Item().Armor();
     }},
    {.id = "B_FieldRepair",
     .units = kWall,
     .play = [](Stage& s) -> double {
         s.Item().SetHp(1);
         s.WinWave();
         return s.Item().Hp() - 1;
     },
     .expected = [](double without, Values v) { return without * v[1]; },
     .tolerance = 1},
    {.id = "B_LinkedAid",
     .units = {{"T_Pistol"}, {"P_Connector1", {2, 1}}},
     .play = [](Stage& s) -> double {
         s.Fight();
         Stage::Boost(s.Item(), MaxHp, 100 - s.Stat(MaxHp));
         s.Item().SetHp(1);
         s.StandAt(Stage::PlaceOf(s.Item(1)) + Vector2{0.4f, 0});
         s.Cast();
         return s.Item().Hp();
     },
     .expected = &PlusFirst},
    {.id = "B_ManaPuppet",
     .units = {{"T_MagPolestar"}},
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Cast();
         GiveMana(s, 45);
         return s.game.Find<DecoyPuppetArmor>().Armor();
     },
     .expected = [](double without, Values v) { return without + std::floor(45 / v[0]) * v[1]; }},
    {.id = "B_MassLock",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             s.Touch();
             s.Cast();
             WinFight(s.game);
             return WeightOf(s.Item());
         },
     .expected =
         [](double without, Values) {
             return without + 2 * SkillRecord("S_PlumbBob").GetSkillAttributeValues(1)[0];
         }},

    // ---- frost and poison
    {.id = "B_AbsoluteZero",
     .play = [](Stage& s) -> double {
         s.Fight();
         const EnemyBase& dummy = s.Dummy({-8, -4});
         s.Cast();
         return dummy.HasFrozenStatus();
     },
     .expected = &Happens},
    {.id = "B_FrostVerdict",
     .units = kWall,
     .play =
         [](Stage& s) {
             s.Fight();
             s.Item().SetArmor(40);
             const EnemyBase& dummy = s.Dummy(Stage::kAside + Vector2{1.5f, 0});
             s.game.Step(2);
             s.Cast();
             return Stage::Lost(dummy);
         },
     .expected = [](double, Values v) -> double { return 40 * v[0] / 100; }},
    {.id = "B_Meltwater",
     .play =
         [](Stage& s) {
             s.Fight();
             for (int i = 0; i < 20; ++i) FrozenDummy(s, Stage::kAside + Vector2{1.2f, 0});
             s.game.Step(2);
             s.Cast();
             return CountBullets(BulletKind::Area);
         },
     .expected = [](double, Values v) -> double { return 20 * v[0] / 100; }},
    {.id = "B_Saltstorm",
     .play =
         [](Stage& s) {
             s.Fight();
             const EnemyBase& frozen = FrozenDummy(s, Stage::kAside + Vector2{1.5f, 0});
             const EnemyBase& warm = s.Dummy(Stage::kAside - Vector2{1.5f, 0});
             s.game.Step(2);
             s.Cast();
             return (Stage::Lost(frozen) - Stage::Lost(warm)) / static_cast<double>(frozen.MaximumHealth());
         },
     .expected = [](double, Values v) -> double {
         return SkillRecord("S_SnowSalt").GetSkillAttributeValues(1)[0] * v[0] / 100;
     }},
    {.id = "B_ToxicAir",
     .play = [](Stage& s) -> double {
         s.Fight();
         const EnemyBase& dummy = s.Dummy(Stage::kAside + Vector2{1.5f, 0});
         s.Cast();
         s.game.Run(1.2);
         return dummy.PoisonRuntime()->GetPoisonStack(&dummy);
     },
     .expected = [](double, Values v) -> double { return v[1]; }},
    {.id = "B_ToxicDrag",
     .play =
         [](Stage& s) {
             s.Fight();
             return s.FirstHitOn(PoisonedDummy(s, kFarOff, 25));
         },
     .expected = [](double without, Values v) { return without * (1 + std::floor(25 / v[0]) * v[1] / 100); },
     .tolerance = 1},

    // ---- what is left on the ground
    {.id = "B_AcidFlood",
     .play =
         [](Stage& s) {
             s.Fight();
             s.Cast();
             s.game.Run(12);
             return UntilFightEnds(s, [] { return CountBullets(BulletKind::Area); });
         },
     .expected = [](double, Values) -> double {
         return std::ceil(8 * SkillRecord("S_AcidSprayer").GetSkillAttributeValues(1)[0]);
     }},
    {.id = "B_MoltenCollapse",
     .play =
         [](Stage& s) {
             s.Fight();
             s.Cast();
             s.game.Run(12);
             return UntilFightEnds(s, [] { return CountBullets(BulletKind::Area); });
         },
     .expected = &PlusFirst},
    {.id = "B_ScorchTrack",
     .play = [](Stage& s) -> double {
         s.Fight();
         const auto before = LavaGroundBulletUtility::CountActiveLavaGroundBullets();
         s.StandAt(Stage::kAside - Vector2{6.3f, 0});
         return LavaGroundBulletUtility::CountActiveLavaGroundBullets() - before;
     },
     .expected = [](double, Values) { return 10.0; },
     .tolerance = 1},
    {.id = "B_InvisibleWall",
     .play = [](Stage& s) -> double {
         s.Fight();
         // Beside her way, where only the wall reaches it.
         const EnemyBase& dummy = LooseDummy(s, Stage::kAside + Vector2{-1.5f, 1.4f});
         s.Cast();
         s.game.HoldKey(key::kLeft);
         s.game.Run(0.6);
         s.game.ReleaseKey(key::kLeft);
         return Stage::PlaceOf(dummy).x < Stage::kAside.x - 2.3f;
     },
     .expected = &Happens},
    {.id = "B_BackupBlast", .play = &HitOfCoinBomb, .expected = &GrownByPercent, .tolerance = 2},
    {.id = "B_TrashBomb",
     .play =
         [](Stage& s) {
             s.Fight();
             s.Cast();
             return s.FirstHitOn(s.Dummy(Stage::kAside + Vector2{0, -1}), 16);
         },
     .expected = [](double, Values) -> double {
         return SkillRecord("S_BackupEnergy").GetSkillAttributeValues(1)[0];
     }},
    {.id = "B_TrashStay",
     .play =
         [](Stage& s) {
             s.Fight();
             for (int i = 0; i < 12; ++i) s.Cast();
             return CountTrashCans(s) == 12 ? s.SecondsWhile([&] { return CountTrashCans(s) > 0; }) : 0;
         },
     .expected = &PlusFirst,
     .tolerance = 0.6},

    // ---- guards
    {.id = "B_GravityPuppet",
     .units = kGuard,
     .play =
         [](Stage& s) {
             Skill& pet = GrantSkill(s.game, "S_ShadowPet");
             s.Fight();
             s.game.Run(2);
             pet.Execute();
             const EnemyBase& dummy = s.Dummy(Stage::kAside + Vector2{0, -1});
             double before = 0;
             s.SecondsWhile([&] {
                 if (s.Item().GuardPhantoms()->CountAllActivePhantoms() == 0) return false;
                 before = Stage::Lost(dummy);
                 return true;
             });
             return Stage::Lost(dummy) - before;
         }},
    {.id = "B_MirrorReinforce",
     .units = kGuard,
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Cast();
         return s.Item().GuardPhantoms()->CountAllActivePhantoms();
     },
     .expected = &PlusFirst},

    // ---- seeds and fruits
    {.id = "B_PatrolSeedPouch",
     .units = kGuard,
     .play = [](Stage& s) -> double {
         s.Fight();
         s.game.Run(2.5);
         s.Cast();
         s.game.Run(4);
         return s.game.Find<SeedManager>().SeedCount();
     }},
    {.id = "B_Hydrothorn",
     .play = [](Stage& s) -> double {
         s.Fight();
         BulletInfo water = skill_kit::PrincessShot(OwnedSkill("S_Funnel"), 0, DamageType::Normal);
         s.Dummy({6, -2}).WaterPuddles()->SpawnWaterPuddle({kFarOff, 0}, 1, 3, &water,
                                                           skill_kit::PlayerObject(), nullptr);
         auto& seeds = s.game.Find<SeedManager>();
         const SeedHandle wet = seeds.PlaceSeed({kFarOff, 0}), dry = seeds.PlaceSeed({4, -3, 0});
         s.game.Run(1);
         SeedReadonlyData a, b;
         return seeds.TryGetReadonly(wet, a) && seeds.TryGetReadonly(dry, b) && a.IsFruit && a.IsEnhanced &&
                !b.IsFruit;
     },
     .expected = &Happens},
    {.id = "B_FruitGust",
     .play = [](Stage& s) -> double {
         s.Fight();
         auto& seeds = s.game.Find<SeedManager>();
         const SeedHandle fruit = seeds.PlaceSeed({Stage::kAside - Vector2{2, 0}, 0});
         seeds.ActivateSeedFromStoredSource(fruit);
         s.game.Run(1);
         SeedReadonlyData before, after;
         seeds.TryGetReadonly(fruit, before);
         s.Cast();
         s.game.Run(0.7);
         seeds.TryGetReadonly(fruit, after);
         return before.Position.x - after.Position.x;
     },
     .expected = &PlusFirst,
     .tolerance = 0.3},
    {.id = "B_FruitAid",
     .units = kWall,
     .play =
         [](Stage& s) {
             constexpr int kFruits = 60;
             s.Fight();
             Stage::Boost(s.Item(), MaxHp, 500);
             s.Item().SetHp(1);
             for (int i = 0; i < kFruits; ++i) s.game.Find<SeedManager>().PlaceSeed({kFarOff, 0}, false, 10);
             s.Cast();
             s.Dummy(kFarOff);
             s.game.Run(1);
             return (s.Item().Hp() - 1.0) / kFruits;
         },
     // In place of the berry's chance.
     .expected = &First},

    // ---- coins and chests
    {.id = "B_AlmsTrade",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Touch();
         s.Cast();
         s.game.Step(2);
         return s.Stat();
     },
     .expected =
         [](double without, Values v) {
             return without + v[0] * SkillRecord("S_AlmsBox").GetSkillAttributeValues(1)[0];
         }},
    {.id = "B_GildedTuning",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         CoinManager::Instance()->SetCoin(20);
         s.Touch();
         s.Cast();
         return s.Item().Reward();
     },
     .expected = &PlusFirst},
    {.id = "B_ScrapClaim",
     .play =
         [](Stage& s) {
             constexpr int kItems = 48;
             std::vector<Ref<TowerBase>> guns;
             for (int i = 0; i < kItems; ++i)
                 guns.emplace_back(PutTower(s.game, "T_Pistol", {i % 12, i / 12 + (i / 24) * 4}));
             s.Fight();
             for (const Ref<TowerBase>& gun : guns) Hurt(*gun, 9999);
             s.game.Step(2);
             return 100 * StoredItems() / kItems;
         },
     .expected = &PlusFirst,
     .tolerance = 16},
    {.id = "B_NightMarket",
     .play =
         [](Stage& s) {
             s.WinWave(true);
             return static_cast<double>(s.game.World().FindAll<NightMarketPiggyGrowth>().size());
         },
     .expected = &Happens},
    {.id = "B_FateChoice",
     .play = [](Stage& s) -> double {
         s.Fight();
         SkipToLoot(s.game);
         SceneObject* keep = s.game.TryFind("Content/Keep");
         if (keep) s.game.Click(*keep);
         return keep != nullptr;
     },
     .expected = &Happens},
    {.id = "B_FarTreasure",
     .play = [](Stage& s) -> double {
         SkipToLoot(s.game);
         for (int chest = 0; chest < 5; ++chest) {
             SkillUIManager::Instance()->SpawnSkillChest({-5 + 2.0f * static_cast<float>(chest), -2, 0});
             // While it slides it may cover the chest that is clicked.
             s.game.Run(1.5);
             OpenChest(s.game);
             const std::vector<SkillOptionUI*> cards = OfferedCards(s.game);
             for (std::size_t i = 0; i < cards.size(); ++i) {
                 SkillDataSO* offered = cards[i]->SkillData();
                 if (BondEffects::GetFarTreasureOfferLevelBonus(offered) == 0) continue;
                 const Skill* owned = SkillManager::Instance()->FindSkillById(offered->ID);
                 const std::int32_t before = owned ? owned->Stack() : 0;
                 TakeCard(s.game, i);
                 return OwnedSkill(offered->ID).Stack() - before - 1;
             }
             TakeCard(s.game);
         }
         return 0;
     },
     .expected = [](double, Values v) -> double { return v[1]; }},
};

class EveryBond : public PlayFixture, public ::testing::WithParamInterface<std::size_t> {
protected:
    static const SkillTrial& Row() { return kBondTrials[GetParam()]; }
    static SkillBondDataSO& Record() { return *Ref(SkillBondDataCatalog::GetSkillBondData(Row().id)); }
    static bool IsActive() { return Bonds::IsActive(Row().id); }

    // The price decides at the next change of the skills.
    static void Lock(bool isLocked) { Record().UnlockCost = isLocked ? 1 : 0; }
    void Grant(std::size_t skill) { GrantSkill(*this, Record().SkillIDs[skill]); }
    static void Remove(std::size_t skill) {
        SkillUIManager::Instance()->RemoveSkill(&SkillRecord(Record().SkillIDs[skill]));
    }
    void PutUnits() {
        for (const PlacedUnit& unit : Row().units) PutUnit(*this, unit.id, unit.cell);
    }
    double Play() {
        Random::Shared() = Random(1);
        SkillStage stage(*this, Row().units);
        return Row().play(stage);
    }
};

TEST_P(EveryBond, StartsWithItsSecondSkillActsAndEndsWithEither) {
    StartOnOpenBoard(*this);
    const ScopeExit keepPrice([price = Record().UnlockCost] { Record().UnlockCost = price; });
    ASSERT_EQ(Record().SkillIDs.size(), 2u);
    PutUnits();
    Lock(false);
    Grant(0);
    EXPECT_FALSE(IsActive());
    for (const std::size_t skill : {1, 0}) {
        Grant(skill);
        EXPECT_TRUE(IsActive());
        Remove(1 - skill);
        EXPECT_FALSE(IsActive());
    }
    // The bond has been active twice, so anything that it leaves behind shows in this outcome.
    Lock(true);
    Grant(1);
    ASSERT_FALSE(IsActive());
    const double without = Play();

    StartNextRunOnOpenBoard(*this);
    PutUnits();
    Lock(false);
    Grant(0);
    Grant(1);
    const double with = Play();
    RecordProperty("without", std::to_string(without));
    RecordProperty("with", std::to_string(with));
    EXPECT_GT(std::abs(with - without), Row().tolerance) << "It changes nothing: " << with;
    if (Row().expected) {
        EXPECT_NEAR(with, Row().expected(without, Record().GetAttributeValues()), Row().tolerance)
            << "Without the bond " << without;
    } else {
        EXPECT_GT(with, without);
    }

    // In the middle of what the scene has set going.
    Remove(GetParam() % 2);
    EXPECT_FALSE(IsActive());
    Run(0.5);
}

INSTANTIATE_TEST_SUITE_P(Table, EveryBond, ::testing::Range<std::size_t>(0, kBondTrials.size()),
                         [](const auto& row) { return kBondTrials[row.param].id; });

class BondTable : public PlayFixture {};

TEST_F(BondTable, EveryBondHasOneRow) {
    StartAtFirstShop(*this);
    for (const Ref<SkillBondDataSO>& bond : SkillBondDataCatalog::GetAllSkillBondDatas())
        EXPECT_EQ(std::ranges::count(kBondTrials, bond->ID, &SkillTrial::id), 1) << bond->ID;
}

TEST_F(BondTable, EveryUnlockedBondIsActiveAgainInAContinuedRun) {
    StartAtFirstShop(*this);
    IdList waiting;
    for (const SkillTrial& row : kBondTrials) waiting.push_back(row.id);
    SaveManager::ActiveProgressInputs()->SetUnlockedItems(waiting);
    // First, as it is the one that adds to what is saved.
    std::ranges::stable_partition(waiting, [](const std::string& id) { return id == "B_BountyKill"; });
    // Only three active skills can be owned at once, so this takes several turns.
    const auto grantWhatFits = [&] {
        std::size_t actives = 0;
        for (const std::string& id : waiting) {
            const SkillBondDataSO& bond = *SkillBondDataCatalog::GetSkillBondData(id);
            std::vector<SkillDataSO*> missing = bond.GetSourceSkillDatas();
            std::erase_if(missing,
                          [](SkillDataSO* skill) { return SkillManager::Instance()->HasSkill(skill); });
            const auto more = std::ranges::count(missing, ESkillType::Active, &SkillDataSO::SkillType);
            if (actives + static_cast<std::size_t>(more) > 3) continue;
            actives += static_cast<std::size_t>(more);
            for (const SkillDataSO* skill : missing) GrantSkill(*this, skill->ID);
        }
    };
    do {
        while (!SkillManager::Instance()->ActiveSkills().empty())
            SkillUIManager::Instance()->RemoveSkill(SkillManager::Instance()->ActiveSkills()[0]->SkillData());
        grantWhatFits();
        IdList active = waiting;
        std::erase_if(active, [](const std::string& id) { return !Bonds::IsActive(id); });
        std::erase_if(waiting, [](const std::string& id) { return Bonds::IsActive(id); });
        ASSERT_FALSE(active.empty()) << waiting.front();
        SaveAndContinueInShop(*this);
        for (const std::string& id : active) EXPECT_TRUE(Bonds::IsActive(id)) << id;
    } while (LongTests() && !waiting.empty());
}

}  // namespace
}  // namespace game
