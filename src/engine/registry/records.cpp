/*
 * Walks values by their type descriptions and checks them, both as C++ objects and as JSON.
 * VisitValues reports a value and everything below it with a path, and CheckValues uses that walk
 * to refuse bad numbers in finished objects. CheckShape does the same job on JSON before it is
 * read, calling itself for lists, records and maps. It can also change the JSON: where the
 * ShapeCheck allows it, bad list elements are erased and the rest is kept.
 */
#include "engine/registry/records.h"

#include "engine/base/log.h"
#include "engine/base/text.h"

namespace engine {

std::optional<JsonValue> ParseRecordText(std::string_view text) {
    // Blank text counts as no record, not as an error.
    if (IsBlank(text)) return std::nullopt;
    try {
        return ParseJson(text);
    } catch (const Error& error) {
        // Callers get an Argument error about "json", with the parser's own exception attached as
        // the cause.
        throw Error(ErrorKind::Argument, error.Message(), "json", {std::current_exception()});
    }
}

namespace {

// Reports a value before its parts. Below "items", part "3" becomes "items/3"; at the root no
// slash is put in front, and a part with an empty name keeps its parent's path.
void VisitBelow(const std::string& path, const ValueType& type, const void* value, ValueVisitor visit) {
    visit(path, type, value);
    type.VisitParts(value, [&](std::string_view name, const ValueType& partType, const void* part) {
        std::string partPath = path;
        if (!path.empty() && !name.empty()) partPath += '/';
        partPath += name;
        VisitBelow(partPath, partType, part, visit);
    });
}

}  // namespace

void VisitValues(const ValueType& type, const void* value, ValueVisitor visit) {
    VisitBelow({}, type, value, visit);
}

// ---- values

namespace {

void CheckFinite(const ValueType& type, const void* value) {
    const auto refuse = [](double number) {
        if (!std::isfinite(number)) ThrowInvalidOperation("非有限浮点数。");
    };
    if (type.Kind() == ValueKind::Float) refuse(detail::As<float>(value));
    if (type.Kind() == ValueKind::Double) refuse(detail::As<double>(value));
    // Vectors and colours are nothing but their numbers.
    if (!type.Members().empty() && type.Element()->Kind() == ValueKind::Float)
        for (std::size_t i = 0; i < type.Members().size(); ++i) refuse(static_cast<const float*>(value)[i]);
}

}  // namespace

void CheckValues(const ValueType& type, const void* value) {
    VisitValues(type, value, [](const std::string&, const ValueType& part, const void* partValue) {
        CheckFinite(part, partValue);
        // Stricter than CheckShape, which lets any 32-bit integer pass for an enumeration.
        if (part.Kind() == ValueKind::Enum && !part.Enum()->IsDefined(part.EnumNumber(partValue)))
            ThrowInvalidOperation("未知枚举值：" + part.Enum()->Name() + "。");
    });
}

// ---- shapes

namespace {

void CheckWhole(const JsonValue& json, std::int64_t min, std::int64_t max) {
    if (!json.IsInteger()) ThrowInvalidOperation("整数类型错误。");
    const std::int64_t number = json.AsInt64();
    // A different kind of error from the one above, but CheckList drops elements for either:
    // 2147483648 for an Int32 is an overflow, 1.5 is of the wrong type.
    if (number < min || number > max) throw Error(ErrorKind::Overflow, "整数溢出。");
}

void CheckFloat(const JsonValue& json, bool isDouble) {
    if (!json.IsNumber()) ThrowInvalidOperation("浮点类型错误。");
    double number = 0;
    constexpr double kLargest = std::numeric_limits<float>::max();
    // 1e39 is a finite double but beyond the largest float of about 3.4e38, so only a Double field
    // accepts it.
    if (!TryParseDouble(json.Digits(), number) || !std::isfinite(number) ||
        (!isDouble && std::abs(number) > kLargest))
        ThrowInvalidOperation("非有限数值或浮点溢出。");
}

// Without the class that a record belongs to: "SaveManager.StringIntPair" is a "StringIntPair".
std::string OwnName(const ValueType& type) {
    const std::string& name = type.Name();
    // Without a dot, rfind gives npos, and npos + 1 wraps to 0, which keeps the whole name.
    return type.Record() ? name.substr(name.rfind('.') + 1) : name;
}

void CheckList(JsonValue& json, const ValueType& element, const ShapeCheck& check) {
    if (!json.IsArray()) ThrowInvalidOperation("集合类型错误。");
    JsonValue::Array& items = json.Items();
    // The index moves on only after a good element, because erasing pulls the next one into its
    // place: in [1, "x", 3] for integers, "x" goes and 3 is checked at index 1.
    for (std::size_t i = 0; i < items.size();) {
        try {
            CheckShape(items[i], element, check);
            ++i;
        } catch (const Error& error) {
            // Errors of other kinds say nothing about the content and are passed on even when
            // dropping is allowed.
            const bool isBadContent = error.Is(ErrorKind::InvalidOperation) || error.Is(ErrorKind::Overflow);
            if (!check.dropsBadElements || !isBadContent) throw;
            LogWarning("存档跳过非法 " + OwnName(element) + " 条目：" + error.Message());
            items.erase(items.begin() + static_cast<std::ptrdiff_t>(i));
        }
    }
}

void CheckRecord(JsonValue& json, const TypeInfo& type, const ShapeCheck& check) {
    if (!json.IsObject()) ThrowInvalidOperation("对象类型错误。");
    // Goes by the registered fields: missing members are fine, and unknown ones are ignored.
    for (const FieldInfo& field : type.Fields()) {
        JsonValue* member = json.Find(field.Name());
        if (!member) continue;
        ShapeCheck inner = check;
        // Turns dropping off for all that lies below this field. A bad element there then fails
        // the whole record, which an outer list that still drops removes as one entry.
        if (std::find(check.keptWhole.begin(), check.keptWhole.end(), field.Name()) != check.keptWhole.end())
            inner.dropsBadElements = false;
        CheckShape(*member, field.Type(), inner);
    }
}

void CheckMembers(JsonValue& json, const ValueType& type, const ShapeCheck& check) {
    if (!json.IsObject()) ThrowInvalidOperation("对象类型错误。");
    // Each character of Members is the name of one JSON member, so "xy" looks for "x" and "y"; a
    // missing one is accepted.
    for (std::size_t i = 0; i < type.Members().size(); ++i)
        if (JsonValue* member = json.Find(type.Members().substr(i, 1)))
            CheckShape(*member, *type.Element(), check);
}

bool MayBeNull(ValueKind kind) {
    return kind == ValueKind::Text || kind == ValueKind::List || kind == ValueKind::Map ||
           kind == ValueKind::Record || kind == ValueKind::Optional || kind == ValueKind::Reference;
}

}  // namespace

void CheckShape(JsonValue& json, const ValueType& type, const ShapeCheck& check) {
    // Null is settled first, so the checks below only see real values.
    if (json.IsNull()) {
        if (!MayBeNull(type.Kind())) ThrowInvalidOperation("数值字段不能为 null。");
        return;
    }
    switch (type.Kind()) {
        case ValueKind::Text:
        case ValueKind::Reference:
            if (!json.IsText()) ThrowInvalidOperation("字符串类型错误。");
            return;
        case ValueKind::Bool:
            if (!json.IsBool()) ThrowInvalidOperation("布尔类型错误。");
            return;
        // Enumerations must be given as numbers here; a name as text is refused.
        case ValueKind::Enum:
        case ValueKind::Int32: return CheckWhole(json, INT32_MIN, INT32_MAX);
        case ValueKind::UInt32: return CheckWhole(json, 0, UINT32_MAX);
        case ValueKind::Int64: return CheckWhole(json, INT64_MIN, INT64_MAX);
        case ValueKind::Float:
        case ValueKind::Double: return CheckFloat(json, type.Kind() == ValueKind::Double);
        case ValueKind::List: return CheckList(json, *type.Element(), check);
        case ValueKind::Map:
            if (!json.IsObject()) ThrowInvalidOperation("对象类型错误。");
            // A map never drops an entry itself: a bad value throws up to the nearest list that
            // may drop. Keys aren't checked.
            for (JsonMember& member : json.Members()) CheckShape(member.value, *type.Element(), check);
            return;
        case ValueKind::Optional:
            // None for a family of classes that has no fields of its own.
            if (type.Element()) return CheckShape(json, *type.Element(), check);
            if (!json.IsObject()) ThrowInvalidOperation("对象类型错误。");
            return;
        case ValueKind::Record: return CheckRecord(json, *type.Record(), check);
        case ValueKind::Other:
            if (!type.Members().empty()) return CheckMembers(json, type, check);
            // With no description to go by, the type tries to read the JSON into a throwaway
            // value, without any context.
            if (!type.Read(type.Make().get(), json, {})) ThrowInvalidOperation("对象类型错误。");
            return;
    }
}

}  // namespace engine
