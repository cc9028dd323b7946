#pragma once

#include "core/prelude.h"
#include "engine/base/gradient.h"
#include "engine/scene/component.h"

#include <functional>
#include <optional>
#include <span>

namespace engine {
class LineRenderer;
}

namespace game {

class LightCollider2D;

// Straight links of lightning for a short while: from here to given points, or else between the enemies
// around. Each is a copy of the child "Line".
class LightningFx : public Component {
public:
    using ReturnToPool = std::function<void(LightningFx&)>;

    float expand = 1.5f;  // How far it looks for enemies.
    float lifetime = 0.25f;

    // At its end it is deactivated and handed to `returnToPool`; without one it is destroyed. A lifetime of 0
    // keeps the one that it has.
    void PlayManualLinks(Vector3 origin, std::span<const Vector3> targets, float customLifetime,
                         ReturnToPool returnToPool);
    void SetManualLinks(Vector3 origin, std::span<const Vector3> targets, float customLifetime);
    void SetColors(const Color& startColor, const Color& endColor);

    void OnCreate() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    void BeginManualLinks(Vector3 origin, float customLifetime);
    void UpdateManualLinks();
    void ApplyColors() const;
    void DrawLinks(Vector3 from, std::span<const Vector3> targets);
    void LinkEnemies();
    void EnsureLineCount(std::size_t lineCount);
    void ApplyLineColors(LineRenderer* line) const;

    Ref<LineRenderer> lineTemplate_;
    std::vector<Ref<LineRenderer>> activeLines_;
    std::vector<Vector3> targets_;
    std::vector<Ref<LightCollider2D>> overlapResults_;
    std::optional<Gradient> colors_;
    ReturnToPool returnToPool_;
    float timer_ = 0;
    bool useManualTargets_ = false;
};

}  // namespace game
