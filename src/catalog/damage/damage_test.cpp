/*
 * Checks the damage arithmetic at its limits, the life of a damage record through reset, transfer
 * and explosion request, and the answer to an unknown buff effect. The arithmetic tests run tables
 * of cases through two functions at once, so each row shows where their results part.
 */
#include "catalog/damage/damage_info.h"
#include "catalog/damage/damage_int_math.h"
#include "catalog/records/buff.h"
#include "engine/base/log.h"
#include "engine/scene/object.h"

#include <gtest/gtest.h>

namespace game {
namespace {

constexpr std::int32_t kMost = 2147483647;
constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

TEST(DamageIntMath, RoundsOneNumber) {
    struct Case {
        double value;
        std::int32_t truncated, rounded;
    };
    // 0.49999999999999994 is the largest double below one half: adding 0.5 and cutting off would
    // wrongly give 1. 2147483646.5 still truncates below the limit but rounds up onto it.
    for (const Case& c : {Case{2.9, 2, 3},
                          {-3.0, 0, 0},
                          {1e10, kMost, kMost},
                          {kNaN, 0, 0},
                          {2.5, 2, 3},
                          {1.4999, 1, 1},
                          {0.5, 0, 1},
                          {-0.5, 0, 0},
                          {0.49999999999999994, 0, 0},
                          {2147483646.5, 2147483646, kMost},
                          {HUGE_VAL, kMost, kMost},
                          {-HUGE_VAL, 0, 0}}) {
        EXPECT_EQ(DamageIntMath::TruncateToDamageInt(c.value), c.truncated) << c.value;
        EXPECT_EQ(DamageIntMath::RoundToDamageInt(c.value), c.rounded) << c.value;
    }
}

TEST(DamageIntMath, Multiplies) {
    struct Case {
        std::int32_t damage;
        float multiplier;
        std::int32_t rounded, raised;
    };
    const auto nan = static_cast<float>(kNaN);
    // The two results differ where the product lies clearly between whole numbers: 3 × 0.1f is
    // about 0.3, which rounds to 0 and is raised to 1. 1 × 0.000001f is so near 0 that even
    // rounding up gives 0.
    for (const Case& c : {Case{5, 0.5f, 3, 3},
                          {3, 0.5f, 2, 2},
                          {1, 0.4999f, 0, 1},
                          {0, 10, 0, 0},
                          {kMost, 2, kMost, kMost},
                          {10, 0.3f, 3, 3},
                          {3, 0.1f, 0, 1},
                          {7, 1.5f, 11, 11},
                          {1000000, 1.0000001f, 1000000, 1000000},
                          {1, 0.000001f, 0, 0},
                          {5, nan, 0, 0},
                          {-5, 2, 0, 0},
                          {5, -1, 0, 0},
                          {1, HUGE_VALF, kMost, kMost}}) {
        EXPECT_EQ(DamageIntMath::Multiply(c.damage, c.multiplier), c.rounded)
            << c.damage << "×" << c.multiplier;
        EXPECT_EQ(DamageIntMath::CeilMultiply(c.damage, c.multiplier), c.raised)
            << c.damage << "×" << c.multiplier;
    }
}

TEST(DamageIntMath, AddsAndClampsWithinItsLimits) {
    EXPECT_EQ(DamageIntMath::Add(kMost, 1), kMost);
    EXPECT_EQ(DamageIntMath::Add(-5, 3), 0);
    // A negative operand isn't raised to 0 before the sum: -5 and 8 give 3, not 8.
    EXPECT_EQ(DamageIntMath::Add(-5, 8), 3);
    EXPECT_EQ(DamageIntMath::ClampToDamageInt(-1), 0);
    EXPECT_EQ(DamageIntMath::ClampToDamageInt(INT64_MAX), kMost);
}

TEST(DamageInfo, ResetMakesItAsNew) {
    DamageInfo info;
    // These defaults aren't zero, so a reset that merely zeroed the fields would lose them.
    EXPECT_EQ(info.CriHitDamage, 2);
    EXPECT_EQ(info.sourceBulletPenetrationUsed, -1);
    EXPECT_EQ(info.lifeStealRecoveryMultiplier, 1);
    info.damage = 7;
    // The name is long enough to need memory of its own in the common standard libraries. A short
    // one would sit inside the string object, and the address check below would prove nothing.
    info.sourceID = "T_Pistol_with_a_long_name";
    info.sourceKind = DamageSourceKind::Seed;
    info.sourceBulletPenetrationLimit = 4;
    info.ignoreArmor = true;
    const char* memory = info.sourceID.data();
    info.Reset();
    EXPECT_EQ(info.damage, 0);
    EXPECT_EQ(info.sourceID, "");
    EXPECT_EQ(info.sourceID.data(), memory) << "a reset must not give the text's memory away";
    EXPECT_EQ(info.sourceKind, DamageSourceKind::Unknown);
    EXPECT_EQ(info.sourceBulletPenetrationLimit, -1);
    EXPECT_FALSE(info.ignoreArmor);
}

// The flags for steps already taken must be cleared in the copy, while the damage and the critical
// result carry over. The last check makes sure that the source record keeps its own flags.
TEST(DamageInfo, TransferredDamageGoesThroughTheReceiversOwnOrder) {
    DamageInfo info;
    info.damage = 9;
    info.isCrit = info.criticalRollResolved = true;
    info.beforeHitResolved = info.combatDamage = info.combatBeforeHitResolved = true;
    info.criticalImmunityResolved = true;
    const DamageInfo clone = info.CloneForDamageTransfer();
    EXPECT_EQ(clone.damage, 9);
    EXPECT_TRUE(clone.isCrit && clone.criticalRollResolved);
    EXPECT_FALSE(clone.beforeHitResolved || clone.combatDamage || clone.combatBeforeHitResolved ||
                 clone.criticalImmunityResolved);
    EXPECT_TRUE(info.beforeHitResolved && info.criticalImmunityResolved);
}

TEST(DamageInfo, AsksForAnExplosionOnlyWithABulletAndItsWorld) {
    int asked = 0;
    DamageInfo::explodeBullet = [&](BulletWorld&, BulletRuntime&, SceneObject*, bool isFinal) {
        // Adds 1 only when the flag arrives as true, so the count also proves that ifFinalBoom is
        // passed on.
        asked += isFinal;
    };
    DamageInfo info;
    int bullet = 0;
    // The bullet types are only declared here, so the address of an int stands in for both
    // objects. That works because the callback never reads through its references.
    info.sourceRuntimeBullet = reinterpret_cast<BulletRuntime*>(&bullet);
    info.RequestSourceBulletExplode(nullptr, true);
    EXPECT_EQ(asked, 0);
    info.sourceRuntimeWorld = reinterpret_cast<BulletWorld*>(&bullet);
    info.RequestSourceBulletExplode(nullptr, true);
    EXPECT_EQ(asked, 1);
    // The callback is static and holds a reference to the local counter; left in place, it would
    // outlive that counter and reach later tests.
    DamageInfo::explodeBullet = nullptr;
}

TEST(Buff, AnUnknownEffectIsToldAndGivesNone) {
    // The capture has to exist before the call whose warning it is asked about.
    LogCapture log;
    EXPECT_FALSE(Buff::CreateByEffectID("BE_Nothing", nullptr));
    EXPECT_TRUE(log.Has(LogType::Warning, "无效的BuffEffect数据！ID:BE_Nothing"));
}

}  // namespace
}  // namespace game
