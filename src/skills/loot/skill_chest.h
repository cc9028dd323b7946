#pragma once

#include "engine/scene/routine.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "field/physics2d/contact_listeners.h"
#include "skills/loot/loot_chest_save_data.h"
#include "skills/skill_data_manager.h"
#include "ui/widgets/motion/hover_target_arrow.h"

namespace engine {
class FeedbackPlayer;
}

namespace game {

// What a cleared wave leaves behind. It slides a short way and waits for the princess's touch or a click;
// then it opens, hands its offer to the selection panel and goes.
class SkillChest : public Component,
                   public ILightCollisionEnterListener2D,
                   public ILightCollisionStayListener2D,
                   public PointerEnterHandler,
                   public PointerExitHandler,
                   public PointerClickHandler,
                   public HoverArrowModel {
public:
    // A token chest has opened, with something in it.
    static Event<> OnTokenChestOpened;

    bool isTokenChest = false;
    Ref<FeedbackPlayer> _feedbackOnSpawn, _feedbackOnIdle, _feedbackOnDestroy;
    Ref<SceneObject> _rendererParent;
    Ref<SpriteRenderer> _rendererBody;
    float _initialSpeed = 2, _moveDuration = 1;
    // Plain, night and token, in that order.
    std::vector<Ref<Sprite>> _sprites, _spritesOnHover, _spritesOnClick;
    Ref<SceneObject> _arrow;
    // The arrow floats between its own height and this one.
    float _arrowMoveDistance = -0.2f, _arrowMoveDuration = 1;

    // A chest that draws its offer when it opens, against the skills that are owned then.
    void InitializeSkillChest(std::vector<float> rarities, std::int32_t optionCount,
                              std::optional<LootChestSeedContext> context, bool isNight);
    // A chest whose offer is fixed.
    void Initialize(SkillDataList options, std::optional<LootChestSeedContext> context, bool isNight);
    void InitializeFixedOptions(SkillDataList options, std::optional<LootChestSeedContext> context,
                                bool isNight) {
        Initialize(std::move(options), context, isNight);
    }

    bool CanOpen() const { return canOpen && !isOpen; }
    void SetCanOpen(bool value);
    // Nothing happens while another chest is opening.
    void OpenChest();
    // The chest is gone by the time the player has chosen, so these take its id.
    static void CompleteLootSelection(std::int32_t chestId, SkillDataSO* skillData);
    static void CompleteAllLootSelection(std::int32_t chestId, std::span<const Ref<SkillDataSO>> skills);
    std::int32_t LootChestId() const { return lootChestId; }
    LootChestSaveData BuildSaveData() const;

    SpriteRenderer* ArrowVisual() const override;
    float ArrowFloatDistance() const override;
    float ArrowMoveDuration() const override { return _arrowMoveDuration; }

    void OnLightCollisionEnter(const LightCollisionInfo& info) override { OnLightCollisionStay(info); }
    void OnLightCollisionStay(const LightCollisionInfo& info) override;
    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnPointerClick(PointerEvent* event) override;

private:
    void SetUp(std::optional<LootChestSeedContext> context, bool isNight);
    void ShowSprite(const std::vector<Ref<Sprite>>& variants);
    Routine Slide(Vector2 direction);
    void ComeToRest();
    bool AnswersPlayer() const;
    void TryOpenByTouch(const SceneObject* other);
    Routine Open();
    void HandOverOffer();

    SkillDataList skillOptions;
    std::vector<float> skillRarityList;
    std::optional<LootChestSeedContext> seedContext;
    std::int32_t skillOptionCount = 0;
    std::int32_t lootChestId = -1;
    bool canOpen = false, isOpen = false, isNightChest = false;
    // Clicked before it could open.
    bool isWanted_ = false;
    bool generateSkillOptionsOnOpen = false;
    float slideDegrees_ = 0;
    RoutineHandle _smoothMoveRoutine;
};

}  // namespace game
