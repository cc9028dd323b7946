#pragma once

#include "core/scene/singleton.h"
#include "player/weapon_skill_runtime.h"

#include <span>

namespace game {

class GameBlackBoard;
class ICheckpointSkillProgress;
class MainProgressData;
class SkillDataSO;
enum class EGameMode : std::int32_t;
enum class EItemTag : std::int32_t;
enum class LevelState : std::int32_t;

// Knows the one weapon that the princess carries, puts it into her hands, gives her its token when a run
// begins, and runs its skill.
class WeaponManager : public Singleton<WeaponManager> {
public:
    using Ids = std::vector<std::string>;
    using TagLists = std::vector<std::vector<EItemTag>>;

    // ---- weapons and their tokens
    static Ids GetConfiguredTokenSkillIDs(std::string_view weaponId);
    static Ids GetConfiguredWeaponIDs(std::string_view tokenId);
    // The gun, unless the saved choice and its tokens are unlocked.
    static std::string ResolveSavedWeaponID(const MainProgressData* main);
    // The weapon's own token; in the pure mode, those that share a tag with the chosen items.
    static Ids ResolveStartingTokenSkillIds(EGameMode mode, std::string_view weaponId,
                                            const TagLists& selectedItemTags,
                                            std::span<const Ref<SkillDataSO>> tokenCatalog);
    static TagLists GetPureModeSelectedItemTags(const GameBlackBoard* board);
    std::optional<Ids> GetWeaponTokenSkillIDs(std::string_view weaponId) const;
    std::optional<Ids> GetCurrentWeaponTokenSkillIDs() const {
        return GetWeaponTokenSkillIDs(currentWeaponID_);
    }
    std::optional<std::string> GetCurrentWeaponTokenSkillID() const;
    bool HasUnlockedRequiredToken(std::string_view weaponId) const;

    // ---- the carried weapon
    // Empty until the first selection.
    const std::string& CurrentWeaponID() const { return currentWeaponID_; }
    // For a run that is continued or imported, before its scene is loaded.
    void SetCurrentWeaponID(std::string id) { currentWeaponID_ = std::move(id); }
    void ResetSelectionFromMainSave(const MainProgressData* main);
    // In the camp.
    void ChangeWeapon(std::string id);
    void EquipWeaponForCombat();
    // For a build that was imported into a running game. Its tokens come with it.
    void EquipImportedWeapon();
    // The end of a run takes the skills away; a won run that goes on has them again.
    void EquipWeaponSkills();

    // ---- its skill, and that of the survivor mode
    WeaponSkillDataSO* BoundWeaponSkillData() const { return weaponSkill_.BoundSkillData(); }
    WeaponSkillRuntime* ActiveWeaponSkillRuntime() const { return weaponSkill_.ActiveRuntime(); }
    WeaponSkillRuntime* ActiveSurvivorSkillRuntime() const { return survivorSkill_.ActiveRuntime(); }
    // Empty while none runs.
    std::string_view ActiveWeaponSkillId() const;
    // The running skill, when it is the jack.
    ICheckpointSkillProgress* ActiveJackProgress() const;
    void EquipSurvivorSkill();
    void RefreshWeaponSkillLevel();
    bool DebugEquipWeaponSkill(WeaponSkillDataSO* data, std::int32_t level);
    // Shows both among the player's skills.
    void SyncWeaponSkillInventoryItem();
    void BindConnectorService(ConnectorRuntimeService* service);
    void UnbindConnectorService(ConnectorRuntimeService* service);

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    void OnLevelStateChanged(LevelState state);
    bool SelectWeaponForRun();
    void ShowCombatWeapon();
    void ApplyWeaponTokenSkills();

    std::string currentWeaponID_;
    WeaponSkillRuntimeManager weaponSkill_;
    WeaponSkillRuntimeManager survivorSkill_;
};

}  // namespace game
