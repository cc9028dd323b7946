/*
 * Marks the log messages of the table layer and turns type names into types. TryGetType tries the
 * plain names first, then enumerations, then records, and warns when none fits.
 */
#include "core/tables/table_layer.h"

#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/registry/values.h"

namespace game {
namespace {

constexpr std::string_view kTag = "DataTable:";

std::string Tagged(std::string_view message) {
    return std::string(kTag).append(message);
}

struct PlainType {
    std::string_view name;
    // A function and not the type itself, so that the type is fetched at look-up and the array can
    // stay constexpr.
    const ValueType& (*type)();
};
constexpr PlainType kPlainTypes[] = {{"int", &ValueTypeOf<std::int32_t>},
                                     {"string", &ValueTypeOf<std::string>},
                                     {"float", &ValueTypeOf<float>},
                                     {"double", &ValueTypeOf<double>},
                                     {"bool", &ValueTypeOf<bool>}};

}  // namespace

void TableLayerUtils::Log(std::string_view message) {
    engine::LogInfo(Tagged(message));
}
void TableLayerUtils::LogWarning(std::string_view message) {
    engine::LogWarning(Tagged(message));
}
void TableLayerUtils::LogError(std::string_view message) {
    engine::LogError(Tagged(message));
}

TableType TableLayerUtils::TryGetType(std::string_view typeName) {
    // Only the plain names are compared in lower case here; the registries get the name as
    // written.
    const std::string name = ToLower(typeName);
    for (const PlainType& plain : kPlainTypes)
        if (plain.name == name) return {true, &plain.type()};
    std::string trouble;
    // A look-up may throw an Error. It then counts as an unknown name, and its message is added to
    // the warning.
    try {
        if (const EnumInfo* type = EnumInfo::TryFind(typeName)) return {true, &type->Value()};
        // Value may be null, which gives a type that is known but can't fill a cell.
        if (const TypeInfo* type = TypeInfo::TryFind(typeName)) return {true, type->Value()};
    } catch (const Error& error) {
        trouble = "\n" + error.Message();
    }
    LogWarning("无法解析数据类型:" + std::string(typeName) + trouble);
    return {};
}

}  // namespace game
