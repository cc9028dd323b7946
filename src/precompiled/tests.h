#pragma once

#include "precompiled/game.h"

#include "engine/base/testing/printed_values.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

// A failing test shows enumerations by their registered names.
namespace engine {
template <class E>
requires std::is_enum_v<E>
void PrintTo(const E& value, std::ostream* out) {
    *out << EnumName(value);
}
}  // namespace engine
namespace game {
using engine::PrintTo;
}
