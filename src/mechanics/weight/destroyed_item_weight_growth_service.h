#pragma once

#include <algorithm>

namespace game {

// How much of a destroyed item's weight feeds the genes that grow when items are destroyed.
class DestroyedItemWeightGrowthService {
public:
    // The last caller wins. A source is known by its address alone.
    void SetBonus(const void* source, float multiplier) {
        if (disposed_) return;
        bonusOwner_ = source;
        bonusMultiplier_ = multiplier;
    }
    void RemoveBonus(const void* source) {
        if (source == bonusOwner_) SetBonus(nullptr, 0);
    }
    float ResolveGrowth(float baseGrowth, float destroyedWeight) const {
        return disposed_ ? 0 : baseGrowth + std::max(0.0f, bonusMultiplier_) * destroyedWeight;
    }
    void Dispose() {
        SetBonus(nullptr, 0);
        disposed_ = true;
    }

private:
    const void* bonusOwner_ = nullptr;
    float bonusMultiplier_ = 0;
    bool disposed_ = false;
};

}  // namespace game
