#pragma once

#include "core/prelude.h"
#include "engine/registry/values.h"

#include <memory>
#include <string>
#include <variant>
#include <vector>

namespace game {

// One parsed cell, or one value of a mechanism text: nothing, a flag, a number, a text, an enumeration value,
// a record, or a list of one kind of element.
class TableValue {
public:
    struct EnumMember {
        const EnumInfo* type;
        std::int64_t value;
        bool operator==(const EnumMember&) const = default;
    };
    struct RecordValue {
        const ValueType* type;
        std::shared_ptr<const void> data;
        bool operator==(const RecordValue& other) const;
    };
    struct List {
        const ValueType* element;
        std::vector<TableValue> items;
        bool operator==(const List& other) const;
    };

    TableValue() = default;
    TableValue(bool value) : data_(value) {}
    TableValue(std::int32_t value) : data_(value) {}
    TableValue(float value) : data_(value) {}
    TableValue(double value) : data_(value) {}
    TableValue(std::string value) : data_(std::move(value)) {}
    TableValue(const char* value) : data_(std::string(value)) {}
    TableValue(EnumMember value) : data_(value) {}
    TableValue(RecordValue value) : data_(std::move(value)) {}
    TableValue(List value) : data_(std::move(value)) {}

    bool HasValue() const { return data_.index() != 0; }
    // Null when it is of another kind. T: bool, std::int32_t, float, double, std::string, EnumMember,
    // RecordValue, List.
    template <class T>
    const T* TryGet() const {
        return std::get_if<T>(&data_);
    }

    // A whole number, a float or a double; nothing else counts.
    bool IsNumber() const { return TryGet<std::int32_t>() || TryGet<float>() || TryGet<double>(); }
    // The exact value of a number; 0 for all else.
    double Number() const;
    // Any number, a flag as 1 or 0, a text that holds a number. False, and the result stays, for what can't
    // be read so.
    bool TryToFloat(float& result) const;
    // As texts show it: "1.5", "True", the member's name; nothing for no value.
    std::string ToText() const;

    // Puts the value where a field, or a list's element, of type `type` lives. False when it doesn't fit
    // there.
    bool StoreAs(const ValueType& type, void* target) const;

    bool operator==(const TableValue&) const = default;

private:
    JsonValue ToJson() const;

    std::variant<std::monostate, bool, std::int32_t, float, double, std::string, EnumMember, RecordValue,
                 List>
        data_;
};

}  // namespace game
