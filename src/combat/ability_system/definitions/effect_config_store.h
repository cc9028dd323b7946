/*
 * Stores records of arbitrary types, one table for each type, and names each record by a small
 * handle of type ID, index and generation. Register a type first, then add its records, then seal.
 * Add on the store also ties the record to an asset ID, while Add on a table returns just the
 * handle. Effect logic reads through GetTable and Get.
 */
#pragma once

#include "combat/ability_system/values/handles.h"
#include "engine/base/error.h"
#include "engine/base/ordered_map.h"

#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <typeindex>
#include <unordered_map>
#include <vector>

namespace game {

// The record type's own name, without namespaces.
std::string ConfigTypeName(std::type_index type);

// Lets the store keep tables of different record types in one vector and seal them without knowing
// the types.
class IGameplayEffectConfigTable {
public:
    virtual ~IGameplayEffectConfigTable() = default;
    virtual std::type_index ConfigType() const = 0;
    virtual std::int32_t Count() const = 0;
    virtual void Seal() = 0;
};

// All configuration records of one type.
template <class T>
class GameplayEffectConfigTable final : public IGameplayEffectConfigTable {
public:
    explicit GameplayEffectConfigTable(std::int32_t typeId) : typeId_(typeId) {}

    std::type_index ConfigType() const override { return typeid(T); }
    std::int32_t Count() const override { return static_cast<std::int32_t>(values_.size()); }
    void Seal() override { sealed_ = true; }

    EffectConfigHandle Add(T value) {
        if (sealed_) engine::ThrowInvalidOperation(ConfigTypeName(ConfigType()) + " 配置表已封存。");
        values_.push_back(std::move(value));
        // The index is that of the record just added: with one record, Count() - 1 is 0. Records
        // are never removed or replaced, so the generation is 1 for all.
        return {typeId_, Count() - 1, 1};
    }
    // In place; stays where it is for the life of the table.
    const T& Get(EffectConfigHandle handle) const {
        // The type ID matters because indexes repeat between tables: a handle with type 2 and
        // index 0 must not read the first record of type 1. Negative indexes are refused before
        // the cast to an unsigned type.
        if (handle.index < 0 || handle.index >= Count() || handle.typeId != typeId_ || handle.generation != 1)
            engine::ThrowOutOfRange("handle", "EffectConfigHandle 与配置表不匹配。");
        return values_[static_cast<std::size_t>(handle.index)];
    }

private:
    // A deque, since push_back leaves references to its elements valid; a vector would move the
    // records when it grows.
    std::deque<T> values_;
    std::int32_t typeId_;
    bool sealed_ = false;
};

// Typed records that effect logic looks up while it runs: what exactly "poison III" does.
class GameplayEffectConfigStore {
public:
    template <class T>
    GameplayEffectConfigTable<T>& Register(std::int32_t /*expectedCount*/ = 0) {
        // ReserveType throws for a sealed store or a known type before a table is made.
        auto table = std::make_unique<GameplayEffectConfigTable<T>>(ReserveType(typeid(T)));
        // Taken before the pointer is moved away. The table itself stays in place, even when the
        // vector grows.
        auto& added = *table;
        tables_.push_back(std::move(table));
        return added;
    }
    template <class T>
    const GameplayEffectConfigTable<T>& GetTable() const {
        // The cast holds because the index was recorded for the same T with which the table was
        // built.
        return static_cast<const GameplayEffectConfigTable<T>&>(*tables_[FindTable(typeid(T))]);
    }
    template <class T>
    EffectConfigHandle Add(std::string_view assetId, T value) {
        // Checked before the table changes, so a refused asset ID leaves no record behind.
        ValidateNewRecord(assetId);
        auto& table = static_cast<GameplayEffectConfigTable<T>&>(*tables_[FindTable(typeid(T))]);
        const EffectConfigHandle handle = table.Add(std::move(value));
        RememberRecord(assetId, handle);
        return handle;
    }

    EffectConfigHandle Resolve(std::string_view assetId) const;
    const std::string& GetAssetId(EffectConfigHandle handle) const;
    void Seal();
    bool IsSealed() const { return sealed_; }

private:
    std::int32_t ReserveType(std::type_index type);
    std::size_t FindTable(std::type_index type) const;
    void ValidateNewRecord(std::string_view assetId) const;
    void RememberRecord(std::string_view assetId, EffectConfigHandle handle);

    engine::OrderedMap<std::string, EffectConfigHandle> handlesByAssetId_;
    std::unordered_map<EffectConfigHandle, std::string> assetIdsByHandle_;
    // The ID found here is one more than the table's index in tables_.
    std::unordered_map<std::type_index, std::int32_t> typeIds_;
    std::vector<std::unique_ptr<IGameplayEffectConfigTable>> tables_;
    bool sealed_ = false;
};

}  // namespace game
