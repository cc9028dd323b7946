#pragma once

#include "core/content/entity_data.h"
#include "field/entities/entity_with_data.h"

namespace game {

// The looks and first weapon of a player character.
class PlayerDataSO : public EntityDataSO {
public:
    Ref<engine::Sprite> Sprite;
    Ref<SceneObject> PlayerPrefab;
    Ref<SceneObject> WeaponPrefab;
};

// The princess as a field entity. She has no content record, so everything about one is refused.
class PlayerBase : public EntityWithData {
public:
    EntityDataSO* GetEntityData() const override;
    void LoadData(EntityDataSO* data, const LoadCallback& onLoaded = {}) override;
    void LoadDataByID(const std::string& id, const LoadCallback& onLoaded = {}) override;
};

}  // namespace game
