/*
 * Puts rules for the whole fight on a separate ability system and offers their values to the world
 * as global attributes. Each rule is an ability set held by a grant, and setting it anew revokes
 * the old set before granting the next. Revoking and granting may call back into the service, so a
 * revision number decides which call's value stays. After Dispose the reads return neutral values.
 */
#include "skills/services/player_rule_service.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/statuses/effects/skill_statuses.h"
#include "combat/statuses/gameplay_status_catalog.h"
#include "combat/unit_state/schema/control_rule_schema.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/numbers.h"

namespace game {

// Use this rather than the constructor, which doesn't register the service as the world's
// attribute source.
std::shared_ptr<PlayerRuleService> PlayerRuleService::Create(GameplayAbilitySystemWorld& world,
                                                             const GameplayStatusCatalog& definitions) {
    auto service = std::make_shared<PlayerRuleService>(world, definitions);
    world.Services().globalAttributes = service;
    return service;
}

PlayerRuleService::PlayerRuleService(GameplayAbilitySystemWorld& ownWorld,
                                     const GameplayStatusCatalog& definitions)
    : world(ownWorld),
      player(ownWorld.CreateAbilitySystem()),
      controlRules_(definitions.ControlRules),
      frostEye{.effect = definitions.FrostEyeControlRuleEffect},
      mineralSalts{.effect = definitions.MineralSaltsControlRuleEffect} {}

// Takes the service out of the world only if the world still points to this one, so a successor
// stays registered. The rules are cleared before the ability system is destroyed, because Clear
// revokes only while it is operational.
void PlayerRuleService::Dispose() {
    if (std::exchange(disposed, true)) return;
    // The world may hold the last reference.
    std::shared_ptr<IGameplayGlobalAttributeSource> self;
    // Moving the pointer into self keeps this object alive until the function ends.
    if (!world.IsDisposed() && world.Services().globalAttributes.get() == this)
        self = std::move(world.Services().globalAttributes);
    CombatCleanupBatch batch;
    batch.Run([&] { ClearFrostEye(); });
    batch.Run([&] { ClearMineralSalts(); });
    if (!world.IsDisposed()) batch.Run([&] { world.DestroyAbilitySystem(player->Owner()); });
    batch.ThrowIfFailed();
}

float PlayerRuleService::Read(GameplayAttributeId attribute) const {
    return disposed ? 0 : player->Attributes().GetCurrentValue(attribute);
}

float PlayerRuleService::GetCurrentValue(GameplayAttributeId attribute) {
    return Read(attribute);
}

float PlayerRuleService::FrozenExtension() const {
    return disposed ? 0 : controlRules_->GetFrozenExtension(*player);
}

// The neutral value after Dispose is 1 here, not 0, as 0 would mean slows without strength.
float PlayerRuleService::SlowStrength() const {
    return disposed ? 1 : controlRules_->GetSlowStrength(*player);
}

// Rounded to a whole number and never negative: 2.6 gives 3, and -2 gives 0.
std::int32_t PlayerRuleService::WoundDamageBonus() const {
    return std::max(0, RoundToInt(Read(controlRules_->WoundDamageBonusPerStack)));
}

void PlayerRuleService::SetFrostEye(float extraFrozenTime) {
    if (!disposed)
        Set(frostEye, FrostEyeContent::CreateGrant("Skill.FrostEye", frostEye.effect, extraFrozenTime));
}

void PlayerRuleService::SetMineralSalts(std::int32_t bonusDamagePerStack) {
    if (disposed) return;
    Set(mineralSalts,
        MineralSaltsContent::CreateGrant("Skill.MineralSalts", mineralSalts.effect, bonusDamagePerStack));
}

void PlayerRuleService::Set(Grant& grant, std::shared_ptr<const GameplayAbilitySet> rule) {
    // The number that Clear will leave behind if nobody interferes. From revision 4 this expects
    // 5; a listener that sets the same rule during the clearing moves it to 6 or beyond, and this
    // older call gives up.
    const std::int32_t revision = grant.revision + 1;
    Clear(grant);
    if (disposed || grant.revision != revision) return;
    const AbilitySetHandle handle =
        player->GrantAbilitySet(std::move(rule), GameplaySource(player->Owner(), 0, 0));
    // Granting can call back too. If the rule was set or cleared meanwhile, the set just granted
    // is outdated and is revoked instead of stored, or it would stay with no handle to remove it
    // by.
    if (!disposed && grant.revision == revision)
        grant.handle = handle;
    else if (player->IsOperational())
        player->RevokeAbilitySet(handle);
}

void PlayerRuleService::Clear(Grant& grant) {
    // The handle is emptied and the revision raised before the revoking, so a nested call sees the
    // rule as already cleared and can't revoke it twice.
    const AbilitySetHandle handle = std::exchange(grant.handle, {});
    ++grant.revision;
    if (handle.IsValid() && player->IsOperational()) player->RevokeAbilitySet(handle);
}

}  // namespace game
