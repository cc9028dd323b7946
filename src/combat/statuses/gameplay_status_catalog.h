/*
 * Holds what the registration of the statuses yields: ids that name an effect or ability, and
 * shared contents with their tags and rules. RegisterDefinitions makes the poison part; the
 * factory's Register takes that part with the services and fills the catalog. When the status host
 * is attached, it copies the catalog and picks the poison's effect id and config handle out of the
 * other struct.
 */
#pragma once

#include <memory>

#include "combat/statuses/effects/armor_statuses.h"
#include "combat/statuses/effects/cold_statuses.h"
#include "combat/statuses/effects/enemy_statuses.h"
#include "combat/statuses/effects/healing_statuses.h"
#include "combat/statuses/effects/item_disruption_statuses.h"
#include "combat/statuses/effects/poison_companions.h"
#include "combat/statuses/effects/poison_status.h"
#include "combat/statuses/effects/protection_statuses.h"
#include "combat/statuses/effects/skill_statuses.h"
#include "combat/statuses/effects/wound_status.h"

namespace game {

class CombatAttributeSchema;
class GameplayStatusHostService;
class PoisonGameplayService;
class ProjectileStatusService;

// Made ahead of the catalog, which takes Plagued from here and builds cold venom on Status.
struct PoisonGameplayDefinitions {
    // The poison gun's passive ability.
    AbilityRuntimeId AbilityId;
    // The logic behind this id does its work in OnInstant.
    EffectRuntimeId SettlementEffectId;
    // A placeholder that turns into poison at the hit receives the effect id and config handle of
    // this content.
    std::shared_ptr<const PoisonStatusContent> Status;
    // The same object as Plagued in the catalog.
    std::shared_ptr<const PlaguedStatusContent> Plagued;
    std::shared_ptr<const PoisonResistanceStatusContent> PoisonResistance;
};

// Every other status of one combat session. Copies share the contents; the default one holds nothing.
struct GameplayStatusCatalog {
    // This and the next three are passive abilities that share one ProjectileStatusService.
    AbilityRuntimeId PlagueGunAbilityId;
    AbilityRuntimeId AcidPoolWeaponAbilityId;
    AbilityRuntimeId LavaPoolWeaponAbilityId;
    AbilityRuntimeId ProjectileStatusAbilityId;

    // Placeholders that shots carry. The status host turns them into real statuses at the hit, or drops them.
    EffectRuntimeId ConditionalPoisonEffectId;
    // Becomes poison unless the target is corroded already. The corrosion hook of the host is
    // given this id too.
    EffectRuntimeId AcidPoisonEffectId;
    // The magnitude is the chance.
    EffectRuntimeId ChancePoisonEffectId;
    // Needs at least one stack of slow on the enemy and then a lucky roll.
    EffectRuntimeId FrozenOnSlowDownEffectId;
    // Needs a critical hit and then a lucky roll.
    EffectRuntimeId FrozenOnCriticalHitEffectId;
    // Rolls no chance: the level is the number of poison stacks needed, and anything below 1
    // counts as 1.
    EffectRuntimeId FrozenOnPoisonEffectId;

    // This and the ice one are real effects and no placeholders; the magnitude is the bonus in
    // percent.
    EffectRuntimeId FireDamageTakenEffectId;
    EffectRuntimeId IceDamageTakenEffectId;
    EffectRuntimeId FrostEyeControlRuleEffect;
    EffectRuntimeId MineralSaltsControlRuleEffect;
    GameplayTagId CombatPhaseTag;
    // The host grants no freeze, slow or plague to an enemy that bears this tag.
    GameplayTagId DebuffImmunityTag;

    // Set before ColdResistance and the two control-rule effects, which are built on it.
    std::shared_ptr<const ControlRuleSchema> ControlRules;
    std::shared_ptr<const FrozenStatusContent> Frozen;
    std::shared_ptr<const SlowStatusContent> Slow;
    // Also asked by the host before a slow, which it can block.
    std::shared_ptr<const ColdResistanceStatusContent> ColdResistance;
    std::shared_ptr<const WoundStatusContent> Wound;
    std::shared_ptr<const PlaguedStatusContent> Plagued;
    std::shared_ptr<const ColdVenomStatusContent> ColdVenom;
    std::shared_ptr<const RegenerationStatusContent> Regeneration;
    std::shared_ptr<const CorrosionStatusContent> Corrosion;
    std::shared_ptr<const DebridementStatusContent> Debridement;
    std::shared_ptr<const InvincibleStatusContent> Invincible;
    std::shared_ptr<const MagicProtectionStatusContent> MagicProtection;
    std::shared_ptr<const DamageNegateStatusContent> DamageNegate;
    std::shared_ptr<const HeatPowerStatusContent> HeatPower;
    std::shared_ptr<const ControlImmunityStatusContent> ControlImmunity;
    std::shared_ptr<const EnemyStatusContent> EnemyStatuses;
    std::shared_ptr<const ItemDisruptionStatusContent> ItemDisruption;
    // The one content that is not const, so whoever holds the catalog can change it, and the
    // change shows in every copy.
    std::shared_ptr<ArmorStatusContent> Armor;
    std::shared_ptr<const TimedSkillStatusContent> TimedSkills;
};

// Ids follow the order of registration, so that order must not change. The services that these two are given
// must outlive the world.
struct GameplayCatalogRegistration {
    static PoisonGameplayDefinitions RegisterDefinitions(GameplayCatalogSet& catalogs,
                                                         PoisonGameplayService& poison,
                                                         GameplayStatusHostService& statusHost);
    static AbilityRuntimeId RegisterManaGeneGameplayDefinitions(GameplayCatalogSet& catalogs);
};

// Needs the result of RegisterDefinitions for the same catalogs, as ids mean nothing in another
// set.
struct GameplayStatusCatalogFactory {
    static GameplayStatusCatalog Register(GameplayCatalogSet& catalogs, GameplayStatusHostService& statusHost,
                                          const CombatAttributeSchema& attributes,
                                          const PoisonGameplayDefinitions& poisonDefinitions,
                                          ITimedSkillStatusHost& timedSkills,
                                          ProjectileStatusService& projectileStatuses);
};

}  // namespace game
