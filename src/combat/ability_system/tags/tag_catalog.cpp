/*
 * Gives dot-separated names numeric ids in two phases: Register adds names together with their
 * ancestors, then Seal freezes the set and stores for each tag the ids from itself up to its root.
 * Hierarchy checks search that stored list and so need a sealed catalog, while names and ids can
 * be looked up before.
 */
#include "combat/ability_system/tags/tag_catalog.h"

#include "engine/base/error.h"
#include "engine/base/text.h"

#include <algorithm>

namespace game {

GameplayTagId GameplayTagCatalog::Register(std::string_view name) {
    if (sealed_) engine::ThrowInvalidOperation("GameplayTagCatalog 已封存，不能继续注册标签。");
    ValidateName(name);
    if (const GameplayTagId known = TryResolve(name); known.IsValid()) return known;
    // Parents go first: in an empty catalog, A.B.C yields A = 1, A.B = 2 and A.B.C = 3, and Seal
    // can resolve every ancestor.
    if (const auto dot = name.rfind('.'); dot != name.npos) Register(name.substr(0, dot));
    names_.emplace_back(name);
    // Counted after the append, so ids start at 1 and lie one above the index in names_.
    const GameplayTagId id(Count());
    idsByName_.TryAdd(names_.back(), id);
    return id;
}

void GameplayTagCatalog::ValidateName(std::string_view name) {
    if (engine::IsBlank(name) || name.starts_with('.') || name.ends_with('.') || name.find("..") != name.npos)
        engine::ThrowArgument("Gameplay Tag 必须是以点分隔的非空层级名称。", "name");
}

void GameplayTagCatalog::Seal() {
    if (sealed_) return;
    lineages_.reserve(names_.size());
    for (const std::string& name : names_) {
        std::vector<GameplayTagId>& lineage = lineages_.emplace_back();
        std::string_view rest = name;
        lineage.push_back(Resolve(rest));
        // Cuts at the last dot each time, so A.B.C lists itself, then A.B, then A.
        for (auto dot = rest.rfind('.'); dot != rest.npos; dot = rest.rfind('.')) {
            rest = rest.substr(0, dot);
            lineage.push_back(Resolve(rest));
        }
    }
    sealed_ = true;
}

GameplayTagId GameplayTagCatalog::Resolve(std::string_view name) const {
    const GameplayTagId id = TryResolve(name);
    if (!id.IsValid())
        throw engine::Error(engine::ErrorKind::KeyNotFound, "Gameplay Tag 未注册：" + std::string(name));
    return id;
}

GameplayTagId GameplayTagCatalog::TryResolve(std::string_view name) const {
    const GameplayTagId* id = idsByName_.Find(name);
    return id ? *id : GameplayTagId();
}

const std::string& GameplayTagCatalog::GetName(GameplayTagId id) const {
    ValidateId(id);
    return names_[static_cast<std::size_t>(id.value) - 1];
}

void GameplayTagCatalog::ValidateId(GameplayTagId id) const {
    if (id.value < 1 || id.value > Count()) engine::ThrowOutOfRange("id", "GameplayTagId 不属于当前目录。");
}

std::span<const GameplayTagId> GameplayTagCatalog::GetLineage(GameplayTagId id) const {
    if (!sealed_) engine::ThrowInvalidOperation("GameplayTagCatalog 必须先封存再创建运行时容器。");
    ValidateId(id);
    return lineages_[static_cast<std::size_t>(id.value) - 1];
}

bool GameplayTagCatalog::IsSameOrChild(GameplayTagId parent, GameplayTagId candidate) const {
    const auto lineage = GetLineage(candidate);
    // A tag matches itself, and parent A matches candidate A.B but not the reverse. An unknown
    // parent gives false, while an unknown candidate has already thrown in GetLineage.
    return std::find(lineage.begin(), lineage.end(), parent) != lineage.end();
}

}  // namespace game
