#pragma once

#include "core/prelude.h"
#include "core/vocabulary/game_mode.h"
#include "engine/base/format.h"
#include "engine/base/vector.h"
#include "engine/scene/world.h"

#include <memory>
#include <optional>

namespace game {
class DifficultyProfile;
}

// Small questions that several of the tools ask. None of them changes the game or minds a missing manager.
namespace game::console {

template <class T>
T* InScene(bool withInactive = false) {
    return World::Current().FindFirst<T>(withInactive);
}

std::optional<std::int32_t> TryParseInt(std::string_view text);
std::int32_t ParseInt(std::string_view text, std::int32_t fallback);
float ParseFloat(std::string_view text, float fallback);
// Blanks match everything.
bool MatchesSearch(std::string_view id, std::string_view name, std::string_view search);

// On the ground; the origin without a camera.
Vector3 GetMouseWorldPosition();

std::shared_ptr<const DifficultyProfile> ResolveDifficultyProfile();
std::int32_t ResolveCurrentDifficultyIndex();
EGameMode ResolveCurrentGameMode();
std::string BuildDifficultyOptionLabel(const DifficultyProfile* profile, std::int32_t tier);

std::string GetDummyEnemyDisplayId(const std::string& id);
// The 12 of "E_12_Armor"; only 1 to 89 count.
std::optional<std::int32_t> TryGetCommandEnemyOrder(std::string_view assetName);
// Of an enemy's tag; the id when there is no such record.
std::string NameOfTag(const std::string& id);
std::string GetInRunEventDisplayName(const std::string& eventId);
std::string GetInRunEventLifecycleText(std::int32_t lifecycle);
// The wave, counted from 1, before which the next event can begin.
std::int32_t NextEventCheckpointWave();

}  // namespace game::console
