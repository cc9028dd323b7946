#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"

namespace engine {
class Sprite;
class SpriteRenderer;
}  // namespace engine

namespace game {

// Lets the base's picture grow up as the run goes on, unless a skin stands in its place.
class TowerBaseSwitchSprite : public Component {
public:
    std::vector<Ref<Sprite>> sprites;  // From the first round to the last.

    void SwitchSprite(std::int32_t index);
    void SetSkinOverride(Sprite* sprite);
    void ClearSkinOverride() { SetSkinOverride(nullptr); }

    void OnCreate() override;
    void OnEnable() override;
    void OnStart() override;
    void OnDisable() override { roundSwitch_.Disconnect(); }

private:
    void HandleRoundSwitch(std::int32_t roundIndex, std::int32_t roundCount);
    void ApplyCurrentSprite();

    Ref<SpriteRenderer> renderer_;
    Ref<Sprite> skinOverrideSprite_;
    std::int32_t currentSpriteIndex_ = 0;
    Subscription roundSwitch_;
};

}  // namespace game
