#pragma once

#include <string>

#include "core/prelude.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/component.h"
#include "meta/skin_selection_catalog.h"

namespace game {

// Dresses the princess or the dragon in the chosen skin, and follows the choice.
class SkinSelectionOwnerApplier : public Component {
public:
    SkinSelectionOwner owner = SkinSelectionOwner::Princess;
    Ref<SpriteRenderer> targetRenderer;

    void OnCreate() override;
    void OnEnable() override;
    void OnStart() override { ApplySelectedSkin(); }
    void OnDisable() override { selected_.Disconnect(); }

    const std::string& AppliedSkinId() const { return appliedSkinId_; }
    // A run that is continued keeps its dragon, whatever was chosen since.
    void RestoreDragonSkin(const std::string& skinId);
    void ApplySelectedSkin();

private:
    const SkinDefinition* ResolveSkin() const;

    Ref<Sprite> defaultSprite_;
    std::string restoredDragonSkinId_, appliedSkinId_;
    Subscription selected_;
};

}  // namespace game
