#pragma once

#include "core/prelude.h"
#include "core/vocabulary/item_kinds.h"
#include "engine/scene/component.h"

#include <string>
#include <vector>

namespace engine {
class Image;
class Material;
}  // namespace engine

namespace game {

struct RarityMaterialMapping {
    EItemRarity rarity = EItemRarity::Rank1;
    Ref<Material> material;
    bool operator==(const RarityMaterialMapping&) const = default;
};

// Gives a card the colours of its rarity. Only pictures below it whose material uses the marking shader take
// part.
class RarityColorController : public Component {
public:
    std::string targetShaderName = "Custom/S_UI";
    std::vector<RarityMaterialMapping> rarityMappings;
    bool autoInitialize = true;

    void SetRarity(EItemRarity rarity);
    // 1 to 6.
    void SetRarityByInt(std::int32_t rarity);
    void SetMaterial(Ref<Material> material);
    // The first that is mapped; null when there is none.
    Material* GetMaterialByRarity(EItemRarity rarity) const;
    // Back to the interface's own.
    void ClearMaterials();

    void InitializeRenderers();
    // After pictures came or went.
    void RefreshRenderers();

    void OnCreate() override;

private:
    void CollectRenderers(const SceneObject& from, std::vector<Ref<Image>>& found) const;
    void ApplyMaterial(const Ref<Material>& material);

    std::vector<Ref<Image>> targetRenderers;
    bool isInitialized = false;
};

}  // namespace game
