#pragma once

#include "core/prelude.h"
#include "core/vocabulary/level_state.h"
#include "engine/base/ref.h"

#include <functional>
#include <optional>

namespace game {

// What input and widgets ask of the running game, or tell it to do. The managers that know how set these;
// unset means that there is no such manager.
struct GameQuestions {
    // ---- tips
    // Units and recipes of the handbook that the pointer rests on.
    static inline std::function<void()> releaseHandbookHover;

    // Asks, or gives a default answer when nobody knows.
    template <class R, class... Args, class... Given>
    static R Ask(const std::function<R(Args...)>& question, Given&&... given) {
        return question ? question(std::forward<Given>(given)...) : R();
    }
};

}  // namespace game
