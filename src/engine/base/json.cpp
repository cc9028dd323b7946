/*
 * Holds a JSON tree in memory, hands out its values as checked C++ types and writes the tree back
 * as text. A number stays a string of digits until a getter asks for it, so range and rounding
 * depend on the type asked for. The kind tells which alternative of the variant is filled, and the
 * getters check it before they reach into the data. Writing walks the tree recursively, with one
 * output string and one nesting level shared by all depths.
 */
#include "engine/base/json.h"

#include "engine/base/error.h"
#include "engine/base/text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>

namespace engine {
namespace {

[[noreturn]] void ThrowWrongKind(const char* message) {
    ThrowInvalidOperation(message);
}

// Unlike from_chars, strtof gives a result for numbers out of range: as a float, 1e-50 becomes 0
// and 1e50 infinity. The unnamed parameter only selects the overload for the type.
float ReadPastRange(const char* text, float) {
    return std::strtof(text, nullptr);
}
double ReadPastRange(const char* text, double) {
    return std::strtod(text, nullptr);
}

// The digits are those of a valid number.
template <class Float>
Float ReadFloat(const std::string& digits) {
    Float value = 0;
    const auto error = std::from_chars(digits.data(), digits.data() + digits.size(), value).ec;
    // Tells a number near zero from one that is too large, which from_chars doesn't.
    return error == std::errc() ? value : ReadPastRange(digits.c_str(), value);
}

// Parses straight into the wanted type, so from_chars checks the range: "3000000000" overflows 32
// bits but fits 64. A float such as 1.0 is refused as the wrong kind, even though it is whole.
template <class Int>
Int ReadInteger(const JsonValue& value) {
    if (!value.IsInteger()) ThrowWrongKind("整数类型错误。");
    const std::string& digits = value.Digits();
    Int result = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), result);
    // An unsigned number doesn't begin with a minus, so "-1" stops at once; "-0" is a zero.
    if (error == std::errc() && end == digits.data() + digits.size()) return result;
    if (digits == "-0") return 0;
    throw Error(ErrorKind::Overflow, "整数溢出。");
}

template <class Float>
Float ReadFinite(const JsonValue& value) {
    if (!value.IsNumber()) ThrowWrongKind("浮点类型错误。");
    const auto number = ReadFloat<Float>(value.Digits());
    // 1e39 is infinite as a float but not as a double; 1e400 is refused for both.
    if (!std::isfinite(number)) ThrowInvalidOperation("非有限数值或浮点溢出。");
    return number;
}

template <class Float>
std::string FloatDigits(Float value) {
    std::string digits;
    AppendJsonNumber(digits, value);
    return digits;
}

template <class Float>
void AppendFloat(std::string& out, Float value) {
    if (!std::isfinite(value)) ThrowArgument("JSON has no infinite numbers and no NaN.", "value");
    // Without a precision, to_chars writes the shortest digits that read back to the same value. A
    // double needs at most 24 characters, as in -2.2250738585072014e-308.
    char text[40];
    const char* end = std::to_chars(text, text + sizeof text, value).ptr;
    const std::string_view digits(text, static_cast<std::size_t>(end - text));
    out += digits;
    // Stays a float when it is read again.
    if (digits.find_first_of(".e") == digits.npos) out += ".0";
}

}  // namespace

JsonValue::JsonValue() = default;
JsonValue::JsonValue(const JsonValue&) = default;
JsonValue::JsonValue(JsonValue&&) noexcept = default;
JsonValue& JsonValue::operator=(const JsonValue&) = default;
JsonValue& JsonValue::operator=(JsonValue&&) noexcept = default;
JsonValue::~JsonValue() = default;
JsonValue::JsonValue(std::nullptr_t) {}
JsonValue::JsonValue(JsonKind kind, bool value) : data_(value), kind_(kind) {}
// Text and both kinds of number fill the same string alternative, so only the kind tells "12" from
// 12.
JsonValue::JsonValue(JsonKind kind, std::string text) : data_(std::move(text)), kind_(kind) {}

JsonValue::JsonValue(float value) : data_(FloatDigits(value)), kind_(JsonKind::Float) {}
JsonValue::JsonValue(double value) : data_(FloatDigits(value)), kind_(JsonKind::Float) {}
JsonValue::JsonValue(Array items) : data_(std::move(items)), kind_(JsonKind::Array) {}
JsonValue::JsonValue(Object members) : data_(std::move(members)), kind_(JsonKind::Object) {}
JsonValue JsonValue::NewObject() {
    return JsonValue(Object());
}

bool JsonValue::AsBool() const {
    if (!IsBool()) ThrowWrongKind("布尔类型错误。");
    return std::get<bool>(data_);
}
std::int32_t JsonValue::AsInt32() const {
    return ReadInteger<std::int32_t>(*this);
}
std::int64_t JsonValue::AsInt64() const {
    return ReadInteger<std::int64_t>(*this);
}

// Both read the digits themselves: a float by way of the double would be rounded twice. The largest float is
// written as 3.4028235e+38, a little above its value, so only what rounds to infinity is refused.
float JsonValue::AsFloat() const {
    return ReadFinite<float>(*this);
}
double JsonValue::AsDouble() const {
    return ReadFinite<double>(*this);
}

const std::string& JsonValue::AsText() const {
    if (!IsText()) ThrowWrongKind("字符串类型错误。");
    return std::get<std::string>(data_);
}
const std::string& JsonValue::Digits() const {
    if (!IsNumber()) ThrowWrongKind("浮点类型错误。");
    return std::get<std::string>(data_);
}

const JsonValue::Array& JsonValue::Items() const {
    if (!IsArray()) ThrowWrongKind("集合类型错误。");
    return std::get<Array>(data_);
}
// The const overload does the check. Casting const away is allowed because this overload is only
// called on an object that may be changed.
JsonValue::Array& JsonValue::Items() {
    return const_cast<Array&>(std::as_const(*this).Items());
}

const JsonValue::Object& JsonValue::Members() const {
    if (!IsObject()) ThrowWrongKind("对象类型错误。");
    return std::get<Object>(data_);
}
JsonValue::Object& JsonValue::Members() {
    return const_cast<Object&>(std::as_const(*this).Members());
}

// Looks at the members one by one, so the cost grows with the object. The pointer holds only until
// members are added or removed.
const JsonValue* JsonValue::Find(std::string_view name) const {
    if (!IsObject()) return nullptr;
    for (const JsonMember& member : Members())
        if (member.name == name) return &member.value;
    return nullptr;
}
JsonValue* JsonValue::Find(std::string_view name) {
    return const_cast<JsonValue*>(std::as_const(*this).Find(name));
}

JsonValue& JsonValue::Set(std::string_view name, JsonValue value) {
    // Taken first because it throws for anything but an object, where Find would only return null.
    // The returned reference lasts until the member list next changes its size.
    Object& members = Members();
    if (JsonValue* existing = Find(name)) return *existing = std::move(value);
    return members.emplace_back(JsonMember{std::string(name), std::move(value)}).value;
}
// For a value that isn't an object the answer is false, where Set would throw.
bool JsonValue::Remove(std::string_view name) {
    return IsObject() && std::erase_if(Members(), [&](const JsonMember& m) { return m.name == name; }) > 0;
}

// The offset is left out, so a tree that was read can equal one built by hand. Comparing digits
// makes 1.0 and 1.00 differ.
bool JsonValue::operator==(const JsonValue& other) const {
    return kind_ == other.kind_ && data_ == other.data_;
}

void AppendJsonNumber(std::string& out, float value) {
    AppendFloat(out, value);
}
void AppendJsonNumber(std::string& out, double value) {
    AppendFloat(out, value);
}

// Copies unescaped stretches whole: `begin` is the first byte not yet written, and is moved past
// each byte that needs an escape. Bytes from 0x80 up pass unchanged, so UTF-8 stays as it is.
void AppendJsonText(std::string& out, std::string_view text) {
    constexpr std::string_view kLetters = "btn?fr";  // for 8 … 13; 11 has none
    out += '"';
    std::size_t begin = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // Where char is signed, a byte of UTF-8 would be negative and pass for a control
        // character.
        const auto c = static_cast<unsigned char>(text[i]);
        if (c >= 0x20 && c != '"' && c != '\\') continue;
        out += text.substr(begin, i - begin);
        begin = i + 1;
        out += '\\';
        if (c >= 0x20) {
            out += text[i];
        } else if (c >= 8 && c <= 13 && c != 11) {
            out += kLetters[c - 8u];
        } else {
            out += c < 16 ? "u000" : "u001";
            out += "0123456789abcdef"[c & 15];
        }
    }
    out += text.substr(begin);
    out += '"';
}

namespace {

class JsonWriter {
public:
    JsonWriter(std::string& out, int indent) : out_(out), indent_(indent) {}

    void Write(const JsonValue& value) {
        switch (value.Kind()) {
            case JsonKind::Null: out_ += "null"; return;
            case JsonKind::Bool: out_ += value.AsBool() ? "true" : "false"; return;
            case JsonKind::Integer:
            case JsonKind::Float: out_ += value.Digits(); return;
            case JsonKind::Text: return AppendJsonText(out_, value.AsText());
            case JsonKind::Array:
                return WriteList('[', value.Items(), ']', [&](const JsonValue& item) { Write(item); });
            case JsonKind::Object:
                return WriteList('{', value.Members(), '}', [&](const JsonMember& member) {
                    AppendJsonText(out_, member.name);
                    out_ += indent_ > 0 ? ": " : ":";
                    Write(member.value);
                });
        }
    }

private:
    // The comma goes before each item but the first, so none follows the last. The level drops
    // before the closing bracket, which then lines up with the line that opened the list; an empty
    // list stays on one line.
    template <class List, class WriteItem>
    void WriteList(char open, const List& list, char close, WriteItem writeItem) {
        out_ += open;
        ++level_;
        bool isFirst = true;
        for (const auto& item : list) {
            if (!isFirst) out_ += ',';
            isFirst = false;
            BreakLine();
            writeItem(item);
        }
        --level_;
        if (!isFirst) BreakLine();
        out_ += close;
    }
    void BreakLine() {
        if (indent_ <= 0) return;
        out_ += '\n';
        out_.append(static_cast<std::size_t>(level_ * indent_), ' ');
    }

    std::string& out_;
    int indent_;
    int level_ = 0;
};

}  // namespace

std::string WriteJson(const JsonValue& value, int indent) {
    std::string text;
    JsonWriter(text, indent).Write(value);
    return text;
}

TextPlace PlaceInText(std::string_view text, std::size_t offset) {
    const std::string_view before = text.substr(0, offset);
    const std::size_t lineStart = before.rfind('\n') + 1;  // 0 when there is none
    TextPlace place;
    place.line += static_cast<int>(std::ranges::count(before, '\n'));
    // Bytes of the form 10xxxxxx continue a character, so "龙" moves the column by one and not by
    // three.
    for (const char c : before.substr(lineStart))
        place.column += (static_cast<unsigned char>(c) & 0xC0) != 0x80;
    return place;
}

}  // namespace engine
