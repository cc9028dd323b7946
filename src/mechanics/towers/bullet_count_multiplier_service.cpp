#include "mechanics/towers/bullet_count_multiplier_service.h"

#include "field/entities/tower_base.h"

namespace game {

float BulletCountMultiplierService::GetBaseBulletCount(const TowerBase* tower) const {
    if (disposed_ || !tower || !tower->UnitState()) return 0;
    return std::max(0.0f, provider_ ? provider_->ResolveBaseBulletCount(*tower)
                                    : tower->ReadPropertyValue(EUnitProperty::BulletNum));
}

}  // namespace game
