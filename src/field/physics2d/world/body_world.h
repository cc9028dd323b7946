#pragma once

#include "engine/base/ref.h"
#include "field/physics2d/world/body_solver.h"

#include <span>
#include <vector>

namespace game {

struct LightBodySettings {
    LightBodyType type = LightBodyType::Dynamic;
    float linearDrag = 1;
    float inverseMass = 1;
    float skinWidth = 0.001f;
};

class LightBodyRuntimeWorld;

// What the body world knows of a body. The body component implements it, together with engine::Tracked.
class BodySource {
public:
    virtual bool IsActiveAndEnabled() const = 0;
    virtual LightBodySettings ReadSettings() const = 0;
    virtual Vector2 ReadInitialLinearVelocity() const = 0;
    virtual LightColliderTransformData ReadTransform() const = 0;
    // Only x and y change.
    virtual void WriteTransformPosition(Vector2 position) = 0;
    virtual void SetRuntimePose(const LightColliderTransformData& pose) = 0;
    virtual void ClearRuntimePose() = 0;

    // The body's place in the store; changes when others leave. −1 = none.
    std::int32_t RuntimeBodyIndex() const { return place_.index; }

protected:
    ~BodySource() = default;

private:
    friend class LightBodyRuntimeWorld;
    // With two physics systems at once, the one that registered last.
    struct Place {
        const LightBodyRuntimeWorld* world = nullptr;
        std::int32_t index = -1;
    } place_;
};

// Stores the bodies of a physics world, moves them, and solves their contacts. Dynamic bodies are moved here
// and written to their transforms at the end of a step; Kinematic and Static ones follow their transforms.
class LightBodyRuntimeWorld {
public:
    static constexpr int BodyCollisionSolveIterations = 8;
    // Squared speed under which a dragged body stops.
    static constexpr float SleepVelocitySqr = 0.000001f;

    std::int32_t Count() const { return static_cast<std::int32_t>(bodies_.size()); }
    bool ContainsBody(const BodySource* body) const { return body && body->place_.world == this; }
    // Copies the settings anew when the body is here already.
    void RegisterBody(BodySource* body);
    void UnregisterBody(BodySource* body);
    void SyncBodySettings(const BodySource* body);

    // A step: begin, then solve the contacts found at the new places, then write back (or cancel).
    // False, and nothing begins, when there are no bodies.
    bool BeginStep(float seconds);
    bool ResolveBodyCollisions(std::span<LightBodyCollisionResult> contacts);
    void WriteBackTransforms();
    void CancelStep() { isSimulating_ = false; }
    bool IsSimulating() const { return isSimulating_; }

    void PrepareBodies(float seconds, float sleepVelocitySqr);
    void ResetForDisable();

    // Reading at an index that doesn't exist gives zeros, writing does nothing.
    Vector2 GetPosition(std::int32_t index) const;
    void SetPosition(std::int32_t index, Vector2 position);
    Vector2 GetLinearVelocity(std::int32_t index) const;
    void SetLinearVelocity(std::int32_t index, Vector2 velocity);
    float GetInverseMass(std::int32_t index) const;
    float GetSkinWidth(std::int32_t index) const;
    BodySource* GetBody(std::int32_t index) const;
    bool TryGetTransformData(std::int32_t index, LightColliderTransformData& pose) const;
    void SetTransformData(std::int32_t index, const LightColliderTransformData& pose);
    bool IsDynamicDynamicCollision(const LightBodyCollisionResult& contact) const;
    std::span<const LightBodyState> States() const { return states_; }

private:
    // The impulse that held two bodies apart in the last step, where the next one begins.
    struct SolvedContact {
        std::uint64_t key;
        Vector2 normal;
        float impulse;
    };

    bool Has(std::int32_t index) const { return index >= 0 && index < Count(); }
    void RemoveAt(std::int32_t index);
    void ReadTransforms();
    void Release(BodySource* body) const;
    void WarmStart(std::span<LightBodyCollisionResult> contacts);
    void RememberImpulses(std::span<const LightBodyCollisionResult> contacts);

    std::vector<engine::Ref<BodySource>> bodies_;
    std::vector<LightBodyState> states_;
    std::vector<LightColliderTransformData> poses_;
    std::vector<SolvedContact> solved_;
    LightBodySolver solver_;
    bool isSimulating_ = false;
};

}  // namespace game
