#pragma once

#include "core/scene/singleton.h"
#include "core/vocabulary/level_state.h"
#include "engine/base/ordered_map.h"
#include "skills/skill.h"
#include "skills/skill_interfaces.h"

#include <array>
#include <functional>
#include <optional>
#include <span>

namespace engine {
class FeedbackPlayer;
}

namespace game {

class CursedVaultCurseService;
class GeneBase;
class GuardPhantomRegistry;
class ObstacleRuntimeService;
class SkillDataManager;
class TowerBase;

using SkillList = std::vector<std::shared_ptr<Skill>>;
// Levels by the ids of skills, or their progress by key, in the order in which a saved run holds them.
using SkillNumbers = OrderedMap<std::string, std::int32_t>;

// Owns the skills of a run: makes them when the inventory announces them, ticks them, runs them on triggers
// and on the player's key, and hands them the services of the combat session.
//
// To give the player a skill, go through SkillInventorySystem::AddSkillItem, which makes its slot too.
class SkillManager : public Singleton<SkillManager> {
public:
    Ref<FeedbackPlayer> _skillCastFeedback;

    // A cast has spent a use or started a cooldown.
    static Event<> OnActiveSkillUsed;

    game::SkillDataManager* SkillDataManager() const;
    const SkillList& ActiveSkills() const { return activeSkills_; }
    // Tokens too.
    const SkillList& PassiveSkills() const { return passiveSkills_; }

    // ---- what the player owns; active skills come first
    SkillList GetAllSkills() const;
    const SkillList& GetSkillsByType(ESkillType type) const;
    SkillList GetSkillsByTriggerType(ESkillTriggerType trigger) const;
    SkillList GetManualActiveSkills() const;
    // By a pillar of silence on the field.
    bool AreActiveSkillsSilenced() const;
    Skill* FindSkill(const SkillDataSO* skillData) const;
    Skill* FindSkillById(std::string_view id) const;
    bool HasSkill(const SkillDataSO* skillData) const { return FindSkill(skillData) != nullptr; }
    bool HasSkillById(std::string_view id) const { return FindSkillById(id) != nullptr; }
    std::int32_t GetSkillCount(std::optional<ESkillType> type = {}) const;
    bool IsCoatingDiamondTagOverrideDisabled() const;

    // ---- the life of a skill
    void AddSkill(SkillDataSO* skillData);
    void RemoveSkill(SkillDataSO* skillData);
    void LevelUpSkill(SkillDataSO* skillData);
    // Null, and an error in the log, when the record names no class.
    static std::shared_ptr<Skill> CreateSkill(SkillDataSO& skillData);
    // Hands a skill the services that are bound now.
    void BindServicesTo(Skill& skill);

    // ---- running
    void ExecuteSkill(ESkillTriggerType trigger);
    SkillValue ExecuteSkillWithObject(ESkillTriggerType trigger, const SkillValue& value);
    // One press fires every active skill that is ready.
    void TryExecuteManualSkill();
    void NotifyDeferredActiveSkillUsed();
    void PlaySkillCastFeedback();
    // Outside combat, fills the uses of the counted active skills.
    void RefreshUseTimesSkillResources();
    void ResetSkill();
    void ResetAllGlobalEffects();
    void RefreshSkillBondState();
    void RefreshOwnedTokenTags();
    void CleanupAllSkills();

    // ---- what chests may offer; the source is only a key
    void RegisterRuntimeSkillFilter(const void* source, std::function<bool(const SkillDataSO&)> predicate);
    void UnregisterRuntimeSkillFilter(const void* source);
    bool PassesRuntimeSkillFilters(const SkillDataSO& skillData) const;

    // ---- services of the combat session; unbinding acts only on the service that is bound
    void BindManaSession(CombatSession* session);
    void UnbindManaSession(CombatSession* session);
    void BindIceCreamArmorRule(IceCreamArmorRule* rule);
    void UnbindIceCreamArmorRule(IceCreamArmorRule* rule);
    void BindCoatingService(GameplayCoatingService* service);
    void UnbindCoatingService(GameplayCoatingService* service);
    void BindConnectorService(ConnectorRuntimeService* service);
    void UnbindConnectorService(ConnectorRuntimeService* service);
    void BindWallHitArmor(WallHitArmorService* service);
    void UnbindWallHitArmor(WallHitArmorService* service);
    void BindDamageNegation(DamageNegationService* service);
    void UnbindDamageNegation(DamageNegationService* service);
    void BindArmorRetention(ArmorRetentionService* service);
    void UnbindArmorRetention(ArmorRetentionService* service);
    void BindPlayerRules(PlayerRuleService* service);
    void UnbindPlayerRules(PlayerRuleService* service);
    void BindDestroyedItemWeightGrowth(DestroyedItemWeightGrowthService* service);
    void UnbindDestroyedItemWeightGrowth(DestroyedItemWeightGrowthService* service);
    void BindElectronicScaleModifiers(ElectronicScaleModifierService* service);
    void UnbindElectronicScaleModifiers(ElectronicScaleModifierService* service);
    void BindObstacles(ObstacleRuntimeService* service);
    void UnbindObstacles(ObstacleRuntimeService* service);
    void BindCursedVaultCurses(CursedVaultCurseService* service);
    void UnbindCursedVaultCurses(CursedVaultCurseService* service);
    void BindGuardPhantoms(GuardPhantomRegistry* registry);
    void UnbindGuardPhantoms(GuardPhantomRegistry* registry);

    // ---- saved runs
    SkillNumbers GetSkillIdAndLevel() const;
    SkillNumbers GetSkillRuntimeStates() const;
    // Throws for an entry that no skill could have written.
    static void ValidateSkillRuntimeState(std::string_view key, std::int32_t value);
    void LoadSkillsFromDict(const SkillNumbers& skillMap);
    // Comes last, when skills and units are back.
    void RestoreSkillRuntimeStates(const SkillNumbers& progressMap);
    void ClearAllSkills();
    void NotifyRuntimeUnitRestored(EntityWithData* unit);

    void OnEnable() override;
    void OnFixedUpdate() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    static constexpr std::size_t kTriggerCount =
        static_cast<std::size_t>(ESkillTriggerType::OnCurrencyChanged) + 1;

    // The lists that passes walk. They are made anew when a skill comes or goes, so a pass that holds them
    // is safe from whatever the skills do, and costs no copy.
    struct Roster {
        SkillList all;
        std::array<SkillList, kTriggerCount> byTrigger;
    };

    void AddToSkillList(const std::shared_ptr<Skill>& skill, ESkillType skillType);
    void RemoveFromSkillList(const Skill& skill, ESkillType skillType);
    void LinkSkillToSkillItemUI(Skill& skill);
    static void CleanupSkill(Skill& skill);
    void RebuildRoster();
    void OnTokenStateChanged() { _skillBondRefreshPending = true; }
    void OnSwitchLevelState(LevelState state);
    void OnTowerDead(TowerBase* tower);
    void OnGeneDead(GeneBase* gene);
    void CastReadySkills(const SkillList& skills);
    void ResetBoundServices();

    SkillList activeSkills_, passiveSkills_;
    std::shared_ptr<const Roster> roster_ = std::make_shared<Roster>();
    bool _skillBondRefreshPending = false;
    OrderedMap<const void*, std::function<bool(const SkillDataSO&)>> runtimeSkillFilters;
    SubscriptionBag subscriptions_;

    // The session unbinds each of these before it ends.
    CombatSession* manaSession = nullptr;
    GuardPhantomRegistry* guardPhantoms = nullptr;
    ElectronicScaleModifierService* electronicScaleModifiers = nullptr;
    ObstacleRuntimeService* obstacles = nullptr;
    GameplayCoatingService* coatingService = nullptr;
    ConnectorRuntimeService* connectorService = nullptr;
    IceCreamArmorRule* iceCreamArmor = nullptr;
    WallHitArmorService* wallHitArmor = nullptr;
    DamageNegationService* damageNegation = nullptr;
    ArmorRetentionService* armorRetention = nullptr;
    PlayerRuleService* playerRules = nullptr;
    DestroyedItemWeightGrowthService* destroyedItemWeightGrowth = nullptr;
    CursedVaultCurseService* cursedVaultCurses = nullptr;
};

}  // namespace game
