#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "skills/press_burst.h"

#include <string>
#include <vector>

namespace engine {
class Sprite;
}

namespace game {

class DragonSkillDataSO;
class PassiveSkillPager;
class SkillDataSO;
class SkillItemUI;
class WeaponSkillDataSO;

// Shows the player's skills, one slot each, and is the door through which a skill enters or leaves the run:
// the skill manager follows what it announces. Slots of the weapon, the dragon and passing statuses are only
// shown; they are no skills of the run and count for nothing.
class SkillInventorySystem : public Component {
public:
    using Slots = std::vector<Ref<SkillItemUI>>;
    // No number of a skill grows beyond this level.
    static constexpr std::int32_t kHighestLevel = 1000;

    Ref<SceneObject> activeSkillPanel;
    Ref<PassiveSkillPager> passiveSkillPager;
    Ref<SceneObject> activeSkillItemTemplate, passiveSkillItemTemplate;
    // A skill that finds its side full pushes the oldest out.
    std::int32_t activeSkillCapacity = 3, passiveSkillCapacity = 99;

    // The player has clicked the dragon's slot or pressed its key.
    static Event<DragonSkillDataSO*> OnDragonSkillRequested;

    // Gives the skill, or raises it, by this many levels; at least by one.
    void AddSkillItem(SkillDataSO* skillData, std::int32_t stack = 1);
    // The skill goes when no level is left.
    void RemoveSkillItem(SkillDataSO* skillData, std::int32_t stack);

    const Slots& PlayerSkill() const { return playerSkill_; }
    // The oldest first.
    const Slots& ActiveSkill() const { return activeSkill_; }
    // Tokens first.
    const Slots& PassiveSkill() const { return passiveSkill_; }
    const Slots& GetSkillItems(bool isActive) const { return isActive ? activeSkill_ : passiveSkill_; }
    bool HasActiveSkill() const { return !activeSkill_.empty(); }
    bool HasPassiveSkill() const { return !passiveSkill_.empty(); }
    std::int32_t GetActiveSkillCount() const { return static_cast<std::int32_t>(activeSkill_.size()); }
    std::int32_t GetPassiveSkillCount() const { return static_cast<std::int32_t>(passiveSkill_.size()); }
    bool HasSkillItem(const SkillDataSO* skillData) const { return GetSkillItem(skillData) != nullptr; }
    SkillItemUI* GetSkillItem(const SkillDataSO* skillData) const;
    SkillItemUI* GetSkillItemByID(std::string_view id) const;
    static bool IsTokenSkill(const SkillDataSO* skillData);
    static bool IsActiveSkill(const SkillDataSO* skillData);
    void RefreshSkillBondIndicators();

    // ---- the weapon's slots; null takes the slot away
    void SetWeaponSkillItem(WeaponSkillDataSO* skillData, std::int32_t level);
    void SetSurvivorSkillItem(WeaponSkillDataSO* skillData, std::int32_t level);
    void ClearWeaponSkillItem() { SetWeaponSkillItem(nullptr, 1); }
    SkillItemUI* WeaponSkillItem() const { return weaponSkillItem.Get(); }
    SkillItemUI* SurvivorSkillItem() const { return survivorSkillItem.Get(); }

    // ---- the dragon's slot
    void SetDragonSkillItem(DragonSkillDataSO* skillData);
    void ClearDragonSkillItem();
    void SetDragonSkillReadyRatio(float ratio);
    void SetDragonSkillUsageDisplay(std::int32_t remainingUses, bool visible);
    void RequestDragonSkill();
    SkillItemUI* DragonSkillItem() const { return dragonSkillItem.Get(); }

    // ---- statuses that last some rounds
    void SetTemporaryStatusItem(const std::string& statusId, Sprite* icon, std::string displayName,
                                std::string description, std::int32_t remainingRounds);
    void RemoveTemporaryStatusItem(std::string_view statusId);

    void OnStart() override;
    void OnUpdate() override;

private:
    void PressDragonSkill();
    void FitActivePanel();
    SkillItemUI* TryMakeSlot(bool isActive, std::string_view templateFault);
    SkillItemUI* TryAddNewSkill(SkillDataSO& skillData, std::int32_t stack);
    void DestroySlot(Ref<SkillItemUI> slot);
    void SetWeaponSlot(Ref<SkillItemUI>& slot, WeaponSkillDataSO* skillData, std::int32_t level);
    SkillItemUI* FindTemporaryStatus(std::string_view statusId) const;
    PassiveSkillPager* TryGetPager();
    void UpdateInventoryUI();

    Slots playerSkill_, activeSkill_, passiveSkill_, temporaryStatusItems;
    Ref<SkillItemUI> weaponSkillItem, survivorSkillItem, dragonSkillItem;
    // Unscaled.
    PressBurst dragonSkillBurst_;
};

}  // namespace game
