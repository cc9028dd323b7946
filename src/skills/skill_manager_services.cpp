// How the skill manager passes the services of the combat session on to the skills.

#include "combat/session/combat_session.h"
#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/wall_hit_armor_service.h"
#include "economy/virtual_coin_manager.h"
#include "field/obstacles/cursed_vault_curse_service.h"
#include "mechanics/genes/electronic_scale_modifier_service.h"
#include "mechanics/links/connector_runtime_service.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/towers/ice_cream_armor_rule.h"
#include "mechanics/weight/weight_manager.h"
#include "skills/bonds/skill_bond_runtime_service.h"
#include "skills/services/player_rule_service.h"
#include "skills/skill_manager.h"

namespace game {
namespace {

template <class Consumer, class Service>
void Hand(Skill& skill, void (Consumer::*bind)(Service*), Service* service) {
    if (auto* consumer = dynamic_cast<Consumer*>(&skill)) (consumer->*bind)(service);
}

template <class Consumer, class Service>
void HandToAll(const SkillList& skills, void (Consumer::*bind)(Service*), Service* service) {
    for (const auto& skill : skills) Hand(*skill, bind, service);
}

ManaRuntimeService* ManaRuntimeOf(CombatSession* session) {
    return session ? session->ManaRuntime() : nullptr;
}

}  // namespace

void SkillManager::BindServicesTo(Skill& skill) {
    Hand(skill, &IPlayerRulesConsumer::BindPlayerRules, playerRules);
    Hand(skill, &IManaEventConsumer::BindManaSession, manaSession);
    Hand(skill, &IManaOrbitTrackBonusConsumer::BindManaRuntime, ManaRuntimeOf(manaSession));
    Hand(skill, &IWallHitArmorConsumer::BindWallHitArmor, wallHitArmor);
    Hand(skill, &IDamageNegationConsumer::BindDamageNegation, damageNegation);
    Hand(skill, &IArmorRetentionConsumer::BindArmorRetention, armorRetention);
    Hand(skill, &IWeightGrowthConsumer::BindWeightGrowth, destroyedItemWeightGrowth);
    Hand(skill, &IElectronicScaleConsumer::BindElectronicScaleModifiers, electronicScaleModifiers);
    Hand(skill, &ICoatingServiceConsumer::BindCoatingService, coatingService);
    Hand(skill, &IIceCreamArmorConsumer::BindIceCreamArmorRule, iceCreamArmor);
    Hand(skill, &IConnectorServiceConsumer::BindConnectorService, connectorService);
}

// Takes back what skills have written into managers and services, which outlive the skills.
void SkillManager::ResetBoundServices() {
    VirtualCoinManager::SetStorageAssetRule(0, 0);
    WeightManager::SetGlobalPerUnitBonusWeight(0);
    WeightManager::SetGlobalTotalWeightOffset(0);
    if (playerRules) {
        playerRules->ClearMineralSalts();
        playerRules->ClearFrostEye();
    }
    if (electronicScaleModifiers) electronicScaleModifiers->SetTransferRatioBonus(0);
    if (connectorService) connectorService->SetWeaponSkillEffectApplicationCount(1);
    if (iceCreamArmor) iceCreamArmor->Reset();
    if (cursedVaultCurses) cursedVaultCurses->Reset();
    if (coatingService) {
        coatingService->SetCoatingDiamondKeepTags(false);
        coatingService->SetCoatingArmorAttackRatio(0);
    }
    if (wallHitArmor) {
        wallHitArmor->Configure(0, 0);
        wallHitArmor->ResetCombatState();
    }
    if (damageNegation) {
        damageNegation->SetSandbagMaximum(0);
        damageNegation->ResetSandbagCombatState();
    }
}

bool SkillManager::IsCoatingDiamondTagOverrideDisabled() const {
    return coatingService && coatingService->CoatingDiamondKeepTags();
}

void SkillManager::BindManaSession(CombatSession* session) {
    manaSession = session;
    HandToAll(GetAllSkills(), &IManaEventConsumer::BindManaSession, session);
    HandToAll(GetAllSkills(), &IManaOrbitTrackBonusConsumer::BindManaRuntime, ManaRuntimeOf(session));
}

void SkillManager::UnbindManaSession(CombatSession* session) {
    if (manaSession == session) BindManaSession(nullptr);
}

void SkillManager::BindIceCreamArmorRule(IceCreamArmorRule* rule) {
    iceCreamArmor = rule;
    HandToAll(GetAllSkills(), &IIceCreamArmorConsumer::BindIceCreamArmorRule, rule);
}

void SkillManager::UnbindIceCreamArmorRule(IceCreamArmorRule* rule) {
    if (iceCreamArmor == rule) BindIceCreamArmorRule(nullptr);
}

void SkillManager::BindCoatingService(GameplayCoatingService* service) {
    if (coatingService == service) return;
    coatingService = service;
    HandToAll(GetAllSkills(), &ICoatingServiceConsumer::BindCoatingService, service);
}

void SkillManager::UnbindCoatingService(GameplayCoatingService* service) {
    if (coatingService == service) BindCoatingService(nullptr);
}

void SkillManager::BindConnectorService(ConnectorRuntimeService* service) {
    if (connectorService == service) return;
    connectorService = service;
    HandToAll(GetAllSkills(), &IConnectorServiceConsumer::BindConnectorService, service);
}

void SkillManager::UnbindConnectorService(ConnectorRuntimeService* service) {
    if (connectorService == service) BindConnectorService(nullptr);
}

void SkillManager::BindWallHitArmor(WallHitArmorService* service) {
    wallHitArmor = service;
    HandToAll(GetAllSkills(), &IWallHitArmorConsumer::BindWallHitArmor, service);
}

void SkillManager::UnbindWallHitArmor(WallHitArmorService* service) {
    if (wallHitArmor == service) BindWallHitArmor(nullptr);
}

void SkillManager::BindDamageNegation(DamageNegationService* service) {
    damageNegation = service;
    HandToAll(GetAllSkills(), &IDamageNegationConsumer::BindDamageNegation, service);
}

void SkillManager::UnbindDamageNegation(DamageNegationService* service) {
    if (damageNegation == service) BindDamageNegation(nullptr);
}

void SkillManager::BindArmorRetention(ArmorRetentionService* service) {
    armorRetention = service;
    HandToAll(GetAllSkills(), &IArmorRetentionConsumer::BindArmorRetention, service);
}

void SkillManager::UnbindArmorRetention(ArmorRetentionService* service) {
    if (armorRetention == service) BindArmorRetention(nullptr);
}

void SkillManager::BindPlayerRules(PlayerRuleService* service) {
    playerRules = service;
    HandToAll(GetAllSkills(), &IPlayerRulesConsumer::BindPlayerRules, service);
}

void SkillManager::UnbindPlayerRules(PlayerRuleService* service) {
    if (playerRules == service) BindPlayerRules(nullptr);
}

void SkillManager::BindDestroyedItemWeightGrowth(DestroyedItemWeightGrowthService* service) {
    destroyedItemWeightGrowth = service;
    HandToAll(GetAllSkills(), &IWeightGrowthConsumer::BindWeightGrowth, service);
}

void SkillManager::UnbindDestroyedItemWeightGrowth(DestroyedItemWeightGrowthService* service) {
    if (destroyedItemWeightGrowth == service) BindDestroyedItemWeightGrowth(nullptr);
}

void SkillManager::BindElectronicScaleModifiers(ElectronicScaleModifierService* service) {
    electronicScaleModifiers = service;
    HandToAll(GetAllSkills(), &IElectronicScaleConsumer::BindElectronicScaleModifiers, service);
}

void SkillManager::UnbindElectronicScaleModifiers(ElectronicScaleModifierService* service) {
    if (electronicScaleModifiers == service) BindElectronicScaleModifiers(nullptr);
}

void SkillManager::BindObstacles(ObstacleRuntimeService* service) {
    obstacles = service;
}

void SkillManager::UnbindObstacles(ObstacleRuntimeService* service) {
    if (obstacles == service) obstacles = nullptr;
}

void SkillManager::BindCursedVaultCurses(CursedVaultCurseService* service) {
    cursedVaultCurses = service;
    if (service) service->EnsureRegistered();
}

void SkillManager::UnbindCursedVaultCurses(CursedVaultCurseService* service) {
    if (cursedVaultCurses == service) cursedVaultCurses = nullptr;
}

void SkillManager::BindGuardPhantoms(GuardPhantomRegistry* registry) {
    if (guardPhantoms == registry) return;
    // Bonds listen to the registry they began with, so they begin anew.
    if (guardPhantoms) SkillBondRuntimeService::Cleanup();
    guardPhantoms = registry;
    RefreshSkillBondState();
}

void SkillManager::UnbindGuardPhantoms(GuardPhantomRegistry* registry) {
    if (guardPhantoms != registry) return;
    SkillBondRuntimeService::Cleanup();
    guardPhantoms = nullptr;
}

}  // namespace game
