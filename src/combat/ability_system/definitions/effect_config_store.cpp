/*
 * Holds the parts of the store that do not depend on the record type: numbering types, finding
 * their tables, and linking asset IDs with handles in both directions. The templates in the header
 * call these around their own typed work. Registration and adding are possible until Seal; lookups
 * work before and after it.
 */
#include "combat/ability_system/definitions/effect_config_store.h"

#include "engine/base/text.h"

#include <cxxabi.h>

#include <cstdlib>

namespace game {

std::string ConfigTypeName(std::type_index type) {
    int status = 0;
    // The returned buffer comes from malloc, so it is copied into the string and then freed. On
    // failure it is null, which free accepts, and the raw name is used.
    char* demangled = abi::__cxa_demangle(type.name(), nullptr, nullptr, &status);
    std::string name = status == 0 ? demangled : type.name();
    std::free(demangled);
    const auto scope = name.rfind("::");
    // For "game::Poison" the last "::" is at 4, so the name starts at 6: "Poison".
    return scope == name.npos ? name : name.substr(scope + 2);
}

std::int32_t GameplayEffectConfigStore::ReserveType(std::type_index type) {
    if (sealed_) engine::ThrowInvalidOperation("GameplayEffectConfigStore 已封存。");
    // IDs start at 1 and follow the order of tables_: the first type gets 1 and its table index 0.
    // The caller must append the table before the next type is reserved.
    const auto typeId = static_cast<std::int32_t>(tables_.size()) + 1;
    // A known type keeps its old entry, since emplace does not overwrite.
    if (!typeIds_.emplace(type, typeId).second)
        engine::ThrowInvalidOperation("效果配置类型已注册：" + ConfigTypeName(type));
    return typeId;
}

std::size_t GameplayEffectConfigStore::FindTable(std::type_index type) const {
    const auto found = typeIds_.find(type);
    if (found == typeIds_.end())
        throw engine::Error(engine::ErrorKind::KeyNotFound, "效果配置类型未注册：" + ConfigTypeName(type));
    return static_cast<std::size_t>(found->second) - 1;
}

void GameplayEffectConfigStore::ValidateNewRecord(std::string_view assetId) const {
    if (sealed_) engine::ThrowInvalidOperation("效果配置目录已封存。");
    if (engine::IsBlank(assetId) || handlesByAssetId_.Contains(assetId))
        engine::ThrowArgument("效果配置稳定 ID 为空或重复。", "assetId");
}

void GameplayEffectConfigStore::RememberRecord(std::string_view assetId, EffectConfigHandle handle) {
    // The result is not looked at: ValidateNewRecord has already refused duplicates.
    handlesByAssetId_.TryAdd(std::string(assetId), handle);
    assetIdsByHandle_.emplace(handle, assetId);
}

EffectConfigHandle GameplayEffectConfigStore::Resolve(std::string_view assetId) const {
    if (const EffectConfigHandle* handle = handlesByAssetId_.Find(assetId)) return *handle;
    throw engine::Error(engine::ErrorKind::KeyNotFound, "效果配置稳定 ID 未注册：" + std::string(assetId));
}

const std::string& GameplayEffectConfigStore::GetAssetId(EffectConfigHandle handle) const {
    const auto found = assetIdsByHandle_.find(handle);
    // Reached by records added directly to a table, which have a handle but no asset ID.
    if (found == assetIdsByHandle_.end())
        throw engine::Error(engine::ErrorKind::NotSupported, "效果配置没有稳定 ID，不能持久化该运行句柄。");
    return found->second;
}

void GameplayEffectConfigStore::Seal() {
    if (sealed_) return;
    // Tables need their own seal, because Register hands out references through which records can
    // be added without the store.
    for (const auto& table : tables_) table->Seal();
    sealed_ = true;
}

}  // namespace game
