/*
 * Reads the rows of a table as JSON, either from its file or from content records, and reports
 * what goes wrong. TryReadRows picks the source, checks the ids and turns an Error into a content
 * fault, a log message and an empty result. DataTableUtils then builds typed rows from the JSON
 * and keeps them only if the read succeeded. ReadTableText also serves callers of its own, so it
 * throws instead.
 */
#include "core/tables/data_table_utils.h"

#include "core/content/entity_data.h"
#include "core/tables/table_layer.h"
#include "engine/base/format.h"
#include "engine/base/log.h"
#include "engine/base/numbers.h"
#include "engine/base/ordered_set.h"
#include "engine/content/assets.h"
#include "engine/content/content_faults.h"

namespace game {
namespace {

constexpr std::string_view kId = "ID";
constexpr std::string_view kAssetPath = "AssetPath";

// The fields that a row shares with a record, by their names.
JsonValue RowOf(const DataAsset& record, const TypeInfo& row) {
    // Looks up the class of the record itself, not DataAsset, so that fields of the derived class
    // are found.
    const TypeInfo& type = TypeInfo::Get(typeid(record));
    // From needs a non-const object; the record is only read here.
    const void* object = type.From(const_cast<DataAsset&>(record));
    JsonValue json = JsonValue::NewObject();
    for (const FieldInfo& field : row.Fields())
        if (const FieldInfo* own = type.FindField(field.Name()))
            own->Use(object, [&](const void* value) {
                JsonValue written = own->Type().Write(value, {});
                // Some records keep whole numbers as floats.
                if (written.IsNumber() && field.Type().Kind() == ValueKind::Int32)
                    written = ToInt32(written.AsDouble());
                json.Set(field.Name(), std::move(written));
            });
        else if (field.Name() == kAssetPath)
            json.Set(kAssetPath, record.AssetPath());
    return json;
}

// Gives "DataTable/JsonData/WaveData" for "WaveData". The extension is added only for the fault
// message, as Load gets the path without it.
std::string PathOf(std::string_view table) {
    return Format("{0}/{1}", DataTableUtils::jsonDataResourcesLoadPath, table);
}

void AddFault(std::string_view table, const Error& error) {
    AddContentFault(PathOf(table) + ".json: " + error.Message());
}

// One bad row refuses the whole table. Without this check the TryAdd in DeserializeJsonData would
// be the only guard against a repeated id, and it reports nothing here.
void CheckIds(const JsonValue& rows) {
    OrderedSet<std::string> ids;
    for (const JsonValue& row : rows.Items()) {
        const JsonValue* id = row.Find(kId);
        if (!id || !id->IsText()) throw Error(ErrorKind::ArgumentNull, "A row has no ID.", "key");
        if (!ids.Add(id->AsText()))
            ThrowArgument("An item with the same key has already been added. Key: " + id->AsText());
    }
}

}  // namespace

JsonValue ReadTableText(std::string_view name) {
    try {
        const Ref<TextAsset> text = Load<TextAsset>(PathOf(name));
        if (!text) throw Error(ErrorKind::FileNotFound, "Failed to load JSON from Resources folder.");
        JsonValue rows = ParseJson(text->Text());
        // Called only because it throws when the JSON is no array; the result isn't needed.
        rows.Items();
        return rows;
    } catch (const Error& error) {
        AddFault(name, error);
        // Passed on so that TryReadRows can still tell a missing file from a damaged one by its
        // kind.
        throw;
    }
}

std::optional<JsonValue> DataTableUtils::TryReadRows(const std::string& name, RecordSource records,
                                                     const ValueType& row) {
    try {
        JsonValue rows = JsonValue::NewArray();
        if (records.folder.empty())
            rows = ReadTableText(name);
        else
            for (const Ref<DataAsset>& record : LoadAll<DataAsset>(records.folder))
                if (TypeInfo::Get(typeid(*record)).Name() == records.className)
                    rows.Items().push_back(RowOf(*record, *row.Record()));
        // Rows from records pass the same check as rows from a file.
        CheckIds(rows);
        return rows;
    } catch (const Error& error) {
        AddFault(name, error);
        // A missing file is an error in the log without the table mark; other failures are marked
        // warnings.
        if (error.Is(ErrorKind::FileNotFound))
            engine::LogError(error.Message());
        else
            TableLayerUtils::LogWarning(error.Message());
        return std::nullopt;
    }
}

void DataTableUtils::LogMissingId(const std::string& name) {
    TableLayerUtils::Log("无效的数据表ID查询！数据表类型：" + name);
}
// Comes on top of the message from TryReadRows: that one tells the cause, this one the id that was
// asked for.
void DataTableUtils::LogFailedTable(const std::string& name, std::string_view id) {
    TableLayerUtils::LogError("无法加载json数据" + name + " ID:" + std::string(id) + ",获取jsonData失败");
}
void DataTableUtils::LogMissingRow(const std::string& name, std::string_view id) {
    TableLayerUtils::LogWarning("无法找到数据表" + name + " ID:" + std::string(id) + ",获取jsonData失败");
}

}  // namespace game
