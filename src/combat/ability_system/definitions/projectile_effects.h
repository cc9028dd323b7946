#pragma once

#include "combat/ability_system/definitions/effect_types.h"

#include <span>
#include <vector>

namespace game {

// A list of effect specs that belongs to somebody else. The default one is empty.
struct ProjectileEffectSpecBuffer {
    std::span<const GameplayEffectSpec> items;  // may be longer
    std::int32_t count = 0;

    ProjectileEffectSpecBuffer() = default;
    ProjectileEffectSpecBuffer(std::span<const GameplayEffectSpec> items, std::int32_t count);
    std::span<const GameplayEffectSpec> Used() const { return items.first(static_cast<std::size_t>(count)); }
};

// The effects that a shot will bring to whom it hits. Pooled: first the shot being prepared owns it, then,
// handed over once, the flying projectile. Who doesn't own it can't write to it, and each owner's release
// does nothing in the other's hands.
class ProjectileEffectSpecWriter {
public:
    enum class BufferOwner : std::int32_t { Pooled, Capture, Projectile };
    static constexpr std::int32_t InitialCapacity = 2;

    static ProjectileEffectSpecWriter* Rent();
    // Fills the pool up to `count`, making at most `maxNewWriters`.
    static void Prewarm(std::int32_t count, std::int32_t maxNewWriters);
    static std::int32_t PooledCount();

    void EnsureCapacity(std::int32_t required);
    // For the shot being prepared.
    void Add(const GameplayEffectSpec& spec);
    void ReplaceCaptureSpec(std::int32_t index, const GameplayEffectSpec& spec);
    void RemoveCaptureSpecAt(std::int32_t index);
    void TransferToProjectile();
    void ReleaseCaptureOwnership();
    // For the flying projectile.
    void AddToProjectile(const GameplayEffectSpec& spec);
    void ReplaceProjectileSpec(std::int32_t index, const GameplayEffectSpec& spec);
    void ReleaseProjectileOwnership();

    std::span<const GameplayEffectSpec> Items() const { return items_; }
    std::span<const GameplayEffectSpec> Specs() const {
        return Items().first(static_cast<std::size_t>(count_));
    }
    std::int32_t Count() const { return count_; }
    std::int32_t Capacity() const { return static_cast<std::int32_t>(items_.size()); }
    BufferOwner Owner() const { return owner_; }
    ProjectileEffectSpecBuffer AsBuffer() const { return {items_, count_}; }

private:
    void Require(BufferOwner owner, const char* message) const;
    void Append(const GameplayEffectSpec& spec);
    GameplayEffectSpec& At(std::int32_t index);
    void ReturnToPool();

    std::vector<GameplayEffectSpec> items_;  // kept across uses; behind `count_` all are default
    std::int32_t count_ = 0;
    BufferOwner owner_ = BufferOwner::Pooled;
};

}  // namespace game
