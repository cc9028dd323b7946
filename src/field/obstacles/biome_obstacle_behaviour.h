#pragma once

#include "combat/content/obstacles/obstacle_configuration.h"
#include "core/vocabulary/item_tag.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

#include <string>
#include <string_view>
#include <vector>

namespace game {

class GridTile;
class GridUnit;
class MirrorCrystalBulletProxy;
class ObstacleBase;
class PlayerController;
class ShadePlateCollisionRelay;

// What the obstacles of the four lands do by themselves, over time and from round to round: snowmen freeze,
// vines hold the princess, veins bend shots, clay heals, bushes bear fruit, eggs hatch.
class BiomeObstacleBehaviour {
public:
    BiomeObstacleBehaviour(ObstacleBase& obstacle, std::string id, const BiomeObstacleConfiguration& config);
    BiomeObstacleBehaviour(const BiomeObstacleBehaviour&) = delete;

    void Tick(float deltaTime);
    // True once in each round but the first, and never while a run is restored.
    bool TryBeginShopRound();
    void OnShop();
    void OnCombatEnd();
    void Dispose();

    // A random free tile beside the unit's bottom left cell, or anywhere without a unit.
    static GridTile* FindEmptyTile(const GridUnit* unit);
    static void SpawnFruit(const GridUnit* source, std::int32_t count);
    static bool TryPlaceRedFruit(GridTile* tile);
    // Fruit trees are genes, and bear like the bushes.
    static void AdvanceLegacyFruitTrees();
    static void PlayWormMove(ObstacleBase& worm, Vector3 previousPosition);
    static bool HasAdjacentObstacle(const GridUnit* unit, std::string_view obstacleId);
    static std::vector<EItemTag> CreateUniversalTags() { return {EItemTag::AllPowerful}; }
    static float ResolveRootTriggerRadius(float range) { return range > 0 ? range : 0; }

private:
    bool IsStanding() const;
    Vector2 Center() const;
    // True when the timer has run out; it then starts again.
    bool IsPulseDue(float deltaTime, float interval);
    void BecomeMirror();
    void BendProjectiles(float deltaTime) const;
    void FreezeNearby() const;
    void PlaySnowmanFreezeEffect() const;
    void HealNeighbors() const;
    void RootNearby();
    void ReleasePlayerRoot(bool showNotice);
    void ShowRootNotice(bool isReleased) const;
    void ReplaceObstacle(std::string_view replacementId);

    Ref<ObstacleBase> obstacle;
    std::string id;
    BiomeObstacleConfiguration config;
    // All three count seconds of combat only.
    float timer = 0, clock = 0, nextPlayerRoot = 0;
    Ref<PlayerController> rootedPlayer;
    Vector3 rootNoticePosition;
    Ref<ShadePlateCollisionRelay> mirror;
    Ref<MirrorCrystalBulletProxy> mirrorBulletProxy;
    bool disposed = false;
};

}  // namespace game
