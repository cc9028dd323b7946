#include "catalog/records/enemy_data.h"

#include "catalog/records/enemy_tag.h"
#include "engine/scene/object.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using testing::ElementsAre;

TEST(EnemyData, EachAttackReadsItsOwnFields) {
    EnemyDataSO data;
    EXPECT_THAT(data.AttackType, ElementsAre(EnemyAttackType::Melee));
    data.RangedAttackRange = 1;
    data.RangedAttackRangeVariance = 2;
    data.RangedProjectileCount = 0;
    data.RangedSpreadAngle = -5;
    data.SuicideDamage = 15;
    data.AuraRange = 3;
    EXPECT_EQ(data.GetAttackDamage(EnemyAttackType::Suicide), 15);
    EXPECT_EQ(data.GetAttackDamage(EnemyAttackType::Build), 0);
    EXPECT_EQ(data.GetRandomizedAttackRange(EnemyAttackType::Aura), 3);
    EXPECT_EQ(data.GetProjectileCount(EnemyAttackType::Ranged), 1);
    EXPECT_EQ(data.GetProjectileSpreadAngle(EnemyAttackType::Ranged), 0);
    for (int i = 0; i < 100; ++i) {
        const float range = data.GetRandomizedAttackRange(EnemyAttackType::Ranged);
        EXPECT_TRUE(range >= 0 && range <= 3) << range;
    }
    EXPECT_FALSE(EnemyDataSO::RequiresDetector(EnemyAttackType::Summon));
    EXPECT_TRUE(EnemyDataSO::RequiresDetector(EnemyAttackType::Charge));
}

TEST(EnemyTagTokenRequirement, OneOwnedTagIsEnough) {
    using Helper = EnemyTagTokenRequirementHelper;
    const std::vector<EItemTag> none, freeze{EItemTag::Freeze};
    EnemyTagSO tag;
    tag.RequiredTokenTags = {EItemTag::Poison, EItemTag::None, EItemTag::Poison, EItemTag::Freeze};
    EXPECT_THAT(Helper::GetRequiredTags(&tag), ElementsAre(EItemTag::Poison, EItemTag::Freeze));
    EXPECT_TRUE(Helper::IsAvailableByOwnedTokenTags(&tag, freeze));
    EXPECT_FALSE(Helper::IsAvailableByOwnedTokenTags(&tag, none));
    EXPECT_TRUE(Helper::IsAvailableByOwnedTokenTags(&tag, std::nullopt));
    EXPECT_FALSE(Helper::IsAvailableByOwnedTokenTags(nullptr, freeze));
    tag.RequiredTokenTags = {EItemTag::Normal, EItemTag::Poison};
    EXPECT_TRUE(Helper::IsAvailableByOwnedTokenTags(&tag, none));
}

}  // namespace
}  // namespace game
