#pragma once

namespace game {

class EnemyBase;
class SheepRuntimeService;
class TowerBase;
struct ProjectileHitRuleSpec;

// Turns the hit of a sheep weapon into a request for a transform. Chances are in percent.
class SheepTransformHitService {
public:
    explicit SheepTransformHitService(SheepRuntimeService& runtime) : runtime_(runtime) {}

    bool CanHit(const EnemyBase* enemy, float chance) const;
    void ApplySheep(EnemyBase* enemy, TowerBase* sourceTower, float chance);
    // One that is a sheep already is armed where it stands.
    void ApplyBombSheep(EnemyBase* enemy, const ProjectileHitRuleSpec& rule);

private:
    SheepRuntimeService& runtime_;
};

}  // namespace game
