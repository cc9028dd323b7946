#pragma once

namespace game {

class EntityWithData;
class UnitPersistenceBinding;

// What a tower, gene, enemy or obstacle is saved and restored through; null for any other unit.
UnitPersistenceBinding* PersistenceOf(EntityWithData& unit);

}  // namespace game
