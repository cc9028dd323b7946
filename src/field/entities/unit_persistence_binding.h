#pragma once

#include "combat/unit_state/persistence/unit_snapshot.h"
#include "core/vocabulary/unit_property.h"

#include <memory>
#include <optional>
#include <string>

namespace game {

class GameplayUnitDefinition;
class UnitState;

// Holds what a unit's state will be made from: its identity, what it remembers, and its first health, armor
// and mana, fresh or from a save. Once the session binds the state, this is a thin view onto it. After the
// state is released, only the two ids can be read until the next content load.
class UnitPersistenceBinding {
public:
    struct Resources {
        std::int64_t health = 0;
        std::int64_t armor = 0;
        std::int64_t mana = 0;
    };

    UnitPersistenceBinding();
    UnitPersistenceBinding(const UnitPersistenceBinding&) = delete;
    UnitPersistenceBinding& operator=(const UnitPersistenceBinding&) = delete;
    virtual ~UnitPersistenceBinding();

    // A small number that tells units apart in statistics and saved records.
    std::int32_t EntityID() const { return entityId_; }
    void SetEntityID(std::int32_t id);
    UnitId LogicalId() const { return logicalId_; }

    bool HasRestoredSnapshot() const { return restoredDefinitionId_.has_value(); }
    bool HasBoundUnitState() const { return boundUnitState_ != nullptr; }
    bool IsUnitStateBound() const { return HasBoundUnitState(); }
    // Its state has been released, and no content has been loaded since.
    bool IsRetired() const { return inputsConsumed_ && !boundUnitState_; }
    const UnitPersistenceMetadataPtr& PersistenceMetadata() const;
    // Throws once the inputs have been handed to a state.
    void RequirePreparedInput() const;

    // The property is Hp, MaxHp or Armor.
    void SetResourceInput(EUnitProperty property, std::int64_t value);
    std::int64_t ReadResourceInput(EUnitProperty property) const;
    Resources ReadResourceInputs() const;

    // Each of these changes nothing when it fails.
    void RestorePersistenceMetadata(const UnitPersistenceMetadataPtr& metadata);
    void RestorePersistentIdentity(UnitId id, const UnitPersistenceMetadataPtr& metadata);
    void RestorePersistentSnapshot(const UnitPersistentSnapshot& snapshot);

    UnitPersistentSnapshot CapturePersistentSnapshot(const GameplayUnitDefinition* definition,
                                                     UnitContext context) const;
    // Throws when the installed snapshot is of other content.
    void ValidateDefinition(const GameplayUnitDefinition& definition) const;
    // Makes this a new unit that descends from the one it was.
    void AssignCopyIdentity();
    void CopyPersistentInputsTo(UnitPersistenceBinding& target) const;

    void BindUnitState(std::shared_ptr<UnitState> state);
    // Does nothing unless this is the bound state.
    void ClearUnitState(const UnitState* state);
    virtual void ResetForContentLoad();

    // Which content an entity id stood for. It is kept after the unit is gone, for the statistics.
    static std::optional<std::string> GetEntityContentId(std::int32_t entityId);
    static void RegisterEntityContentId(std::int32_t entityId, std::optional<std::string> contentId);
    static void ClearEntityContentIds();
    static void EnsureNextEntityIDAbove(std::int32_t minimumId);

private:
    void ClearInputs();

    std::int32_t entityId_ = 0;
    UnitId logicalId_;
    UnitPersistenceMetadataPtr metadata_;
    std::shared_ptr<UnitState> boundUnitState_;
    Resources pending_;
    std::int64_t initialMaximumHealth_ = 0;
    bool inputsConsumed_ = false;
    std::optional<std::string> restoredDefinitionId_;
    std::int64_t restoredRevision_ = 0;
};

class TowerPersistenceBinding final : public UnitPersistenceBinding {
public:
    std::shared_ptr<TowerPersistenceBinding> Clone() const;
};

class GenePersistenceBinding final : public UnitPersistenceBinding {
public:
    std::shared_ptr<GenePersistenceBinding> Clone() const;
};

}  // namespace game
