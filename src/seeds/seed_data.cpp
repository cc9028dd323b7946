/*
 * Clamps damages to zero or more, fills the open parts of a source from its tower, and files a
 * source under the seed's or the fruit's fields.
 */
#include "seeds/seed_data.h"

#include "field/bullets/bullet_sources.h"
#include "field/entities/tower_base.h"

namespace game {

SeedFruitDamage SeedFruitDamage::NotNegative() const {
    return {std::max(0, FruitDamage), std::max(0, SplitFruitDamage), std::max(0, FruitBaseDamage),
            std::max(0, SplitFruitBaseDamage), std::max(0.0f, FruitDamageBonusPercent)};
}

SeedSource SeedSource::Completed() const {
    return {ID.empty() && Tower ? Tower->ContentId() : ID, Tower,
            EntityID < 1 ? SourceEntityIdOf(Tower.Get()) : EntityID};
}

// IsFruit picks the side, so it must be set before this call.
void SeedEventPayload::SetSource(const SeedSource& source) {
    (IsFruit ? FruitSourceID : SeedSourceID) = source.ID;
    (IsFruit ? FruitSourceTower : SeedSourceTower) = source.Tower;
    (IsFruit ? FruitSourceEntityID : SeedSourceEntityID) = source.EntityID;
}

}  // namespace game
