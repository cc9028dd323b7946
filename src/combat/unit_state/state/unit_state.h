#pragma once

#include "combat/ability_system/world/state_command.h"
#include "combat/unit_state/state/unit_binding_lease.h"
#include "combat/unit_state/state/unit_facts.h"
#include "combat/unit_state/state/unit_resource.h"
#include "combat/unit_state/values/unit_definition.h"
#include "engine/base/event.h"
#include "engine/base/function_ref.h"

#include <optional>

namespace game {

class AbilitySystemComponent;
class CombatAttributeSchema;
class UnitAttributeInspection;
class UnitState;
struct GameplayAttributeChange;
struct GameplayAttributeDebugSnapshot;
struct GameplayIntegerAttributeChange;
struct GameplayIntegerAttributeDebugSnapshot;
struct GameplayUnitSnapshot;
struct StateWorkspace;
struct UnitAttributeView;
struct UnitIntegerAttributeView;
struct UnitPersistentSnapshot;
struct UnitReadView;
using CombatAttributeSchemaPtr = std::shared_ptr<const CombatAttributeSchema>;
using UnitReadViewPtr = std::shared_ptr<const UnitReadView>;
using UnitStatePtr = std::shared_ptr<UnitState>;

// The one truth about one unit, on the field or in the storage box. It sits over the unit's ability system,
// which holds the live values, and knows what the game knows around them.
//
// Every change runs as a state command of the world: inside the call at a safe point, else when the world
// gets to it. So a value that was just set can't be read back by a caller that may itself run inside an
// event. A change is checked first, then committed whole or not at all; it raises the version by one and is
// told once, after the command. An observer may do anything, even release the unit.
class UnitState final : public UnitFacts, public std::enable_shared_from_this<UnitState> {
public:
    // A new unit with full health. At a safe point, or inside the state command whose context is handed in.
    // `released` is a component that the world has fully taken back.
    static UnitStatePtr Create(GameplayAbilitySystemWorld& world, CombatAttributeSchemaPtr schema, UnitId id,
                               GameplayUnitDefinitionPtr definition, UnitContext context,
                               const std::shared_ptr<AbilitySystemComponent>& released = nullptr,
                               const GameplayStateCommandContext& creationContext = {});
    // Over a component that lives already. Its values start again from the definition.
    static UnitStatePtr Attach(GameplayAbilitySystemWorld& world, CombatAttributeSchemaPtr schema, UnitId id,
                               GameplayUnitDefinitionPtr definition, UnitContext context,
                               std::shared_ptr<AbilitySystemComponent> existing);
    ~UnitState() override;

    // Once for each property that changed. Mana is told by `resourceChanged` alone.
    engine::Event<EUnitProperty> propertyChanged;
    engine::Event<const UnitResourceChange&> resourceChanged;

    UnitId Id() const { return id_; }
    const GameplayUnitDefinition& Definition() const { return *definition_; }
    const GameplayUnitDefinitionPtr& DefinitionPtr() const { return definition_; }
    UnitContext Context() const { return context_; }
    bool InCombat() const { return inCombat_; }
    // Counts the committed changes.
    std::int64_t Version() const { return version_; }
    EntityHandle Entity() const { return entity_; }
    const std::shared_ptr<AbilitySystemComponent>& AbilitySystem() const { return asc_; }
    const CombatAttributeSchema& Schema() const { return *schema_; }
    const UnitPersistenceMetadata& Metadata() const override { return *metadata_; }
    const UnitPersistenceMetadataPtr& MetadataPtr() const { return metadata_; }
    // Null before the first write.
    const AttributeSourceIdentityPtr& LastResourceReason() const { return lastResourceReason_; }
    const UnitResourceChange& LastResourceChange() const { return lastResourceChange_; }

    bool IsDisposed() const { return disposed_; }
    // The component still is this unit's, and takes part in play.
    bool HasCurrentEntity() const;
    bool IsActiveFieldHost() const {
        return !disposed_ && !retired_ && HasCurrentEntity() && context_ == UnitContext::Field;
    }
    // Saved resources wait to be put back.
    bool HasPendingResourceRestore() const { return pendingResourceSnapshot_ != nullptr; }

    // ---- the end

    // Destroys the component too.
    void Dispose();
    // Leaves the component to the state that replaces this one.
    void DetachForReplacement();

    // ---- leases: see UnitBindingLease

    // The lease of the current stay on the field: the same one until the host changes.
    UnitBindingLease CaptureHostLease();
    // Ends all earlier leases.
    UnitBindingLease BindHost();
    bool Accepts(const UnitBindingLease& lease) const;
    // Another state of this unit has taken over.
    void RetireHost();
    // Throws while a change of the unit is half done, and once it is released.
    void RequireCommitted() const;

    // ---- bonuses

    // Adds the source, or replaces the one with its stable id. With a context: inside the state command that
    // runs now.
    void SetSource(const UnitAttributeSourcePtr& source,
                   const GameplayStateCommandContext* context = nullptr);
    // False when there is nothing to remove; true also when the removal has to wait.
    bool RemoveSource(InternedText stableId, const GameplayStateCommandContext* context = nullptr);
    // Null when there is none.
    UnitAttributeSourcePtr TryGetSource(InternedText stableId) const;
    // All at once, with one notification.
    void ChangeSources(std::vector<UnitAttributeSourcePtr> updates, std::vector<InternedText> removals = {});

    // For holders of a lease: false, and nothing happens, once the host has changed.
    bool SubmitSource(const UnitBindingLease& lease, const UnitAttributeSourcePtr& source);
    bool SubmitSourceRemoval(const UnitBindingLease& lease, InternedText stableId);
    bool SubmitSourceChanges(const UnitBindingLease& lease, std::vector<UnitAttributeSourcePtr> updates,
                             std::vector<InternedText> removals = {});
    // A bonus for the time on the field; 0 takes it back.
    bool SubmitFieldAttribute(const UnitBindingLease& lease, const AttributeSourceIdentityPtr& identity,
                              EUnitProperty property, EPropertyBonusType bonus, float value,
                              std::vector<AttributeDependencyInput> dependencies = {});

    void ValidateSource(const UnitAttributeSourcePtr& source, UnitContext context) const;
    // That a unit could carry the source at all.
    static void ValidateSourceOperation(const CombatAttributeSchema& schema,
                                        const UnitAttributeSource& source);
    static AttributeModifierOperation ScalarOperation(EPropertyBonusType bonus);

    // Between storage box and field, and in and out of combat. What acts only on the field is dropped in the
    // box.
    void ChangeContext(UnitContext context, bool inCombat);
    bool SubmitContextChange(const UnitBindingLease& lease, UnitContext context, bool inCombat);
    static void ValidateContext(UnitContext context, bool inCombat);

    // ---- personal permanent bonuses: they act in the box too, and are saved with the unit

    void SetPersistentSource(const UnitAttributeSourcePtr& source);
    void RemovePersistentSource(InternedText stableId);
    // With `grantHealthIncrease`, health rises with its maximum.
    void SetPersistentMaximumHealthSource(const UnitAttributeSourcePtr& source, bool grantHealthIncrease);
    float SumPersistentAttributeSources(std::string_view ruleId, std::optional<std::string_view> instanceKey,
                                        EUnitProperty property, EPropertyBonusType bonus) const;
    float ReadPersistentAttributeSource(const AttributeSourceIdentity& identity, EUnitProperty property,
                                        EPropertyBonusType bonus) const;
    // The same identity for the same rule, slot and origin, as long as the route stays the same.
    AttributeSourceIdentityPtr GetPersistentSourceIdentity(std::string_view rule, std::string_view slot,
                                                           UnitId origin, std::string_view content,
                                                           std::string_view version,
                                                           std::span<const UnitId> route = {});
    // Set an input; 0 removes it.
    void SetPersistentAttributeSource(std::string_view ruleId, std::string_view instanceKey,
                                      UnitId originalUnit, std::string_view contentId,
                                      std::string_view contentVersion, EUnitProperty property,
                                      EPropertyBonusType bonus, float value);
    void SetRunPersistentAttributeSource(std::string_view ruleId, std::string_view instanceKey,
                                         std::string_view runSourceId, std::string_view contentId,
                                         std::string_view contentVersion, EUnitProperty property,
                                         EPropertyBonusType bonus, float value);

    // ---- growth, exact to the millionth; `committed` runs once it is written

    void AddPersistentAttributeSource(const AttributeSourceIdentityPtr& identity, EUnitProperty property,
                                      EPropertyBonusType bonus, float delta);
    void AddPersistentCriticalDamageGrowth(float growthPercent);
    void AddPersistentWeight(const AttributeSourceIdentityPtr& source, float amount,
                             std::function<void()> committed = {});
    // One seed of a bouquet vase. Every `threshold` seeds grant attack, within the provider's cap and that of
    // all vases; `committed` hears how much.
    void AddBouquetSeed(const AttributeSourceIdentityPtr& provider, std::int32_t threshold,
                        float growthPerStep, float providerCap, float combinedCap,
                        std::function<void(float)> committed = {});
    // Of the manablight and the manafire gene.
    void AddManaGeneGrowth(UnitProgressKind kind, std::int32_t delta, std::int32_t threshold,
                           std::int32_t growthPerThreshold, std::int32_t maximumGrowth);
    void AddFrozenKillGrowth(std::int32_t threshold, float growthPerThreshold);
    void AddShadowBellMana(std::int32_t delta, std::int32_t threshold, float durationPerThreshold,
                           std::function<void()> committed = {});

    // ---- reads of committed values

    float ReadScalar(EUnitProperty property) const;
    std::int64_t ReadHealth() const;
    std::int64_t ReadMaximumHealth() const;
    std::int64_t ReadArmor() const;
    std::int64_t ReadMana() const;
    // Before bonuses.
    std::int64_t ReadMaximumHealthBase() const;
    GameplayUnitSnapshot Read() const;
    // Into the attribute's range and the unit's own limits.
    float ClampScalarValue(EUnitProperty property, float value) const;

    // What the value would be; nothing is stored.
    float ReadScalarWithBase(EUnitProperty property, float baseValue) const;
    float ReadScalarForShot(EUnitProperty property, float flatAdd, float basePercentAdd) const;
    float ReadScalarWithoutSource(EUnitProperty property, InternedText stableId) const;
    float ReadScalarWithoutRule(EUnitProperty property, std::string_view ruleId) const;
    // How much of a bonus (in percent) the property takes until it reaches `maximum`, that source's own
    // effect left out.
    float LimitBasePercentSource(EUnitProperty property, InternedText stableId, float desiredPercent,
                                 float maximum) const;

    // An enemy's value, with the multipliers of its wave and of what suppresses it.
    float ReadStrategy(EUnitProperty property, float baseValue, float waveMultiplier,
                       float suppressionMultiplier) const;
    static float ApplyStrategyMultipliers(float value, float waveMultiplier, float suppressionMultiplier);
    // 100 when nothing changes the enemy's value.
    float ReadStrategyPercentInput(EUnitProperty property) const;
    // The total of one channel of bonuses, from whatever source.
    float ReadModifierInput(EUnitProperty property, EPropertyBonusType bonus) const;
    float SumActiveAttributeSources(std::string_view ruleId, EUnitProperty property,
                                    EPropertyBonusType bonus) const;

    // ---- explanations

    GameplayAttributeDebugSnapshot Explain(std::string_view attributeKey) const;
    GameplayAttributeDebugSnapshot Explain(EUnitProperty property) const;
    GameplayIntegerAttributeDebugSnapshot ExplainInteger(std::string_view attributeKey) const;
    GameplayAttributeDebugSnapshot ExplainStrategy(EUnitProperty property, float baseValue,
                                                   float waveMultiplier, float suppressionMultiplier) const;
    // By stable id.
    std::vector<UnitAttributeSourcePtr> CaptureSources() const;
    // The same view until something changes.
    UnitReadViewPtr CaptureReadView() const;
    UnitAttributeInspection CaptureInspection() const;
    UnitAttributeView CaptureAttributeView(EUnitProperty property) const;
    UnitIntegerAttributeView CaptureIntegerAttributeView(std::string_view attributeKey) const;

    // ---- values that game code wants a channel to have; one source for each key

    void SetRuntimeAttributeInput(EUnitProperty property, EPropertyBonusType bonus, float requested,
                                  std::string_view sourceKey);
    // 100: no change.
    void SetStrategyPercentInput(EUnitProperty property, float requested, std::string_view sourceKey);
    void SetRuntimeMaximumHealth(std::int64_t requested, std::string_view sourceKey,
                                 std::optional<std::vector<AttributeDependencyInput>> dependencies = {});
    void SetMaximumAndHealth(std::int64_t maximum, std::int64_t health, std::string_view sourceKey,
                             const AttributeSourceIdentityPtr& reason,
                             std::optional<std::vector<AttributeDependencyInput>> dependencies = {});
    // Not set when there is none.
    InternedText FindRuntimeAttributeSourceStableId(std::string_view sourceKey) const;
    InternedText FindRuntimeSourceStableId(std::string_view ruleId, std::string_view sourceKey) const;

    // ---- health, armor, mana

    // Values end at the resource's bounds. `completed` hears of the write, also when nothing changed.
    void SetResource(UnitResource resource, std::int64_t value, const AttributeSourceIdentityPtr& reason,
                     UnitResourceCallback completed = {});
    void ChangeResource(UnitResource resource, std::int64_t delta, const AttributeSourceIdentityPtr& reason,
                        UnitResourceCallback completed = {});
    // One step for all three. Health beyond its maximum and negative mana are refused.
    void SetResources(std::int64_t health, std::int64_t armor, std::int64_t mana,
                      const AttributeSourceIdentityPtr& reason);
    // The reason for writes of one rule: the same object every time.
    AttributeSourceIdentityPtr GetResourceReason(std::string_view rule, std::string_view slot,
                                                 std::string_view runSource = {});

    // Keeps saved resources until RestoreResourceSnapshot puts them back.
    void PrepareResourceRestore(const UnitPersistentSnapshot& snapshot);
    void RestoreResourceSnapshot(const UnitPersistentSnapshot& snapshot);

    // ---- what mechanisms remember; the named values are in UnitFacts

    using UnitFacts::SetProgress;
    void SetProgress(const UnitProgressRecord& progress) override;
    bool SubmitProgress(const UnitBindingLease& lease, const UnitProgressRecord& progress);
    void SetMechanismValue(const MechanismKey& key, const GameplayModifierValue& value,
                           const AttributeSourceIdentityPtr& source = nullptr) override;

    // Empty when nothing is attached.
    std::string GetAttachmentContentId(UnitAttachmentSlot slot) const;
    const UnitAttachment* TryGetAttachment(UnitAttachmentSlot slot) const {
        return metadata_->TryGetAttachment(slot);
    }
    // A blank content removes what is attached.
    void SetAttachmentContent(UnitAttachmentSlot slot, std::string_view contentId,
                              std::string_view contentVersion);
    void SetAttachment(const UnitAttachment& attachment);
    void RemoveAttachment(UnitAttachmentSlot slot);

    // Leaves the bonuses alone: for records with the same permanent sources.
    void SetMetadata(const UnitPersistenceMetadataPtr& metadata);
    bool SubmitMetadata(const UnitBindingLease& lease, const UnitPersistenceMetadataPtr& metadata);
    // Exchanges the permanent bonuses too.
    void RestorePersistentMetadata(const UnitPersistenceMetadataPtr& metadata);

    // ---- saving

    // At checkpoints only: never in combat nor while observers are being told.
    UnitPersistentSnapshot CapturePersistent() const;
    UnitPersistentSnapshot CapturePersistent(UnitContext context) const;
    // As the unit will be in the storage box, one revision ahead.
    UnitPersistentSnapshot CaptureStorageInput() const;

    // A saved unit that passed all checks.
    struct ValidatedSnapshot {
        UnitId id;
        UnitContext context{};
        std::int64_t revision = 0;
        std::int64_t health = 0;
        std::int64_t armor = 0;
        std::int64_t mana = 0;
        UnitPersistenceMetadataPtr metadata;
        // The personal permanent ones, then those of the context.
        std::vector<UnitAttributeSourcePtr> sources;
    };
    using ContextSources = std::span<const UnitAttributeSourcePtr>;
    // `contextSources` are bonuses of the field that were saved elsewhere. Without them, a field unit's
    // health can't be judged: defer that.
    static ValidatedSnapshot ValidateSnapshot(const CombatAttributeSchema& schema,
                                              const GameplayUnitDefinition* definition,
                                              const UnitPersistentSnapshot& snapshot,
                                              ContextSources contextSources, bool deferFieldHealth);
    static UnitStatePtr RestoreValidated(GameplayAbilitySystemWorld& world,
                                         const CombatAttributeSchemaPtr& schema,
                                         const GameplayUnitDefinitionPtr& definition,
                                         const ValidatedSnapshot& snapshot);
    static UnitStatePtr Restore(GameplayAbilitySystemWorld& world, const CombatAttributeSchemaPtr& schema,
                                const GameplayUnitDefinitionPtr& definition,
                                const UnitPersistentSnapshot& snapshot, ContextSources contextSources = {});
    // Explains a saved unit as it would be in the storage box.
    static UnitAttributeInspection InspectPersistent(GameplayAbilitySystemWorld& world,
                                                     const CombatAttributeSchemaPtr& schema,
                                                     const GameplayUnitDefinitionPtr& definition,
                                                     const UnitPersistentSnapshot& snapshot);
    static void ValidatePersistentInputs(const CombatAttributeSchema& schema,
                                         const GameplayUnitDefinition* definition,
                                         const UnitPersistentSnapshot& snapshot);
    // Cuts a saved unit down to what its content allows today.
    static UnitPersistentSnapshot PrepareContentRestore(const CombatAttributeSchema* schema,
                                                        const GameplayUnitDefinition* definition,
                                                        const UnitPersistentSnapshot& snapshot);

private:
    struct Key {};
    struct PropertyNotification;
    struct SourceChanges {
        std::vector<UnitAttributeSourcePtr> updates;
        std::vector<InternedText> removals;
    };

public:
    // For Create and Attach alone.
    UnitState(Key, CombatAttributeSchemaPtr schema, UnitId id, GameplayUnitDefinitionPtr definition,
              UnitContext context, std::shared_ptr<AbilitySystemComponent> asc);
    // For the component's events.
    const engine::Life& GetLife() const { return receiver_.GetLife(); }
    // For the unit's own commands.
    void RunCommand(const GameplayStateCommandContext& context, const UnitBindingLease& lease,
                    engine::FunctionRef<void()> commit);

private:
    GameplayAbilitySystemWorld& World() const;
    void Initialize();
    void SetDefinitionLimits(EUnitProperty property, float minimum, float maximum, float bonusBase,
                             float maximumBonus);
    void StopListening();
    void ReleaseWorkspace();
    UnitBindingLease NextLease();

    // Queues a change, or runs it at once at a safe point. `change` takes the unit; see unit_state_command.h.
    template <class Change>
    void Submit(const UnitBindingLease& lease, Change change);
    template <class Change>
    void Submit(Change change);
    // The frame of every commit: `work` runs between the attribute transactions, then the version rises.
    template <class Work>
    void Commit(Work&& work);
    bool IsRunningCommand() const { return commandContext_.IsExecuting(); }

    void CommitSource(const UnitAttributeSourcePtr& source);
    bool CommitSourceRemoval(InternedText stableId);
    SourceChanges CheckSourceChanges(std::vector<UnitAttributeSourcePtr> updates,
                                     std::vector<InternedText> removals) const;
    void CommitSourceChanges(const SourceChanges& changes);
    void CommitContext(UnitContext context, bool inCombat);
    void Materialize(const UnitAttributeSource& source, UnitContext context, bool inCombat);
    void RemoveMaterialized(InternedText stableId);
    // Back to what was there before a failed change.
    void RestoreMaterialized(InternedText stableId, const UnitAttributeSourcePtr& previous);
    void ClampHealthToMaximum();

    AttributeModifierOperation RoleOperation(EPropertyBonusType bonus) const;
    EffectHandle FindEffect(InternedText stableId) const;
    std::vector<UnitAttributeSourcePtr> SortedSources() const;
    std::vector<UnitAttributeSourcePtr> ActiveSourcesOf(std::string_view attributeKey) const;
    std::int64_t ReadInteger(IntegerAttributeId id) const;
    std::int64_t ReadCommitted(IntegerAttributeId id) const;
    void SetRuntimeInput(const char* rule, std::string_view sourceKey, InternedText attribute,
                         AttributeModifierOperation operation, const GameplayModifierValue& value,
                         std::vector<AttributeDependencyInput> dependencies, bool isSet);
    void SetPersistentInput(const AttributeSourceIdentityPtr& identity, EUnitProperty property,
                            EPropertyBonusType bonus, float value);

    void CommitResource(UnitResource resource, std::int64_t value, bool additive,
                        const AttributeSourceIdentityPtr& reason, const UnitResourceCallback& completed);
    void SubmitResource(UnitResource resource, std::int64_t value, bool additive,
                        const AttributeSourceIdentityPtr& reason, UnitResourceCallback completed);
    void RecordResourceChange(UnitResource resource, std::int64_t before, std::int64_t after,
                              std::int64_t version, const AttributeSourceIdentityPtr& reason);
    void RequireOwnSnapshot(const UnitPersistentSnapshot& snapshot, const char* refusal) const;

    UnitPersistentSnapshot CaptureNow(UnitContext context, std::int64_t revision, std::int64_t health) const;
    void CommitMetadata(UnitPersistenceMetadataPtr metadata);
    void CommitPersistentMetadata(const UnitPersistenceMetadataPtr& metadata);
    bool HoldsMechanismValue(std::string_view key, const GameplayModifierValue& value,
                             const AttributeSourceIdentityPtr& source) const;

    void GrowPersistentSource(const AttributeSourceIdentityPtr& identity, InternedText attribute,
                              AttributeModifierOperation operation, std::int64_t increment);
    struct BouquetSeed;
    void CommitBouquetSeed(const BouquetSeed& seed);

    void OnAttributeChanged(const GameplayAttributeChange& change);
    void OnIntegerAttributeChanged(const GameplayIntegerAttributeChange& change);
    void QueuePropertyChanged(EUnitProperty property);
    void QueueNotification();
    void FlushPropertyChanges();
    void DropPendingNotifications();

    CombatAttributeSchemaPtr schema_;
    std::shared_ptr<AbilitySystemComponent> asc_;
    std::unique_ptr<StateWorkspace> workspace_;  // null once released
    UnitId id_;
    GameplayUnitDefinitionPtr definition_;
    UnitContext context_;
    bool inCombat_ = false;
    std::int64_t version_ = 0;
    EntityHandle entity_;
    UnitPersistenceMetadataPtr metadata_;
    std::int64_t generation_ = 0;  // of the lease given out for the current host; 0 for none
    bool changing_ = false;        // the body of a commit runs
    bool notifying_ = false;
    bool notificationQueued_ = false;
    bool disposed_ = false;
    bool retired_ = false;
    // Of the unit's command that runs now.
    GameplayStateCommandContext commandContext_;
    AttributeSourceIdentityPtr lastResourceReason_;
    UnitResourceChange lastResourceChange_;
    std::unique_ptr<const UnitPersistentSnapshot> pendingResourceSnapshot_;
    mutable UnitReadViewPtr cachedReadView_;
    engine::Receiver receiver_;
};

}  // namespace game
