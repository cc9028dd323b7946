#include "catalog/records/gene_data.h"

#include "core/content/pictures.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"

namespace game {

REGISTER_TYPE(GeneDataSO)
    .Base<EntityDataSO>()
    .Field("MechanismExplanationTypes", &GeneDataSO::MechanismExplanationTypes)
    .Field("OnlyUses", &GeneDataSO::OnlyUses)
    .Field("Sprite", &GeneDataSO::Sprite)
    .Field("GeneTemplate", &GeneDataSO::GeneTemplate)
    .Field("Hp", &GeneDataSO::Hp)
    .Field("Tags", &GeneDataSO::Tags)
    .Field("MechParams", &GeneDataSO::MechParams)
    .Field("CombFormula", &GeneDataSO::CombFormula)
    .Field("BuyCost", &GeneDataSO::BuyCost)
    .Field("SellCost", &GeneDataSO::SellCost)
    .Field("Shape", &GeneDataSO::Shape)
    .Field("RankLevel", &GeneDataSO::RankLevel)
    .Field("CanSell", &GeneDataSO::CanSell)
    .Field("ItemType", &GeneDataSO::ItemType)
    .Field("UnlockCost", &GeneDataSO::UnlockCost)
    .Field("LinkEffectTargetMask", &GeneDataSO::LinkEffectTargetMask);

void GeneDataSO::OnAssetEnabled() {
    FillPicture(Sprite, "Sprites/Genes/" + ID);
}

}  // namespace game
