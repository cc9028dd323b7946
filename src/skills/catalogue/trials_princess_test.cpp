// Rows of the table of skills: what the princess does, and what happens to the enemies.
#include "combat/statuses/poison_runtime_service.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/towers/sheep_identity.h"
#include "seeds/seed_manager.h"
#include "skills/catalogue/skill_kit.h"
#include "skills/lava_ground_bullet_utility.h"
#include "testing/play_enemies.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "testing/skill_scenes.h"

namespace game {
namespace {

using namespace skill_scenes;
using Helpers = NewMetaSkillHelpers;

template <class Test>
double Count(const std::vector<Ref<EnemyBase>>& enemies, Test test) {
    return static_cast<double>(
        std::ranges::count_if(enemies, [&](const Ref<EnemyBase>& enemy) { return test(*enemy); }));
}

float BlowsPerSecond(const EnemyBase& enemy) {
    return enemy.AttackController()->GetFinalAttackSpeed(EnemyAttackType::Melee);
}

std::int32_t ManaOf(const FieldItem& item) {
    return item.ManaResources()->GetMana(&item.Object());
}

const SkillTrials princess{
    {.id = "S_MagicStaff",
     .play =
         [](Stage& s) {
             s.Fight(true);
             return s.FirstHitOn(s.Dummy(Stage::kAside + Vector2{2, 0}));
         },
     .expected = [](double without, Values v) -> double {
         return std::ceil(static_cast<float>(without) * (1 + v[0]));
     }},
    {.id = "S_ProteinPowder",
     .play = [](Stage& s) -> double {
         s.Fight();
         return Stage::Princess().BodyMass();
     },
     .expected = &First},
    {.id = "S_PenguinSuit",
     .units = {{"T_IceShooter"}},
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Touch();
         s.game.Step(3);
         return Stage::Princess().EffectiveMoveSpeed();
     },
     .expected = &GrownByFirst},
    {.id = "S_Feather",
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Cast();
         s.SecondsWhile([] { return Stage::Princess().IsDashing(); });
         return (Stage::Princess().BodyPosition() - Stage::kAside).Length();
     },
     .expected = &PlusFirst,
     .tolerance = 0.5},
    {.id = "S_InvisibleHand",
     .units = kWall,
     .play =
         [](Stage& s) {
             s.Fight();
             s.Cast();
             s.game.Step(2);
             return s.SecondsWhile(
                 [&] { return std::ranges::count(skill_kit::TouchedItems(), Ref(s.Item())) > 0; });
         },
     .expected = &PlusFirst,
     .tolerance = Stage::kFewFrames},
    {.id = "S_LavaBoot",
     .play = [](Stage& s) -> double {
         s.Fight();
         s.StandAt(Stage::kAside - Vector2{10.5f, 0});
         return LavaGroundBulletUtility::CountActiveLavaGroundBullets();
     },
     .expected = [](double, Values v) -> double { return std::floor(10.5f / v[0]); }},
    {.id = "S_TrashCan",
     .play =
         [](Stage& s) {
             s.Fight();
             for (int i = 0; i < 12; ++i) s.Cast();
             return CountTrashCans(s);
         },
     .expected = &PlusFirst},
    {.id = "S_Dice",
     .play = [](Stage& s) -> double {
         s.Fight();
         for (const auto& skill : SkillManager::Instance()->ActiveSkills())
             if (skill->DisplayData() != skill->SkillData())
                 return skill->GetResourceConsumptionSkill()->Stack();
         return 0;
     }},
    {.id = "S_Stopwatch",
     .play = [](Stage& s) -> double {
         const Skill& coal = GrantSkill(s.game, "S_Coal");
         s.Fight();
         s.Cast();
         return coal.Cooldown();
     },
     .expected = &ShrunkByFirst,
     .tolerance = Stage::kFewFrames},
    {.id = "S_WoodenAbacus",
     .play = [](Stage& s) -> double {
         Skill& coal = GrantSkill(s.game, "S_Coal");
         s.Fight();
         for (int casts = 1; casts < 8; ++casts) {
             s.Cast();
             if (coal.CanExecute()) return casts;
             coal.SetCooldown(0);
         }
         return 0;
     },
     .expected = &PlusFirst},
};

const SkillTrials care{
    {.id = "S_FirstAidKit",
     .units = kWall,
     .play =
         [](Stage& s) {
             s.Fight();
             s.Touch();
             double cures = 0;
             for (int i = 0; i < 6; ++i) {
                 s.Item().SetHp(1);
                 s.Cast();
                 if (s.Item().Hp() == s.Item().MaxHp()) ++cures;
             }
             return cures;
         },
     .expected = &PlusFirst},
    {.id = "S_Wrench",
     .units = kWall,
     .play =
         [](Stage& s) {
             s.Fight();
             s.Item().SetHp(1);
             s.Touch();
             s.game.Run(0.5);
             return (s.Item().Hp() - 1.0) / s.Item().MaxHp();
         },
     .expected = &PlusFirst,
     .tolerance = 0.01},
    {.id = "S_Defect",
     .units = kWall,
     .play =
         [](Stage& s) {
             s.Item().SetHp(1);
             s.WinWave();
             return (s.Item().Hp() - 1.0) / s.Item().MaxHp();
         },
     .expected = &PlusFirst,
     .tolerance = 0.01},
    {.id = "S_RedString",
     .units = kWall,
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Item().SetHp(1);
         s.StandAt({1, 0});
         s.game.Run(3.5);
         return s.Item().Hp();
     },
     .expected = [](double without, Values v) { return without + std::ceil(3.5 / v[0]); }},
    {.id = "S_RustyKnife",
     .units = kWall,
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Item().SetHp(1);
         Stage::Kill(WoundedDummy(s, kFarOff, 1));
         Stage::Kill(s.Dummy(kFarOff));
         return s.Item().Hp();
     },
     .expected = &PlusFirst},
    {.id = "S_MoonTray",
     .units = {{"T_MagPolestar"}},
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Touch();
         s.Cast();
         return ManaOf(s.Item());
     },
     .expected = &PlusFirst,
     .growsForGood = true},
    {.id = "S_ManaFunnel",
     .units = {{"T_MagPolestar"}, {"T_MagPolestar", {1, 4}}},
     .play =
         [](Stage& s) {
             s.Fight();
             s.Touch();
             s.Cast();
             return s.SecondsWhile([&] {
                 const std::int32_t before = ManaOf(s.Item());
                 s.Item(1).ManaResources()->AddMana(&s.Item(1).Object(), 1);
                 return ManaOf(s.Item()) > before;
             });
         },
     .expected = &PlusFirst,
     .tolerance = Stage::kFewFrames},
};

const SkillTrials enemies{
    {.id = "S_Thorns",
     .play =
         [](Stage& s) {
             s.Fight();
             return s.FirstHitOn(s.Dummy(Stage::kAside + Vector2{0.3f, 0}), 0.4);
         },
     .expected = &PlusFirst},
    {.id = "S_BackupEnergy",
     .units = {{"P_Scope"}},
     .play =
         [](Stage& s) {
             s.Fight();
             const EnemyBase &near = s.DummyBeside(0, 2.5f), &far = s.DummyBeside(0, 4.5f);
             s.game.Step(2);
             Hurt(s.Item(), 9999);
             return Stage::Lost(near) + Stage::Lost(far);
         },
     .expected = &PlusFirst},
    {.id = "S_GravityGrenade",
     .play =
         [](Stage& s) {
             s.Fight();
             s.Cast();
             return s.FirstHitOn(s.Dummy(Stage::kAside + Vector2{2, 0}));
         },
     .expected = &PlusFirst},
    {.id = "S_IceCube",
     .play =
         [](Stage& s) {
             s.Fight();
             const auto around = s.Spiral();
             s.Cast();
             return Count(around, [](EnemyBase& enemy) { return enemy.HasFrozenStatus(); });
         }},
    {.id = "S_Deicer",
     .play =
         [](Stage& s) {
             s.Fight();
             const auto around = s.Spiral();
             for (const Ref<EnemyBase>& enemy : around) Helpers::Freeze(*enemy, nullptr, 5, 2);
             s.Cast();
             return Count(around, [](EnemyBase& enemy) { return enemy.IsDead(); });
         }},
    {.id = "S_MagicBroom",
     .play =
         [](Stage& s) {
             s.Fight();
             s.Spiral();
             s.Cast();
             s.game.Run(1.5);
             return Count(Helpers::LivingEnemies(),
                          [](EnemyBase& enemy) { return SheepIdentity::IsActualSheep(&enemy); });
         }},
    {.id = "S_Fan",
     .play =
         [](Stage& s) {
             s.Fight();
             const auto around = s.Spiral();
             const auto sumOfDistances = [&] {
                 double sum = 0;
                 for (const Ref<EnemyBase>& enemy : around)
                     sum += (Stage::PlaceOf(*enemy) - Stage::kAside).Length();
                 return sum;
             };
             const double before = sumOfDistances();
             s.Cast();
             s.game.Run(0.8);
             return sumOfDistances() - before;
         },
     .tolerance = 1},
    {.id = "S_ClownMask",
     .play = [](Stage& s) -> double {
         s.Fight();
         const EnemyBase& dummy = s.Dummy(kFarOff);
         const float usual = BlowsPerSecond(dummy);
         s.Cast();
         const double faster = BlowsPerSecond(dummy) / usual - 1;
         return faster *
                s.SecondsWhile([&] { return dummy.AttackController()->IsClownMaskDamageSuppressed(); });
     },
     .expected = [](double, Values v) -> double { return v[0] * v[1]; },
     .tolerance = 2 * Stage::kFewFrames},
    {.id = "S_CursedDoll",
     .play = [](Stage& s) -> double {
         s.Fight();
         return PutEnemy(s.game, "Armor", kFarOff).Hp();
     },
     .expected = &ShrunkByFirst,
     .tolerance = 1},
    {.id = "S_Permafrost",
     .play = [](Stage& s) -> double {
         for (int i = 0; i < 12; ++i) PutGene(s.game, "P_Ice", {i % 4, i / 4});
         s.Fight();
         return s.Dummy(kFarOff).ReadPropertyValue(MoveSpeed);
     },
     .expected = [](double without, Values v) { return without * (1 - std::min(12 * 0.02f, v[0])); }},
    {.id = "S_WinterHorn",
     .play = [](Stage& s) -> double {
         s.Fight();
         EnemyBase& dummy = s.Dummy(kFarOff);
         Stage::Boost(dummy, MoveSpeed, -0.45f * dummy.ReadPropertyValue(MoveSpeed));
         s.game.Step();
         return BlowsPerSecond(dummy);
     },
     .expected = [](double without, Values v) { return without * (1 + 4 * v[0]); }},
    {.id = "S_ShepherdsWhip",
     .play = [](Stage& s) -> double {
         s.Fight();
         return PutSheep(s, kFarOff).ReadPropertyValue(MoveSpeed);
     },
     .expected = &ShrunkByFirst},
    {.id = "S_FrostEye",
     .play =
         [](Stage& s) {
             s.Fight();
             const EnemyBase& dummy = FrozenDummy(s, kFarOff, 1);
             return s.SecondsWhile([&] { return dummy.HasFrozenStatus(); });
         },
     .expected = &PlusFirst,
     .tolerance = 0.05},
    {.id = "S_ClingFilm",
     .play =
         [](Stage& s) {
             s.Fight();
             const EnemyBase& dummy = PoisonedDummy(s, kFarOff, 1);
             return s.SecondsWhile([&] { return dummy.PoisonRuntime()->GetPoisonStack(&dummy) > 0; });
         },
     .expected = &PlusFirst,
     .tolerance = 0.05},
    {.id = "S_MoldyBread",
     .play = [](Stage& s) -> double {
         s.Fight();
         const EnemyBase& dummy = PoisonedDummy(s, kFarOff, 5);
         s.game.Step(2);
         return dummy.ReadPropertyValue(MoveSpeed);
     },
     .expected = [](double without, Values v) { return without * (1 - 5 * v[0]); }},
    {.id = "S_VileSpore",
     .play =
         [](Stage& s) {
             s.Fight();
             for (float i = 0; i < 40; ++i) PoisonedDummy(s, {-8 + 0.4f * i, -3}, 10);
             s.game.Run(2.5);
             double lost = 0;
             for (const EnemyBase* dummy : EnemiesOnField()) lost += Stage::Lost(*dummy);
             return lost;
         }},
};

// ---- seeds

std::vector<SeedHandle> Sow(Stage& s, int count, Vector2 place = kFarOff) {
    std::vector<SeedHandle> seeds;
    for (int i = 0; i < count; ++i)
        seeds.push_back(s.game.Find<SeedManager>().PlaceSeed({place, 0}, false, 100));
    return seeds;
}

// The enemy comes when the fruit is ripe, and after a cast.
EnemyBase& DummyOnFruit(Stage& s, bool isEnhanced) {
    const Vector2 place = Stage::kAside + Vector2{2, 0};
    s.Fight();
    s.game.Find<SeedManager>().ActivateSeedFromStoredSource(Sow(s, 1, place)[0], isEnhanced);
    s.game.Run(1);
    s.Cast();
    EnemyBase& dummy = s.Dummy(place);
    s.FirstHitOn(dummy);
    return dummy;
}

const SkillTrials seeds{
    {.id = "S_SowingBag",
     .play =
         [](Stage& s) {
             s.Fight();
             Sow(s, 300);
             return s.game.Find<SeedManager>().SeedCount() / 300.0;
         },
     .expected = &GrownByFirst,
     .tolerance = 0.08},
    {.id = "S_Peanut",
     .play =
         [](Stage& s) {
             s.Fight();
             for (const SeedHandle seed : Sow(s, 300))
                 s.game.Find<SeedManager>().ActivateSeedFromStoredSource(seed);
             return s.game.Find<SeedManager>().FruitCount() / 300.0;
         },
     .expected = &GrownByFirst,
     .tolerance = 0.08},
    {.id = "S_PhoticPanel",
     .play = [](Stage& s) -> double {
         s.Fight();
         Sow(s, 20);
         s.game.Run(2.3);
         return s.game.Find<SeedManager>().FruitCount();
     },
     .expected = [](double, Values v) -> double { return 2 * v[0]; }},
    {.id = "S_RedApple",
     .play = [](Stage& s) { return Stage::Lost(DummyOnFruit(s, false)); },
     .expected = &GrownByFirst,
     .tolerance = 1.5},
    {.id = "S_SunlightMirror",
     .play = [](Stage& s) { return Stage::Lost(DummyOnFruit(s, false)); },
     .expected = [](double without, Values v) { return without * (1 + v[1]); },
     .tolerance = 1.5},
    {.id = "S_StingingCactus",
     .play = [](Stage& s) -> double { return SkillUtils::GetWoundStack(&DummyOnFruit(s, true)); },
     .expected = &PlusFirst},
};

}  // namespace
}  // namespace game
