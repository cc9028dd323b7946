#pragma once

#include "combat/unit_state/state/unit_state.h"
#include "engine/base/ordered_map.h"
#include "engine/base/ordered_set.h"

namespace game {

// All units of one world, by id and by entity, and their moves between the storage box and the field.
//
// A move goes in two steps. A second state is prepared for the new host while the first stays the current
// one; a commit then exchanges them, and the old one retires until its host is released. While a move is
// open, nobody may read a mixed picture: the session stands still and nothing is saved.
//
// Most calls need a safe point of the world. Event handlers use TryGetByEntity and RemoveByEntity, which work
// at any time.
class UnitStateService {
public:
    // Counts as a pending transition until it is disposed or gone.
    class TransitionScope {
    public:
        explicit TransitionScope(std::shared_ptr<std::int32_t> depth);
        TransitionScope(TransitionScope&&) noexcept = default;
        TransitionScope& operator=(TransitionScope&& other) noexcept;
        ~TransitionScope() { Dispose(); }
        void Dispose();

    private:
        std::shared_ptr<std::int32_t> depth_;
    };

    // The schema must be that of the world's catalogs.
    UnitStateService(GameplayAbilitySystemWorld& world, CombatAttributeSchemaPtr schema);
    UnitStateService(const UnitStateService&) = delete;
    UnitStateService& operator=(const UnitStateService&) = delete;
    virtual ~UnitStateService() = default;

    std::int32_t Count() const { return static_cast<std::int32_t>(units_.size()); }
    bool IsDisposed() const { return disposed_; }
    bool HasPendingTransitions() const;
    [[nodiscard]] TransitionScope BeginTransition();

    // Each id and version once; the last one registered for an id is the current one.
    void RegisterDefinition(const GameplayUnitDefinitionPtr& definition);
    // Null when there is none.
    GameplayUnitDefinitionPtr TryGetDefinition(std::string_view id, std::string_view version) const;

    // `released` is a component that the world has fully taken back, to be used again.
    UnitStatePtr Create(std::string_view definitionId, std::string_view definitionVersion,
                        UnitContext context,
                        const std::shared_ptr<AbilitySystemComponent>& released = nullptr);
    // Inside a running state command.
    UnitStatePtr CreateInCommand(std::string_view definitionId, std::string_view definitionVersion,
                                 UnitContext context, const GameplayStateCommandContext& command,
                                 const std::shared_ptr<AbilitySystemComponent>& released = nullptr);
    UnitStatePtr CreateCombinationResult(std::string_view definitionId, std::string_view definitionVersion,
                                         UnitContext context, std::vector<UnitId> ingredients);
    // Gives a field host its state. For a unit that is in the storage box, the state waits for
    // CommitStoredPlacement.
    UnitStatePtr AttachExisting(UnitId unit, const GameplayUnitDefinitionPtr& definition, UnitContext context,
                                const std::shared_ptr<AbilitySystemComponent>& existing);

    UnitState& Get(UnitId unit) const;
    UnitState* TryGet(UnitId unit) const;
    // At any time. Also finds hosts that retire and those that are being prepared.
    UnitState* TryGetByEntity(EntityHandle entity) const;

    bool Remove(UnitId unit);
    // At any time: the entity goes away. The state of a unit in the storage box stays.
    bool RemoveByEntity(EntityHandle entity);
    // Of a state that the caller holds, registered or not; null is accepted.
    void ReleaseOwned(const UnitStatePtr& state);

    // A state in the storage box, made from a snapshot and not registered yet.
    UnitStatePtr PrepareStored(const UnitPersistentSnapshot& snapshot,
                               const GameplayUnitDefinitionPtr& definition, bool clampHealth);
    void PublishPrepared(const UnitStatePtr& prepared);
    // Without a version, the prepared state must be exactly one ahead of the original.
    void CommitFieldStorage(const UnitStatePtr& original, const UnitStatePtr& prepared,
                            std::optional<std::int64_t> expectedOriginalVersion = {});
    void CommitStoredPlacement(const UnitStatePtr& original, const UnitStatePtr& replacement);

    // All of them or none. `contextSources` are saved bonuses of the field, for any of the units.
    std::vector<UnitStatePtr> RestoreBatch(std::span<const UnitPersistentSnapshot> snapshots,
                                           std::span<const UnitAttributeSourcePtr> contextSources = {});
    // By unit id.
    std::vector<UnitPersistentSnapshot> CapturePersistent() const;
    void ResetProgress(UnitProgressKind kind);

    virtual void Dispose();

private:
    void RequireAvailable() const;
    void RequireNotDisposed() const;
    const GameplayUnitDefinitionPtr& GetDefinition(std::string_view id, std::string_view version) const;
    void Register(const UnitStatePtr& state);
    // Takes the state out of all tables of current units.
    void Unregister(const UnitState& state);
    bool IsCurrent(const UnitState& state) const;
    void Exchange(const UnitStatePtr& original, const UnitStatePtr& next);

    std::shared_ptr<GameplayAbilitySystemWorld> world_;
    CombatAttributeSchemaPtr schema_;
    // The current state of each unit.
    engine::OrderedMap<UnitId, UnitStatePtr> units_;
    std::unordered_map<EntityHandle, UnitStatePtr> unitsByEntity_;
    engine::OrderedSet<UnitId> storedOwners_;
    // Field states for units that are being placed, and the version that the stored state had then.
    struct Replacement {
        UnitStatePtr state;
        std::int64_t originalVersion = 0;
    };
    engine::OrderedMap<EntityHandle, Replacement> preparedReplacements_;
    // Replaced states whose old host still stands.
    engine::OrderedMap<EntityHandle, UnitStatePtr> retiringHosts_;
    engine::OrderedMap<std::string, GameplayUnitDefinitionPtr> definitions_;  // by id and version
    engine::OrderedMap<std::string, GameplayUnitDefinitionPtr> currentDefinitions_;
    std::shared_ptr<std::int32_t> transitionDepth_ = std::make_shared<std::int32_t>(0);
    bool disposed_ = false;
};

}  // namespace game
