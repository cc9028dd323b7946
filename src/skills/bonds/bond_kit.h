#pragma once

#include "skills/catalogue/skill_kit.h"

// What the files of the bond effects share.
namespace game::skill_kit {

// A bond by its id. While it is not active, its numbers are the fallbacks.
struct Bond {
    std::string_view id;

    explicit operator bool() const { return Bonds::IsActive(id); }
    // Never negative.
    float Number(std::int32_t index, float fallback) const {
        return std::max(0.0f, Bonds::GetAttributeValue(id, index, fallback));
    }
    float Share(std::int32_t index, float fallbackPercent) const {
        return Number(index, fallbackPercent) / 100;
    }
    std::int32_t Whole(std::int32_t index, float fallback, std::int32_t least = 0) const {
        return Count(Number(index, fallback), least);
    }
};

// The steps of the effects that last. The hub runs them.
void UpdateThornRush();
void UpdateToxicAir();
void UpdateInvisibleWall();
void RefreshBountyKillWave();
void ClearTwinFireworksEffects();
void ClearBarbedArmorSpikes();
void ClearDashEffects();
void ClearFieldEffects();
void ClearMeltwaterMarks();
void ClearMarksOfCombat();

}  // namespace game::skill_kit
