#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/bodies/body_contact.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"
#include "engine/tween/tween.h"

#include <set>

namespace engine {
class ParticleSystem;
class Sprite;
class SpriteRenderer;
}  // namespace engine

namespace game {

class CampAltarRepairPresentation;

// Which of the broken altars have been mended, as the main save has it.
class CampAltarRepairState {
public:
    static constexpr std::string_view RepairedAltarsSaveKey = "CampAltarRepair_RepairedWeaponIds";
    static Event<> Changed;

    static bool IsRepaired(std::string_view altarId);
    static std::set<std::string> GetRepairedIds();
    static void MarkRepaired(const std::string& altarId) { MarkRepaired(std::span(&altarId, 1)); }
    // Both give the number of altars that changed; 0 when the save refuses.
    static std::int32_t MarkRepaired(std::span<const std::string> altarIds);
    static std::int32_t ClearRepaired();
    // Each changes the altar and the crystals in one commit, or nothing. Nobody is told yet.
    static bool TryPayRepair(const std::string& altarId, std::int32_t cost);
    static bool TryRefundRepair(const std::string& altarId, std::int32_t cost);
};

// An altar with a floating weapon, which the princess takes by walking up to it. The two starting weapons
// have altars of their own; the others receive the forged weapons, from left to right in the order of
// forging.
class WeaponStand : public Component {
public:
    static const std::string_view ForgeOrderSaveKey;

    // The scene names the altar by it; from then on it is the weapon that is shown, or empty.
    std::string weaponName;
    Ref<engine::Transform> weaponTransform;
    Ref<ParticleSystem> fireEffect;
    // Before a weapon that she can't take yet, since its token is missing.
    Ref<SceneObject> lock;
    bool requiresRepair = false;
    std::int32_t repairCost = 100;
    Ref<SpriteRenderer> altarSpriteRenderer;
    Ref<Sprite> brokenAltarSprite;
    float floatHeight = 0.3f, floatSpeed = 2;
    // Radians for each unit of x, so that neighbours don't float in step.
    float waveFrequency = 1;
    // Of the weapon that the princess carries.
    Color shadowColor{0, 0, 0, 0.5f};
    float shadowFadeDuration = 0.3f;
    Ref<CampAltarRepairPresentation> repairPresentation;

    const std::string& AltarId() const { return altarId_.empty() ? weaponName : altarId_; }
    bool IsTaken() const { return isTaken_; }
    bool IsOccupied() const { return !weaponName.empty(); }
    bool RequiresRepair() const { return requiresRepair; }
    std::int32_t RepairCost() const { return std::max(0, repairCost); }
    bool IsRepaired() const;
    bool IsBroken() const { return !IsRepaired(); }
    bool IsForgeSlot() const;
    static bool IsRestorerRescued();
    // She comes into no run before the first victory.
    static bool CanMeetRestorer();
    static bool IsRestorerFunctionUnlocked();
    bool IsAvailable() const;
    bool CanShowInfo() const { return IsBroken() || IsAvailable(); }
    bool CanAffordRepair() const;
    bool CanRepair() const { return IsBroken() && IsRestorerFunctionUnlocked() && CanAffordRepair(); }
    bool HasUnlockedRequiredToken() const;
    bool CanTakeWeapon() const;
    engine::Transform& PresentationFocusTarget() const {
        return weaponTransform ? *weaponTransform : Transform();
    }

    void Interact();
    void TakeWeapon();
    // For the scene in which a weapon is forged. The weapon stays hidden through every refresh.
    void SetPresentationHidden(bool isHidden);
    Tween RevealUnlockedWeapon(float seconds);
    // For the scene of its repair. The save has the repair from the payment on, while the altar stays broken.
    void SetAwaitsRestorer(bool isWaiting) { awaitsRestorer_ = isWaiting; }
    void RefreshUnlockAvailability() { RefreshRepairState(); }
    void RefreshRepairState();

    static void RefreshAllWeaponAssignments();
    static void RefreshAllUnlockAvailability() { RefreshAllWeaponAssignments(); }
    static void ApplySelectedWeapon(std::string_view weaponId);
    static WeaponStand* FindByWeaponId(std::string_view weaponId);
    static WeaponStand* FindAssignedStandWithoutRefresh(std::string_view weaponId);
    static bool HasFreeForgeAltar();
    // The altar that shows the weapon now. Null when none can take it; the caller then undoes its unlock.
    static WeaponStand* RegisterForgedWeapon(const std::string& weaponId);
    // From left to right, then from the bottom.
    static std::vector<WeaponStand*> GetOrderedStands();
    // In the order of forging; those that it doesn't name follow by the alphabet.
    static std::vector<std::string> ResolveOrderedForgedWeapons(const std::set<std::string>& unlocked);
    static std::vector<std::string> GetForgeOrder();
    static void SaveForgeOrder(std::vector<std::string> order);
    static Ref<Sprite> ResolveWeaponSprite(const std::string& weaponId);

    void OnCreate() override;
    void OnUpdate() override;
    void OnDestroy() override;

private:
    void AssignWeapon(const std::string& weaponId);
    void ShowTaken(bool isTaken);

    std::string altarId_;
    Ref<SpriteRenderer> weaponSprite_;
    Ref<Sprite> repairedAltarSprite_, originalWeaponSprite_;
    Color originalColor_;
    Vector3 weaponStartPos_, weaponStartScale_;
    bool presentationHidden_ = false, awaitsRestorer_ = false, isTaken_ = false;
};

// The camp's corner of weapons. It gives the princess her saved weapon when she arrives, and brings the
// camera closer while she is among the altars.
class Armory : public Component, public TriggerEnteredHandler, public TriggerLeftHandler {
public:
    void ApplyDefaultWeapon();
    static std::string ResolveDefaultWeaponID();

    void OnEnable() override;
    void OnStart() override { StartRoutine(ApplyDefaultWeaponNextFrame()); }
    void OnDisable() override { arrivals_ = {}; }
    void OnTriggerEntered(const BodyContact& contact) override;
    void OnTriggerLeft(const BodyContact& contact) override;

private:
    Routine ApplyDefaultWeaponNextFrame();
    void OnAfterTransAfterFade(std::int32_t sceneIndex);

    Subscription arrivals_;
    bool initialWeaponApplied_ = false;
};

}  // namespace game
