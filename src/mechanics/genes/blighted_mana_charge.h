#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <vector>

namespace game {

// What a blighted orb has gathered from one tower's mana, and which attack that tower is at.
class BlightedManaChargeState {
public:
    bool IsArmed() const { return storedTriggers_ > 0; }
    std::int32_t AttackSerial() const { return attackSerial_; }

    // Mana is lost while charges wait, and so is what goes beyond the threshold.
    void AddMana(std::int32_t delta, std::int32_t manaThreshold, std::int32_t empoweredAttacksPerTrigger) {
        if (delta < 1 || IsArmed() || (manaProgress_ += delta) < manaThreshold) return;
        manaProgress_ = 0;
        storedTriggers_ = std::max(1, empoweredAttacksPerTrigger);
    }
    bool TryConsume(bool targetHasPoison) {
        if (!targetHasPoison || !IsArmed()) return false;
        --storedTriggers_;
        return true;
    }
    void AdvanceAttack() {
        attackSerial_ = attackSerial_ == std::numeric_limits<std::int32_t>::max() ? 0 : attackSerial_ + 1;
    }
    void ResetAttackSerial() { attackSerial_ = 0; }

private:
    std::int64_t manaProgress_ = 0;
    std::int32_t storedTriggers_ = 0;
    std::int32_t attackSerial_ = 0;
};

// The attacks that have had their turn. When it is full it starts afresh: the shots of those have long
// landed.
class FixedAttackSerialHistory {
public:
    explicit FixedAttackSerialHistory(std::size_t capacity) : capacity_(capacity) {}

    bool Contains(std::int32_t serial) const { return std::ranges::find(serials_, serial) != serials_.end(); }
    void RecordKnownUnique(std::int32_t serial) {
        if (serials_.size() >= capacity_) Clear();
        serials_.push_back(serial);
    }
    void Clear() { serials_.clear(); }

private:
    std::size_t capacity_;
    std::vector<std::int32_t> serials_;
};

}  // namespace game
