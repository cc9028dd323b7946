/*
 * Gives a set of images the material that belongs to an item's rarity. The images are found by the
 * shader of the material they wear, and the list is kept, because the first change replaces the
 * very material that marked them. SetRarity and SetMaterial search first if that hasn't been done
 * yet, then write to the listed images. SetRarityByInt goes through SetRarity. A request that
 * can't be met logs a warning and leaves the images as they are.
 */
#include "ui/widgets/looks/rarity_color_controller.h"

#include "core/logging/game_log.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/scene/object.h"
#include "engine/ui/graphics/image.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(RarityMaterialMapping)
    .Field("rarity", &RarityMaterialMapping::rarity)
    .Field("material", &RarityMaterialMapping::material);
REGISTER_TYPE(RarityColorController)
    .Field("targetShaderName", &RarityColorController::targetShaderName)
    .Field("rarityMappings", &RarityColorController::rarityMappings)
    .Field("autoInitialize", &RarityColorController::autoInitialize)
    .Operation("SetRarity", &RarityColorController::SetRarity)
    .Operation("SetRarityByInt", &RarityColorController::SetRarityByInt)
    .Operation("SetMaterial", &RarityColorController::SetMaterial)
    .Operation("ClearMaterials", &RarityColorController::ClearMaterials);

void RarityColorController::OnCreate() {
    // Without this the search waits for the first SetRarity or SetMaterial.
    if (autoInitialize) InitializeRenderers();
}

void RarityColorController::InitializeRenderers() {
    // Searching again after a material was applied could lose the images, as they may no longer
    // wear the shader sought.
    if (isInitialized) return;
    isInitialized = true;
    targetRenderers.clear();
    CollectRenderers(Object(), targetRenderers);
}

void RarityColorController::RefreshRenderers() {
    // The old list is dropped: an image whose material now has another shader, or that was
    // cleared, isn't found again.
    isInitialized = false;
    InitializeRenderers();
}

void RarityColorController::CollectRenderers(const SceneObject& from, std::vector<Ref<Image>>& found) const {
    for (Image* image : from.GetAllBelow<Image>(true))
        if (image->Material() && image->Material()->ShaderName() == targetShaderName)
            found.emplace_back(image);
}

Material* RarityColorController::GetMaterialByRarity(EItemRarity rarity) const {
    // The first mapping wins if a rarity is listed twice. A mapping with an empty material gives
    // null just as a missing one does, so both end in the same warning.
    const auto found = std::ranges::find(rarityMappings, rarity, &RarityMaterialMapping::rarity);
    return found == rarityMappings.end() ? nullptr : found->material.Get();
}

void RarityColorController::SetRarity(EItemRarity rarity) {
    InitializeRenderers();
    if (Material* material = GetMaterialByRarity(rarity))
        ApplyMaterial(material);
    else
        GameLog::LogWarningFormat("[RarityColorController] 未找到稀有度 {0} 对应的材质", EnumName(rarity));
}

void RarityColorController::SetRarityByInt(std::int32_t rarity) {
    constexpr std::int32_t kRarities = 6;
    // Callers count from 1 and the enum from 0: 1 becomes 0, 6 becomes 5.
    if (rarity >= 1 && rarity <= kRarities)
        SetRarity(static_cast<EItemRarity>(rarity - 1));
    else
        GameLog::LogWarningFormat("[RarityColorController] 稀有度值超出范围: {0}，应在1-6之间", rarity);
}

void RarityColorController::SetMaterial(Ref<Material> material) {
    InitializeRenderers();
    if (material)
        ApplyMaterial(material);
    else
        GameLog::LogWarning("[RarityColorController] 尝试设置空材质");
}

void RarityColorController::ApplyMaterial(const Ref<Material>& material) {
    // With an empty list the loop below does nothing, so this warning is the one sign of it.
    if (targetRenderers.empty()) GameLog::LogWarning("[RarityColorController] 没有找到目标渲染器");
    // The list outlives the search, so an image may have gone since and is then passed over.
    for (const Ref<Image>& image : targetRenderers)
        if (image) image->SetMaterial(material);
}

// Takes the material off without restoring the earlier one. It doesn't search, so before the first
// search it does nothing. The list stays, and a later SetMaterial reaches the same images.
void RarityColorController::ClearMaterials() {
    for (const Ref<Image>& image : targetRenderers)
        if (image) image->SetMaterial(nullptr);
}

}  // namespace game
