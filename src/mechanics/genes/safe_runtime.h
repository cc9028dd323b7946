#pragma once

#include "combat/content/genes/item_configurations.h"
#include "core/prelude.h"
#include "engine/base/ref.h"
#include "engine/tween/tween.h"

namespace game {

class GeneBase;

// A safe opens once a round, and with a lucky key perhaps twice. What comes out follows from the run's seed,
// the safe and the round, so reloading changes nothing.
class SafeRuntime {
public:
    SafeRuntime(GeneBase& gene, const EconomyChargeConfiguration& configuration);

    // Of several requests the shortest delay and the best chance count. False when it is open already.
    bool Request(bool lucky, float doubleOpenChance, float openDelay);
    // The wait rests while the safe is pledged or switched off.
    void Tick(float deltaSeconds);
    bool Open(bool bonus);
    // A shop has opened. In one that is restored, the safe opens only if it had yet to when the run was
    // saved.
    void ResetRound();
    void Dispose();

private:
    struct Round {
        bool opened = false, bonusOpened = false;
        bool pending = false, pendingBonus = false;
        // In percent; 0 without a lucky key.
        float chance = 0;
        float delay = 0;
        // The first frame in which the pending opening may run.
        std::int32_t frame = 0;
    };

    void SetDue(bool isDue);
    float Roll(std::int32_t rollRound) const;
    void SpawnReward(std::int32_t rollRound, bool playEffect);
    void PlayBounce();

    Ref<GeneBase> gene_;
    EconomyChargeConfiguration configuration_;
    Round round_;
    // Keys ask in the first tick of this frame.
    std::optional<std::int32_t> keyFrame_;
    bool keysHaveAsked_ = false;
    Tween bounce_;
};

}  // namespace game
