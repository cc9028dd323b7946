#pragma once

#include "engine/registry/values.h"

#include <string>
#include <string_view>

// Whole records of registered types: to JSON and back, copied, compared, walked over and checked.
namespace engine {

// Missing members keep the record's values; what is unknown or of the wrong type is ignored. False, and
// nothing changes, for JSON of another kind.
template <class T>
bool ReadRecord(T& record, const JsonValue& json, ReadStyle style = ReadStyle::PlainRecord) {
    return ValueTypeOf<T>().Read(&record, json, {.style = style});
}

// Empty text gives none; malformed text is an argument error.
std::optional<JsonValue> ParseRecordText(std::string_view text);
template <class T>
std::optional<T> RecordFromJson(std::string_view text, ReadStyle style = ReadStyle::PlainRecord) {
    const std::optional<JsonValue> json = ParseRecordText(text);
    if (!json || json->IsNull()) return std::nullopt;
    T record{};
    if (!ReadRecord(record, *json, style)) ThrowArgument("JSON must represent a " + ValueTypeOf<T>().Name());
    return record;
}

template <class T>
JsonValue WriteRecord(const T& record, WriteStyle style = WriteStyle::PlainRecord) {
    return ValueTypeOf<T>().Write(&record, {.style = style});
}
template <class T>
std::string RecordToJson(const T& record, int indent = 0, WriteStyle style = WriteStyle::PlainRecord) {
    return WriteJson(WriteRecord(record, style), indent);
}

template <class T>
bool HaveEqualFields(const T& a, const T& b) {
    return ValueTypeOf<T>().Equals(&a, &b);
}

// The value itself and everything inside it, depth-first; path reads "towers/0/gridPos".
using ValueVisitor = FunctionRef<void(const std::string& path, const ValueType& type, const void* value)>;
void VisitValues(const ValueType& type, const void* value, ValueVisitor visit);
template <class T>
void VisitValues(const T& record, ValueVisitor visit) {
    VisitValues(ValueTypeOf<T>(), &record, visit);
}

// Throws an invalid-operation error for the first float that isn't finite ("非有限浮点数。") and the first
// enumeration value without a name ("未知枚举值：" and the enumeration).
void CheckValues(const ValueType& type, const void* value);
template <class T>
void CheckValues(const T& record) {
    CheckValues(ValueTypeOf<T>(), &record);
}

struct ShapeCheck {
    // Takes bad elements out of their lists, with a warning, instead of failing.
    bool dropsBadElements = false;
    // Fields whose lists are never mended.
    std::span<const std::string_view> keptWhole = {};
};
// Compares a JSON tree with a type, strictly: numbers, texts, lists and records must stand where the type has
// them. Missing and unknown members are accepted, and null for what may be absent. Throws invalid-operation
// and overflow errors.
void CheckShape(JsonValue& json, const ValueType& type, const ShapeCheck& check = {});

}  // namespace engine
