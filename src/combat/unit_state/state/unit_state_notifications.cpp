// Observers hear of each change once, after it is committed, and may then do anything.

#include "combat/unit_state/state/state_workspace.h"
#include "combat/unit_state/state/unit_state_command.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/error.h"

#include <algorithm>

namespace game {

// Stands for the notification command that waits in the world's queue. A failing flush may drop that command
// unrun: without this, the unit would wait for it for ever and never tell anything again.
struct UnitState::PropertyNotification {
    UnitStatePtr state;
    bool isWaiting = true;

    explicit PropertyNotification(UnitStatePtr state_) : state(std::move(state_)) {
        state->notificationQueued_ = true;
    }
    PropertyNotification(PropertyNotification&& other) noexcept
        : state(std::move(other.state)), isWaiting(std::exchange(other.isWaiting, false)) {}
    ~PropertyNotification() { End(); }
    void End() {
        if (std::exchange(isWaiting, false)) state->notificationQueued_ = false;
    }
    // The announcement itself follows every command.
    void operator()(UnitState&) { End(); }
};

void UnitState::OnAttributeChanged(const GameplayAttributeChange& change) {
    const EUnitProperty property = schema_->TryGetProperty(change.attribute);
    if (property != EUnitProperty::None) QueuePropertyChanged(property);
}

void UnitState::OnIntegerAttributeChanged(const GameplayIntegerAttributeChange& change) {
    if (change.attribute == schema_->Health) QueuePropertyChanged(EUnitProperty::Hp);
    if (change.attribute == schema_->MaximumHealth) QueuePropertyChanged(EUnitProperty::MaxHp);
    if (change.attribute == schema_->Armor) QueuePropertyChanged(EUnitProperty::Armor);
}

void UnitState::QueuePropertyChanged(EUnitProperty property) {
    // A unit that leaves play still loses its effects.
    if (disposed_ || !HasCurrentEntity()) return;
    auto& pending = workspace_->pendingProperties;
    if (std::find(pending.begin(), pending.end(), property) == pending.end()) pending.push_back(property);
    // Else the running change tells it at its end.
    if (!changing_) QueueNotification();
}

void UnitState::QueueNotification() {
    if (!notificationQueued_) Submit(PropertyNotification(shared_from_this()));
}

void UnitState::DropPendingNotifications() {
    workspace_->pendingProperties.clear();
    workspace_->pendingResources.clear();
    workspace_->completions.clear();
}

void UnitState::FlushPropertyChanges() {
    if (disposed_ || changing_) return;
    StateWorkspace& workspace = *workspace_;
    if (workspace.pendingProperties.empty() && workspace.pendingResources.empty() &&
        workspace.completions.empty())
        return;
    if (notifying_) return QueueNotification();

    std::swap(workspace.pendingProperties, workspace.announcedProperties);
    std::swap(workspace.pendingResources, workspace.announcedResources);
    std::swap(workspace.completions, workspace.announcedCompletions);
    notifying_ = true;
    std::vector<std::exception_ptr> failures;
    const auto run = [&](auto&& step) {
        try {
            step();
        } catch (...) {
            failures.push_back(std::current_exception());
        }
    };
    // The handlers are taken afresh for every change: who has gone meanwhile hears no more.
    const auto tell = [&](const auto& event, const auto& change) {
        const auto handlers = event.Capture();
        for (std::size_t i = 0; i < handlers.Count(); ++i)
            if (handlers.IsAlive(i)) run([&] { handlers.Call(i, change); });
    };
    for (const UnitResourceChange& change : workspace.announcedResources) tell(resourceChanged, change);
    for (const EUnitProperty property : workspace.announcedProperties) tell(propertyChanged, property);
    for (const auto& completion : workspace.announcedCompletions)
        run([&] { completion.callback(completion.change); });

    notifying_ = false;
    workspace.announcedProperties.clear();
    workspace.announcedResources.clear();
    workspace.announcedCompletions.clear();
    if (disposed_) ReleaseWorkspace();
    if (!failures.empty())
        throw Error(ErrorKind::Aggregate, "属性观察者失败，其余订阅已执行。", {}, std::move(failures));
}

}  // namespace game
