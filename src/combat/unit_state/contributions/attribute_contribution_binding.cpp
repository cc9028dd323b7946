/*
 * Keeps one attribute bonus on at most one unit at a time and moves, changes or removes it on
 * request. A binding holds a shared Slot; Set changes it at once, while SetAndThen submits a
 * SourceCommand to the unit's contribution service and reports back through callbacks. Two
 * counters in the Slot settle conflicts: one lets a running change notice a newer one, the other
 * makes waiting commands lapse. Setting zero and clearing both end in RemoveTarget.
 */
#include "combat/unit_state/contributions/attribute_contribution_binding.h"

#include "combat/unit_state/contributions/unit_host.h"
#include "engine/base/error.h"
#include "engine/base/text.h"
#include "engine/scene/object.h"

#include <cmath>

namespace game {

// Shared between the binding and its waiting commands, so a command can still read the counters
// after the binding is gone.
struct AttributeContributionBinding::Slot {
    // Where the bonus lives now. Shared, because a change may be overtaken while its unit takes it.
    struct Target {
        // Weak, so a binding doesn't keep a unit's service alive. Once the service is gone, there
        // is nothing left to remove.
        std::weak_ptr<AttributeContributionService> service;
        std::int32_t objectId = 0;
        EntityHandle entity;
        AttributeContributionHandle handle;

        bool Is(const AttributeContributionService* wantedService, std::int32_t wantedObject,
                EntityHandle wantedEntity) const {
            return service.lock().get() == wantedService && objectId == wantedObject &&
                   entity == wantedEntity;
        }
    };

    std::string sourceKey;
    EUnitProperty property;
    EPropertyBonusType bonus;
    std::shared_ptr<Target> target = nullptr;
    // Raised by every change: tells whether another one came in between.
    std::int64_t requestVersion = 0;
    // Raised by what overtakes waiting commands.
    std::int64_t cancellationVersion = 0;

    // Zero means no bonus and removes the target. The same unit keeps its target and handle and
    // just gets the new value; another unit, object id or service first loses the old bonus, so it
    // never counts in two places.
    void Set(AttributeContributionService* service, std::int32_t objectId, EntityHandle entity, float value,
             const GameplayStateCommandContext* context,
             std::span<const AttributeDependencyInput> dependencies) {
        const std::int64_t request = ++requestVersion;
        if (!service || !entity.IsValid() || value == 0) return RemoveTarget(context);
        if (!target || !target->Is(service, objectId, entity)) {
            RemoveTarget(context);
            // Removing the old bonus can lead to another change of this slot. If that happened,
            // the newer request has already decided the outcome, and going on would overwrite it.
            if (requestVersion != request) return;
            target = std::make_shared<Target>(Target{service->weak_from_this(), objectId, entity, {}});
        }
        // Holds the target through the call, since a nested change may replace `target` while the
        // service still works with the handle.
        const std::shared_ptr<Target> own = target;
        service->SetSourceValue(own->handle,
                                {.objectId = objectId,
                                 .entity = entity,
                                 .ruleId = sourceKey,
                                 .property = property,
                                 .bonus = bonus,
                                 .value = value,
                                 .dependencies = dependencies},
                                context);
    }

    void RemoveTarget(const GameplayStateCommandContext* context) {
        // Detached before the service is called, so a nested call finds no target and can't remove
        // the same bonus twice.
        const std::shared_ptr<Target> old = std::exchange(target, nullptr);
        const auto service = old ? old->service.lock() : nullptr;
        if (!service) return;
        // The context may belong to a different unit than the old bonus, for example when the
        // bonus moves from one unit to another. It is passed on only if it may commit for the old
        // entity.
        const bool mayCommit = context && service->CanCommit(*context, old->entity);
        service->Remove(old->handle, mayCommit ? context : nullptr);
    }

    // Raises both counters: a Set in progress gives up, and waiting commands lapse.
    void Clear() {
        ++requestVersion;
        ++cancellationVersion;
        RemoveTarget(nullptr);
    }
};

namespace {

void RequireFinite(float value) {
    if (!std::isfinite(value)) ThrowArgument("来源输入必须有限。");
}

}  // namespace

// A change that waits for the service to run it. It holds the slot and the service by shared
// pointer, so both outlive the wait, and remembers the unit it was meant for.
class AttributeContributionBinding::SourceCommand final : public IGameplayStateCommand {
public:
    std::shared_ptr<Slot> slot;
    std::shared_ptr<AttributeContributionService> service;
    std::int32_t objectId = 0;
    EntityHandle entity;
    float value = 0;
    std::int64_t cancellationVersion = 0;
    Ref<const IUnitHost> host;
    std::function<void()> beforeCommit;
    std::function<void()> committed;
    std::function<void()> failed;

    void Execute(const GameplayStateCommandContext& context) override {
        if (!IsCurrent(context)) return;
        if (beforeCommit) beforeCommit();
        // beforeCommit may itself cancel the change or alter the unit, so the command checks again
        // before it writes.
        if (!IsCurrent(context)) return;
        try {
            slot->Set(service.get(), objectId, entity, value, &context, {});
        } catch (...) {
            // Throws in every case, so `committed` can't run after a failed change.
            ReportFailure(context, std::current_exception());
        }
        if (committed && IsCurrent(context)) committed();
    }

private:
    bool IsCurrent(const GameplayStateCommandContext& context) const {
        // The command lapses if the slot was cancelled since submission, the context can't commit
        // for this entity, or the host is gone or has changed its entity or service.
        return slot->cancellationVersion == cancellationVersion && service->CanCommit(context, entity) &&
               host && host->CombatEntity() == entity && host->TryAttributeContributions() == service.get();
    }
    [[noreturn]] void ReportFailure(const GameplayStateCommandContext& context, std::exception_ptr failure) {
        try {
            if (failed && IsCurrent(context)) failed();
        } catch (...) {
            // If the failure callback throws too, both errors are reported together, so the first
            // isn't lost.
            throw Error(ErrorKind::Aggregate, "One or more errors occurred.", {},
                        {std::move(failure), std::current_exception()});
        }
        std::rethrow_exception(failure);
    }
};

AttributeContributionBinding::AttributeContributionBinding(std::string_view ruleId, EUnitProperty property,
                                                           EPropertyBonusType bonus,
                                                           std::string_view instanceSlot) {
    if (IsBlank(ruleId) || IsBlank(instanceSlot) || property == EUnitProperty::None ||
        bonus == EPropertyBonusType::None)
        ThrowArgument("属性绑定必须声明规则、实例槽位、属性和操作。");
    // The key joins rule and slot: "Burn" and "Left" give "Burn/Slot/Left". Bindings of the same
    // rule need different instance slots to keep their keys apart.
    slot_ = std::make_shared<Slot>(
        Slot{std::string(ruleId) + "/Slot/" + std::string(instanceSlot), property, bonus});
}

// Cancels waiting commands only; a bonus that is already set is taken back with Clear.
AttributeContributionBinding::~AttributeContributionBinding() {
    // Nobody could take back what a waiting command would still add.
    if (slot_) CancelPendingChanges();
}

AttributeContributionBinding& AttributeContributionBinding::operator=(
    AttributeContributionBinding&& other) noexcept {
    // Lapses the commands of the slot being given up. Those of the incoming slot stay valid,
    // because they refer to the Slot and not to the binding. The moved-from binding has no slot
    // left and can only be destroyed or assigned to.
    if (this != &other && slot_) CancelPendingChanges();
    slot_ = std::move(other.slot_);
    return *this;
}

void AttributeContributionBinding::Set(const IUnitHost* owner, float value,
                                       std::span<const AttributeDependencyInput> dependencies) {
    if (!owner) return Clear();
    Set(owner->TryAttributeContributions(), owner->HostObject().InstanceId(), owner->CombatEntity(), value,
        dependencies);
}

void AttributeContributionBinding::Set(AttributeContributionService* service, std::int32_t objectId,
                                       EntityHandle entity, float value,
                                       std::span<const AttributeDependencyInput> dependencies) {
    // Checked before anything changes, so a NaN or infinite value throws and leaves the present
    // bonus as it was.
    RequireFinite(value);
    ++slot_->cancellationVersion;
    // A local owner keeps the slot alive if the call leads to the binding being destroyed or
    // reassigned.
    const std::shared_ptr<Slot> slot = slot_;
    slot->Set(service, objectId, entity, value, nullptr, dependencies);
}

void AttributeContributionBinding::SetAndThen(const IUnitHost* owner, float value,
                                              std::function<void()> beforeCommit,
                                              std::function<void()> committed, std::function<void()> failed) {
    // Without an owner, service or valid entity the bonus is cleared at once and none of the
    // callbacks run.
    if (!owner) return Clear();
    RequireFinite(value);
    AttributeContributionService* const service = owner->TryAttributeContributions();
    const EntityHandle entity = owner->CombatEntity();
    if (!service || !entity.IsValid()) return Clear();

    auto command = std::make_unique<SourceCommand>();
    command->slot = slot_;
    command->service = service->shared_from_this();
    command->objectId = owner->HostObject().InstanceId();
    command->entity = entity;
    command->value = value;
    // Remembered, not raised: submitting a second command doesn't cancel the first. If the counter
    // is 4 now and Set raises it to 5, this command does nothing when its turn comes.
    command->cancellationVersion = slot_->cancellationVersion;
    command->host = owner;
    command->beforeCommit = std::move(beforeCommit);
    command->committed = std::move(committed);
    command->failed = std::move(failed);
    service->Submit(GameplayStateCommandPtr(command.release()));
}

void AttributeContributionBinding::Clear() {
    const std::shared_ptr<Slot> slot = slot_;
    slot->Clear();
}

// Cancels earlier commands first, then submits a zero, which removes the bonus. The callback
// serves for success and failure alike, but doesn't run if the command lapses.
void AttributeContributionBinding::ClearAndThen(const IUnitHost* owner, std::function<void()> committed) {
    CancelPendingChanges();
    SetAndThen(owner, 0, {}, committed, committed);
}

void AttributeContributionBinding::CancelPendingChanges() {
    ++slot_->cancellationVersion;
}

float AttributeContributionBinding::GetValue(const IUnitHost* owner) const {
    return owner ? GetValue(owner->TryAttributeContributions(), owner->HostObject().InstanceId(),
                            owner->CombatEntity())
                 : 0;
}

// Answers for the exact unit that holds the bonus; a question about another service, object or
// entity gives 0.
float AttributeContributionBinding::GetValue(const AttributeContributionService* service,
                                             std::int32_t objectId, EntityHandle entity) const {
    const auto target = slot_->target;
    return service && target && target->Is(service, objectId, entity)
               ? service->GetSourceValue(target->handle)
               : 0;
}

}  // namespace game
