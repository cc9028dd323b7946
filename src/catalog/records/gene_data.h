#pragma once

#include "core/content/entity_data.h"
#include "core/vocabulary/grid_cells_shape.h"
#include "core/vocabulary/item_kinds.h"
#include "core/vocabulary/item_tag.h"
#include "core/vocabulary/link_effect_target_mask.h"
#include "core/vocabulary/mechanism_explanation_type.h"

namespace game {

// One kind of gene, item or coating, in "SO/Genes".
class GeneDataSO : public EntityDataSO {
public:
    std::vector<MechanismExplanationType> MechanismExplanationTypes;
    std::vector<MechanismExplanationType> OnlyUses;  // Of these, what others must bring.
    Ref<engine::Sprite> Sprite;                      // Left open it is "Sprites/Genes/ID".
    Ref<SceneObject> GeneTemplate;
    float Hp = 0;  // A whole number, not below 0.
    std::vector<EItemTag> Tags;
    std::string MechParams;                // Mechanism text: values by position.
    std::vector<std::string> CombFormula;  // Ids that together make this gene.
    std::int32_t BuyCost = 0;
    std::int32_t SellCost = 0;
    GridCellsShape Shape = GridCellsShape::s1x1;
    std::int32_t RankLevel = 0;
    bool CanSell = false;
    EItemType ItemType = EItemType::Combination;
    std::int32_t UnlockCost = 0;  // Crystals; 0 is free from the start.
    game::LinkEffectTargetMask LinkEffectTargetMask =
        game::LinkEffectTargetMask::WeaponTower;  // Whom its link effects reach.

    void OnAssetEnabled() override;
};

}  // namespace game
