#pragma once

#include "engine/base/numbers.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace engine {

enum class JsonKind : std::uint8_t { Null, Bool, Integer, Float, Text, Array, Object };

struct JsonMember;

// One value of a JSON tree, to be read, changed and written back. Objects keep the order of their members.
// Numbers keep their digits as written, so that a whole number too large for 64 bits is told apart from a
// wrong type.
class JsonValue {
public:
    using Array = std::vector<JsonValue>;
    using Object = std::vector<JsonMember>;

    // Whatever makes or ends a value is defined in the .cpp, where JsonMember is complete.
    JsonValue();
    JsonValue(const JsonValue&);
    JsonValue(JsonValue&&) noexcept;
    JsonValue& operator=(const JsonValue&);
    JsonValue& operator=(JsonValue&&) noexcept;
    ~JsonValue();
    JsonValue(std::nullptr_t);
    // Exactly bool: pointers would turn into one.
    template <std::same_as<bool> Bool>
    JsonValue(Bool value) : JsonValue(JsonKind::Bool, value) {}
    template <WholeNumber Int>
    JsonValue(Int value) : JsonValue(JsonKind::Integer, std::to_string(value)) {}
    // Written so that it reads back to the same bits. Not finite: an argument error.
    JsonValue(float value);
    JsonValue(double value);
    JsonValue(std::string text) : JsonValue(JsonKind::Text, std::move(text)) {}
    JsonValue(std::string_view text) : JsonValue(std::string(text)) {}
    JsonValue(const char* text) : JsonValue(std::string(text)) {}
    JsonValue(Array items);
    JsonValue(Object members);
    static JsonValue NewArray() { return JsonValue(Array()); }
    static JsonValue NewObject();

    JsonKind Kind() const { return kind_; }
    bool IsNull() const { return kind_ == JsonKind::Null; }
    bool IsBool() const { return kind_ == JsonKind::Bool; }
    bool IsInteger() const { return kind_ == JsonKind::Integer; }
    bool IsNumber() const { return kind_ == JsonKind::Integer || kind_ == JsonKind::Float; }
    bool IsText() const { return kind_ == JsonKind::Text; }
    bool IsArray() const { return kind_ == JsonKind::Array; }
    bool IsObject() const { return kind_ == JsonKind::Object; }

    // Another kind of value is an invalid-operation error ("整数类型错误。" and its like).
    bool AsBool() const;
    // A number that doesn't fit is an overflow error, "整数溢出。".
    std::int32_t AsInt32() const;
    std::int64_t AsInt64() const;
    // Whole numbers too. What isn't finite is refused with "非有限数值或浮点溢出。".
    float AsFloat() const;
    double AsDouble() const;
    const std::string& AsText() const;
    // A number as it was written.
    const std::string& Digits() const;

    const Array& Items() const;
    Array& Items();
    const Object& Members() const;
    Object& Members();
    // Null when there is no such member, or when this isn't an object.
    const JsonValue* Find(std::string_view name) const;
    JsonValue* Find(std::string_view name);
    // Replaces the member where it stands, or adds it at the end.
    JsonValue& Set(std::string_view name, JsonValue value);
    bool Remove(std::string_view name);

    // Where the value begins in the text that it was read from, in bytes; 0 for a value made here.
    std::uint32_t Offset() const { return offset_; }

    // Same kind and content; numbers compare by their digits, members in order.
    bool operator==(const JsonValue& other) const;

private:
    friend class JsonReader;

    JsonValue(JsonKind kind, bool value);
    JsonValue(JsonKind kind, std::string text);

    std::variant<std::monostate, bool, std::string, Array, Object> data_;
    JsonKind kind_ = JsonKind::Null;
    std::uint32_t offset_ = 0;
};

struct JsonMember {
    std::string name;
    JsonValue value;
    bool operator==(const JsonMember&) const = default;
};

// Reads exactly one value. A syntax error, a repeated member name and more than 96 levels are JSON errors,
// whose message names line and column. Anything after the value but white space is an invalid-operation
// error, "JSON 尾部包含多余内容。". A byte-order mark in front is accepted.
JsonValue ParseJson(std::string_view text);

// Compact, or with each value on its own line, indented by so many blanks a level.
std::string WriteJson(const JsonValue& value, int indent = 0);

// For writers that make the text themselves: with quotes, escaping only what must be.
void AppendJsonText(std::string& out, std::string_view text);
// What isn't finite is an argument error.
void AppendJsonNumber(std::string& out, float value);
void AppendJsonNumber(std::string& out, double value);

struct TextPlace {
    int line = 1, column = 1;  // the column counts characters
};
TextPlace PlaceInText(std::string_view text, std::size_t offset);

}  // namespace engine
