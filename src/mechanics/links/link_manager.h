#pragma once

#include "core/scene/singleton.h"
#include "core/vocabulary/level_state.h"
#include "core/vocabulary/unit_property.h"
#include "engine/base/ordered_map.h"
#include "engine/base/vector.h"

#include <memory>
#include <span>
#include <string>
#include <vector>

namespace game {

class CombatHostServices;
class CombatSession;
class GeneBase;
class GridUnit;
class ILinkable;
class LinkAuxiliaryTexts;
class LinkDisplayer;
class LinkStatTexts;
class TowerBase;
class TowerWeapon;

// Knows which placed towers and genes touch each other, and applies what they do to each other. Every change
// of placement ends in UpdateLinks. It also shows the small texts that tell what a placement changed.
class LinkManager : public Singleton<LinkManager> {
public:
    using LinkGraph = OrderedMap<Ref<GridUnit>, std::vector<Ref<GridUnit>>>;

    // One number of one unit that an update changed.
    struct GameplaySnapshotChange {
        Ref<GridUnit> Unit;
        Ref<SceneObject> UnitObject;
        std::string SnapshotId;
        std::int32_t OldStack = 0;
        std::int32_t NewStack = 0;
        float OldAppliedValue = 0;
        float NewAppliedValue = 0;
        // Both are None for a number that is no attribute.
        EUnitProperty AttributeProperty = EUnitProperty::None;
        EPropertyBonusType AttributeBonusType = EPropertyBonusType::None;

        float DeltaValue() const { return NewAppliedValue - OldAppliedValue; }
        std::string ToString() const;
    };

    static constexpr int MaxLinkPropagationPasses = 8;
    static constexpr int MaxTopologyRefreshPasses = 4;

    // Each placed unit with its neighbours. An update replaces it whole, before the link effects run.
    LinkGraph AllLinks;
    // Pairs of cells between which link paths are drawn.
    OrderedMap<Vector2Int, std::vector<Vector2Int>> AllLinksP2P;
    // Whether the dragon takes part in links as a unit of its own.
    bool dragonConnect = false;
    // Raised in every update, again and again until the units' numbers no longer change.
    Event<> OnUpdateLinks;
    Event<const std::vector<GameplaySnapshotChange>&> OnGameplaySnapshotChanged;

    LinkManager();
    ~LinkManager() override;
    void OnEnable() override;
    void OnDisable() override;

    // May be called at any time: a call from inside an update makes that update run once more.
    void UpdateLinks();
    // The same for the board of the running game; nothing where there is none.
    static void UpdateBoardLinks();
    bool IsUpdatingLinks() const { return processingLinkUpdates_; }
    // In the next frame: an update passes a sleeping unit by, so it gets what it has missed when it wakes.
    void GiveWhatWasMissed(const SceneObject& awakened);
    void SetDragonConnectable(bool isConnectable);
    void BindGameplaySession(CombatSession* session);
    void UnbindGameplaySession(const CombatSession* session);
    CombatSession* GameplaySession() const { return gameplaySession_; }
    bool IsDragging() const { return isDragging_; }

    // Whether the object stands on a tile, or needs none. The dragon doesn't count as placed.
    static bool IsPlacedGridUnit(const SceneObject* object);
    static bool IsUnitAlive(const SceneObject* object);

    // ---- showing links; the bodies are in link_displayer.cpp

    // The lines go away after a few seconds, or with the next update.
    void DrawUnitPath(GridUnit* unit);
    void DrawAllPaths();
    void ClearPaths();
    // Of the unit, and of the neighbours with which it has a tag effect.
    void ShowUnitOutline(GridUnit* unit);
    void HideUnitOutline(GridUnit* unit);
    static bool AreAdjacent(const GridUnit* first, const GridUnit* second);
    static bool CheckHasTagEffect(const ILinkable* first, const ILinkable* second);
    // For the tooltip: -2 without a tag effect, -1 inactive, 0 active, else the number of links that count.
    static std::int32_t GetTagEffectState(TowerBase* tower, std::int32_t applicationIndex);

    // ---- texts about changed numbers

    // Updates the links and takes the result as the starting point, without texts.
    void ResetGameplaySnapshotBaseline();
    // What has just changed on these units will show no text.
    void RefreshGameplaySnapshotBaseline(std::span<SceneObject* const> objects);

    // What still waits to be shown as a text tells the present numbers: some depend on the coins that were
    // paid since.
    void UpdateWaitingStatTexts();

    // ---- texts about weight and mana, and those that other rules hand in

    // Between these two, weight changes are summed up; each unit shows its net change at the outermost end.
    void BeginSuppressAuxiliaryFloatingText();
    void EndSuppressAuxiliaryFloatingText();
    // For a unit that is placed while texts are suppressed.
    void CapturePlacedUnitWeightBaseline(SceneObject* object);
    void ShowAuxiliaryStatChange(SceneObject* object, const std::string& text, bool isBuff);
    bool CanShowAuxiliaryFloatingText(const SceneObject* object, bool ignoreScope) const;
    void ClearWeightFloatingState();

private:
    void UpdateLinksCore();
    void ApplyLinksAndMortgages(std::span<const Ref<GridUnit>> placed, TowerWeapon* weapon);
    void ApplyAllLinks(std::span<const Ref<GridUnit>> placed, TowerWeapon* weapon);
    void ApplyEachLink(std::span<const Ref<GridUnit>> placed, TowerWeapon* weapon,
                       const CombatHostServices* services);
    LinkDisplayer* TryGetDisplayer() const;
    void SubscribeMana();
    void OnTowerDead(TowerBase* tower);
    void OnGeneDead(GeneBase* gene);
    void OnUnitDead(SceneObject& object, GridUnit* unit);
    void OnLevelStateChanged(LevelState state);
    void RestartTexts();

    CombatSession* gameplaySession_ = nullptr;
    std::unique_ptr<LinkStatTexts> statTexts_;
    std::unique_ptr<LinkAuxiliaryTexts> auxiliaryTexts_;
    SubscriptionBag subscriptions_;
    Subscription manaSubscription_;
    // Those that slept through the last update.
    std::vector<Ref<SceneObject>> sleepers_;
    bool processingLinkUpdates_ = false;
    bool linkUpdateRequested_ = false;
    bool isDragging_ = false;
};

}  // namespace game
