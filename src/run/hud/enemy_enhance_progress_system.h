#pragma once

#include "core/scene/singleton.h"
#include "engine/registry/asset.h"
#include "engine/tween/tween.h"
#include "engine/ui/pointer/pointer_handlers.h"

#include <vector>

namespace engine {
class Image;
class Sprite;
}  // namespace engine

namespace game {

class EnemyEnhanceProgressTooltip;
class EnemyTagSO;

// The look of one kind of flag, in "SO/EnemyEnhance".
class EnemyEnhanceProgressFlagData : public DataAsset {
public:
    // 1 day, 2 night, 3 boss.
    std::int32_t rank = 1;
    Ref<Sprite> normalIcon;
    // While its tooltip shows.
    Ref<Sprite> highlightIcon;
};

// The flag of one coming round. Hovering it, or tapping it on a touch screen, tells about the round.
class EnemyEnhanceProgressFlag : public Component,
                                 public PointerEnterHandler,
                                 public PointerExitHandler,
                                 public PointerClickHandler {
public:
    Ref<Image> flagBody;
    // Shows when the round's enemies have a trait.
    Ref<SceneObject> enhanceMark;

    // From 0; −1 while the flag stands for none.
    std::int32_t Round() const { return round_; }
    EnemyTagSO* EnemyTag() const { return enemyTag_.Get(); }
    EnemyEnhanceProgressFlagData* DisplayData() const { return displayData_.Get(); }

    void SetData(std::string_view tagId, std::int32_t rank, std::int32_t round);
    void ClearData();
    void SetVisible(bool isVisible);
    bool IsVisible() const;
    void SetEnhanceMarkVisible(bool isVisible);
    void SetBodySpriteToNormal();
    void SetBodySpriteToHighlight();

    void ShowTooltip();
    void HideTooltip();
    void DismissTooltip();
    bool IsTooltipOwnedBySelf() const;

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnPointerClick(PointerEvent* event) override;
    void OnDisable() override;

private:
    Ref<EnemyTagSO> enemyTag_;
    Ref<EnemyEnhanceProgressFlagData> displayData_;
    std::int32_t round_ = -1;
    bool tooltipPinned_ = false;
};

// The row of flags for the present and the coming rounds. The last flag waits hidden for the round that comes
// next; with each round the row slides a step, and the flag that has passed becomes the hidden one.
class EnemyEnhanceProgressSystem : public Singleton<EnemyEnhanceProgressSystem> {
public:
    Ref<SceneObject> progressFlagContainer;
    // Of the container, before and after a slide: one flag apart.
    Vector2 startPosition, endPosition;
    // Seconds of game time.
    float moveDuration = 0.5f;
    Ease moveEase = Ease::InOutCubic;

    std::int32_t DisplayedFlagsCount() const { return static_cast<std::int32_t>(progressFlags_.size()) - 1; }
    const std::vector<Ref<EnemyEnhanceProgressFlag>>& Flags() const { return progressFlags_; }
    EnemyEnhanceProgressFlag* NextWaveFlag() const;
    // The one that the enemy card flies into.
    EnemyEnhanceProgressFlag* GetNextWaveFlag() const;
    EnemyEnhanceProgressTooltip* Tooltip() const { return progressTooltip_.Get(); }
    std::int32_t CurrentRound() const { return currentRound_; }
    std::int32_t MaxRound() const { return maxRound_; }
    EnemyEnhanceProgressFlagData* GetProgressFlagDataByRank(std::int32_t rank) const;
    static std::int32_t GetRank(bool isNight, bool isBoss) { return isBoss ? 3 : isNight ? 2 : 1; }

    void InitProgressFlags();
    void RebuildFlagsForCurrentRound();
    void MoveToNextWave();
    void RestoreRoundProgress(std::int32_t curRound, std::int32_t maxRound);

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    void OnSwitchRound(std::int32_t round, std::int32_t maxRound);
    void RefreshFlag(EnemyEnhanceProgressFlag& flag, std::int32_t round, bool isVisible) const;
    void RecyclePassedFlag(std::int32_t round);

    std::vector<Ref<EnemyEnhanceProgressFlag>> progressFlags_;
    std::vector<Ref<EnemyEnhanceProgressFlagData>> progressDatas_;
    Ref<EnemyEnhanceProgressTooltip> progressTooltip_;
    Tween moveTween_;
    std::int32_t currentRound_ = 0;
    std::int32_t maxRound_ = 0;
    bool isInit_ = false;
};

}  // namespace game
