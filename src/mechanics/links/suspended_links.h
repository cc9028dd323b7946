#pragma once

#include "core/prelude.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/function_ref.h"
#include "engine/scene/object.h"

#include <functional>
#include <optional>
#include <vector>

namespace game {

// An update of the links takes all effects of links away, and gives most of them again. What such a link has
// gathered is suspended in between, so that one which is still there goes on as if nothing had happened.
class LinkSuspension {
public:
    void BeginUpdate() { isUpdating_ = true; }
    // Ends what was not given again.
    virtual void EndUpdate() { isUpdating_ = false; }
    bool IsUpdating() const { return isUpdating_; }

protected:
    ~LinkSuspension() = default;
    // A unit that sleeps is given nothing by an update, and keeps what it had until it wakes.
    static bool IsAwaited(const SceneObject* source, const SceneObject* target);

private:
    bool isUpdating_ = false;
};

// `Gathered` is a whole link, or the part of it that would be lost.
template <class Gathered>
class SuspendedLinks final : public LinkSuspension {
public:
    using End = std::function<void(Gathered&)>;
    using GiveBack = std::function<void(SceneObject& target, Gathered&)>;

    // What a sleeping unit had is given back to it at once, or else waits here for the update after it has
    // woken.
    explicit SuspendedLinks(End end = {}, GiveBack giveBack = {})
        : end_(std::move(end)), giveBack_(std::move(giveBack)) {}

    void Suspend(SceneObject* source, SceneObject* target, Gathered gathered) {
        if (source && target) return links_.push_back({source, target, std::move(gathered)});
        if (end_) end_(gathered);
    }
    std::optional<Gathered> Resume(const SceneObject* source, const SceneObject* target) {
        const auto found = std::ranges::find_if(links_, [&](const Link& link) {
            return link.source.Get() == source && link.target.Get() == target;
        });
        if (found == links_.end()) return std::nullopt;
        std::optional<Gathered> gathered(std::move(found->gathered));
        links_.erase(found);
        return gathered;
    }
    void ForEach(FunctionRef<void(Gathered&)> visit) {
        for (Link& link : links_) visit(link.gathered);
    }

    void EndUpdate() override {
        LinkSuspension::EndUpdate();
        EndLinks([](const Link& link) { return !IsAwaited(link.source.Get(), link.target.Get()); });
        if (giveBack_)
            for (Link& link : std::exchange(links_, {})) giveBack_(*link.target, link.gathered);
    }
    void Clear() {
        EndLinks([](const Link&) { return true; });
    }

private:
    struct Link {
        Ref<SceneObject> source, target;
        Gathered gathered;
    };

    template <class IsOver>
    void EndLinks(IsOver isOver) {
        std::vector<Link> over;
        for (Link& link : std::exchange(links_, {}))
            (isOver(link) ? over : links_).push_back(std::move(link));
        CombatCleanupBatch batch;
        if (end_)
            for (Link& link : over) batch.Run([&] { end_(link.gathered); });
        batch.ThrowIfFailed();
    }

    End end_;
    GiveBack giveBack_;
    std::vector<Link> links_;
};

}  // namespace game
