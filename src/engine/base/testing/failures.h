#pragma once

#include "engine/base/error.h"

#include <optional>
#include <string>

namespace engine {

// Empty when the call doesn't fail.
template <class Call>
std::optional<ErrorKind> KindThrownBy(Call&& call) {
    try {
        call();
    } catch (const Error& failure) {
        return failure.Kind();
    }
    return {};
}

// The message; empty when the call doesn't fail.
template <class Call>
std::string FailureOf(Call&& call) {
    try {
        call();
    } catch (const Error& failure) {
        return failure.Message();
    }
    return {};
}

}  // namespace engine
