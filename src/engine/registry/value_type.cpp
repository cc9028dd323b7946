/*
 * Builds a type's name on first request and keeps it, and throws failed reads as BadContent
 * errors.
 */
#include "engine/registry/value_type.h"

#include "engine/base/error.h"

namespace engine {

const std::string& ValueType::Name() const {
    if (name_.empty()) name_ = MakeName();
    return name_;
}

void ReadContext::Fail(const JsonValue& at, std::string_view message) const {
    throw Error(ErrorKind::BadContent, describe ? (*describe)(at, message) : std::string(message));
}

}  // namespace engine
