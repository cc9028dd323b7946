#pragma once

#include "diagnostics/build_transfer/build_transfer_service.h"
#include "engine/base/ordered_set.h"

namespace game {
class TowerBase;
class UnitId;
}  // namespace game

// What the files of the build transfer share. Every refusal is an invalid-operation error.
namespace game::build_transfer {

using BuildData = BuildTransferService::BuildData;
using PlacedUnitData = BuildTransferService::PlacedUnitData;
using StoredUnitData = BuildTransferService::StoredUnitData;
using PersistenceData = BuildTransferService::StoredTowerPersistenceData;

inline void Require(bool holds, const std::string& message) {
    if (!holds) ThrowInvalidOperation(message);
}

// Of the kind that its id tells.
PersistenceData& PersistenceOf(StoredUnitData& unit);
const PersistenceData& PersistenceOf(const StoredUnitData& unit);
// Runs the work; false, with the failure's message, when it throws.
bool TryRun(std::string& error, FunctionRef<void()> work);

// ---- from the game, or a checkpoint's records (build_export.cpp)
std::vector<TowerBase*> BasementsInScene();
void AddSavedUnit(BuildData& build, const TowerSaveData& tower);
void AddSavedUnit(BuildData& build, const GeneSaveData& gene);
void AddSavedUnit(BuildData& build, const StorageItemSaveData& item, std::int32_t fixedAssetCoinValue);
void AddUniqueOwnedTokenTag(std::vector<EItemTag>& tags, EItemTag tag);

// ---- before an import (build_checks.cpp); these change the record, never the game
// For builds that are older than the list of tokens.
void PopulateOwnedTokenTagsFromSkills(BuildData& build);
// Drops single bad entries first, and then is strict.
void ValidateBuildAttributeSnapshots(BuildData& build);
// All checks, against the content and the scene. Afterwards no unit shares an identity with the scene's.
void PrepareBuild(BuildData& build, bool importSkills);
// The entity ids that the units will have, and those that they only name.
std::int32_t GetMaxEntityID(const BuildData& build);

// ---- build_identities.cpp
OrderedSet<UnitId> CaptureCurrentUnitIds();
// When one identity is taken, all get new ones together, so that they still name each other.
void RemapConflictingBuildIdentities(BuildData& build, const OrderedSet<UnitId>& sceneIds);

}  // namespace game::build_transfer
