/*
 * Holds the inputs that a unit's state is made from, and forwards to that state once it is bound.
 * Restoring fills the pending fields; BindUnitState takes over the state, marks the inputs as
 * consumed and empties them. When the state is cleared, reading the inputs throws until
 * ResetForContentLoad gives new ids and lifts the mark. All bindings share the counter for entity
 * ids and the map from entity id to content id, and the Reset hook sets both back.
 */
#include "field/entities/unit_persistence_binding.h"

#include "combat/unit_state/persistence/unit_snapshot_codec.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/base/numbers.h"
#include "engine/scene/process_hooks.h"

#include <unordered_map>

namespace game {

namespace {

// Starts at 1 and only rises between resets, so TakeEntityID never gives zero or a negative
// number.
std::int32_t nextEntityID = 1;
std::unordered_map<std::int32_t, std::string> entityContentIds;

REGISTER_HOOK(ProcessStage::Reset, "UnitPersistenceBinding", [] {
    nextEntityID = 1;
    entityContentIds.clear();
});

std::int32_t TakeEntityID() {
    // Returns the old value and stores the next: with 7 stored, the caller gets 7 and 8 remains.
    // At the largest 32-bit number the counter stays put instead of wrapping round.
    return std::exchange(nextEntityID, AddSaturating(nextEntityID, 1));
}

// The constructor takes an entity id from the counter, which the source's id then replaces, so
// each clone uses up a number. Source and clone share both ids until one of them calls
// AssignCopyIdentity. Cloning a retired binding throws, because its metadata can't be read.
template <class Binding>
std::shared_ptr<Binding> CloneOf(const Binding& binding) {
    auto copy = std::make_shared<Binding>();
    binding.CopyPersistentInputsTo(*copy);
    return copy;
}

}  // namespace

UnitPersistenceBinding::UnitPersistenceBinding()
    : entityId_(TakeEntityID()), logicalId_(UnitId::Create()), metadata_(UnitPersistenceMetadata::Empty()) {}

UnitPersistenceBinding::~UnitPersistenceBinding() = default;

void UnitPersistenceBinding::SetEntityID(std::int32_t id) {
    entityId_ = id;
    // Only a bound state knows its content; without one, BindUnitState makes the entry later. The
    // entry of the former id stays in the map.
    if (boundUnitState_) entityContentIds[id] = boundUnitState_->Definition().Id();
}

void UnitPersistenceBinding::RequirePreparedInput() const {
    if (inputsConsumed_) ThrowInvalidOperation("单位恢复输入已交接，不能从退休绑定读取或修改。");
}

const UnitPersistenceMetadataPtr& UnitPersistenceBinding::PersistenceMetadata() const {
    // The state must be asked first: binding also sets inputsConsumed_, so the check below would
    // throw for a live unit.
    if (boundUnitState_) return boundUnitState_->MetadataPtr();
    RequirePreparedInput();
    return metadata_;
}

void UnitPersistenceBinding::SetResourceInput(EUnitProperty property, std::int64_t value) {
    if (boundUnitState_) ThrowInvalidOperation("活单位资源必须通过状态命令写入。");
    RequirePreparedInput();
    // Mana has no branch here; it comes in only with a snapshot or a copied binding.
    if (property == EUnitProperty::Hp)
        pending_.health = value;
    else if (property == EUnitProperty::MaxHp)
        initialMaximumHealth_ = value;
    else if (property == EUnitProperty::Armor)
        pending_.armor = value;
    else
        ThrowArgument("资源初始化属性无效。", "property");
}

std::int64_t UnitPersistenceBinding::ReadResourceInput(EUnitProperty property) const {
    const UnitState* state = boundUnitState_.get();
    if (!state) RequirePreparedInput();
    if (property == EUnitProperty::Hp) return state ? state->ReadHealth() : pending_.health;
    if (property == EUnitProperty::Armor) return state ? state->ReadArmor() : pending_.armor;
    return state ? state->ReadMaximumHealth() : initialMaximumHealth_;
}

UnitPersistenceBinding::Resources UnitPersistenceBinding::ReadResourceInputs() const {
    if (const UnitState* state = boundUnitState_.get())
        return {state->ReadHealth(), state->ReadArmor(), state->ReadMana()};
    RequirePreparedInput();
    return pending_;
}

void UnitPersistenceBinding::RestorePersistenceMetadata(const UnitPersistenceMetadataPtr& metadata) {
    if (!metadata) ThrowArgumentNull("metadata");
    // The mechanisms count in 32 bits, and only a saved file can hold more.
    for (const UnitProgressRecord& progress : metadata->Progress()) ToInt32Checked(progress.value);
    if (boundUnitState_) return boundUnitState_->RestorePersistentMetadata(metadata);
    RequirePreparedInput();
    metadata_ = metadata;
}

void UnitPersistenceBinding::RestorePersistentIdentity(UnitId id,
                                                       const UnitPersistenceMetadataPtr& metadata) {
    if (boundUnitState_ && boundUnitState_->Id() != id) ThrowInvalidOperation("活宿主不能更换逻辑身份。");
    if (!metadata) ThrowArgumentNull("metadata");
    metadata->ValidateOwner(id);
    // This can still throw, so the id is assigned last. The other way round, a failure would leave
    // the new id beside the old metadata.
    RestorePersistenceMetadata(metadata);
    logicalId_ = id;
}

void UnitPersistenceBinding::RestorePersistentSnapshot(const UnitPersistentSnapshot& snapshot) {
    if (boundUnitState_) ThrowInvalidOperation("完整快照只能安装到尚未绑定的恢复输入。");
    // Validating, parsing and restoring the identity all come before the plain assignments, so a
    // snapshot that is refused there leaves the pending values as they were.
    const UnitPersistenceMetadataPtr metadata = UnitSnapshotCodec::ValidatePersistent(snapshot);
    RestorePersistentIdentity(UnitId::Parse(snapshot.UnitId), metadata);
    restoredDefinitionId_ = snapshot.DefinitionId;
    // No maximum health is taken from the snapshot; initialMaximumHealth_ keeps what it had.
    pending_ = {snapshot.Health, snapshot.Armor, snapshot.Mana};
    restoredRevision_ = snapshot.Revision;
}

void UnitPersistenceBinding::ValidateDefinition(const GameplayUnitDefinition& definition) const {
    // Without a restored snapshot there is nothing to compare, and any definition passes.
    if (restoredDefinitionId_ && *restoredDefinitionId_ != definition.Id())
        ThrowInvalidOperation("待恢复输入与宿主内容定义不匹配。");
}

UnitPersistentSnapshot UnitPersistenceBinding::CapturePersistentSnapshot(
    const GameplayUnitDefinition* definition, UnitContext context) const {
    if (!definition) ThrowArgumentNull("definition");
    // With a bound state, the definition passed in is only checked for null and has no say in the
    // result.
    if (boundUnitState_) return boundUnitState_->CapturePersistent(context);
    ValidateDefinition(*definition);
    // PersistenceMetadata() also throws for a retired binding, so the direct reads of pending_ and
    // metadata_ below meet only inputs that haven't been consumed.
    PersistenceMetadata()->ValidateOwner(logicalId_);
    return {.FormatVersion = UnitPersistentSnapshot::CurrentFormatVersion,
            .UnitId = logicalId_.ToString(),
            .DefinitionId = definition->Id(),
            .Context = context,
            .Revision = restoredRevision_,
            .Health = pending_.health,
            .Armor = pending_.armor,
            .Mana = pending_.mana,
            .Metadata = UnitSnapshotCodec::EncodeMetadata(metadata_)};
}

// The copy's metadata is made from the old metadata and the old id before
// RestorePersistentIdentity replaces both. A bound state refuses an id other than its own, so this
// is for unbound bindings. The entity id is taken last, so that a failure uses up no number.
void UnitPersistenceBinding::AssignCopyIdentity() {
    const UnitId copy = UnitId::Create();
    RestorePersistentIdentity(copy,
                              UnitSnapshotCodec::CreateCopyMetadata(PersistenceMetadata(), logicalId_, copy));
    SetEntityID(TakeEntityID());
}

void UnitPersistenceBinding::CopyPersistentInputsTo(UnitPersistenceBinding& target) const {
    const UnitState* state = boundUnitState_.get();
    target.SetEntityID(entityId_);
    target.RestorePersistentIdentity(logicalId_, PersistenceMetadata());
    target.pending_ = ReadResourceInputs();
    // A live unit hands over its base maximum, not the figure that ReadResourceInput reports.
    target.initialMaximumHealth_ = state ? state->ReadMaximumHealthBase() : initialMaximumHealth_;
    // Copied from a live unit, the target counts as restored from a snapshot, and
    // ValidateDefinition will hold it to the same content.
    target.restoredDefinitionId_ = state ? state->Definition().Id() : restoredDefinitionId_;
    target.restoredRevision_ = state ? state->Version() : restoredRevision_;
}

void UnitPersistenceBinding::BindUnitState(std::shared_ptr<UnitState> state) {
    if (!state) ThrowArgumentNull("state");
    if (state->Id() != logicalId_) ThrowInvalidOperation("恢复输入与逻辑状态身份不一致。");
    boundUnitState_ = std::move(state);
    // Read through the member, because the move has emptied the parameter.
    entityContentIds[entityId_] = boundUnitState_->Definition().Id();
    // The mark outlasts the state. Without it, the emptied fields could be read after
    // ClearUnitState as if they were real inputs.
    inputsConsumed_ = true;
    ClearInputs();
}

void UnitPersistenceBinding::ClearUnitState(const UnitState* state) {
    // The pointer is compared so that a late release of an earlier state can't drop the one bound
    // since.
    if (state == boundUnitState_.get()) boundUnitState_ = nullptr;
}

void UnitPersistenceBinding::ResetForContentLoad() {
    entityId_ = TakeEntityID();
    logicalId_ = UnitId::Create();
    boundUnitState_ = nullptr;
    inputsConsumed_ = false;
    ClearInputs();
}

void UnitPersistenceBinding::ClearInputs() {
    metadata_ = UnitPersistenceMetadata::Empty();
    restoredDefinitionId_.reset();
    restoredRevision_ = 0;
    pending_ = {};
    initialMaximumHealth_ = 0;
}

std::optional<std::string> UnitPersistenceBinding::GetEntityContentId(std::int32_t entityId) {
    const auto found = entityContentIds.find(entityId);
    return found == entityContentIds.end() ? std::nullopt : std::optional(found->second);
}

void UnitPersistenceBinding::RegisterEntityContentId(std::int32_t entityId,
                                                     std::optional<std::string> contentId) {
    // No content id means that the entry is to be forgotten, and later lookups find nothing.
    if (contentId)
        entityContentIds[entityId] = std::move(*contentId);
    else
        entityContentIds.erase(entityId);
}

// Leaves the counter alone, unlike the Reset hook, so new ids go on from where they were.
void UnitPersistenceBinding::ClearEntityContentIds() {
    entityContentIds.clear();
}

void UnitPersistenceBinding::EnsureNextEntityIDAbove(std::int32_t minimumId) {
    // Never lowers the counter: with 8 next, a minimum of 20 makes it 21, and a minimum of 5
    // changes nothing.
    if (minimumId >= nextEntityID) nextEntityID = AddSaturating(minimumId, 1);
}

std::shared_ptr<TowerPersistenceBinding> TowerPersistenceBinding::Clone() const {
    return CloneOf(*this);
}

std::shared_ptr<GenePersistenceBinding> GenePersistenceBinding::Clone() const {
    return CloneOf(*this);
}

}  // namespace game
