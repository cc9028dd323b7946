#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "combat/content/genes/gene_configurations.h"
#include "core/prelude.h"
#include "field/bullets/bullet_collision_relays.h"

namespace game {

class GeneBase;
class TowerBase;

// What a lens gene does to the shots that pass it. It gives the gene the relay that its numbers ask for, and
// keeps that switched on while the gene is usable.
class GeneLensBinding final : public IFocusLensPassThroughHandler {
public:
    GeneLensBinding(GeneBase& gene, std::int32_t virtualCoinKey, const LensGeneConfiguration& configuration,
                    std::function<bool()> isSourceUsable);
    ~GeneLensBinding() override;

    void Refresh();
    void Dispose();
    // In percent.
    float ResolveDamageBonus() const;

    void OnRuntimeBulletPass(FocusLensCollisionRelay& relay, BulletRuntime& bullet, Vector2 point) override;

private:
    bool IsUsable() const { return !disposed_ && isSourceUsable_(); }
    std::int32_t EffectCopies() const;
    void ConfigureRelays();
    void ReleaseRelays();
    void ActivateSeeds(Vector2 point, TowerBase* tower, std::int32_t damage);

    Ref<GeneBase> gene_;
    std::int32_t virtualCoinKey_;
    LensGeneConfiguration configuration_;
    std::function<bool()> isSourceUsable_;
    // One of the three.
    Ref<FocusLensCollisionRelay> focus_;
    Ref<SplitLensCollisionRelay> split_;
    Ref<ShadePlateCollisionRelay> shade_;
    // Null unless split bullets freeze.
    std::unique_ptr<ISplitLensExtraRuntimeEffectProvider> freezeProvider_;
    double nextSeedActivationTime_ = 0;
    // What the relays are set up for; 0 while they are switched off.
    std::int32_t appliedCopies_ = 0;
    bool disposed_ = false;
};

}  // namespace game
