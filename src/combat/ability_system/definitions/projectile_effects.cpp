/*
 * Keeps reusable lists of effect specs in one pool and guards who may write to them. Rent() hands
 * a writer to the shot being prepared, TransferToProjectile() passes it on to the projectile, and
 * the release of the current owner clears it and puts it back. The owner state is checked before
 * every guarded write, so a call from the wrong stage throws and changes nothing. The arrays keep
 * their size between uses, which spares allocations once the pool is warm.
 */
#include "combat/ability_system/definitions/projectile_effects.h"

#include "engine/base/error.h"

#include <algorithm>
#include <memory>

namespace game {
namespace {

// Owns every writer ever made; those in `free` are the pool.
struct WriterPool {
    std::vector<std::unique_ptr<ProjectileEffectSpecWriter>> all;
    // Plain pointers stay good while `all` grows, since growth moves the unique_ptrs and not the
    // writers.
    std::vector<ProjectileEffectSpecWriter*> free;

    // The new writer isn't in `free` yet: Rent() hands it out at once, Prewarm() puts it there.
    ProjectileEffectSpecWriter* Make() {
        all.push_back(std::make_unique<ProjectileEffectSpecWriter>());
        // Giving one back never allocates.
        free.reserve(all.capacity());
        return all.back().get();
    }
};

WriterPool& Pool() {
    // Made at first use and shared by the whole program. Nothing here locks, so renting and
    // releasing must not run on two threads at once.
    static WriterPool pool;
    return pool;
}

}  // namespace

ProjectileEffectSpecBuffer::ProjectileEffectSpecBuffer(std::span<const GameplayEffectSpec> items_,
                                                       std::int32_t count_)
    : items(items_), count(count_) {
    // Used() relies on this when it takes the first `count` items.
    if (count < 0 || static_cast<std::size_t>(count) > items.size()) engine::ThrowOutOfRange("count");
}

ProjectileEffectSpecWriter* ProjectileEffectSpecWriter::Rent() {
    WriterPool& pool = Pool();
    ProjectileEffectSpecWriter* writer;
    if (pool.free.empty()) {
        writer = pool.Make();
    } else {
        // The writer given back last goes out first.
        writer = pool.free.back();
        pool.free.pop_back();
    }
    // Nothing else to reset: ReturnToPool() has emptied it, and a new one starts empty.
    writer->owner_ = BufferOwner::Capture;
    return writer;
}

void ProjectileEffectSpecWriter::Prewarm(std::int32_t count, std::int32_t maxNewWriters) {
    // With an empty pool, a count of 5 and a limit of 3, the first call makes 3 writers and the
    // next one 2.
    for (std::int32_t made = 0; made < maxNewWriters && PooledCount() < count; ++made) {
        ProjectileEffectSpecWriter* writer = Pool().Make();
        writer->EnsureCapacity(InitialCapacity);
        writer->ReturnToPool();
    }
}

std::int32_t ProjectileEffectSpecWriter::PooledCount() {
    return static_cast<std::int32_t>(Pool().free.size());
}

void ProjectileEffectSpecWriter::EnsureCapacity(std::int32_t required) {
    // The second condition gives an unused writer room even if 0 is asked for.
    if (Capacity() >= required && Capacity() > 0) return;
    // Resizes instead of reserving because Capacity() is the size of the array, whose spare slots
    // hold default specs. From 10, a request for 11 gives max(2, 11, 20) = 20.
    items_.resize(static_cast<std::size_t>(std::max({InitialCapacity, required, 2 * Capacity()})));
}

void ProjectileEffectSpecWriter::Require(BufferOwner owner, const char* message) const {
    if (owner_ != owner) engine::ThrowInvalidOperation(message);
}

void ProjectileEffectSpecWriter::Append(const GameplayEffectSpec& spec) {
    // The spec may lie in this very array.
    const GameplayEffectSpec copy = spec;
    EnsureCapacity(count_ + 1);
    items_[static_cast<std::size_t>(count_++)] = copy;
}

GameplayEffectSpec& ProjectileEffectSpecWriter::At(std::int32_t index) {
    // The limit is the count and not the capacity, so the spare slots can't be reached.
    if (index < 0 || index >= count_) engine::ThrowOutOfRange("index");
    return items_[static_cast<std::size_t>(index)];
}

void ProjectileEffectSpecWriter::Add(const GameplayEffectSpec& spec) {
    Require(BufferOwner::Capture, "只有发射快照拥有的 ProjectileEffectSpecWriter 可以写入。");
    Append(spec);
}

void ProjectileEffectSpecWriter::ReplaceCaptureSpec(std::int32_t index, const GameplayEffectSpec& spec) {
    Require(BufferOwner::Capture, "只有发射快照拥有的 ProjectileEffectSpecWriter 可以替换 Spec。");
    At(index) = spec;
}

void ProjectileEffectSpecWriter::RemoveCaptureSpecAt(std::int32_t index) {
    Require(BufferOwner::Capture, "只有发射快照拥有的 ProjectileEffectSpecWriter 可以移除 Spec。");
    // Called for its check alone: a bad index throws before anything moves.
    At(index);
    // Closes the gap and keeps the order. Removing index 0 from 1, 2, 3 leaves 2, 3, 3, and the
    // next line resets the last slot to a default spec.
    std::move(items_.begin() + index + 1, items_.begin() + count_, items_.begin() + index);
    items_[static_cast<std::size_t>(--count_)] = {};
}

void ProjectileEffectSpecWriter::AddToProjectile(const GameplayEffectSpec& spec) {
    Require(BufferOwner::Projectile, "只有运行时子弹拥有的 ProjectileEffectSpecWriter 可以动态追加。");
    Append(spec);
}

void ProjectileEffectSpecWriter::ReplaceProjectileSpec(std::int32_t index, const GameplayEffectSpec& spec) {
    Require(BufferOwner::Projectile, "只有运行时子弹拥有的 ProjectileEffectSpecWriter 可以替换 Spec。");
    At(index) = spec;
}

void ProjectileEffectSpecWriter::TransferToProjectile() {
    // A pooled writer fails here too, not just one already handed over.
    Require(BufferOwner::Capture, "ProjectileEffectSpecWriter 所有权只能从发射快照转移一次。");
    owner_ = BufferOwner::Projectile;
}

void ProjectileEffectSpecWriter::ReleaseCaptureOwnership() {
    if (owner_ == BufferOwner::Capture) ReturnToPool();
}

void ProjectileEffectSpecWriter::ReleaseProjectileOwnership() {
    // The check also makes a second release harmless: the writer is Pooled by then, so its pointer
    // can't enter the pool twice.
    if (owner_ == BufferOwner::Projectile) ReturnToPool();
}

void ProjectileEffectSpecWriter::ReturnToPool() {
    // Clearing the used slots is enough, since RemoveCaptureSpecAt() has reset those it gave up.
    // This has to come before the count is set to 0.
    std::fill_n(items_.begin(), count_, GameplayEffectSpec());
    count_ = 0;
    owner_ = BufferOwner::Pooled;
    Pool().free.push_back(this);
}

}  // namespace game
