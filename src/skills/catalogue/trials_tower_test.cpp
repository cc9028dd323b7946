// Rows of the table of skills: what changes the towers, their shots and their armor.
#include "combat/statuses/poison_runtime_service.h"
#include "economy/coin_manager.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/grid/grid_unit.h"
#include "mechanics/genes/mana_mechanic_runtime_service.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/towers/guard_phantom_registry.h"
#include "mechanics/towers/guard_tower_runtime_query.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "player/projector_phantom_controller.h"
#include "skills/lava_ground_bullet_utility.h"
#include "skills/skill.h"
#include "skills/skill_utils.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "testing/skill_scenes.h"

namespace game {
namespace {

using namespace skill_scenes;

// Measures how skills change what towers do, by playing a short fight and reading a stat, a
// bullet, a dummy's loss or a length of time. The usual order is to start the fight, set up
// dummies or boosts, touch the tower or cast, and read last, because a reading taken earlier would
// miss the effect. The functions at the top hold scenes that several rows share, differing in
// units or number of casts. Expected functions either build on the result without the skill or,
// where the skill alone brings the effect, work from its values only. This one casts once in a
// fight and reads the attack straight away.
double AttackInFight(Stage& s) {
    s.Fight();
    s.Cast();
    return s.Stat();
}

// Shots that are not areas count as 0, so the largest radius seen in the two seconds wins and 0
// means that no area appeared. The dummy stands there before the cast to give the tower a target.
double WidestArea(Stage& s) {
    s.Fight();
    s.DummyBeside();
    s.Cast();
    return s.MostOfBullets(2, [](const BulletRuntime& shot) {
        return shot.Identity.Kind == BulletKind::Area ? shot.Collision.Radius : 0;
    });
}

// The clock starts after the last press and runs while the chance is at least 100, so a smaller
// bonus counts as no time at all. One row needs a single press to get there, another needs four.
double SecondsOfSureCriticalHits(Stage& s, int presses) {
    s.Fight();
    for (int i = 0; i < presses; ++i) s.Cast();
    return s.SecondsWhile([&] { return s.Stat(CriHitRate) >= 100; });
}

// Any number of phantoms above zero keeps the clock running, so this is the time until the last
// one has gone, not the life of each.
double SecondsOfPhantom(Stage& s) {
    s.Fight();
    s.Cast();
    return s.SecondsWhile([&] { return s.Item().GuardPhantoms()->CountAllActivePhantoms() > 0; });
}

// Until the first tower has attacked this often.
void FireRapidly(Stage& s, int attacks) {
    MakeRapid(s);
    // The handler counts down the parameter itself, by reference. Keeping the subscription in a
    // local holds it through the run below and lets it end together with the counter.
    const Subscription counting = s.Tower().OnTowerAttack.Subscribe([&] { --attacks; });
    // Several attacks may fall into one step, hence <= 0 and not == 0. After 30 seconds it throws,
    // so a tower that never fires cannot pass for a measured zero.
    if (!s.game.RunUntil([&] { return attacks <= 0; }, 30))
        throw std::runtime_error("The tower holds its fire");
}

// The expected functions show how a bonus applies: some add to the attack, others multiply it.
// With two sentries, a first value of 0.1 gives 1 + 2 * 0.1, so an attack of 10 should become 12.
const SkillTrials attack{
    {.id = "S_AirFreshener", .units = kGun, .play = &AttackInFight},
    {.id = "S_Catalyst", .units = {{"T_PoisonGun"}}, .play = &AttackInFight, .expected = &GrownByFirst},
    {.id = "S_Coal", .units = kGun, .play = &AttackInFight, .expected = &GrownByFirst},
    {.id = "S_SwarmNetwork",
     .units = {{"T_StdSentry"}, {"T_StdSentry", {4, 1}}},
     .play = &AttackInFight,
     .expected = [](double without, Values v) { return without * (1 + 2 * v[0]); }},
    {.id = "S_GoldenBullet",
     .units = kGun,
     .play = [](Stage& s) -> double {
         // The purse is set, not added to, so the 20 in the expected formula holds whatever the
         // run started with. A first value of 0.5 should add 10.
         CoinManager::Instance()->SetCoin(20);
         return s.Stat();
     },
     .expected = [](double without, Values v) { return without + 20 * v[0]; }},
    {.id = "S_Lubricant",
     .units = {{"T_PierceArrow"}, {"T_PierceArrow", {1, 2}}},
     .play = [](Stage& s) -> double { return s.Stat(AttackSpeed); },
     .expected = &PlusFirst},
    {.id = "S_Shuriken",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         // The attack event is raised by hand, so 300 attacks pass without the game clock moving
         // and without a target.
         for (int i = 0; i < 300; ++i) s.Tower().CallOnTowerAttack();
         return s.Stat();
     },
     .expected = &PlusFirst},
    {.id = "S_PaperAirplane",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         // The 11 here is the same 11 as in the expected formula, so the two must change together.
         // With values of 2 for the step and 0.05 for the bonus, floor(11 / 2) is 5 and the attack
         // should grow by a quarter.
         s.StandAt(Stage::kAside - Vector2{11, 0});
         return s.Stat();
     },
     .expected = [](double without, Values v) { return without * (1 + std::floor(11 / v[1]) * v[2]); }},
    {.id = "S_WarDrum",
     .units = kGuard,
     .play = [](Stage& s) -> double {
         s.Fight();
         // The guard follows her from side to side, until it has gone 33 tiles.
         const auto place = [&] { return GuardTowerRuntimeQuery::GetTowerPosition(&s.Tower()); };
         Vector2 last = place();
         float way = 0;
         // This check also does the measuring: each call adds the stretch covered since the call
         // before. The loop and SecondsWhile can both call it, because a second call without
         // movement adds 0.
         const auto isOnItsWay = [&] {
             // exchange stores the new place and hands back the old one, so the next call starts
             // from here and no stretch is counted twice.
             const Vector2 before = std::exchange(last, place());
             way += Distance(before, last);
             return way < 33;
         };
         // Path length counts, not distance from the start, so walking to and fro adds up. If each
         // step is 10 tiles, 33 gives floor(3.3) = 3 steps and 1.15 times the attack, and a small
         // overshoot past 33 changes nothing.
         for (float side = 6; isOnItsWay(); side = -side) {
             s.StandAt({side, 2});
             // The limit of two seconds makes her switch sides even if the guard has already
             // caught up and stands still.
             s.SecondsWhile(isOnItsWay, 2);
         }
         return s.Stat();
     },
     .expected = [](double without, Values v) { return without * (1 + 0.05 * std::floor(33 / v[0])); }},
    {.id = "S_CursedBlade",
     .units = {{"T_Pistol"}, {"T_Pistol", {3, 1}}, {"T_Pistol", {1, 3}}},
     .play =
         [](Stage& s) {
             s.Fight();
             double sum = 0;
             // Each gun is read right after its own touch and cast, before the next is touched.
             // The formula matches the bonus of one gun spread over three: attacks of 10 and a
             // first value of 0.6 make 16 + 10 + 10 = 36, which is 30 * (1 + 0.6 / 3).
             for (std::size_t i = 0; i < 3; ++i) {
                 s.Touch(i);
                 s.Cast();
                 sum += s.Stat(Atk, i);
             }
             return sum;
         },
     .expected = [](double without, Values v) { return without * (1 + v[0] / 3); }},
    {.id = "S_IronHourglass",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         // Tops the gun up to a weight of exactly 10, whatever it weighs by itself: a gun of 3
         // receives 7. This comes before the touch and the cast, so the skill finds the full
         // weight that the expected formula counts on.
         WeightManager::SetBonusWeightContribution(&s.Item().Object(), "Stage",
                                                   10 - WeightManager::GetWeight(&s.Item().Object()));
         s.Touch();
         s.Cast();
         return s.Stat();
     },
     .expected = [](double without, Values v) { return without + 10 * v[0]; }},
    {.id = "S_UnbreakableMirror",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Item().Coatings()->ApplyCoating(s.Item().gridUnit.Get(), "P_GlassCoating", false);
         s.Fight();
         // The armor is set once the fight is on, so nothing done at its start can alter the 40.
         // The two steps then let the attack follow; a first value of 0.5 should add 20.
         s.Item().SetArmor(40);
         s.game.Step(2);
         return s.Stat();
     },
     .expected = [](double without, Values v) { return without + 40 * v[0]; }},
    {.id = "S_BerserkPotion",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Tower().TowerMechanics()->Modifiers()->AddTemporaryRage(&s.Tower(), &s.Tower().Object(), 200, 1,
                                                                   false);
         // The attack is read after the win, so only what is still in force at that point counts.
         // The first value is a percentage here: 30 means 1.3 times the attack.
         WinFight(s.game);
         return s.Stat();
     },
     .expected = [](double without, Values v) { return without * (1 + v[0] / 100); }},
};

// These rows mostly time how long an effect holds. The end is noticed only when the condition is
// next checked, which is why a tolerance of a few frames is allowed.
const SkillTrials timedBuffs{
    {.id = "S_EdibleOil",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             // The usual speed is read inside the fight but before the touch, so the comparison
             // sees only what the touch brings.
             const float usual = s.Stat(AttackSpeed);
             s.Touch();
             // She steps away at once; staying on the gun could renew the effect and stretch the
             // time.
             s.StandAt(Stage::kAside);
             return s.SecondsWhile([&] { return s.Stat(AttackSpeed) > usual; });
         },
     .expected = &PlusFirst,
     .tolerance = Stage::kFewFrames},
    {.id = "S_Radar",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             s.Cast();
             return s.SecondsWhile([&] { return s.Tower().isChaseTarget; });
         },
     .expected = &PlusFirst,
     .tolerance = Stage::kFewFrames},
    {.id = "S_Whetstone",
     .units = kGun,
     .play = [](Stage& s) { return SecondsOfSureCriticalHits(s, 1); },
     .expected = &PlusFirst,
     .tolerance = Stage::kFewFrames},
    {.id = "S_WhetstoneV2",
     .units = kGun,
     .play = [](Stage& s) { return SecondsOfSureCriticalHits(s, 4); },
     .expected = &PlusFirst,
     .tolerance = Stage::kFewFrames},
    {.id = "S_PuffSpikes",
     .units = {{"T_ThornsWall"}},
     .play =
         [](Stage& s) {
             s.Fight();
             const double usual = SpikesOf(s.Item());
             s.Cast();
             // The effect counts only while the spikes are exactly doubled, so a reading taken
             // after the cast could not serve as the usual one. The expected time is the second
             // value alone, as nothing is doubled without the skill.
             return s.SecondsWhile([&] { return SpikesOf(s.Item()) == 2 * usual; });
         },
     .expected = [](double, Values v) -> double { return v[1]; },
     .tolerance = Stage::kFewFrames},
    {.id = "S_DoublePop",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             const float usual = s.Stat(BulletNum);
             s.Cast();
             double attacks = 0;
             // The check comes before each attack: if the doubling lasts three attacks, the fourth
             // check fails and the result is 3. The limit of 20 ends the loop if the doubling
             // never wears off.
             for (; attacks < 20 && s.Stat(BulletNum) == 2 * usual; ++attacks) s.Tower().CallOnTowerAttack();
             return attacks;
         },
     .expected = &PlusFirst},
    {.id = "S_Bubble",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             EnemyBase& attacker = s.Dummy({6, -2});
             s.Touch();
             s.Cast();
             // The condition strikes first and looks at the health afterwards, so the clock stops
             // at the first blow that gets through. Without protection, that is the very first
             // one.
             return s.SecondsWhile([&] {
                 Stage::Strike(s.Item(), attacker);
                 return s.Item().Hp() == s.Item().MaxHp();
             });
         },
     .expected = &PlusFirst,
     .tolerance = Stage::kFewFrames},
    {.id = "S_ShadowPet",
     .units = kGuard,
     .play = &SecondsOfPhantom,
     .expected = &PlusFirst,
     .tolerance = 0.5},
    {.id = "S_PuppetStrings",
     .units = kGuard,
     .play =
         [](Stage& s) {
             // The other skill is granted in both runs, since it brings the phantom to be timed.
             // The time without S_PuppetStrings is then that of S_ShadowPet alone, and the first
             // value is what comes on top.
             GrantSkill(s.game, "S_ShadowPet");
             return SecondsOfPhantom(s);
         },
     .expected = &PlusFirst,
     .tolerance = Stage::kFewFrames},
    {.id = "S_Projector",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             // The condition is negated, so this times the wait until a phantom appears, not how
             // long it stays. The limit of 12 ends the run that has no skill to bring one.
             return s.SecondsWhile([&] { return !s.game.World().FindFirst<ProjectorPhantomController>(); },
                                   12);
         },
     .expected = &First,
     .tolerance = Stage::kFewFrames},
};

// These scenes look either at bullets in flight or at what a dummy loses. A dummy is placed before
// the shooting, because the towers need something to aim at.
const SkillTrials shots{
    {.id = "S_AirPump",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             s.DummyBeside();
             // One attack proves that the gun is firing. It stays rapid afterwards, so the three
             // seconds that follow offer many shots to choose from.
             FireRapidly(s, 1);
             // Each shot's speed is scattered, so the fastest of many is taken.
             return s.MostOfBullets(3, [](const BulletRuntime& shot) { return shot.Motion.Speed; });
         },
     .expected = &PlusFirst,
     .tolerance = 0.8},
    {.id = "S_ArmorSpike",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             s.DummyBeside(0, 1.5f);
             // The loss is read from the farther dummy. The nearer one stands in the line of fire,
             // so a shot has to get past it to count.
             const EnemyBase& behind = s.DummyBeside(0, 2.5f);
             FireRapidly(s, 100);
             return Stage::Lost(behind);
         }},
    {.id = "S_Boomerang",
     .units = kGun,
     .play =
         [](Stage& s) {
             FightWithAttackOf100(s);
             EnemyBase& dummy = s.DummyBeside(0, 3.5f);
             // Waits for the first shot to be in the air. The dummy must live until then to draw
             // fire, and dies right after, so the shot flies on and its damage can be followed.
             s.SecondsWhile([] { return BulletWorldDriver::Current()->ActiveBullets().empty(); });
             Stage::Kill(dummy);
             return s.MostOfBullets(3, [](const BulletRuntime& shot) { return shot.Combat.Damage; });
         },
     .expected = &GrownByFirst,
     .tolerance = 1.5},
    {.id = "S_LongshotGloves",
     .units = kGun,
     .play =
         [](Stage& s) {
             FightWithAttackOf100(s);
             // The extra range of 6 lets the gun reach a dummy placed 8 away, so the distance
             // itself can raise the first hit.
             Stage::Boost(s.Item(), AttackRange, 6);
             return s.FirstHitOn(s.DummyBeside(0, 8), 6);
         },
     .expected = &GrownByFirst,
     .tolerance = 1.5},
    {.id = "S_GreenPaint",
     .units = kGun,
     .play =
         [](Stage& s) {
             s.Fight();
             const EnemyBase& dummy = s.DummyBeside();
             double stacks = 0;
             // Stacks are added up at each attack and not read once at the end, so poison that
             // comes and goes still counts: 2 stacks seen at 10 attacks add 20. Watching has to
             // begin before the gun fires.
             const Subscription watching = s.Tower().OnTowerAttack.Subscribe(
                 [&] { stacks += dummy.PoisonRuntime()->GetPoisonStack(&dummy); });
             FireRapidly(s, 100);
             return stacks;
         }},
    {.id = "S_LuckyBall",
     // The ball would be wasted on a trap, and on a gun that is pledged.
     .units = {{"T_Pistol", {0, 0}},
               {"T_Pistol", {3, 0}},
               {"T_Pistol", {6, 0}},
               {"T_Pistol", {9, 0}},
               {"T_BasicMine", {4, 6}},
               {"T_BasicMine", {6, 6}},
               {"P_MortgageContract", {1, 6}},
               {"T_Pistol", {0, 6}},
               {"T_Pistol", {2, 6}}},
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Cast();
         // Refs are kept, so the dummies can still be asked after the second in which some of them
         // die.
         std::vector<Ref<EnemyBase>> dummies;
         // The index picks the unit to stand beside, so the four free guns have to stay first in
         // the list of units.
         for (std::size_t i = 0; i < 4; ++i) dummies.emplace_back(s.DummyBeside(i, 1.2f));
         s.game.Run(1);
         return static_cast<double>(std::ranges::count_if(dummies, &EnemyBase::IsDead));
     },
     .expected = &PlusFirst},
    {.id = "S_Firework", .units = {{"T_GrenadeLauncher"}}, .play = &WidestArea, .expected = &GrownByFirst},
    {.id = "S_Pepper", .units = {{"T_GrenadeLauncher"}}, .play = &WidestArea, .expected = &GrownByFirst},
    {.id = "S_SpongePad", .units = {{"T_AcidGun"}}, .play = &WidestArea, .expected = &GrownByFirst},
    {.id = "S_ScorcheArmor",
     .units = {{"T_LavaGun"}},
     .play =
         [](Stage& s) {
             s.Fight();
             s.DummyBeside();
             return s.MostOfBullets(2, [](const BulletRuntime& shot) {
                 // Other bullets count as 0, so only the life span of lava on the ground can win.
                 return LavaGroundBulletUtility::IsRuntimeLavaBullet(&shot) ? shot.Motion.LifeSpan : 0;
             });
         },
     .expected = &PlusFirst},
    {.id = "S_RocketModel",
     .units = {{"T_GrenadeLauncher"}, {"P_Balloon", {0, 1}}},
     .play =
         [](Stage& s) {
             s.Fight();
             // Adds just what is missing to reach 200: a launcher with an attack of 35 gets 165. A
             // large attack makes the growth stand out against the tolerance of 1.5.
             Stage::Boost(s.Item(), Atk, 200 - s.Stat());
             const EnemyBase& target = s.DummyBeside();
             // The measured dummy stands about 0.94 from the one the launcher was given first,
             // close enough for a blast there to reach it.
             return s.FirstHitOn(s.Dummy(Stage::PlaceOf(target) + Vector2{0.5f, 0.8f}));
         },
     .expected = &GrownByFirst,
     .tolerance = 1.5},
    {.id = "S_Skillet",
     .units = kLaser,
     .play =
         [](Stage& s) {
             s.Fight();
             s.DummyBeside();
             Stage::Boost(s.Item(), BulletSpeed, 30);
             return s.MostOfBullets(3,
                                    [](const BulletRuntime& shot) { return shot.Motion.TraveledDistance; });
         },
     .tolerance = 2},
    {.id = "S_RemoteControl",
     .units = {{"T_DiscoBall"}},
     .play =
         [](Stage& s) {
             s.Fight();
             const EnemyBase& dummy = s.DummyBeside(0, 3.5f);
             FireRapidly(s, 20);
             // Dividing by attacks, attack and bullets per attack turns the loss into a share of
             // the full damage. With an attack of 5 and 3 bullets, 20 attacks could deal 300, so a
             // loss of 150 gives 0.5.
             return Stage::Lost(dummy) / (20 * s.Stat() * s.Stat(BulletNum));
         },
     .tolerance = 0.25},
    {.id = "S_VenetianBlinds",
     .units = {{"T_Pistol"}, {"P_SplitLens", {2, 1}}},
     .play =
         [](Stage& s) {
             s.Fight();
             s.DummyBeside(0, 3.5f);
             s.SecondsWhile([] { return BulletWorldDriver::Current()->ActiveBullets().empty(); });
             // The bullet passed in is ignored: each call counts all bullets flying at that
             // moment, so the maximum is the largest number in the air at once. The short window
             // leaves little room for later shots to add to it.
             return s.MostOfBullets(0.4, [](const BulletRuntime&) {
                 return static_cast<double>(std::ranges::count_if(
                     BulletWorldDriver::Current()->ActiveBullets(), &BulletRuntime::IsFlying));
             });
         },
     .expected = &PlusFirst},
    {.id = "S_SorceryFragments",
     .units = {{"T_MagPolestar"}},
     .play = [](Stage& s) -> double {
         s.Fight();
         return s.Item().ManaRuntime()->ManaMechanics()->GetOrbitTrackCount(&s.Tower());
     },
     .expected = &PlusFirst},
};

// Most of these rows read armor, the others spikes, wounds, health or weight. Where the expected
// function ignores the result without the skill, its values alone give the figure: 100 * 0.3 means
// that 30 armor should be kept.
const SkillTrials defence{
    {.id = "S_Dumbbell",
     .units = {{"T_SapphireWall"}, {"T_SapphireWall", {1, 2}}},
     .play = &ArmorInFight,
     .expected = &PlusFirst},
    {.id = "S_PressedBrick",
     .units = {{"T_SapphireWall"}, {"P_HeavyWeight", {1, 4}}},
     .play = &ArmorInFight,
     .expected = &PlusFirst},
    {.id = "S_Nest",
     .units = {{"T_StdSentry"}, {"P_MechaNest", {2, 1}}},
     .play = &ArmorInFight,
     .expected = &PlusFirst},
    {.id = "S_TurtleShell",
     .units = kWall,
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Touch();
         s.Cast();
         return s.Item().Armor();
     },
     .expected = &PlusFirst},
    {.id = "S_SilverThread",
     .units = kWall,
     .play = [](Stage& s) -> double {
         s.Fight();
         // The two stays add up to 2.2 seconds, yet neither lasts 2, so it matters whether time is
         // carried over after she steps aside.
         for (const double seconds : {1.6, 0.6}) {
             s.Touch();
             s.game.Run(seconds);
             s.StandAt(Stage::kAside);
         }
         return s.Item().Armor();
     },
     .expected = &PlusFirst},
    {.id = "S_OrnamentalFan",
     .units = kWall,
     .play = [](Stage& s) -> double {
         // S_Coal only serves as something to cast, and it is granted in both runs.
         Skill& coal = GrantSkill(s.game, "S_Coal");
         s.Fight();
         for (int i = 0; i < 7; ++i) {
             // Without this the cooldown would block the casts that follow, as no time passes in
             // between. Seven casts with values of 3 and 5 should give floor(7 / 3) * 5 = 10
             // armor; the seventh starts a new count.
             coal.SetCooldown(0);
             s.Cast();
         }
         return s.Item().Armor();
     },
     .expected = [](double, Values v) -> double { return std::floor(7 / v[0]) * v[1]; }},
    {.id = "S_MagneticJar",
     .units = {{"T_SapphireWall"}, {"T_SapphireWall", {1, 4}}},
     .play = [](Stage& s) -> double {
         s.Fight();
         for (int i = 0; i < 5; ++i) {
             // The first wall is set back to 7 at each pass, so each round starts from the same
             // amount. The armor is read from the second wall; a first value of 3 should leave it
             // with 21.
             s.Item().SetArmor(7);
             // The order matters: she visits the wall that has the armor first, then the one that
             // should receive it.
             for (const std::size_t wall : {0, 1}) {
                 s.Touch(wall);
                 s.Cast();
             }
         }
         return s.Item(1).Armor();
     },
     .expected = [](double, Values v) -> double { return 7 * v[0]; }},
    {.id = "S_ConchShell",
     .units = kWall,
     .play = &ArmorKeptUntilNextShop,
     .expected = [](double, Values v) -> double { return 100 * v[0]; },
     .tolerance = 1},
    {.id = "S_HedgehogSkin",
     .units = kWall,
     .play = [](Stage& s) -> double { return SpikesOf(s.Item()); },
     .expected = &PlusFirst},
    {.id = "S_SeaUrchin",
     .units = {{"T_AegisWall"}},
     .play = [](Stage& s) -> double {
         s.Fight();
         EnemyBase& attacker = s.DummyBeside();
         Stage::Strike(s.Item(), attacker);
         // The wounds are read from the attacker, not from the wall it struck.
         return SkillUtils::GetWoundStack(&attacker);
     },
     .expected = &PlusFirst},
    {.id = "S_TwinStars",
     .units = {{"P_Connector1"}},
     .play = [](Stage& s) -> double { return s.Item().Hp(); },
     .expected = &PlusFirst},
    {.id = "S_PlumbBob",
     .units = kGun,
     .play = [](Stage& s) -> double {
         s.Fight();
         s.Touch();
         // Slightly more than three seconds, so an effect that works by whole seconds has its
         // third one behind it despite the length of a frame.
         s.game.Run(3.2);
         return WeightOf(s.Item());
     },
     .expected = &PlusFirst},
    {.id = "S_StarDust",
     .units = {{"P_BlackHoleDriver"}, {"P_Weight", {1, 4}}},
     .play = [](Stage& s) -> double {
         s.Fight();
         // The weight has to be read while the second unit still stands.
         const double lost = WeightOf(s.Item(1));
         Hurt(s.Item(1), 9999);
         s.game.Step(2);
         // Measuring in units of the lost weight turns a gained share into a plain addition. If
         // the lost weight is 4 and the driver weighs 10, the result is 2.5; gaining half of the 4
         // makes it 12 / 4 = 3, which is 0.5 more.
         return WeightOf(s.Item()) / lost;
     },
     .expected = &PlusFirst,
     .growsForGood = true},
};

}  // namespace
}  // namespace game
