/*
 * Waits frame by frame until a key that can be bound goes down. Each wait has its own
 * CancellationSource, and the component keeps that of the running one, so a new wait can cancel
 * the old, which then returns kNone.
 */
#include "field/grid/input/key_board_listener.h"

#include "engine/input/input.h"
#include "engine/registry/register.h"
#include "engine/time/waits.h"
#include "field/grid/input/key_board_data.h"

namespace game {

REGISTER_TYPE(KeyBoardListener);

namespace {

std::int32_t FirstAvailableKeyDown() {
    const Input& input = Input::Shared();
    if (!input.AnyWentDown()) return key::kNone;
    for (const std::int32_t code : KeyBoardData::AvailableKeyCodes)
        if (input.WentDown(code)) return code;
    return key::kNone;
}

}  // namespace

Task<std::int32_t> KeyBoardListener::ListenFirstAvailableKeyAsync(CancellationToken token) {
    CancelListenFirstAvailableKey();
    const Ref<KeyBoardListener> self = this;
    const auto source = std::make_shared<CancellationSource>(std::vector<CancellationToken>(1, token));
    listenFirstAvailableKeyCts = source;

    std::int32_t code = key::kNone;
    while (code == key::kNone) {
        // Waiting comes before the first look, so a click or key that started the wait in this
        // frame isn't taken as its result.
        const bool goesOn = co_await TryNextFrame(source->Token());
        if (!goesOn) break;
        code = FirstAvailableKeyDown();
    }
    // A newer wait has put its own source here by now, and the old one must not erase it.
    if (self && listenFirstAvailableKeyCts == source) listenFirstAvailableKeyCts = nullptr;
    co_return code;
}

void KeyBoardListener::CancelListenFirstAvailableKey() {
    if (const auto source = std::exchange(listenFirstAvailableKeyCts, nullptr)) source->Cancel();
}

}  // namespace game
