#pragma once

#include <cstdint>
#include <string_view>

#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

class GeneBase;
class TowerBase;
struct LinkedProjectileContribution;
struct StatusSession;

// What a tower's shots carry, or what a gene would add to them.
struct GameplayTooltipSnapshot {
    std::int32_t Poison = 0;
    std::int32_t Wound = 0;
    std::int32_t Lifesteal = 0;
    std::int32_t Bounce = 0;
    std::int32_t ExtraBullet = 0;
    std::int32_t TargetCount = 0;
    float Impulse = 0;
    // Of a tower's next hit, without a critical one. 0 for a gene.
    std::int32_t Damage = 0;

    bool operator==(const GameplayTooltipSnapshot&) const = default;
};

// Gathers the live numbers of towers and genes from all the services that hold a part of them. It changes
// nothing, and answers 0 while the session is not active.
class GameplayTooltipService {
public:
    explicit GameplayTooltipService(const StatusSession& session) : session_(session) {}

    GameplayTooltipSnapshot ReadGameplayTooltip(SceneObject* owner) const;
    // The one number that only this kind of item shows, "MoneyTree" for example.
    float ReadGeneSpecialTooltip(GeneBase* gene, std::string_view kind) const;
    float ReadTowerSpecialTooltip(TowerBase* tower, std::string_view kind) const;

    void AddTooltipProvider(GameplayTooltipSnapshot& snapshot,
                            const LinkedProjectileContribution& contribution, SceneObject* source,
                            TowerBase* tower, float tagMagnitude) const;
    // For a unit that isn't on the field: only poison, life steal and the wounds that tags add to.
    static void AddTooltipProviderPreview(GameplayTooltipSnapshot& snapshot,
                                          const LinkedProjectileContribution& contribution,
                                          float tagMagnitude);

private:
    void AddTowerNumbers(GameplayTooltipSnapshot& snapshot, TowerBase& tower) const;
    // What the gun would bring to an enemy if it fired now, whoever adds to that.
    void AddNextShot(GameplayTooltipSnapshot& snapshot, TowerBase& tower) const;
    void AddOwnWayOfShooting(GameplayTooltipSnapshot& snapshot, TowerBase& tower) const;
    void AddGeneNumbers(GameplayTooltipSnapshot& snapshot, SceneObject& gene) const;

    const StatusSession& session_;
};

}  // namespace game
