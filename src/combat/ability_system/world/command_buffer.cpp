/*
 * Holds waiting commands in a ring described by a read index and a count, with slot numbers
 * wrapping at the capacity. Commands enter at the tail, double the ring when it is full, and are
 * moved out at the head. Projectile hit-effect lists go round as well: a spare list is filled on
 * queueing, travels with its command and joins the spares again when the command is given back.
 */
#include "combat/ability_system/world/command_buffer.h"

#include <algorithm>
#include <utility>

namespace game {
namespace {

// The floor also keeps the ring from starting at zero, which doubling could not raise and the
// modulo could not take.
constexpr std::int32_t kLeastCapacity = 8;

}  // namespace

GameplayCommandBuffer::GameplayCommandBuffer(std::int32_t initialCapacity)
    : commands_(static_cast<std::size_t>(std::max(kLeastCapacity, initialCapacity))) {}

void GameplayCommandBuffer::Grow() {
    std::vector<GameplayCommand> larger(commands_.size() * 2);
    // Unrolls the ring from its oldest command. With 8 slots and readIndex_ at 6, slots 6 and 7
    // move to 0 and 1, and slot 0 follows at 2.
    for (std::int32_t i = 0; i < count_; ++i)
        larger[static_cast<std::size_t>(i)] =
            std::move(commands_[static_cast<std::size_t>((readIndex_ + i) % Capacity())]);
    commands_ = std::move(larger);
    readIndex_ = 0;
}

void GameplayCommandBuffer::Enqueue(GameplayCommand command) {
    if (count_ == Capacity()) Grow();
    commands_[static_cast<std::size_t>((readIndex_ + count_) % Capacity())] = std::move(command);
    ++count_;
}

void GameplayCommandBuffer::EnqueueProjectile(const GameplayProjectileSpawnRequest& request) {
    commands::SpawnProjectile command{request, {}};
    if (const auto hitEffects = request.hitEffects; hitEffects.count > 0) {
        if (!spareHitEffects_.empty()) {
            command.hitEffects = std::move(spareHitEffects_.back());
            spareHitEffects_.pop_back();
        }
        const auto used = hitEffects.Used();
        command.hitEffects.assign(used.begin(), used.end());
        // Moving the list doesn't move its elements, so this view stays good in the ring.
        command.request.hitEffects = ProjectileEffectSpecBuffer(command.hitEffects, hitEffects.count);
    }
    Enqueue(std::move(command));
}

bool GameplayCommandBuffer::TryDequeue(GameplayCommand& command) {
    if (count_ == 0) return false;
    // The emptied slot keeps nothing alive.
    command = std::exchange(commands_[static_cast<std::size_t>(readIndex_)], GameplayCommand());
    // The count drops first; an emptied ring starts over at slot 0.
    readIndex_ = --count_ == 0 ? 0 : (readIndex_ + 1) % Capacity();
    return true;
}

void GameplayCommandBuffer::ReleaseOwnedResources(GameplayCommand& command) noexcept {
    if (auto* application = std::get_if<commands::ApplyEffectApplication>(&command)) {
        // It never ran: its receipt must not stay pending.
        application->application->AbandonPending();
    } else if (auto* projectile = std::get_if<commands::SpawnProjectile>(&command)) {
        // A list that never had storage is not worth keeping. Clearing the others leaves their
        // capacity for the next projectile.
        if (projectile->hitEffects.capacity() > 0) {
            projectile->hitEffects.clear();
            spareHitEffects_.push_back(std::move(projectile->hitEffects));
        }
    }
    // The command is now empty, so giving it back a second time does nothing.
    command = GameplayCommand();
}

void GameplayCommandBuffer::Clear() noexcept {
    // Reads the count afresh: giving a command back may queue another.
    GameplayCommand command;
    while (TryDequeue(command)) ReleaseOwnedResources(command);
}

}  // namespace game
