#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace engine {
class SpriteRenderer;
}

namespace game {

class PlayerController;

// A dog that trots behind the princess and hops as she does. It goes when she goes.
class DogeFollowerController : public Component {
public:
    static constexpr std::string_view DogeTemplatePath = "Prefabs/Skills/DogeFollower";

    Ref<SpriteRenderer> bodyRenderer, shadowRenderer;

    // Null without a player.
    static DogeFollowerController* Spawn(PlayerController* player);
    void OnLateUpdate() override;

private:
    void Initialize(PlayerController& player);
    Vector3 TargetPosition() const;
    void Hop();

    Ref<PlayerController> target;
    Vector3 bodyBaseLocalPosition, followVelocity;
    float sideOffsetX = 0, sideOffsetVelocity = 0;
    // -1 on her left, 1 on her right.
    float sideSign = -1;
};

}  // namespace game
