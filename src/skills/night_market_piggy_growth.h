#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"

namespace game {

class GeneBase;
class UnitState;

// Makes the night market's piggy bank worth more with each round that it stands on the field. Its numbers are
// kept in the gene's state, and so go with it into the storage box and into a saved run.
class NightMarketPiggyGrowth : public Component {
public:
    // Added when it is missing; null without a gene.
    static NightMarketPiggyGrowth* EnsureFor(GeneBase* gene);

    void Configure(std::int32_t reward, std::int32_t interval, std::int32_t growth,
                   std::int32_t pendingRounds, std::int32_t observedRound);
    // The rounds in the storage box don't count.
    void ResumeGrowthOnField();

    void OnEnable() override;
    void OnStart() override { RestoreGrowthState(); }
    void OnDisable() override { rounds_.Disconnect(); }

private:
    UnitState* TryGetState() const;
    void RestoreGrowthState();
    void OnSwitchRound(std::int32_t round);

    Subscription rounds_;
};

}  // namespace game
