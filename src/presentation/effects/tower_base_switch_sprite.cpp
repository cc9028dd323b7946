#include "presentation/effects/tower_base_switch_sprite.h"

#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "run/loop/level_manager.h"

namespace game {

REGISTER_TYPE(TowerBaseSwitchSprite).Field("sprites", &TowerBaseSwitchSprite::sprites);

void TowerBaseSwitchSprite::OnCreate() {
    renderer_ = Object().TryGetBelow<SpriteRenderer>();
}

void TowerBaseSwitchSprite::OnEnable() {
    roundSwitch_ = LevelManager::OnSwitchRound.Subscribe(this, &TowerBaseSwitchSprite::HandleRoundSwitch);
}

// A base that comes from a save or a build has missed the rounds before it.
void TowerBaseSwitchSprite::OnStart() {
    if (const LevelManager* level = LevelManager::TryGetExisting())
        HandleRoundSwitch(level->Round(), level->MaxRound());
}

void TowerBaseSwitchSprite::HandleRoundSwitch(std::int32_t roundIndex, std::int32_t roundCount) {
    if (roundCount < 1 || sprites.empty()) return;
    const float progress = Clamp01(static_cast<float>(roundIndex) / static_cast<float>(roundCount));
    SwitchSprite(RoundToInt(progress * static_cast<float>(sprites.size() - 1)));
}

void TowerBaseSwitchSprite::SwitchSprite(std::int32_t index) {
    currentSpriteIndex_ = index;
    ApplyCurrentSprite();
}

void TowerBaseSwitchSprite::SetSkinOverride(Sprite* sprite) {
    skinOverrideSprite_ = sprite;
    ApplyCurrentSprite();
}

void TowerBaseSwitchSprite::ApplyCurrentSprite() {
    if (!renderer_) return;
    if (skinOverrideSprite_) {
        renderer_->SetSprite(skinOverrideSprite_);
    } else if (!sprites.empty()) {
        currentSpriteIndex_ = Clamp(currentSpriteIndex_, 0, static_cast<std::int32_t>(sprites.size()) - 1);
        renderer_->SetSprite(sprites[static_cast<std::size_t>(currentSpriteIndex_)]);
    }
}

}  // namespace game
