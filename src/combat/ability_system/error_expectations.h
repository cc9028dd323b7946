#pragma once

#include "engine/base/error.h"

#include <gtest/gtest.h>

#include <string_view>

namespace game {

// Runs `work`, which must fail with exactly this message (any, when it is empty).
template <class Work>
engine::Error ExpectError(engine::ErrorKind kind, std::string_view message, Work&& work) {
    try {
        work();
    } catch (const engine::Error& error) {
        EXPECT_EQ(error.Kind(), kind) << error.Message();
        if (!message.empty()) {
            EXPECT_EQ(error.Message(), message);
        }
        return error;
    }
    ADD_FAILURE() << "nothing was thrown; expected: " << message;
    return engine::Error(kind, "");
}

}  // namespace game
