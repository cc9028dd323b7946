#pragma once

#include "core/prelude.h"
#include "core/tables/table_data.h"
#include "engine/registry/records.h"

#include <optional>

namespace game {

template <class T>
concept TableRow = std::is_base_of_v<TableDataBase, T>;

// Rows of the tables under "DataTable/JsonData", by id. A table is named after its class of rows, is read at
// its first look-up, and stays.
//
// Rows that repeat what content records say have no file: a class with `kRecords` is filled from those
// records.
class DataTableUtils {
public:
    static constexpr std::string_view jsonDataResourcesLoadPath = "DataTable/JsonData";
    template <class T>
    using Table = OrderedMap<std::string, T>;

    // Null, and a message, for an id that isn't there.
    template <TableRow T>
    static const T* LoadDataTable(std::string_view id) {
        if (id.empty()) {
            LogMissingId(NameOf<T>());
            return nullptr;
        }
        const Table<T>* table = Cached<T>();
        if (!table) {
            LogFailedTable(NameOf<T>(), id);
            return nullptr;
        }
        const T* row = table->Find(id);
        if (!row) LogMissingRow(NameOf<T>(), id);
        return row;
    }

    // All rows in the order of the file, read anew. None, and a message, when the table is missing or
    // damaged.
    template <TableRow T>
    static std::optional<Table<T>> DeserializeJsonData() {
        const std::optional<JsonValue> rows = TryReadRows(NameOf<T>(), RecordsOf<T>(), ValueTypeOf<T>());
        if (!rows) return std::nullopt;
        Table<T> table;
        for (const JsonValue& json : rows->Items()) {
            T row;
            ReadRecord(row, json, ReadStyle::TableRows);
            std::string id = row.ID;
            table.TryAdd(std::move(id), std::move(row));
        }
        return table;
    }

private:
    template <class T>
    static const std::string& NameOf() {
        return ValueTypeOf<T>().Name();
    }
    template <class T>
    static constexpr RecordSource RecordsOf() {
        if constexpr (requires { T::kRecords; })
            return T::kRecords;
        else
            return {};
    }
    template <class T>
    static const Table<T>* Cached() {
        static std::optional<Table<T>> table;
        if (!table) table = DeserializeJsonData<T>();
        return table ? &*table : nullptr;
    }

    // An array of objects, each with an id of its own.
    static std::optional<JsonValue> TryReadRows(const std::string& name, RecordSource records,
                                                const ValueType& row);
    static void LogMissingId(const std::string& name);
    static void LogFailedTable(const std::string& name, std::string_view id);
    static void LogMissingRow(const std::string& name, std::string_view id);
};

// A table as it is written, for those who check it themselves. Throws when it is missing or no array.
JsonValue ReadTableText(std::string_view name);

}  // namespace game
