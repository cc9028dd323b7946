#pragma once

#include "core/prelude.h"
#include "core/vocabulary/level_state.h"
#include "engine/language/language.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "field/grid/input/key_board_data.h"

#include <functional>
#include <optional>
#include <span>

namespace engine {
class FeedbackPlayer;
class Image;
class Label;
class Material;
class Sprite;
}  // namespace engine

namespace game {

class DragonSkillDataSO;
class RarityColorController;
class SkillBondDataSO;
class SkillDataSO;
class WeaponSkillDataSO;

// One slot among the player's skills, with its tooltip. It shows one of four things: a skill of the run, the
// skill of a weapon, the dragon's skill, or a status that lasts some rounds.
class SkillItemUI : public Component,
                    public PointerEnterHandler,
                    public PointerExitHandler,
                    public PointerClickHandler {
public:
    Ref<Image> iconImage, maskImage, bgImage, tooltipBackgroundImage;
    Ref<Label> stackText, tooltipText;
    // The key cap under the dragon's slot.
    Ref<SceneObject> activeTip;
    Ref<SceneObject> tooltip;
    Ref<RarityColorController> rarityColorController;
    // The tooltip of a token takes this in place of a rarity's colour.
    Ref<Material> pinkMaskMaterial;
    Ref<SceneObject> skillBondPointContainer, skillBondPointTemplate;
    Ref<SceneObject> skillBondHintPanel, skillBondHintItemTemplate;
    // In pixels of the screen.
    float skillBondHintSpacing = 10, skillBondScreenPadding = 24;
    // The name, then the description.
    std::string tooltipFormat = "<b>{0}:</b>{1}";
    Ref<Sprite> passiveBGSprite, activeBGSprite;
    Ref<FeedbackPlayer> feedbackBounce, feedbackFlash;

    void Initialize(SkillDataSO& skillData, std::int32_t stack);
    void InitializeWeaponSkill(WeaponSkillDataSO& skillData, std::int32_t level);
    void InitializeDragonSkill(DragonSkillDataSO& skillData, std::function<void()> onClick);
    void InitializeTemporaryStatus(std::string statusId, Sprite* icon, std::string displayName,
                                   std::string description, std::int32_t remainingRounds);
    void UpdateTemporaryStatus(Sprite* icon, std::string displayName, std::string description,
                               std::int32_t remainingRounds);

    // Exactly one of these four is set.
    SkillDataSO* SkillData() const { return content_.skill.Get(); }
    WeaponSkillDataSO* WeaponSkillData() const { return content_.weaponSkill.Get(); }
    DragonSkillDataSO* DragonSkillData() const { return content_.dragonSkill.Get(); }
    const std::string& TemporaryStatusId() const { return content_.statusId; }

    // The level, or the rounds that are left.
    std::int32_t Stack() const { return _stack; }
    void SetStack(std::int32_t stack);
    // Shows another skill's picture and words while the slot stays this skill's; null shows its own again.
    void ShowInPlace(SkillDataSO* shown);

    // The round button shows the level in its own way, and would cut the number in half.
    void SetBehindButton(bool isBehind);

    // In a fight they stand where the level does otherwise, as on the round button and the dragon's skill.
    void SetUsesLeft(std::optional<std::int32_t> uses);

    // 1 is ready: nothing is dark.
    void SetMaskRatio(float ratio);
    // Bounces and flashes once each time that an active skill becomes ready.
    void PlayChargedFeedback(bool isActive, float ratio);
    void PlayBounceFeedback();
    void PlayFlashFeedback();
    void SetDragonSkillUsageDisplay(std::int32_t remainingUses, bool visible);
    void UpdateDragonSkillKeyDisplay() { UpdateKeyDisplay(EKeyBoardType::DragonSkill); }
    void UpdateActiveSkillKeyDisplay() { UpdateKeyDisplay(EKeyBoardType::ActiveSkill); }

    void RefreshSkillBondHints(std::span<const Ref<SkillBondDataSO>> bonds);
    static std::string BuildSkillBondHintText(const SkillBondDataSO& bond);
    void DismissTooltip();
    // After the panel of slots has changed its scale.
    void Refit();
    // Copies of the tooltip, which the caller owns.
    SceneObject& CreateDescriptionPreview(const SkillDataSO& skillData, SceneObject& parent,
                                          std::int32_t level = 1) const;
    SceneObject& CreatePreview(const std::string& name, const std::string& description,
                               SceneObject& parent) const;

    // In combat the round button stands for the active skills, and their slots give way.
    void OnSwitchLevelState(LevelState state) { SetCombatVisible(state != LevelState::Combat); }
    void OnKeyBindingChanged(EKeyBoardType action, EKeySlot slot, std::int32_t keyCode);

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnPointerClick(PointerEvent* event) override;
    void OnEnable() override;
    void OnDisable() override;

private:
    struct Content {
        Ref<SkillDataSO> skill, shownInPlace;
        Ref<WeaponSkillDataSO> weaponSkill;
        Ref<DragonSkillDataSO> dragonSkill;
        std::function<void()> dragonSkillClick;
        std::string statusId, statusName, statusDescription;
        Ref<Sprite> statusIcon;
    };
    struct BondLine {
        Ref<SceneObject> object;
        Ref<Label> text;
        Ref<SkillBondDataSO> bond;
    };

    void Show(Content content, std::int32_t stack, std::int32_t rarity);
    SkillDataSO* ShownSkill() const;
    bool IsActiveSkill() const;
    void UpdateUI();
    // An active skill can be cast in combat alone, and is dark anywhere else.
    void UpdateBrightness();
    void ShowStackText(std::int32_t number, bool isVisible);
    void UpdateTooltip();
    void UpdateKeyDisplay(EKeyBoardType action);
    void SetCombatVisible(bool isVisible);
    void ResetBondHints();
    bool TryAddBondLine(SkillBondDataSO& bond);
    bool IsHitAt(Vector2 screenPoint) const;
    void ShowTooltip();
    void KeepSize(SceneObject& panel) const;
    void PlaceBondPanel();
    void LiftAboveAll(SceneObject& panel) const;

    Content content_;
    std::int32_t _stack = 0;
    std::optional<std::int32_t> usesLeft_;
    bool isCharged = false;
    bool _tooltipPinned = false;
    bool isBehindButton_ = false;
    std::vector<Ref<SceneObject>> skillBondPointItems;
    std::vector<BondLine> bondLines_;
    SubscriptionBag subscriptions_;
};

}  // namespace game
