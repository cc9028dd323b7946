/*
 * Connects a scene object to its data, its combat services and its unit state. Enabling loads the
 * data by specifiedID unless that is suppressed or data is already there, and then registers the
 * events. Property reads go to the bound unit state and throw while there is none, whereas
 * questions about tags answer false without a live ability system. Changes of the state are passed
 * on to the listeners of UnitPropertyChanged until it is detached or replaced.
 */
#include "field/entities/entity_with_data.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/session/combat_session.h"
#include "combat/session/gameplay_runtime_composition_root.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/hooks/scene_object_rules.h"
#include "core/logging/game_log.h"
#include "engine/base/scope_exit.h"
#include "engine/registry/register.h"
#include "engine/scene/object.h"
#include "engine/scene/process_hooks.h"
#include "run/loop/level_manager.h"

namespace game {

REGISTER_TYPE(EntityWithData).Field("specifiedID", &EntityWithData::specifiedID);

namespace {

// A depth rather than a flag, so that nested suppressions end only with the outermost one.
int instantiateAutoLoadSuppressDepth = 0;

void InstallPoolRules() {
    // Hands the pool these rules as callbacks, so that code working with plain scene objects can
    // use them without knowing this class.
    SceneObjectRules::isFieldUnit = [](const SceneObject& object) {
        return object.TryGet<EntityWithData>() != nullptr;
    };
    SceneObjectRules::beginSuppressAutoLoad = &EntityWithData::BeginSuppressAutoLoadForInstantiation;
    SceneObjectRules::endSuppressAutoLoad = &EntityWithData::EndSuppressAutoLoadForInstantiation;
}

REGISTER_HOOK(ProcessStage::Reset, "EntityWithData", [] { instantiateAutoLoadSuppressDepth = 0; });
REGISTER_HOOK(ProcessStage::BeforeFirstScene, "EntityWithData", InstallPoolRules);

// Health, maximum health and armor have readers of their own in the state; other properties are
// read as scalars.
float ReadProperty(const UnitState& state, EUnitProperty property) {
    if (property == EUnitProperty::Hp) return static_cast<float>(state.ReadHealth());
    if (property == EUnitProperty::MaxHp) return static_cast<float>(state.ReadMaximumHealth());
    if (property == EUnitProperty::Armor) return static_cast<float>(state.ReadArmor());
    return state.ReadScalar(property);
}

}  // namespace

EntityWithData::EntityWithData() = default;
EntityWithData::~EntityWithData() = default;

void EntityWithData::OnEnable() {
    // Data that is already there is kept, so enabling again doesn't load it a second time. Events
    // are registered below in either case.
    if (instantiateAutoLoadSuppressDepth <= 0 && !GetEntityData() && !specifiedID.empty())
        LoadDataByID(specifiedID);
    RegistEvents();
}

void EntityWithData::OnStart() {
    CheckIfDataLoaded();
}

bool EntityWithData::CheckIfDataLoaded() const {
    if (GetEntityData()) return true;
    GameLog::LogWarning("EntityWithData单位" + Name() +
                        "未注册任何EntityData!请确保手动指定了ID或生成时调用了LoadData系方法");
    return false;
}

void EntityWithData::BeginSuppressAutoLoadForInstantiation() {
    ++instantiateAutoLoadSuppressDepth;
}

void EntityWithData::EndSuppressAutoLoadForInstantiation() {
    // Stops at zero: an unmatched end would otherwise leave -1, and the next begin would only
    // reach 0 and suppress nothing.
    if (instantiateAutoLoadSuppressDepth > 0) --instantiateAutoLoadSuppressDepth;
}

void EntityWithData::LoadDataWithPreparedState(EntityDataSO* data, PreparedStateInitializer initializer) {
    // Thrown before the guard below exists, so a nested call leaves the initializer and the flag
    // of the outer one alone.
    if (loadingPreparedState_) ThrowInvalidOperation("不能重入单位状态初始化。");
    loadingPreparedState_ = true;
    preparedStateInitializer_ = std::move(initializer);
    // Clears both members on an exception too; otherwise the entity would refuse later loads and
    // keep an old initializer.
    const ScopeExit finish([this] {
        preparedStateInitializer_ = nullptr;
        loadingPreparedState_ = false;
    });
    LoadData(data);
    // ApplyPreparedStateBeforeGameplay empties the member when it takes the initializer. One that
    // is still here after LoadData was never run, which counts as an error. An empty initializer
    // passes.
    if (preparedStateInitializer_) ThrowInvalidOperation("该实体未执行准备状态的初始化阶段。");
}

void EntityWithData::ApplyPreparedStateBeforeGameplay() {
    // The member is emptied before the call, so the initializer runs at most once, even if it
    // leads back here.
    if (const auto initializer = std::exchange(preparedStateInitializer_, nullptr)) initializer(this);
}

void EntityWithData::EnsureCombatServicesForContentLoad() {
    // An entity that is already bound to a live ability system is left alone. Otherwise the
    // current session comes first, and the composition root is searched for only when there is no
    // session.
    if (CombatEntity().IsValid()) return;
    if (CombatSession* session = LevelManager::CurrentSession())
        session->EnsureSessionEntity(&Object());
    else if (auto* root = World().FindFirst<GameplayRuntimeCompositionRoot>())
        root->BindEntityForContentLoad(this);
}

void EntityWithData::BindCombatServices(std::shared_ptr<const CombatHostServices> services,
                                        std::shared_ptr<AbilitySystemComponent> abilitySystem,
                                        GameplayTagId disabledItemTag, GameplayTagId debuffImmunityTag) {
    services_ = std::move(services);
    // The owner must be read before the pointer is moved from in the next line. The handle is kept
    // so that a later change of owner can be noticed. A null ability system leaves an empty
    // handle.
    statusEntity_ = abilitySystem ? abilitySystem->Owner() : EntityHandle();
    statusAbilitySystem_ = std::move(abilitySystem);
    disabledItemTag_ = disabledItemTag;
    debuffImmunityTag_ = debuffImmunityTag;
}

void EntityWithData::BindUnitState(std::shared_ptr<game::UnitState> state) {
    // Refused before anything changes, so a failed call keeps the old state and its subscription.
    if (!state) ThrowArgumentNull("state");
    // Drops the old state's subscription first, so that its changes are no longer reported as this
    // entity's.
    propertySubscription_.Disconnect();
    unitState_ = std::move(state);
    propertySubscription_ =
        unitState_->propertyChanged.Subscribe(this, &EntityWithData::HandleUnitStatePropertyChanged);
}

void EntityWithData::ClearUnitState(const game::UnitState* state) {
    // Acts only on the state that is bound right now, so a late call for an earlier state can't
    // remove its successor.
    if (state && state == unitState_.get()) DetachUnitStateForReload();
}

std::shared_ptr<UnitState> EntityWithData::DetachUnitStateForReload() {
    // Links are released while the state is still bound. The caller then receives the state, or
    // null if there was none, and property reads throw until another is bound.
    ReleaseLinkTopology();
    propertySubscription_.Disconnect();
    return std::exchange(unitState_, nullptr);
}

// A pooled ability system may have passed to another entity since it was bound.
AbilitySystemComponent* EntityWithData::TryLiveAbilitySystem() const {
    AbilitySystemComponent* system = statusAbilitySystem_.get();
    return system && system->IsOperational() && system->Owner() == statusEntity_ ? system : nullptr;
}

EntityHandle EntityWithData::CombatEntity() const {
    // Gives an empty handle as soon as the ability system is no longer operational or has another
    // owner, even though statusEntity_ still holds the old value.
    return TryLiveAbilitySystem() ? statusEntity_ : EntityHandle();
}

AbilitySystemComponent* EntityWithData::TryGetCombatAbilitySystem(
    const GameplayAbilitySystemWorld& world) const {
    AbilitySystemComponent* system = TryLiveAbilitySystem();
    // Worlds are compared by address, so a system from another world gives null.
    return system && &system->World() == &world ? system : nullptr;
}

bool EntityWithData::IsTemporarilyDisabled() const {
    const AbilitySystemComponent* system = TryLiveAbilitySystem();
    return system && system->Tags().HasTag(disabledItemTag_);
}

bool EntityWithData::HasDebuffImmunity() const {
    const AbilitySystemComponent* system = TryLiveAbilitySystem();
    return system && system->Tags().HasTag(debuffImmunityTag_);
}

const UnitState& EntityWithData::RequireUnitState() const {
    if (!unitState_) ThrowInvalidOperation("单位尚未绑定已提交属性状态。");
    return *unitState_;
}

float EntityWithData::ReadPropertyValue(EUnitProperty property) const {
    return ReadProperty(RequireUnitState(), property);
}

float EntityWithData::ReadAttributeInput(EUnitProperty property, EPropertyBonusType bonus) const {
    const game::UnitState& state = RequireUnitState();
    const bool isResource =
        property == EUnitProperty::Hp || property == EUnitProperty::MaxHp || property == EUnitProperty::Armor;
    if (!isResource) return state.ReadModifierInput(property, bonus);
    // The three resources have no modifier inputs here, so anything but the base value is 0. For
    // maximum health the base is read, not the current maximum: with a base of 100 and a maximum
    // of 150, BaseValue gives 100.
    if (bonus != EPropertyBonusType::BaseValue) return 0;
    return property == EUnitProperty::MaxHp ? static_cast<float>(state.ReadMaximumHealthBase())
                                            : ReadProperty(state, property);
}

AttributeSourceIdentityPtr EntityWithData::CreateDamageResourceReason(const DamageInfo& hit,
                                                                      std::string_view resource) const {
    constexpr std::string_view kRule = "Resource.Damage";
    const auto* source = hit.sourceObj ? hit.sourceObj->TryGet<EntityWithData>() : nullptr;
    // The attacker's own state names the reason if it has one. Otherwise this unit's state does,
    // with the hit's sourceID, or "Environment" when that is empty.
    if (source && source->unitState_) return source->unitState_->GetResourceReason(kRule, resource);
    // Called for its check alone: it throws before the null state could be used below.
    RequireUnitState();
    return unitState_->GetResourceReason(
        kRule, resource, hit.sourceID.empty() ? std::string_view("Environment") : hit.sourceID);
}

void EntityWithData::HandleUnitStatePropertyChanged(EUnitProperty property) {
    if (!unitState_ || !UnitPropertyChanged.HasListeners()) return;
    // Read once before the calls, so the listeners all get the same value even if one of them
    // changes the property or the bound state.
    const float value = ReadProperty(*unitState_, property);
    const auto listeners = UnitPropertyChanged.Capture();
    CombatCleanupBatch batch;
    for (std::size_t i = 0; i < listeners.Count(); ++i)
        batch.Run([&] { listeners.Call(i, property, value); });
    // Failures are raised only here, after the loop has gone through the captured listeners.
    batch.ThrowIfFailed();
}

}  // namespace game
