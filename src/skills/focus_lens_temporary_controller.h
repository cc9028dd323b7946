#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"

namespace engine {
class SpriteRenderer;
}

namespace game {

// A lens that stands for a while and strengthens the bullets that pass it. Lenses on one spot stack. It goes
// at once when the combat ends.
class FocusLensTemporaryController : public Component {
public:
    Ref<SpriteRenderer> spriteRenderer;
    float spawnFadeDuration = 0.35f, exitFadeDuration = 0.28f;

    // That of the focus lens gene.
    static float ResolveDamageBonusPercent();
    // Null, with an error under the skill's name, when the template is missing or incomplete.
    static SceneObject* SpawnTemporaryLens(std::string_view skillClass, Vector2 position, float duration,
                                           float damageBonusPercent);
    // It always fades out in its own exitFadeDuration.
    void Initialize(float duration, float fadeIn, float fadeOut, float damageBonusPercent);

    void OnCreate() override;
    void OnDestroy() override { LeaveStack(); }

private:
    void PrepareVisuals();
    void PlaySpawnAnimation(float seconds);
    void ShowAfterImage();
    void BeginFadeOut();
    void LeaveStack();
    void RefreshStack(Vector2Int key) const;

    // Its place in hundredths, while it counts in the stack there.
    std::optional<Vector2Int> stackKey;
    Tween spawnSequence;
    Subscription levelState_;
};

}  // namespace game
