/*
 * Skills that open item tags in the shop and otherwise do nothing themselves. Constructing one
 * passes its tags to the shop's item pool, and the skill keeps its own list for whoever asks
 * later. The concrete tokens are one template filled with different tags, registered one by one at
 * the end.
 */
#include "skills/catalogue/token_skills.h"

#include "economy/shop_item_pool.h"
#include "skills/skill_registry.h"

namespace game {

Skill_TagTokenBase::Skill_TagTokenBase(SkillDataSO& data, std::vector<EItemTag> tags)
    : PassiveSkill(data), tokenTags(std::move(tags)) {
    // Reads the member, because the parameter has already been moved from and may be empty.
    RegisterTokenTags(tokenTags);
}

void Skill_TagTokenBase::RegisterTokenTags(const std::vector<EItemTag>& tags) {
    // Without a shop pool the tags are not added, and nothing here tries again; the token's own
    // list is still complete.
    if (ShopItemPool* pool = ShopItemPool::TryFind()) pool->AddTokenTags(tags);
}

namespace {

// The list may be empty: Token<> is a token that adds no tags.
template <EItemTag... tags>
class Token final : public Skill_TagTokenBase {
public:
    explicit Token(SkillDataSO& data) : Skill_TagTokenBase(data, {tags...}) {}
};

using Skill_BulletToken = Token<EItemTag::Bullet>;
using Skill_PoisonToken = Token<EItemTag::Poison>;
using Skill_FreezeToken = Token<EItemTag::Freeze>;
using Skill_ExplosiveToken = Token<EItemTag::Explosive>;
using Skill_DefendToken = Token<EItemTag::Defend>;
using Skill_ConnectToken = Token<EItemTag::Connect>;
using Skill_CoatingToken = Token<EItemTag::Coating>;
using Skill_BloodToken = Token<EItemTag::Blood>;
using Skill_WealthToken = Token<EItemTag::Wealth>;
using Skill_NatureToken = Token<EItemTag::Nature>;
using Skill_HeavyToken = Token<EItemTag::Heavy>;
using Skill_ManaToken = Token<EItemTag::Mana>;
using Skill_LaserToken = Token<EItemTag::Laser>;
using Skill_GuardToken = Token<EItemTag::Guard>;
using Skill_EnergyToken = Token<>;

REGISTER_SKILL(Skill_BulletToken);
REGISTER_SKILL(Skill_PoisonToken);
REGISTER_SKILL(Skill_FreezeToken);
REGISTER_SKILL(Skill_ExplosiveToken);
REGISTER_SKILL(Skill_DefendToken);
REGISTER_SKILL(Skill_ConnectToken);
REGISTER_SKILL(Skill_CoatingToken);
REGISTER_SKILL(Skill_BloodToken);
REGISTER_SKILL(Skill_WealthToken);
REGISTER_SKILL(Skill_NatureToken);
REGISTER_SKILL(Skill_HeavyToken);
REGISTER_SKILL(Skill_ManaToken);
REGISTER_SKILL(Skill_LaserToken);
REGISTER_SKILL(Skill_GuardToken);
REGISTER_SKILL(Skill_EnergyToken);

}  // namespace
}  // namespace game
