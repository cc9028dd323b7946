#pragma once

#include "core/prelude.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

#include <string>

namespace engine {
class SceneObject;
}

namespace game {

class TowerBase;

// Names one seed, and the fruit that it becomes, until its end begins.
struct SeedHandle {
    std::int32_t Slot = 0;
    std::uint16_t Version = 0;

    // Only that it was given out: what it named may be gone.
    bool IsValid() const { return Slot >= 0 && Version != 0; }
    auto operator<=>(const SeedHandle&) const = default;
};

enum class SeedEntityKind : std::uint8_t { Seed, Fruit };
enum class SeedVisualState : std::uint8_t {
    None,
    SeedStatic,      // Also while it flies.
    FruitAnimating,  // Not ripe yet.
    FruitReadyStatic,
    Disappearing,
    Consumed
};
enum class SeedEndReason : std::uint8_t {
    None,
    Consumed,
    CombatEnd,
    ManualClear,
    Airwall,
    SceneUnload,
    Expired
};
enum class SeedRuntimeFlags : std::uint8_t { None = 0, BlocksEnemy = 1 };

// What a fruit is worth. The split damage is that of each of the four fruits that an enhanced one bursts
// into.
struct SeedFruitDamage {
    std::int32_t FruitDamage = 0, SplitFruitDamage = 0;
    std::int32_t FruitBaseDamage = 0, SplitFruitBaseDamage = 0;  // Before the bonus.
    float FruitDamageBonusPercent = 0;

    SeedFruitDamage NotNegative() const;
};

// Who is credited.
struct SeedSource {
    std::string ID;
    Ref<TowerBase> Tower;
    std::int32_t EntityID = 0;

    // With the tower's id and entity id where these are open.
    SeedSource Completed() const;
};

// A seed or fruit as listeners get it.
struct SeedEventPayload : SeedFruitDamage {
    std::int32_t RuntimeId = 0;  // Starts anew with every combat: keep the handle.
    SeedHandle Handle;
    Vector2 Position;
    bool IsEnhanced = false, IsFruit = false;
    std::int32_t SeedBaseDamage = 0;
    // What it has taken over from the seed or fruit with that runtime id, and goes on taking.
    SeedFruitDamage Inherited;
    std::int32_t InheritedFruitDamageSourceRuntimeId = 0;
    std::string SeedSourceID, FruitSourceID;
    Ref<TowerBase> SeedSourceTower, FruitSourceTower;
    std::int32_t SeedSourceEntityID = 0, FruitSourceEntityID = 0;
    Ref<SceneObject> SourceObject;
    std::int32_t FruitMultiplier = 0;  // How many fruits its activation made.

    SeedFruitDamage& Damage() { return *this; }
    const SeedFruitDamage& Damage() const { return *this; }
    SeedSource SourceOfSeed() const { return {SeedSourceID, SeedSourceTower, SeedSourceEntityID}; }
    SeedSource SourceOfFruit() const { return {FruitSourceID, FruitSourceTower, FruitSourceEntityID}; }
    // The fruit's source, if it is one, else the seed's.
    void SetSource(const SeedSource& source);
};

struct SeedReadonlyData : SeedEventPayload {
    float Rotation = 0;
    float Radius = 0;
    bool IsReadyFruit = false;
    double ContactReadyTime = 0;
    SeedVisualState VisualState = SeedVisualState::None;
    std::int32_t SpriteId = 0;
    SeedRuntimeFlags Flags = SeedRuntimeFlags::None;
};

// How one seed or fruit is drawn.
struct SeedRenderState {
    std::int32_t RuntimeId = 0;
    std::int32_t SpriteId = 0;  // Below 1 there is nothing to draw.
    Vector2 Position;
    Vector2 Scale;
    float Rotation = 0;  // Degrees.
    float Alpha = 1;
    SeedVisualState VisualState = SeedVisualState::None;
    bool StaticRenderEligible = false;  // A seed that has landed and lies still.
};

// Something has come to rest, was moved while resting, or rests no more.
struct SeedStableRenderChange {
    SeedRenderState RenderState;
    bool IsRemoval = false;
};
// The same for a backend that keeps only seeds in this way.
using SeedStaticRenderChange = SeedStableRenderChange;

}  // namespace game
