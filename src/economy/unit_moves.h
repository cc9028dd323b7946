#pragma once

#include "core/prelude.h"
#include "core/vocabulary/audio_key.h"
#include "core/vocabulary/grid_cells_shape.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/function_ref.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

namespace engine {
class Component;
class SceneObject;
class Sprite;
}  // namespace engine

namespace game {

class AttributeSourceIdentity;
struct CoatingNoteKey;
class EntityWithData;
class GridUnit;
class UnitPersistenceBinding;
class UnitState;

// Steps that buying, storing, placing and combining have in common. A manager that is absent is skipped.
namespace unit_moves {

// What a unit in the tray remembers of the health that a diamond coating lets it have on the field.
extern const CoatingNoteKey kHealthBeyondTray;

bool IsShopPhase();
void PlaySound(AudioKey key);

// Of a tower or gene on the board, an item in the tray, or an offer; null for anything else.
UnitPersistenceBinding* BindingOf(const Component* unit);
// Of a unit on the board or in the tray. Null for anything else, and before it has one.
UnitState* StateOf(const SceneObject& unit);
void ReleaseEntity(EntityWithData& entity);
// Names a move as the cause of a change to the unit's health, armor and mana.
std::shared_ptr<const AttributeSourceIdentity> ResourceReason(const UnitState& state, std::string_view ruleId,
                                                              std::string_view instanceKey);
// Takes a unit that was spawned for a failed move off its tiles and out of the session, and destroys it.
void DiscardPreparedHost(CombatCleanupBatch& batch, EntityWithData* host);
// The grenade's work: destroys the obstacles under its footprint.
void ClearObstaclesUnder(CombatCleanupBatch& batch, GridUnit& cleaner);
// The lines to partners move on to the new unit; one in the weapon slot has no partners.
void HandOverHover(const GridUnit& from, const GridUnit& to, bool isInWeaponSlot);
// Each unit on the field shows its net change of weight once, when the move is over.
void WithoutAuxiliaryTexts(FunctionRef<void()> move);

// For failures that can't be undone: pauses the game and keeps the last checkpoint.
void Reject(const std::exception_ptr& failure);
// True when the batch had failures, and the move was rejected for them.
bool RejectIfFailed(const CombatCleanupBatch& batch);
void LogIfFailed(const CombatCleanupBatch& batch);
// Destroys the unit on the way out of a failure, which a failure of the destruction must not replace.
void DestroyAndLog(GridUnit* unit);

// Gives an offer or a stored item the picture and footprint of its content.
void ShowFace(GridUnit& unit, const Ref<Sprite>& sprite, GridCellsShape shape);

}  // namespace unit_moves

}  // namespace game
