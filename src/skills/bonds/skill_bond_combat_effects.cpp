#include "skills/bonds/skill_bond_combat_effects.h"

#include "catalog/damage/damage_int_math.h"

namespace game {

void SkillBondCombatEffects::OnFeatherDashStarted(PlayerController*) {
    // UNBUILT: under B_CrushRoller, record the damage of the dash.
}

void SkillBondCombatEffects::OnFeatherDashMoved(PlayerController*, Vector2, Vector2) {
    // UNBUILT: under B_CrushRoller, hurt the enemies along the way.
}

void SkillBondCombatEffects::OnFeatherDashCompleted(PlayerController*, float) {
    // UNBUILT: B_WindCourier adds distance to the paper airplane; B_ThornRush starts an orbit.
}

std::int32_t SkillBondCombatEffects::ResolveThornsDamage(EnemyBase*, std::int32_t fixedDamage,
                                                         float multiplier) {
    // UNBUILT: B_HeavyThorns sets a floor from the enemy's maximum health.
    return DamageIntMath::Multiply(fixedDamage, multiplier);
}

void SkillBondCombatEffects::ApplyThornBloomDamage(EnemyBase*, DamageInfo&, TowerBase*) {
    // UNBUILT: B_ThornBloom adds thorn damage to the hits of nature towers.
}

void SkillBondCombatEffects::ApplySonicLockPenetrationBonus(BulletInfo&, bool) {
    // UNBUILT: B_SonicLock lets chasing bullets pierce more targets.
}

void SkillBondCombatEffects::ApplyTwinFireworksToTower(TowerBase*) {
    // UNBUILT: B_TwinFireworks arms the next attack to explode.
}

void SkillBondCombatEffects::ApplyEndlessRefractionDamage(BulletRuntime&) {
    // UNBUILT: B_EndlessRefraction raises the damage at each bounce.
}

void SkillBondCombatEffects::OnLuckyBallExecutionSucceeded() {
    // UNBUILT: B_BountyKill pays a coin by chance.
}

void SkillBondCombatEffects::ApplySaltedSpinesDamageBonus(EnemyBase*, DamageInfo&) {
    // UNBUILT: B_SaltedSpines raises the damage against wounded enemies.
}

float SkillBondCombatEffects::ResolveToxicDragDamageMultiplier(std::int32_t) {
    // UNBUILT: B_ToxicDrag raises poison damage by its stacks.
    return 1;
}

void SkillBondCombatEffects::OnIceCubeFrozen(EnemyBase*, PlayerController*) {
    // UNBUILT: B_FrostVerdict deals ice damage from the highest armor.
}

bool SkillBondCombatEffects::BeginMeltwaterExecution(EnemyBase*) {
    // UNBUILT: B_Meltwater marks the enemy by chance.
    return false;
}

bool SkillBondCombatEffects::TryConsumeMeltwaterExecution(EnemyBase*) {
    // UNBUILT: take the mark of B_Meltwater.
    return false;
}

void SkillBondCombatEffects::CancelMeltwaterExecution(EnemyBase*) {
    // UNBUILT: drop the mark of B_Meltwater.
}

void SkillBondCombatEffects::OnKunaiArmorGranted(SceneObject*) {
    // UNBUILT: B_BarbedArmor gives temporary spikes.
}

void SkillBondCombatEffects::ClearBountyKillState() {
    // UNBUILT: reset the counters of B_BountyKill.
}

void SkillBondCombatEffects::OnGravityGrenadeExploded(Vector3, PlayerController*) {
    // UNBUILT: B_MoltenCollapse leaves lava round the explosion.
}

float SkillBondCombatEffects::ResolveScorchTrackLavaSpacing(float normalSpacing) {
    // UNBUILT: B_ScorchTrack limits the spacing.
    return normalSpacing;
}

SkillBondCombatEffects::BulletEffects SkillBondCombatEffects::CreateScorchTrackLavaEffects(Vector2) {
    // UNBUILT: B_ScorchTrack draws the lava as a track.
    return {};
}

void SkillBondCombatEffects::ClearScorchTrackStates() {
    // UNBUILT: end the lava of B_ScorchTrack.
}

float SkillBondCombatEffects::ResolveAcidFloodDuration(float defaultDuration) {
    // UNBUILT: B_AcidFlood lets acid last until the combat ends.
    return defaultDuration;
}

SkillBondCombatEffects::BulletEffects SkillBondCombatEffects::CreateAcidFloodLifetimeEffects() {
    // UNBUILT: B_AcidFlood ends its pools with the combat.
    return {};
}

void SkillBondCombatEffects::OnFanUsed(PlayerController*, float) {
    // UNBUILT: B_ToxicAir leaves a poison cloud; the newer fan bonds act.
}

void SkillBondCombatEffects::OnInvisibleHandActivated(float) {
    // UNBUILT: B_InvisibleWall extends its wall.
}

void SkillBondCombatEffects::MarkEthyleneEnhancedFruit(std::int32_t) {
    // UNBUILT: B_FruitAid remembers the fruit.
}

std::int32_t SkillBondCombatEffects::GetFruitAidRecoveryAmount(const DamageInfo*, bool) {
    // UNBUILT: B_FruitAid heals when a remembered fruit hits.
    return 0;
}

bool SkillBondCombatEffects::OnFirstAidKitApplied(ILinkable*, std::vector<ILinkable*>*, bool*) {
    // UNBUILT: B_LinkedAid heals through connectors.
    return false;
}

void SkillBondCombatEffects::OnTrashCanExpired(Transform*) {
    // UNBUILT: B_TrashBomb lets the can burst.
}

void SkillBondCombatEffects::OnGreedyHandApplied(std::int32_t) {
    // UNBUILT: B_AlmsTrade counts sales for the alms box.
}

void SkillBondCombatEffects::OnGoldIngotApplied(TowerBase*) {
    // UNBUILT: B_GildedTuning raises the tower's worth.
}

void SkillBondCombatEffects::OnCementBucketApplied(SceneObject*, UnitState*, bool) {
    // UNBUILT: B_MassLock marks the unit.
}

void SkillBondCombatEffects::CopyMassLockTargets(std::vector<Ref<SceneObject>>&) {
    // UNBUILT: list the units that B_MassLock has marked.
}

bool SkillBondCombatEffects::IsMassLockTarget(SceneObject*) {
    // UNBUILT: tell whether B_MassLock has marked the unit.
    return false;
}

void SkillBondCombatEffects::ExportRuntimeStates(OrderedMap<std::string, std::int32_t>&) {
    // UNBUILT: write the counters of B_BountyKill.
}

void SkillBondCombatEffects::RestoreRuntimeStates(const OrderedMap<std::string, std::int32_t>&) {
    // UNBUILT: read the counters of B_BountyKill.
}

void SkillBondCombatEffects::LogicUpdate() {
    // UNBUILT: tick orbits, clouds and the wall, and drop what ends with a combat.
}

void SkillBondCombatEffects::Cleanup() {
    ClearFarTreasureOffers();
    ClearScorchTrackStates();
    ClearBountyKillState();
}

}  // namespace game
