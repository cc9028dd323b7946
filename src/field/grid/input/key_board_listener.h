#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/time/cancellation.h"
#include "engine/time/task.h"

#include <cstdint>
#include <memory>

namespace game {

// Waits for the next key on behalf of all key buttons below it, one at a time.
class KeyBoardListener : public Component {
public:
    // The first key that goes down of those that can be bound. It is no key when the wait is cancelled, or
    // when another wait takes its place.
    Task<std::int32_t> ListenFirstAvailableKeyAsync(CancellationToken token = {});
    void CancelListenFirstAvailableKey();
    bool IsListening() const { return listenFirstAvailableKeyCts != nullptr; }

    void OnDestroy() override { CancelListenFirstAvailableKey(); }

private:
    // That of the running wait.
    std::shared_ptr<CancellationSource> listenFirstAvailableKeyCts;
};

}  // namespace game
