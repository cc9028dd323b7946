/*
 * Turns the text of table cells into typed values. ConvertValueByType starts from a type name,
 * finds the type and passes the text to Convert, or to ParseItems for a list. Convert, ParseItems
 * and ParseCustomClass call each other, so a record may hold lists and a list may hold records. A
 * failed conversion is logged and thrown on, but ParseCustomClass stops it at the field, so one
 * bad field doesn't cost the whole record.
 */
#include "core/tables/table_row_parser.h"

#include "engine/base/format.h"
#include "engine/base/log.h"
#include "engine/base/text.h"

#include <algorithm>

namespace game {
namespace {

// Other text is false without a message, so "yes" and an empty cell both give false.
bool ParseFlag(std::string_view text) {
    return text == "1" || EqualsIgnoringCase(text, "true") || EqualsIgnoringCase(text, "t");
}

struct BuiltIn {
    std::string_view name;
    const ValueType& (*type)();
};
// Names must be in lower case here, since the name looked for is lowered first. "boolean", "int32"
// and "single" are known only here, not to TryGetType.
constexpr BuiltIn kBuiltIns[] = {{"string", &ValueTypeOf<std::string>}, {"bool", &ValueTypeOf<bool>},
                                 {"boolean", &ValueTypeOf<bool>},       {"int", &ValueTypeOf<std::int32_t>},
                                 {"int32", &ValueTypeOf<std::int32_t>}, {"float", &ValueTypeOf<float>},
                                 {"single", &ValueTypeOf<float>},       {"double", &ValueTypeOf<double>}};

// Names that tables still use for members that are called otherwise by now.
struct EnumAlias {
    std::string_view written, member;
};
constexpr std::string_view kAliasedEnum = "MechanismExplanationType";
// The written form is matched by exact letter case. Each member must exist in the enumeration, as
// TryParseEnumValue doesn't check the value of an alias with IsDefined.
constexpr EnumAlias kEnumAliases[] = {{"GreatRage", "GreaterRage"},
                                      {"GreaterRage", "GreaterRage"},
                                      {"Rage+", "GreaterRage"},
                                      {"Shield", "Shield"},
                                      {"GreaterSpikeFruit", "GreaterSpikeFruit"},
                                      {"SpikeFruit+", "GreaterSpikeFruit"},
                                      {"Lifesteal", "Lifesteal"},
                                      {"Bloodsucking", "Lifesteal"},
                                      {"ToxicAcidGun", "ToxicAcidPool"}};

// "list<X>" gives X, anything else itself.
std::string_view ElementName(std::string_view typeName) {
    constexpr std::string_view kStart = "list<";
    // "list<int>" has 9 characters and its only ">" is the last, so 3 characters from position 5
    // are left: "int". "list<>" is too short and stays whole, and so does "list<list<int>>", whose
    // first ">" isn't the last character.
    if (StartsWithIgnoringCase(typeName, kStart) && typeName.size() > kStart.size() + 1 &&
        typeName.find('>') == typeName.size() - 1)
        typeName = typeName.substr(kStart.size(), typeName.size() - kStart.size() - 1);
    return Trim(typeName);
}

// Members as they sort by their unsigned value: negative ones come last.
std::int64_t FirstMember(const EnumInfo& type) {
    // For members -1, 2 and 5 this gives 2, because -1 as an unsigned number is the largest of
    // all. An enumeration without members gives 0.
    const auto members = type.Members();
    if (members.empty()) return 0;
    return std::ranges::min(members, {},
                            [](const EnumInfo::Member& m) { return static_cast<std::uint64_t>(m.value); })
        .value;
}

// As messages name it, and as cells write it.
std::string CellTypeName(const ValueType& type) {
    switch (type.Kind()) {
        case ValueKind::Bool: return "Boolean";
        case ValueKind::Int32: return "Int32";
        case ValueKind::Float: return "Single";
        case ValueKind::Double: return "Double";
        case ValueKind::Text: return "String";
        default: return type.Name();
    }
}

// Logs what failed, and where, before the failure goes on to the caller.
template <class Parse>
TableValue TellingFailures(std::string_view text, Parse&& parse) {
    // Calls may be nested: a failing item in "1,x" is logged as "x" by Convert and then as "1,x"
    // by the list around it.
    try {
        return parse();
    } catch (...) {
        TableLayerUtils::LogWarning("导表过程出现异常!\n出错数据: " + std::string(text));
        throw;
    }
}

}  // namespace

TableValue TableRowParser::ConvertValueByType(std::string_view text, std::string_view typeName) {
    const std::string name = ToLower(typeName);
    for (const BuiltIn& builtIn : kBuiltIns)
        if (builtIn.name == name) return Convert(text, builtIn.type());
    // Comes after the built-in names but before the look-up of enumerations and records, so any
    // other name with "list" in it goes this way.
    if (name.find("list") != name.npos) {
        const std::string_view elementName = ElementName(typeName);
        const TableType element = TryGetType(elementName);
        // TryGetType has already warned about the name; the error adds that a list was being read.
        if (!element) {
            TableLayerUtils::LogError("解析数据类型失败:" + std::string(elementName));
            return {};
        }
        // A known class that can't be a cell value gives an empty result without a message.
        if (!element.value) return {};
        return TellingFailures(text, [&] {
            return TableValue::List{element.value, ParseItems(text, *element.value)};
        });
    }
    const TableType type = TryGetType(typeName);
    if (!type) TableLayerUtils::LogWarning("无法解析数据类型:" + std::string(typeName));
    // Both an unknown type and one without a value end as an empty TableValue, not as a failure.
    return type.value ? Convert(text, *type.value) : TableValue();
}

TableValue TableRowParser::Convert(std::string_view text, const ValueType& type) {
    return TellingFailures(text, [&]() -> TableValue {
        switch (type.Kind()) {
            case ValueKind::Text: return std::string(text);
            case ValueKind::Bool: return ParseFlag(text);
            // An empty cell means zero for numbers. Only truly empty text counts: a blank goes on
            // to the parser.
            case ValueKind::Int32: return text.empty() ? 0 : ParseInt32(text);
            case ValueKind::Float: return text.empty() ? 0.0f : ParseFloat(text);
            case ValueKind::Double: return text.empty() ? 0.0 : ParseDouble(text);
            case ValueKind::Enum: {
                std::int64_t value = 0;
                // Unlike a bad number, unreadable text for an enumeration isn't a failure: it
                // silently becomes the first member.
                if (!TryParseEnumValue(*type.Enum(), text, value)) value = FirstMember(*type.Enum());
                return TableValue::EnumMember{type.Enum(), value};
            }
            case ValueKind::Record: return ParseCustomClass(text, *type.Record());
            case ValueKind::List: return TableValue::List{type.Element(), ParseItems(text, *type.Element())};
            default: return {};
        }
    });
}

std::vector<TableValue> TableRowParser::ParseMechData(std::string_view text) {
    std::vector<TableValue> values;
    // Each entry is a type name and then its text: "int,5;float,0.5" gives an Int32 5 and a float
    // 0.5. Results without a value are kept as well, so positions still match the entries.
    for (const std::string& entry : Split(text, ";", EmptyParts::Drop)) {
        // The full-width comma splits too. Empty parts are dropped, so "string," has only one part
        // and throws, and parts after the second are ignored.
        const std::vector<std::string> parts = SplitAny(entry, {",", "，"}, EmptyParts::Drop);
        if (parts.size() < 2)
            throw Error(ErrorKind::IndexOutOfRange, "Index was outside the bounds of the array.");
        values.push_back(ConvertValueByType(parts[1], parts[0]));
    }
    return values;
}

TableValue TableRowParser::ParseCustomClass(std::string_view text, const TypeInfo& type) {
    if (text.empty() || !type.Value()) return {};
    const std::vector<std::string> parts = Split(text, ";");
    const auto fields = type.Fields();
    // Parts belong to fields by position, so too few refuse the whole record. Extra ones are
    // ignored: with 3 fields, 2 parts fail and 4 pass.
    if (parts.size() < fields.size()) {
        TableLayerUtils::LogWarning(Format("{0} 格式错误，需要{1}个字段，实际{2}个: {3}", type.Name(),
                                           fields.size(), parts.size(), text));
        return {};
    }
    // The shared pointer goes into the returned value, which keeps the record alive.
    const std::shared_ptr<void> record = type.Value()->Make();
    for (std::size_t i = 0; i < fields.size(); ++i) {
        const FieldInfo& field = fields[i];
        const std::string_view part = Trim(parts[i]);
        // Each field has its own try, so after a failure the loop goes on with the next one. A
        // value of the wrong type is told by StoreAs returning false, a failed conversion by an
        // exception.
        try {
            const TableValue value = Convert(part, field.Type());
            if (!field.Change(record.get(), [&](void* at) { return value.StoreAs(field.Type(), at); }))
                TableLayerUtils::LogWarning("字段 " + field.Name() + " 类型 " + CellTypeName(field.Type()) +
                                            " 解析失败: " + std::string(part));
        } catch (const std::exception& error) {
            TableLayerUtils::LogWarning("设置字段 " + field.Name() + " 失败: " + error.what());
        }
    }
    return TableValue::RecordValue{type.Value(), record};
}

std::vector<TableValue> TableRowParser::ParseItems(std::string_view text, const ValueType& element) {
    std::vector<TableValue> items;
    const auto add = [&](TableValue item) {
        // Items without a value are left out, so the list can be shorter than the cell suggests.
        if (item.HasValue()) items.push_back(std::move(item));
    };
    // Records stand one to a line, because ";" already separates their fields. For other elements
    // ";" separates items, just like a comma.
    if (element.Kind() == ValueKind::Record)
        for (const std::string& line : SplitAny(text, {"\r\n", "\n"}, EmptyParts::Drop))
            add(ParseCustomClass(Trim(line), *element.Record()));
    else
        for (const std::string& item : SplitAny(text, {",", "，", ";"}, EmptyParts::Drop))
            add(Convert(item, element));
    return items;
}

bool TableRowParser::TryParseEnumValue(const EnumInfo& type, std::string_view text, std::int64_t& value) {
    std::int64_t read = 0;
    std::string_view normalized;
    // The text as written comes first, so an alias can't hide a real member. IsDefined turns away
    // a number that parses but belongs to no member. On failure the caller's value stays
    // untouched.
    const bool isRead = (type.TryParse(text, read) && type.IsDefined(read)) ||
                        (TryNormalizeEnumAlias(type, text, normalized) && type.TryParse(normalized, read));
    if (isRead) value = read;
    return isRead;
}

bool TableRowParser::TryNormalizeEnumAlias(const EnumInfo& type, std::string_view text,
                                           std::string_view& normalized) {
    if (type.Name() != kAliasedEnum) return false;
    const auto alias = std::ranges::find(kEnumAliases, Trim(text), &EnumAlias::written);
    if (alias == std::end(kEnumAliases)) return false;
    // Points into the constant table, so it stays valid after the call.
    normalized = alias->member;
    return true;
}

}  // namespace game
