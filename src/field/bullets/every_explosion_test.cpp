/*
 * Plays out explosions from guns, charms and skills and checks their radius, damage, criticals,
 * kill reports and pictures. The trials over Members() go through SetUpGun, which empties the
 * field, puts the gun or charm under test next to one more charm and lines up victims; the trial
 * then steps the fight until a blast or a kill shows up. The firework's radius bonus is a global
 * that outlives a trial, so whoever raises it puts it back to 0.
 */
#include "catalog/records/tower_data.h"
#include "economy/coin_manager.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/render/camera.h"
#include "field/bullets/bullet_runtime.h"
#include "field/entities/player_controller.h"
#include "field/physics2d/light_body.h"
#include "mechanics/towers/sheep_runtime_service.h"
#include "meta/achievement_events.h"
#include "presentation/effects/life_span.h"
#include "skills/catalogue/global_bonus_skills.h"
#include "skills/skill.h"
#include "testing/family_trial.h"
#include "testing/play_mechanisms.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "testing/skill_stage.h"

namespace game {
namespace {

// Whatever a text calls an explosion gets all that is promised to explosions, and kills like one.
class EveryExplosion : public MechanismFixture {
protected:
    struct Burst {
        float radius = 0;
        std::int32_t damage = 0;
    };

    static std::vector<std::string> Members() {
        // Their tooltips explain something else; the charms stand beside a pistol.
        std::vector<std::string> members{"T_MutationBlaster",    "P_BlastLaserHub", "P_BurstfrostGem",
                                         "P_ExplosiveGunpowder", "P_ManafireTNT",   "P_PyroclasticCore",
                                         "P_SanguineMist",       "P_Singularity",   "P_SplinteringCaustic",
                                         "P_VoidMatter"};
        // Guns whose data explains an explosion are added from the catalogue, so a new gun of that
        // kind is tried without a change here.
        for (const std::string& id : MembersOf(Family::Guns)) {
            const auto& explained = Load<TowerDataSO>("SO/Towers/" + id)->MechanismExplanationTypes;
            if (std::ranges::count(explained, MechanismExplanationType::Explosion) > 0) members.push_back(id);
        }
        return members;
    }

    // The charm touches every gun.
    TowerBase& SetUpGun(const std::string& id, TestUnit charm) {
        // So that the sheep of the trial before are there to be cleared.
        Run(0.3);
        ClearField();
        const bool isGun = id.starts_with("T_");
        // A charm under test needs a gun to fire for it, so a pistol stands at {1, 1}. The hub
        // gets a second pistol at {2, 2}, and its added charm goes to {1, 2}, which borders both;
        // elsewhere {0, 1} borders the one gun.
        TowerBase& gun = PutTower(*this, isGun ? id : "T_Pistol", {1, 1});
        if (!isGun) PutGene(*this, id, {2, 1});
        if (id == "P_BlastLaserHub") PutTower(*this, "T_Pistol", {2, 2});
        charm.tags = {EItemTag::Explosive};
        Gene(charm, id == "P_BlastLaserHub" ? Vector2Int{1, 2} : Vector2Int{0, 1});
        // One stands in the laser between two guns. The others have to be pierced.
        for (const Vector2 offset : {Vector2{0.5f, 0.6f}, {1.5f, 0.2f}, {2, 0.2f}, {2.5f, 0.2f}})
            PutVictim(gun, offset);
        return gun;
    }
    void PutVictim(const Component& gun, Vector2 offset, std::int32_t health = kDummyHealth) {
        const Vector2 place = gun.Transform().Position().XY() + offset;
        EnemyBase& enemy = PutEnemy(*this, "Common", NearestPlaceToStand(*this, place, {0, 1}));
        enemy.FillHpTo(health), enemy.SetHp(health);
        enemy.Rb()->SetBodyType(LightBodyType::Static);
        // So that it never strikes back.
        Freeze(enemy);
    }
    // A bomb sheep bursts when somebody kills it.
    void KillSheep() {
        for (EnemyBase* enemy : EnemiesOnField())
            if (Services().SheepRuntime()->IsSheep(enemy)) HitEnemy(*enemy, 9999);
    }
    // Runs until an area that does damage is on the field and gives its radius and damage. Areas
    // without damage are passed over; if several appear in the same step, the last one counts.
    // When the time runs out it throws, since DescribeGrowth divides by the radius and must not
    // get an empty burst.
    Burst FirstBurst(const std::string& id, const std::string& compressor) {
        SetUpGun(id, {"P_PowderCompressor", compressor});
        Burst first;
        const auto isFound = [&] {
            KillSheep();
            for (const BulletRuntime* area : Bullets(true))
                if (area->Combat.Damage > 0) first = {area->Visual.RootScale.x, area->Combat.Damage};
            return first.damage > 0;
        };
        if (!RunUntil(isFound, 15)) ThrowInvalidOperation("nothing has exploded");
        return first;
    }
    // Returns an empty text when all is well, otherwise the numbers. With "100,50" the damage must
    // double and the radius grow by half; with a firework bonus of 1 the radius must double. A
    // plain burst of 20 damage and radius 1.2 thus has to become 40 and 1.8, and 2.4 wide with the
    // firework.
    std::string DescribeGrowth(const std::string& id) {
        const Burst plain = FirstBurst(id, "0,0"), compressed = FirstBurst(id, "100,50");
        Skill_Firework::GlobalExplosionRadiusBonus = 1;
        const Burst wide = FirstBurst(id, "0,0");
        // Back to 0 before the next member, whose plain burst would otherwise be measured already
        // widened.
        Skill_Firework::GlobalExplosionRadiusBonus = 0;
        if (compressed.damage == 2 * plain.damage &&
            std::abs(compressed.radius / plain.radius - 1.5f) < 0.01f &&
            std::abs(wide.radius / plain.radius - 2) < 0.01f)
            return {};
        return Format("damage {0}, compressed {1}; radius {2:0.##}, ", plain.damage, compressed.damage,
                      plain.radius) +
               Format("compressed {0:0.##}, with firework {1:0.##}", compressed.radius, wide.radius);
    }
};

TEST_F(EveryExplosion, GrowsByTheSameCompressorAndTheSameFirework) {
    Fight();
    EXPECT_EQ(FaultsAmong(Members(), [&](const std::string& id) { return DescribeGrowth(id); }), "");
}

TEST_F(EveryExplosion, TellsTheAchievementAndTheShrapnelOfItsKills) {
    Fight();
    int kills = 0;
    auto counted = AchievementEvents::OnExplosionKillCount.Subscribe([&](std::int32_t) { ++kills; });
    const auto trial = [&](const std::string& id) -> std::string {
        TowerBase& gun = SetUpGun(id, {"P_FragGrenade", "2"});
        // A laser's blasts belong to either of its ends.
        const auto attackOfAll = [&] {
            float sum = 0;
            for (const TowerBase* tower : World().FindAll<TowerBase>()) sum += Stat(*tower);
            return sum;
        };
        const float attack = attackOfAll();
        // SetUpGun first runs on with the guns of the member before, whose late kills must not
        // count for this one.
        kills = 0;
        // Too weak for any blast, and too many for the shots. A hub's laser hits all whom its blasts reach,
        // and mustn't kill them first.
        const std::int32_t health = id == "P_BlastLaserHub" ? 7 : 1;
        for (int i = 0; i < 24; ++i)
            PutVictim(gun, {0.6f + 0.3f * static_cast<float>(i % 8), 0.3f * static_cast<float>(i / 8)},
                      health);
        // KillSheep runs at every step, ahead of the check. Both must be told: the achievement
        // counts a kill, and the summed attack of the towers rises by at least the 2 that one
        // shrapnel kill gives.
        const bool areBothTold =
            RunUntil([&] { return KillSheep(), kills > 0 && attackOfAll() >= attack + 2; }, 15);
        if (areBothTold) return "";
        return kills == 0 ? "the achievement heard of no kill" : "the shrapnel heard of no kill";
    };
    const FamilyException exceptions[]{
        {"T_BlastRefractor", "it explodes at the view's edge, where nobody is"}};
    EXPECT_EQ(FaultsAmong(Members(), trial, exceptions), "");
}

TEST_F(EveryExplosion, OfAMineFeedsTheShrapnelBesideIt) {
    Fight();
    const TowerBase& mine = SetUpGun("T_BasicMine", {"P_FragGrenade", "2"});
    const float attack = Stat(mine);
    // Only this one has a single point of health; the four from SetUpGun have kDummyHealth. So one
    // kill is awaited, and the attack has to be seen at exactly 2 more.
    PutVictim(mine, {0.2f, 0}, 1);
    EXPECT_TRUE(RunUntil([&] { return Stat(mine) == attack + 2; }, 5));
}

TEST_F(EveryExplosion, OfAMineIsNoMoreOftenCriticalWithAFlameCrystalThanTheMineSays) {
    Random::Shared() = Random(7);
    TowerBase& mine = PutTower(*this, "T_BasicMine", {1, 1});
    PutGene(*this, "P_FlameCrystal", {2, 1});
    // Boosted by the difference, so that the rate ends at 40 whatever the mine and the crystal
    // bring: from 5, for example, 35 are added. The share expected below is the same 40 percent.
    SkillStage::Boost(mine, EUnitProperty::CriHitRate, 40 - Stat(mine, EUnitProperty::CriHitRate));
    SkillStage::Boost(mine, EUnitProperty::AttackSpeed, 3);
    Fight();
    for (int i = 0; i < 20; ++i) PutVictim(mine, {0, 0});
    int hits = 0, criticals = 0;
    std::vector<Subscription> watches;
    for (EnemyBase* enemy : EnemiesOnField())
        watches.push_back(enemy->OnHPChanged.Subscribe([&](DamageInfo& hit) {
            ++hits;
            criticals += hit.isCrit;
        }));
    // The mine is healed at every step so that it lasts for the 1000 hits over which the share is
    // taken.
    ASSERT_TRUE(RunUntil([&] { return mine.SetHp(mine.MaxHp()), hits >= 1000; }, 20));
    EXPECT_NEAR(static_cast<double>(criticals) / hits, 0.4, 0.1);
}

TEST_F(EveryExplosion, IsTwiceAsStrongWhenItIsCritical) {
    Fight();
    // Measured first and kept as a number, because SetUpGun then clears the field for the gun with
    // the crystal.
    const std::int32_t plain = FirstBurst("T_GrenadeLauncher", "0,0").damage;
    TowerBase& gun = SetUpGun("T_GrenadeLauncher", {"P_FlameCrystal"});
    SkillStage::Boost(gun, EUnitProperty::CriHitRate, 100);
    std::int32_t critical = 0;
    const auto isFound = [&] {
        // The greatest damage seen counts, so that a weaker or harmless area beside the blast
        // isn't taken for it.
        for (const BulletRuntime* area : Bullets(true)) critical = std::max(critical, area->Combat.Damage);
        return critical > 0;
    };
    ASSERT_TRUE(RunUntil(isFound, 15));
    EXPECT_EQ(critical, 2 * plain);
}

// Four charms and a quick gun once hid the items below them behind a dozen pictures.
TEST_F(EveryExplosion, OfOneHitAndThoseThatFollowAtOnceHideTheFieldNoMoreThanTwo) {
    TowerBase& gun = Tower({.id = "T_Gun"}, {1, 1});
    Gene({"P_ExplosiveGunpowder", "0,1.2,25"}, {2, 1});
    Gene({"P_BurstfrostGem", "1.4,35,1"}, {0, 1});
    Gene({"P_VoidMatter", "1.6,3,35"}, {1, 2});
    Gene({"P_PyroclasticCore", "1.8,60"}, {1, 0});
    SkillStage::Boost(gun, EUnitProperty::AttackSpeed, 8);
    Fight();
    EnemyBase& victim = DummyNear(gun, {-2.5f, 0});
    int hits = 0, mostSeen = 0;
    const Subscription counted = victim.OnHPChanged.Subscribe([&](DamageInfo&) { ++hits; });
    for (int frame = 0; frame < 120; ++frame) {
        Step();
        int seen = 0;
        for (const LifeSpan* picture : World().FindAll<LifeSpan>()) seen += picture->Name() == "Ball";
        mostSeen = std::max(mostSeen, seen);
    }
    // Each charm hurts for itself.
    EXPECT_GT(hits, 30);
    // At least one must be seen, or the upper bound would hold just as well with no pictures at
    // all.
    EXPECT_GE(mostSeen, 1);
    EXPECT_LE(mostSeen, 2);
}

// A burst of frost has no picture of its own.
TEST_F(EveryExplosion, OfBlackPowderIsSeenWithinAWiderBurstOfFrost) {
    const TowerBase& gun = Tower({.id = "T_Gun"}, {1, 1});
    Gene({"P_ExplosiveGunpowder", "0,1.2,25"}, {2, 1});
    Gene({"P_BurstfrostGem", "1.6,35,1"}, {0, 1});
    Fight();
    DummyNear(gun, {-2.5f, 0});
    EXPECT_TRUE(RunUntil([&] { return TryFind("Ball") != nullptr; }, 3));
}

TEST_F(EveryExplosion, OfASkillIsSeenAsFarAsItStrikes) {
    CoinManager::Instance()->SetCoin(20);
    StartQuietFight(*this);
    const std::pair<const char*, float> skills[] = {{"S_BackupEnergy", 3}, {"S_CoinBomb", 2.5f}};
    for (const auto& [id, radius] : skills) {
        SCOPED_TRACE(id);
        Skill& skill = GrantSkill(*this, id);
        skill.ResetResources();
        TowerBase& item = PutTower(*this, "T_Pistol", {9, 4});
        // A passive skill is set off by the death of an item and bursts there; the others are
        // executed and burst at the player. The centre is copied before the item dies.
        const bool isItems = skill.SkillData()->SkillType == ESkillType::Passive;
        const Vector2 center = (isItems ? static_cast<Component&>(item) : *PlayerController::MainPlayer())
                                   .Transform()
                                   .Position()
                                   .XY();
        // The camera has come to rest.
        Run(2);
        const Bitmap before = Picture();
        isItems ? item.Dead() : skill.Execute();
        const auto isSeenAllRound = [&] {
            const Bitmap now = Picture();
            int changed = 0;
            // Looks at 24 points on a circle at 0.8 of the radius, for radius 3 at a distance of
            // 2.4, and compares each with the picture from before. Up to four may look unchanged.
            for (int i = 0; i < 24; ++i) {
                const float angle = static_cast<float>(i) * 2 * kPi / 24;
                const Vector2 place = center + Vector2{std::cos(angle), std::sin(angle)} * (0.8f * radius);
                const Vector3 pixel = World().Module<Cameras>().Main()->WorldToScreen(place);
                const int x = static_cast<int>(pixel.x), y = static_cast<int>(pixel.y);
                changed += now.At(x, y) != before.At(x, y);
            }
            return changed >= 20;
        };
        EXPECT_TRUE(RunUntil(isSeenAllRound, 2));
    }
}

TEST_F(EveryExplosion, OfASkillGrowsWithTheFireworkToo) {
    CoinManager::Instance()->SetCoin(20);
    StartQuietFight(*this);
    const std::pair<const char*, float> skills[] = {
        {"S_BackupEnergy", 3}, {"S_CoinBomb", 2.5f}, {"S_GravityGrenade", 4}};
    for (const auto& [id, radius] : skills) {
        SCOPED_TRACE(id);
        Skill& skill = GrantSkill(*this, id);
        for (const float firework : {0.0f, 1.0f}) {
            ClearField();
            skill.ResetResources();
            Skill_Firework::GlobalExplosionRadiusBonus = firework;
            TowerBase& wall = Plain({1, 1});
            const bool isItems = skill.SkillData()->SkillType == ESkillType::Passive;
            const Component& center =
                isItems ? static_cast<Component&>(wall) : *PlayerController::MainPlayer();
            // One stands inside the plain radius, the other outside it but within the doubled one:
            // for radius 3 they stand at 1.5 and 4.5, and the firework widens the blast from 3 to
            // 6. So the far one may be hurt only in the second round, the near one in both.
            const EnemyBase &near = DummyNear(center, {0, 0.5f * radius}),
                            &far = DummyNear(center, {0, 1.5f * radius});
            isItems ? wall.Dead() : skill.Execute();
            Run(3);
            EXPECT_GT(HealthLost(near), 0);
            EXPECT_EQ(HealthLost(far) > 0, firework > 0);
        }
    }
    Skill_Firework::GlobalExplosionRadiusBonus = 0;
}

}  // namespace
}  // namespace game
