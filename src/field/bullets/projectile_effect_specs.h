#pragma once

#include "combat/ability_system/definitions/projectile_effects.h"

#include <utility>

namespace game {

// Owns the writer of one shot and gives it back. Who adds the first effect rents it into the empty slot.
class ProjectileEffectSpecs {
public:
    ProjectileEffectSpecs() = default;
    ProjectileEffectSpecs(ProjectileEffectSpecs&& other) noexcept
        : writer_(std::exchange(other.writer_, nullptr)) {}
    ProjectileEffectSpecs& operator=(ProjectileEffectSpecs&& other) noexcept {
        std::swap(writer_, other.writer_);
        return *this;
    }
    ~ProjectileEffectSpecs() { Release(); }

    void Release() {
        ProjectileEffectSpecWriter* writer = std::exchange(writer_, nullptr);
        if (!writer) return;
        writer->ReleaseCaptureOwnership();
        writer->ReleaseProjectileOwnership();
    }
    ProjectileEffectSpecWriter*& Slot() { return writer_; }
    ProjectileEffectSpecWriter* operator->() const { return writer_; }
    explicit operator bool() const { return writer_ != nullptr; }
    // None while the slot is empty.
    std::span<const GameplayEffectSpec> Specs() const {
        return writer_ ? writer_->Specs() : std::span<const GameplayEffectSpec>();
    }

private:
    ProjectileEffectSpecWriter* writer_ = nullptr;
};

}  // namespace game
