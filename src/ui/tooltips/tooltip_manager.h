#pragma once

#include "core/scene/singleton.h"
#include "engine/base/event.h"
#include "ui/tooltips/tooltip_displayer.h"

namespace engine {
class SpriteRenderer;
}

namespace game {

class GridTile;
class TooltipTrigger;

// Keeps at most one item's tooltip open, and a second panel for a special tile under the pointer.
class TooltipManager : public Singleton<TooltipManager> {
public:
    // After the camera has moved.
    static constexpr int kOrder = 200;

    bool enableRealtimeRefresh = true;
    float realtimeRefreshInterval = 0.25f;  // In unscaled seconds.
    Ref<TooltipDisplayer> towerTooltipDisplayer, geneTooltipDisplayer;

    // Shows or refreshes the trigger's record.
    void Show(TooltipTrigger& trigger);
    // Only if it is this trigger's.
    void Hide(const TooltipTrigger* trigger);
    void ForceHide();
    void RefreshCurrentTooltip();

    // Content as it is bought, beside an element of the interface or an object of the world. It stays until
    // ForceHide or the next tooltip.
    void ShowByTowerDataSO(const TowerDataSO* towerData, const SceneObject* beside);
    void ShowByGeneDataSO(const GeneDataSO* geneData, const SceneObject* beside);
    void ShowByObstacleDataSO(const ObstacleDataSO* obstacleData, const SceneObject* beside);

    TooltipTrigger* CurrentTooltipTrigger() const;
    TooltipDisplayer* CurrentTooltipDisplayer() const { return currentDisplayer_.Get(); }
    TooltipDisplayer* TerrainTooltipDisplayer() const { return terrainDisplayer_.Get(); }
    // Null when the run has no tokens.
    const std::vector<EItemTag>* OwnedTokenTags() const;

    void OnCreate() override;
    void OnEnable() override;
    void OnStart() override { isActive_ = true; }
    void OnUpdate() override;
    void OnLateUpdate() override;
    void OnDisable() override;
    void OnDestroy() override;

private:
    void RefreshCurrentPanel();
    TooltipDisplayer* GetDisplayerByTrigger(const TooltipTrigger& trigger) const;
    template <class Record, class Content>
    void ShowContent(const Content* content, TooltipDisplayer* panel, const SceneObject* beside);
    bool IsItemTooltipShown() const;
    GridTile* FindHoveredTerrainTile() const;
    TooltipDisplayer& EnsureTerrainDisplayer();
    void ArrangePair(TooltipDisplayer& primary, TooltipDisplayer& secondary,
                     const SpriteRenderer* item) const;

    Ref<TooltipTrigger> currentTrigger_;
    Ref<TooltipDisplayer> currentDisplayer_, terrainDisplayer_;
    std::shared_ptr<TerrainTooltipData> terrainData_ = std::make_shared<TerrainTooltipData>();
    bool isActive_ = false;  // Not while a unit is dragged.
    bool tokenStateRefreshPending_ = false;
    double nextRealtimeRefreshTime_ = 0;
    std::vector<Subscription> subscriptions_;
};

}  // namespace game
