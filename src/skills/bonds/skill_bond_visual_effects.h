#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <span>

namespace engine {
class Sprite;
class SpriteRenderer;
}  // namespace engine

namespace game {

class PlayerController;

// Where the thorns of a rush are: for their pictures and for their hits.
struct SkillBondThornRushGeometry {
    static constexpr std::int32_t ThornCount = 3;
    static constexpr float OrbitRadius = 1.15f, AngularSpeed = 2.8f;
    static constexpr Vector2 HitboxSize{1.9f, 0.9f};

    // Angles are radians; the rotation is degrees.
    static float CurrentAngle();
    static float GetThornAngle(float orbitAngle, std::int32_t thornIndex);
    static Vector3 GetThornPosition(const PlayerController& player, float orbitAngle,
                                    std::int32_t thornIndex);
    static float GetThornRotation(float orbitAngle, std::int32_t thornIndex);
};

// What the bonds' effects look like. It changes nothing in the game.
class SkillBondVisualEffects {
public:
    static constexpr float ToxicAirInitialRadius = 0.5f;
    // The wall is as deep as its picture, and turns with a delay; its hits follow what is shown.
    struct Wall {
        Vector2 center, direction;
        float halfDepth = 0.16f;
    };

    static void PlayMoltenCollapse(Vector3 position);
    static void PlayFrostVerdict(Vector3 position);
    static void PlayTrashBomb(Vector3 position);

    // A second rush lengthens the orbit that is shown.
    static void StartThornRushOrbit(PlayerController* player, float duration);
    static void UpdateThornRushOrbit(float deltaTime);
    static void StartToxicAir(Vector3 origin, float duration);
    static void UpdateToxicAir(float deltaTime);
    static Wall UpdateInvisibleWall(PlayerController& player, Vector2 direction, float width);
    static void HideInvisibleWall();
    static void ResetTransientState();
};

// Shows a row of pictures once, and then nothing.
class SkillBondSpriteSequencePlayer : public Component {
public:
    void Play(SpriteRenderer* renderer, std::span<const Ref<Sprite>> sprites, float rate, bool destroysAtEnd);
    void CompletePlayback();
    void OnUpdate() override;

private:
    void ShowFrame();

    Ref<SpriteRenderer> targetRenderer;
    // Empty while it rests.
    std::vector<Ref<Sprite>> frames;
    float framesPerSecond = 1, elapsed = 0;
    bool destroyOnComplete = false;
};

}  // namespace game
