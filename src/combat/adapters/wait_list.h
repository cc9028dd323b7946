/*
 * Keeps pending tasks in order of arrival, each with its key and a rising sequence number.
 * Completion, cancellation by key and a token's callback all pass through End, which takes a wait
 * out of the list before settling it. There is no lock, so calls must not overlap across threads.
 */
#pragma once

#include "engine/time/cancellation.h"
#include "engine/time/task.h"

#include <algorithm>
#include <cstdint>

namespace game {

// Tasks that wait for something named by a key. They end newest first; a wait that is begun by one of their
// continuations is left for the next time.
template <class Key, class T = void>
class WaitList {
public:
    WaitList() = default;
    // Token callbacks hold the address of the list, so it must stay in place; deleting the copies
    // rules out implicit moves too.
    WaitList(const WaitList&) = delete;
    WaitList& operator=(const WaitList&) = delete;

    engine::Task<T> Add(Key key, const engine::CancellationToken& token) {
        if (token.IsCancelled()) return engine::CancelledTask<T>();
        Wait& wait = waits_.emplace_back(Wait{std::move(key), ++sequence_});
        // Matches by sequence and not by key, so a token ends its own wait and spares others under
        // the same key.
        wait.registration = token.Register([this, sequence = sequence_] {
            End([sequence](const Wait& it) { return it.sequence == sequence; }, &Cancelled);
        });
        return wait.source.GetTask();
    }
    bool Has(const Key& key) const { return std::ranges::count(waits_, key, &Wait::key) > 0; }

    template <class... Result>
    void Complete(const Key& key, const Result&... result) {
        // A completion without a waiter is not remembered; a later Add waits for the next one.
        End([key](const Wait& it) { return it.key == key; },
            [&](Source& source) { source.TrySetResult(result...); });
    }
    void Cancel(const Key& key) {
        End([key](const Wait& it) { return it.key == key; }, &Cancelled);
    }
    void CancelAll() {
        End([](const Wait&) { return true; }, &Cancelled);
    }

private:
    using Source = engine::TaskSource<T>;
    struct Wait {
        Key key;
        std::int64_t sequence = 0;
        Source source;
        engine::CancellationRegistration registration;
    };

    static void Cancelled(Source& source) { source.TrySetCancelled(); }

    // Continuations change the list, so each search starts anew.
    template <class Matches, class Finish>
    void End(Matches matches, Finish finish) {
        // With waits 4 and 5 pending, 5 ends first; a wait 6 added by its continuation exceeds the
        // limit of 5 and stays, then 4 ends.
        for (const std::int64_t last = sequence_;;) {
            const auto found = std::find_if(waits_.rbegin(), waits_.rend(), [&](const Wait& it) {
                return it.sequence <= last && matches(it);
            });
            if (found == waits_.rend()) return;
            Source source = std::move(found->source);
            waits_.erase(std::next(found).base());
            finish(source);
        }
    }

    std::vector<Wait> waits_;
    std::int64_t sequence_ = 0;
};

}  // namespace game
