#pragma once

#include "engine/base/json.h"
#include "engine/base/ordered_map.h"
#include "engine/language/text_argument.h"
#include "engine/scene/routine.h"
#include "skills/dragon/dragon_skill_data.h"
#include "skills/dragon/dragon_skill_run_state.h"

namespace game {

class FieldItem;
class GeneBase;
class SkillDataSO;
class SkillInventorySystem;
class StorageBoxItem;
class TowerBase;

// Runs the skills of the dragon's skin: shows the active one in its slot, decides whether the player may use
// it now, carries it out and counts its uses. The inventory adds it to its own object.
class DragonSkillRuntime : public Component {
public:
    static constexpr std::string_view SaveKey = "DragonSkill.RunState";
    static constexpr std::size_t MaxDestroyedHistory = 64;

    static Event<DragonSkillDataSO*> OnPassiveSkillEquipped, OnPassiveSkillUnequipped;

    static DragonSkillRuntime* Current();
    static DragonSkillRuntime* Ensure(SkillInventorySystem* inventory);
    void Configure(SkillInventorySystem& inventory);

    DragonSkillDataSO* CurrentSkill() const { return currentSkill.Get(); }
    // Whether a press on its button would help in this fight. Stones do; what the other skills bring waits
    // for the next shop or chest.
    bool CanHelp() const;
    // Since the last fight began.
    std::int32_t UsesInWave() const { return waveUsedCount; }
    const DragonSkillDataCatalog::Records& CurrentPassiveSkills() const { return currentPassiveSkills; }
    // Takes the skills of this skin in place of those that it has.
    void EquipSkin(std::string_view skinId);

    // ---- effects that were armed earlier; each is spent by the question
    // 0 to 3, for the coins of the shop that opens now.
    static std::int32_t ConsumeNextShopCoinMultiplier();
    static bool TryConsumeGreatHaulForChest();

    // ---- saved runs
    DragonSkillRunState ExportState() const;
    // A state that comes before the runtime waits for it. None begins afresh.
    static void RestoreWhenAvailable(std::optional<DragonSkillRunState> state);
    JsonValue ExportTelemetrySummary() const;

    // ---- for the developer's console
    static bool SelectSkinForSkill(std::string_view skillId);
    void SetDebugSkill(std::string_view skillId) { SelectSkinForSkill(skillId); }
    void ClearDebugSkillOverride() { RefreshSelectedSkill(); }
    void ResetRunStateForDebug();

    void OnCreate() override;
    void OnUpdate() override;
    void OnDestroy() override;

private:
    void RefreshSelectedSkill();
    void UnequipPassives();
    void RefreshFrontendState();
    // Of a cast that the player has taken back.
    void GiveBackUse(const std::string& skillId);
    // Empty when there is no limit.
    std::optional<std::int32_t> RemainingUses() const;
    bool CanActivate(std::string_view& notice) const;
    void OnDragonSkillRequested(DragonSkillDataSO* skill);
    void OnLevelStateChanged(LevelState state);
    void RestoreState(const std::optional<DragonSkillRunState>& state);
    // These return what an effect answers: true after good news, false after bad.
    static bool Announce(std::string_view key, const TextArguments& arguments = {});
    static bool Refuse(std::string_view key, const TextArguments& arguments = {});

    // ---- the effects; a use counts only when one answers true
    bool TryCarryOut(const DragonSkillDataSO& skill);
    bool ArmGambleWheel();
    bool ArmDragonforge();
    void BeginDragonforgeTokenSelection();
    Routine ChooseTokenToGiveUp();
    void FinishDragonforge(SkillDataSO* token);
    bool ArmGreatHaul();
    static bool TryCopyRandomOwnedItem();
    static bool TryCreateStonewall(const DragonSkillDataSO& skill);
    bool TryChronoreverse(const DragonSkillDataSO& skill);
    void OnTowerDead(TowerBase* tower);
    void OnGeneDead(GeneBase* gene);
    void RememberDestroyed(FieldItem* item);
    // What falls may yet be caught by the storage box.
    void ForgetDestroyed(StorageBoxItem* stored);

    Ref<SkillInventorySystem> inventory_;
    Ref<DragonSkillDataSO> currentSkill;
    DragonSkillDataCatalog::Records currentPassiveSkills;
    OrderedMap<std::string, std::int32_t> totalUseCounts;
    // The oldest first.
    std::vector<DragonDestroyedItemRecord> destroyedItems;
    std::int32_t waveRound = -1, waveUsedCount = 0;
    bool gamblePending = false, dragonforgePending = false, greatHaulPending = false;
    bool subscribed = false;
    SubscriptionBag subscriptions_;
    RoutineHandle dragonforgeSelectionRoutine;
};

}  // namespace game
