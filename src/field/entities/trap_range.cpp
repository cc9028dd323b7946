/*
 * Shows a circle around a trap from pointer enter to pointer exit. Its size is worked out at each
 * entry, so a range that changes under a resting pointer shows at the next one.
 */
#include "field/entities/trap_range.h"

#include "engine/registry/register.h"
#include "field/entities/procedural_attack_range_signer.h"
#include "field/entities/tower_base.h"

namespace game {

REGISTER_TYPE(TrapRange).Field("circle", &TrapRange::circle);

void TrapRange::OnCreate() {
    ProceduralAttackRangeSigner::Install(circle.Get());
    auto& trap = Get<TowerBase>();
    pointer_ += trap.OnMouseEnterEvent.Subscribe(this, [this] { SizedCircle().SetActive(true); });
    pointer_ += trap.OnMouseExitEvent.Subscribe(this, [this] { circle->SetActive(false); });
}

SceneObject& TrapRange::SizedCircle() const {
    // The range is a radius and the scale a width: 1.5 gives 3.
    circle->Transform().SetLocalScale(Vector3::One() *
                                      (2 * Get<TowerBase>().ReadPropertyValue(EUnitProperty::AttackRange)));
    return *circle;
}

}  // namespace game
