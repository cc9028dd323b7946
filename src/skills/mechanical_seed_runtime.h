#pragma once

#include "core/prelude.h"
#include "core/vocabulary/item_kinds.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"

#include <optional>

namespace game {

class GeneBase;
class GridUnit;
class StorageBoxItem;

// Grants mechanical seeds, counts the shops that each sees on the field, and after the second turns it into
// the gene that suits the board best. The run waits while seeds mature.
class MechanicalSeedRuntime : public Component {
public:
    static constexpr std::string_view MechanicalSeedGeneId = "P_MechanicalSeed";
    static constexpr std::int32_t MatureRoundRequirement = 2;

    static void EnsureInstance();
    static bool IsMaturing();
    static bool GrantMechanicalSeedToStorage(bool pickOnSpawn);

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    void OnShopEntered();
    void EndMaturation();
    Routine AdvanceAllPlacedMechanicalSeeds(bool advancesRound);
    static Routine FindReward(EItemRarity rolled, std::string& rewardId);
    static Routine MatureMechanicalSeed(Ref<GeneBase> seed, std::string rewardId);
    static bool TryReplace(GeneBase& seed, const std::string& rewardId);
    static GridUnit* TryPlaceMatureReward(GridUnit& seed, StorageBoxItem& reward);

    Subscription levelState_;
    std::optional<std::int32_t> _lastAdvancedShopRound;
    bool _isMaturing = false;
};

}  // namespace game
