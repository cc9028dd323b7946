/*
 * Tests the spec writers through their whole cycle: renting, writing, handing over, release and
 * reuse, besides growth, prewarming and the checked buffer. The pool is shared by all tests of the
 * process, so they compare its size with what it was before and don't assume that it starts empty.
 */
#include "combat/ability_system/definitions/projectile_effects.h"

#include "combat/ability_system/error_expectations.h"

#include <gtest/gtest.h>

namespace game {
namespace {

using engine::ErrorKind;
using Writer = ProjectileEffectSpecWriter;

// The level serves as a label by which the tests recognise a spec.
GameplayEffectSpec Spec(std::int32_t level) {
    return {.level = level};
}

std::vector<std::int32_t> Levels(const Writer& writer) {
    std::vector<std::int32_t> levels;
    for (const GameplayEffectSpec& spec : writer.Specs()) levels.push_back(spec.level);
    return levels;
}

TEST(ProjectileEffects, OnlyTheOwnerWrites) {
    Writer* writer = Writer::Rent();
    writer->Add(Spec(1));
    ExpectError(ErrorKind::InvalidOperation, "只有运行时子弹拥有的 ProjectileEffectSpecWriter 可以动态追加。",
                [&] { writer->AddToProjectile(Spec(2)); });
    writer->TransferToProjectile();
    ExpectError(ErrorKind::InvalidOperation, "ProjectileEffectSpecWriter 所有权只能从发射快照转移一次。",
                [&] { writer->TransferToProjectile(); });
    ExpectError(ErrorKind::InvalidOperation, "只有发射快照拥有的 ProjectileEffectSpecWriter 可以写入。",
                [&] { writer->Add(Spec(2)); });
    writer->AddToProjectile(Spec(2));
    EXPECT_EQ(Levels(*writer), (std::vector{1, 2}));

    // Taken while the writer is out, so a true release must raise it by exactly one.
    const std::int32_t pooled = Writer::PooledCount();
    // The shot no longer owns the writer, so this must not take it away from the projectile.
    writer->ReleaseCaptureOwnership();
    EXPECT_EQ(Writer::PooledCount(), pooled);
    writer->ReleaseProjectileOwnership();
    // The second release must not add the writer again, or two shots could later rent the same
    // one.
    writer->ReleaseProjectileOwnership();
    EXPECT_EQ(Writer::PooledCount(), pooled + 1);
}

TEST(ProjectileEffects, AWriterKeepsItsRoomButNotItsSpecs) {
    Writer* writer = Writer::Rent();
    // The pool may hand out a writer that an earlier test has enlarged, so the exact capacity is
    // checked on a new one alone.
    const bool isNew = writer->Capacity() == 0;
    for (int i = 1; i <= 3; ++i) writer->Add(Spec(i));
    if (isNew) {
        // The first Add makes room for 2, the third doubles it to 4.
        EXPECT_EQ(writer->Capacity(), 4);
    }
    writer->RemoveCaptureSpecAt(0);
    EXPECT_EQ(Levels(*writer), (std::vector{2, 3}));
    // Removal must clear the slot behind the last spec, not just lower the count.
    EXPECT_EQ(writer->Items()[2], GameplayEffectSpec());
    // Two specs are left, so index 2 is refused although the array has a slot there.
    EXPECT_EQ(
        ExpectError(ErrorKind::ArgumentOutOfRange, "", [&] { writer->RemoveCaptureSpecAt(2); }).Parameter(),
        "index");
    const std::int32_t capacity = writer->Capacity();
    writer->ReleaseCaptureOwnership();
    // The pool hands out the last returned writer first. The checks below depend on getting this
    // very one back.
    ASSERT_EQ(Writer::Rent(), writer);
    EXPECT_EQ(writer->Count(), 0);
    EXPECT_EQ(writer->Capacity(), capacity);
    EXPECT_EQ(writer->Items()[0], GameplayEffectSpec());
    writer->ReleaseCaptureOwnership();
}

// An empty writer once gave room for two, whatever was asked.
TEST(ProjectileEffects, AnEmptyWriterMakesTheRoomItIsAskedFor) {
    // Made outside the pool and never released, so the pool never holds a pointer to this local
    // object.
    Writer writer;
    writer.EnsureCapacity(10);
    EXPECT_EQ(writer.Capacity(), 10);
    writer.EnsureCapacity(11);
    // Twice the old 10 is more than the 11 asked for.
    EXPECT_EQ(writer.Capacity(), 20);
    Writer small;
    small.EnsureCapacity(1);
    // A request below the initial capacity is raised to it.
    EXPECT_EQ(small.Capacity(), 2);
}

TEST(ProjectileEffects, PrewarmingIsLimitedPerCall) {
    const std::int32_t pooled = Writer::PooledCount();
    Writer::Prewarm(pooled + 5, 3);
    EXPECT_EQ(Writer::PooledCount(), pooled + 3);
    Writer::Prewarm(pooled + 5, 3);
    // The first call makes 3 and the second 2, so this one finds the pool full and makes none.
    Writer::Prewarm(pooled + 5, 3);
    EXPECT_EQ(Writer::PooledCount(), pooled + 5);
}

TEST(ProjectileEffects, ABufferCountsWhatItHas) {
    // An empty span can't hold 2 specs, and the error must name the parameter.
    EXPECT_EQ(
        ExpectError(ErrorKind::ArgumentOutOfRange, "", [] { ProjectileEffectSpecBuffer({}, 2); }).Parameter(),
        "count");
    EXPECT_TRUE(ProjectileEffectSpecBuffer({}, 0).Used().empty());
}

}  // namespace
}  // namespace game
