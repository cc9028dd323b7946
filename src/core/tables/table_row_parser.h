#pragma once

#include "core/tables/table_layer.h"
#include "core/tables/table_value.h"

#include <string_view>
#include <vector>

namespace game {

// Turns the text of a table cell into a typed value.
class TableRowParser {
public:
    // By the name of its type: "int", "float", "bool", "string" …, "list<int>", an enumeration or a record.
    // An unknown type gives nothing. A number that doesn't parse is logged and thrown.
    static TableValue ConvertValueByType(std::string_view text, std::string_view typeName);

    // Mechanism text, "float,1.5;int,3": one value an entry, nothing where the type is unknown, so that
    // positions hold. An entry without a value is an index-out-of-range error for the whole text.
    static std::vector<TableValue> ParseMechData(std::string_view text);

    // "part;part;part", one for each field in declared order. Nothing when parts are missing.
    static TableValue ParseCustomClass(std::string_view text, const TypeInfo& type);

    // Values between ",", "，" or ";"; records one a line. What can't be read is left out.
    template <class T>
    static std::vector<T> ParseList(std::string_view text) {
        std::vector<T> all;
        for (const TableValue& item : ParseItems(text, ValueTypeOf<T>())) {
            T value{};
            if (item.StoreAs(ValueTypeOf<T>(), &value)) all.push_back(std::move(value));
        }
        return all;
    }

    // A member's name in any letter case, or its number, or one of the old names that are still written.
    static bool TryParseEnumValue(const EnumInfo& type, std::string_view text, std::int64_t& value);
    static bool TryNormalizeEnumAlias(const EnumInfo& type, std::string_view text,
                                      std::string_view& normalized);

    static TableType TryGetType(std::string_view typeName) { return TableLayerUtils::TryGetType(typeName); }

private:
    static TableValue Convert(std::string_view text, const ValueType& type);
    static std::vector<TableValue> ParseItems(std::string_view text, const ValueType& element);
};

}  // namespace game
