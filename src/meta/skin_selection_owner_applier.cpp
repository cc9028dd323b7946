/*
 * Puts the chosen skin on an object, when it is enabled, when it starts and whenever the choice
 * for its owner changes. ResolveSkin decides which skin counts, and ApplySelectedSkin hands its
 * picture to the tower's sprite switcher or, without one, to the renderer. A restored dragon skin,
 * once set, goes before the saved choice.
 */
#include "meta/skin_selection_owner_applier.h"

#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "field/entities/base_register.h"
#include "field/entities/tower_base.h"
#include "meta/skin_selection_save_service.h"
#include "presentation/effects/tower_base_switch_sprite.h"

namespace game {
namespace {

constexpr std::string_view kMiniSkinId = "Dragon_Mini";

}  // namespace

REGISTER_TYPE(SkinSelectionOwnerApplier)
    .Field("owner", &SkinSelectionOwnerApplier::owner)
    .Field("targetRenderer", &SkinSelectionOwnerApplier::targetRenderer);

void SkinSelectionOwnerApplier::OnCreate() {
    // Taken before any skin is put on, since the default look is later shown by going back to this
    // sprite.
    if (targetRenderer) defaultSprite_ = targetRenderer->Sprite();
}

void SkinSelectionOwnerApplier::OnEnable() {
    ApplySelectedSkin();
    selected_ = SkinSelectionSaveService::OnSkinSelected.Subscribe([this](SkinSelectionOwner changed) {
        if (changed == owner) ApplySelectedSkin();
    });
}

void SkinSelectionOwnerApplier::RestoreDragonSkin(const std::string& skinId) {
    restoredDragonSkinId_ = skinId;
    ApplySelectedSkin();
}

// The small dragon is a tower of its own, and the two never wear each other's skins.
const SkinDefinition* SkinSelectionOwnerApplier::ResolveSkin() const {
    const SkinSelectionCatalog* catalog = SkinSelectionCatalog::Load();
    const SkinDefinition* skin = SkinSelectionSaveService::GetSelectedDefinition(owner);
    const auto* tower = TryGet<TowerBase>();
    // The rules below are for dragon towers only. The princess, and a dragon that is no tower,
    // wear the saved choice.
    if (!catalog || !tower || owner != SkinSelectionOwner::Dragon) return skin;
    // An id that the catalog doesn't know gives null here, not the saved choice.
    if (!restoredDragonSkinId_.empty()) return catalog->FindSkin(restoredDragonSkinId_);
    if (tower->specifiedID == "T_MiniDragon") return catalog->FindSkin(kMiniSkinId);
    return skin && skin->id == kMiniSkinId && BaseRegister::RestoringTowerId == "T_1000"
               ? catalog->GetDefaultSkin(owner)
               : skin;
}

void SkinSelectionOwnerApplier::ApplySelectedSkin() {
    const SkinDefinition* skin = ResolveSkin();
    // Without a skin the present look and appliedSkinId_ both stay.
    if (!skin) return;
    appliedSkinId_ = skin->id;
    // Null stands for the object's own look. A skin without a picture gets it too, though its id
    // is still noted as applied.
    Sprite* picture = skin->isDefault ? nullptr : skin->previewSprite.Get();
    if (auto* switcher = TryGet<TowerBaseSwitchSprite>())
        picture ? switcher->SetSkinOverride(picture) : switcher->ClearSkinOverride();
    else if (targetRenderer)
        targetRenderer->SetSprite(picture ? picture : defaultSprite_.Get());
}

}  // namespace game
