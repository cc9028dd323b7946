#pragma once

namespace game {

class EnemyBase;
class SheepRuntimeService;
class TowerBase;
struct DamageInfo;

// The extra damage of weapons that are made for sheep. It is a second hit, not a change of the first.
class SheepDamageService {
public:
    explicit SheepDamageService(SheepRuntimeService& runtime) : runtime_(runtime) {}

    void Apply(EnemyBase* enemy, const DamageInfo& sourceDamage, TowerBase* sourceTower, float multiplier);

private:
    SheepRuntimeService& runtime_;
};

}  // namespace game
