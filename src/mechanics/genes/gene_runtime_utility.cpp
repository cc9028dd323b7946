/*
 * Answers small questions that gene code shares, such as what counts as a weapon, and adds lasting
 * attack to a tower's unit state. That gain is stored under an identity built from its rule, key
 * and origin, and then shown as floating text.
 */
#include "mechanics/genes/gene_runtime_utility.h"

#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "engine/base/numbers.h"
#include "engine/base/text.h"
#include "field/entities/tower_base.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"
#include "skills/skill_utils.h"

namespace game {

bool GeneRuntimeUtility::IsWeapon(const TowerBase* tower) {
    return tower && SkillUtils::IsAttackableTower(tower) && !SkillUtils::IsWallTower(tower);
}

bool GeneRuntimeUtility::IsCombatActive() {
    return LevelManager::CurrentState() == LevelState::Combat;
}

void GeneRuntimeUtility::AddPermanentAttack(TowerBase* tower, float amount, std::string_view ruleId,
                                            UnitId originalUnit, std::string_view contentId,
                                            std::string_view contentVersion, std::string_view instanceKey) {
    UnitState* state = tower ? tower->UnitState() : nullptr;
    // A negative amount passes and lowers the attack. Zero, or a blank rule or key, changes
    // nothing.
    if (!state || ApproximatelyZero(amount) || IsBlank(ruleId) || IsBlank(instanceKey)) return;
    const AttributeContributionService* contributions = tower->AttributeContributions();
    // Without a contribution service the route is empty and the attack is still added.
    const auto route =
        contributions ? contributions->GetLinkRoute(state->Id(), originalUnit) : std::span<const UnitId>();
    state->AddPersistentAttributeSource(state->GetPersistentSourceIdentity(ruleId, instanceKey, originalUnit,
                                                                           contentId, contentVersion, route),
                                        EUnitProperty::Atk, EPropertyBonusType::AddValue, amount);

    FloatingTextManager* texts = FloatingTextManager::TryGetExisting();
    // While a run is being restored the attack is added without its text.
    if (texts && !SaveManager::IsRunBeingRestored())
        texts->ShowMergedStatChange(&tower->Object(), EUnitProperty::Atk, amount);
}

}  // namespace game
