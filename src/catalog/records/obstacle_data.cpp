/*
 * Registers the obstacle record and its fields by name, on top of those of EntityDataSO, and gives
 * an enabled record without a picture one that is found by its ID.
 */
#include "catalog/records/obstacle_data.h"

#include "core/content/pictures.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"

namespace game {

REGISTER_TYPE(ObstacleDataSO)
    .Base<EntityDataSO>()
    .Field("Sprite", &ObstacleDataSO::Sprite)
    .Field("Sprite_Damaged", &ObstacleDataSO::Sprite_Damaged)
    .Field("ObstacleTemplate", &ObstacleDataSO::ObstacleTemplate)
    .Field("Hp", &ObstacleDataSO::Hp)
    .Field("SpawnWeight", &ObstacleDataSO::SpawnWeight)
    .Field("MechParams", &ObstacleDataSO::MechParams)
    .Field("MechanismExplanationTypes", &ObstacleDataSO::MechanismExplanationTypes)
    .Field("ObstacleType", &ObstacleDataSO::ObstacleType)
    .Field("EffectOnDestroyID", &ObstacleDataSO::EffectOnDestroyID)
    .Field("SoundOnDestroyID", &ObstacleDataSO::SoundOnDestroyID)
    .Field("Shape", &ObstacleDataSO::Shape);

void ObstacleDataSO::OnAssetEnabled() {
    // The path is built from ID, so ID has to be set before the record is enabled.
    FillPicture(Sprite, "Sprites/Obstacles/" + ID);
}

}  // namespace game
