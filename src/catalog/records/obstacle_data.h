#pragma once

#include "core/content/entity_data.h"
#include "core/vocabulary/grid_cells_shape.h"
#include "core/vocabulary/mechanism_explanation_type.h"

namespace game {

// One kind of obstacle, in "SO/Obstacles".
class ObstacleDataSO : public EntityDataSO {
public:
    Ref<engine::Sprite> Sprite;  // Left open it is "Sprites/Obstacles/ID".
    Ref<engine::Sprite> Sprite_Damaged;
    Ref<SceneObject> ObstacleTemplate;
    float Hp = 0;
    // Among the others when one is drawn; 0 is never drawn.
    float SpawnWeight = 0;
    std::string MechParams;
    std::vector<MechanismExplanationType> MechanismExplanationTypes;
    std::int32_t ObstacleType = 0;
    std::string EffectOnDestroyID;
    std::string SoundOnDestroyID;
    GridCellsShape Shape = GridCellsShape::s1x1;

    void OnAssetEnabled() override;
};

}  // namespace game
