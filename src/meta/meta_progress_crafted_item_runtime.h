#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"

namespace game {

class FieldItem;
struct DamageInfo;

// What the camp's upgrades have given to a crafted unit: the universal tag, and a shield that makes it
// invincible once, when it gets close to breaking. Both are kept in the unit's state.
class MetaProgressCraftedItemRuntime : public Component {
public:
    static constexpr float CriticalDurabilityRatio = 0.3f;

    // The unit has this component only while its shield is unused.
    static void ApplyState(SceneObject* unit);

private:
    void Bind(FieldItem& item);
    void OnUnitHurt(DamageInfo& hit);

    Ref<FieldItem> item_;
    Subscription hits_;
};

}  // namespace game
