#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <string>

namespace game {

class ItemTagManager;

// Has a field unit's tags counted among the player's, from its first frame until it is destroyed.
class ItemTagHolder : public Component {
public:
    const std::string& ID() const { return entityId_; }
    // A holder that has an id before its first frame doesn't register by itself.
    void SetID(std::string id) { entityId_ = std::move(id); }

    void Init();
    void Register();
    // Counts the unit's tags anew after they have changed.
    void RefreshRegistration();

    void OnStart() override;
    void OnDestroy() override { Unregister(); }

private:
    void Unregister();

    std::string entityId_;
    Ref<ItemTagManager> manager_;
    bool isRegistered_ = false;
};

}  // namespace game
