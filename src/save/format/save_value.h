#pragma once

#include "core/prelude.h"
#include "engine/registry/values.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace game {

// One value of a save file: a number, a text, a list, a map, a record, or nothing, which is a state of its
// own. Nobody changes it, so copies share it.
class SaveValue {
public:
    SaveValue() = default;
    template <class T>
    requires(!std::is_same_v<T, SaveValue> && !std::is_same_v<T, std::optional<SaveValue>> &&
             !std::is_convertible_v<T, std::string_view>) SaveValue(T value)
        : type_(&ValueTypeOf<T>()), data_(std::make_shared<const T>(std::move(value))) {}
    SaveValue(std::string value)
        : type_(&ValueTypeOf<std::string>()), data_(std::make_shared<const std::string>(std::move(value))) {}
    SaveValue(const char* value) : SaveValue(std::string(value)) {}
    // An absent one is nothing.
    template <class T>
    requires(!std::is_same_v<T, SaveValue>) SaveValue(std::optional<T> value)
        : SaveValue(value ? SaveValue(std::move(*value)) : SaveValue()) {}
    SaveValue(const ValueType& type, std::shared_ptr<const void> data)
        : type_(&type), data_(std::move(data)) {}

    bool HasValue() const { return type_ != nullptr; }
    // Null for nothing.
    const ValueType* Type() const { return type_; }
    const void* Data() const { return data_.get(); }
    // Null when it is nothing or of another type.
    template <class T>
    const T* TryGet() const {
        return type_ == &ValueTypeOf<T>() ? static_cast<const T*>(data_.get()) : nullptr;
    }

private:
    const ValueType* type_ = nullptr;
    std::shared_ptr<const void> data_;
};

// An entry whose key this build doesn't know, as it was read and as it will be written.
struct OpaqueSaveValue {
    std::optional<std::string> TypeName, Json;
    bool operator==(const OpaqueSaveValue&) const = default;
};

// How types are called in files and messages: "List<SaveManager+StringIntPair>".
std::string FullTypeName(const ValueType& type);
// "null" for nothing.
std::string FullTypeName(const SaveValue& value);

}  // namespace game
