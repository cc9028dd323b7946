#pragma once

#include "combat/ability_system/values/handles.h"
#include "engine/time/task.h"

#include <string>
#include <vector>

namespace game {

// What a running ability waits for.
enum class GameplayTaskKind : std::int32_t {
    Delay,
    Event,
    Input,
    Target,
    Animation,
    ProjectileHit,
    ProjectileEnd,
    Movement,
};

// Lists the waits that are pending, for debugging. Off by default; waits begun meanwhile are never listed.
class GameplayTaskDiagnostics {
public:
    GameplayTaskDiagnostics() : entries_(std::make_shared<Entries>(16)) {}

    bool IsEnabled() const { return enabled_; }
    void SetEnabled(bool enabled) { enabled_ = enabled; }

    // Hand on what this returns: it ends exactly as `task` does, and the entry goes with it.
    template <class T>
    engine::Task<T> Track(engine::Task<T> task, EntityHandle owner, AbilityExecutionHandle execution,
                          GameplayTaskKind kind, double now) {
        if (!enabled_ || task.IsCompleted()) return task;
        return Observe(std::move(task), Entered(entries_, Begin({true, owner, execution, kind, now})));
    }
    void CopyTo(EntityHandle owner, double now, std::vector<std::string>& lines) const;
    std::int32_t Capacity() const { return static_cast<std::int32_t>(entries_->size()); }

private:
    struct Entry {
        bool active = false;
        EntityHandle owner;
        AbilityExecutionHandle execution;
        GameplayTaskKind kind = GameplayTaskKind::Delay;
        double started = 0;
    };
    using Entries = std::vector<Entry>;

    // Clears its entry when the observing coroutine ends, or is dropped; the table may be gone by then.
    class Entered {
    public:
        Entered(std::weak_ptr<Entries> entries, std::size_t index)
            : entries_(std::move(entries)), index_(index) {}
        Entered(Entered&&) noexcept = default;
        ~Entered() {
            if (const auto entries = entries_.lock()) (*entries)[index_] = {};
        }

    private:
        std::weak_ptr<Entries> entries_;
        std::size_t index_;
    };

    std::size_t Begin(const Entry& entry);
    template <class T>
    static engine::Task<T> Observe(engine::Task<T> task, [[maybe_unused]] Entered entered) {
        co_return co_await task;
    }

    std::shared_ptr<Entries> entries_;
    bool enabled_ = false;
};

}  // namespace game
