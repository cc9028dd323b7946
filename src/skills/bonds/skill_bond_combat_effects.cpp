#include "skills/bonds/skill_bond_combat_effects.h"

#include "skills/bonds/bond_kit.h"
#include "skills/bonds/new_skill_bond_effects.h"
#include "skills/bonds/skill_bond_visual_effects.h"

namespace game {

using namespace skill_kit;

namespace {

bool wasInCombat = false;

}  // namespace

void SkillBondCombatEffects::LogicUpdate() {
    const bool isInCombat = Helpers::IsInCombat();
    const bool hasEnded = std::exchange(wasInCombat, isInCombat) && !isInCombat;
    if (hasEnded) ClearMarksOfCombat();
    RefreshBountyKillWave();
    if (!Bonds::IsActive("B_TwinFireworks")) ClearTwinFireworksEffects();
    if (hasEnded || !Bonds::IsActive("B_BarbedArmor")) ClearBarbedArmorSpikes();
    UpdateThornRush();
    UpdateToxicAir();
    UpdateInvisibleWall();
    NewSkillBondEffects::LogicUpdate();
    if (hasEnded || !Bonds::IsActive("B_ScorchTrack")) ClearScorchTrackStates();
}

void SkillBondCombatEffects::Cleanup() {
    wasInCombat = false;
    CombatCleanupBatch batch;
    for (const auto step :
         {&ClearDashEffects, &ClearFieldEffects, &ClearFarTreasureOffers, &ClearMarksOfCombat,
          &ClearBarbedArmorSpikes, &ClearMeltwaterMarks, &ClearTwinFireworksEffects, &ClearScorchTrackStates,
          &ClearBountyKillState, &NewSkillBondEffects::Cleanup, &SkillBondVisualEffects::ResetTransientState})
        batch.Run([step] { step(); });
    batch.ThrowIfFailed();
}

}  // namespace game
