#pragma once

#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"
#include "ui/settlement/settlement_config.h"

namespace engine {
class CanvasGroup;
class Image;
class Label;
}  // namespace engine

namespace game {

class EntityDataSO;

// One place of the podium: the unit on its cells, a cup, and its damage and kills, which count up.
class SettlementRankDisplay : public Component {
public:
    using SettlementRankType = SettlementConfig::RankType;

    static Event<> OnGoldTrophyLanded;

    SettlementRankType RankType = SettlementRankType::Gold;
    // Takes the size at which the unit is shown, so that the cup and the badge on it stand right.
    Ref<SceneObject> contentRect;
    Ref<SceneObject> previewTransform, gridContainer;
    // The unit is enlarged to this many canvas units a cell, as far as it then fits the room.
    float shownCellSize = 88;
    Vector2 previewRoom{320, 176};
    // How far from the middle the badge may stand: the next card's unit begins behind it.
    float badgeReach = 142;
    Ref<Image> rankLevel, rankPlatform, msvpIcon, weaponIcon, damageLabel, killCountLabel;
    Ref<Label> damageText, killCountText;
    Ref<Sprite> princessSprite;

    void Load(const SettlementConfig::RankConfig& config);
    // A key that no record knows leaves the card blank.
    void Initialize(const std::string& entityId);
    void SetupDisplay(const Ref<Sprite>& sprite, Vector2Int cells);
    float UnitHeight() const;
    // A flat unit gets a podium so much higher that it doesn't stand below one of this height on a worse
    // place.
    void RaiseAbove(float otherUnitHeight);
    // Both numbers show 0 until the entrance counts them up.
    void SetStats(std::int64_t damage, std::int32_t kills);
    // None hides the badge.
    void ShowMsvpIcon(const Ref<Sprite>& sprite);
    EntityDataSO* GetEntityData() const { return currentData_.Get(); }
    std::int32_t GetRarity() const;

    void PrepareForEntrance();
    Tween PlayEntranceAnim(double seconds);
    void ResetAnimState();
    void KillAllTweens();

    void OnDestroy() override { KillAllTweens(); }

private:
    void RememberRestingPlaces();
    void ResizePreview(Vector2Int cells);
    void PlayTrophyDrop();
    void PlayTrophyPunch();
    void CountUp();
    void StartBadge();
    void ScheduleBadgeBounce();
    void StopBadge();

    Ref<SceneObject> gridTilePrefab_;
    Ref<EntityDataSO> currentData_;
    std::int64_t targetDamage_ = 0;
    std::int32_t targetKills_ = 0;
    Vector2 restingPosition_, trophyRestingPosition_;
    bool knowsRestingPlaces_ = false;
    std::optional<Vector2> badgePlace_;
    std::optional<float> podiumHeight_;
    Tween badgeSwing_, badgeBounce_;
};

}  // namespace game
