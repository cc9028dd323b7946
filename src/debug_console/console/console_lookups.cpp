#include "debug_console/console/console_lookups.h"

#include "camp/rescue/in_run_event_catalog.h"
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/enemy_tag.h"
#include "engine/base/parse.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/input/input.h"
#include "engine/render/camera.h"
#include "run/difficulty/difficulty_profile.h"
#include "run/loop/level_manager.h"
#include "run/modes/difficulty_manager.h"
#include "run/modes/game_mode_manager.h"

namespace game::console {

std::optional<std::int32_t> TryParseInt(std::string_view text) {
    std::int32_t value = 0;
    return TryParseInt32(text, value) ? std::optional(value) : std::nullopt;
}

std::int32_t ParseInt(std::string_view text, std::int32_t fallback) {
    return TryParseInt(text).value_or(fallback);
}

float ParseFloat(std::string_view text, float fallback) {
    float value = 0;
    return TryParseFloat(text, value) && !std::isnan(value) ? value : fallback;
}

bool MatchesSearch(std::string_view id, std::string_view name, std::string_view search) {
    search = Trim(search);
    return search.empty() || ContainsIgnoringCase(id, search) || ContainsIgnoringCase(name, search);
}

Vector3 GetMouseWorldPosition() {
    const Camera* camera = World::Current().Module<Cameras>().Main();
    if (!camera) return {};
    const Vector2 pointer = Input::Shared().Pointer();
    const Vector3 place = camera->ScreenToWorld({pointer.x, pointer.y, camera->nearPlane + 1});
    return {place.x, place.y, 0};
}

std::shared_ptr<const DifficultyProfile> ResolveDifficultyProfile() {
    // The run's manager holds this same one.
    return DifficultyProfile::LoadRuntimeProfile();
}

std::int32_t ResolveCurrentDifficultyIndex() {
    if (const auto* manager = DifficultyManager::TryGetExisting())
        return std::max(0, manager->CurrentSnapshot()->SelectedLinearTierIndex);
    const auto* board = GameBlackBoard::TryGetExisting();
    return board ? std::max(0, board->GetDifficultySelectionState().SelectedLinearTierIndex) : 0;
}

EGameMode ResolveCurrentGameMode() {
    if (const auto* manager = GameModeManager::TryGetExisting()) return manager->CurrentMode();
    const auto* board = GameBlackBoard::TryGetExisting();
    return board ? board->GetGameMode() : EGameMode::Standard;
}

std::string BuildDifficultyOptionLabel(const DifficultyProfile* profile, std::int32_t tier) {
    if (tier < 1) return "难度0 - 默认难度，无任何变化";
    std::vector<const DifficultyModifierDefinition*> added;
    if (profile) added = profile->GetTierDeltaModifierDefinitions(tier);
    if (added.empty()) return Format("难度{0} - 难度规则待接入", tier);
    return Format(added.size() == 1 ? "难度{0} - {1}" : "难度{0} - {1} 等{2}项变化", tier, added[0]->Name,
                  added.size());
}

std::string GetDummyEnemyDisplayId(const std::string& id) {
    const std::vector<std::string> parts = Split(id, "-");
    if (parts.size() < 3 || !EqualsIgnoringCase(parts.back(), parts[parts.size() - 2])) return id;
    return id.substr(0, id.rfind('-'));
}

std::optional<std::int32_t> TryGetCommandEnemyOrder(std::string_view assetName) {
    constexpr std::int32_t kLastOrdinaryEnemy = 89;
    const std::size_t end = assetName.find('_', 2);
    std::int32_t order = 0;
    if (!assetName.starts_with("E_") || end == std::string_view::npos ||
        !TryParseDigits(assetName.substr(2, end - 2), order) || order < 1 || order > kLastOrdinaryEnemy)
        return {};
    return order;
}

std::string NameOfTag(const std::string& id) {
    for (const auto& tag : LoadAll<EnemyTagSO>("SO/Enemys/EnemyTags"))
        if (tag->ID == id) return tag->Name;
    return id;
}

std::string GetInRunEventDisplayName(const std::string& eventId) {
    const InRunEventDefinition* event = InRunEventCatalog::Get(eventId);
    return event ? event->NpcName() + " - " + eventId : eventId;
}

std::string GetInRunEventLifecycleText(std::int32_t lifecycle) {
    constexpr const char* kTexts[] = {"已排期", "待接受", "保护中", "已完成", "已失败", "已拒绝"};
    return lifecycle >= 0 && lifecycle < std::ssize(kTexts) ? kTexts[lifecycle] : ToText(lifecycle);
}

std::int32_t NextEventCheckpointWave() {
    const auto* level = LevelManager::TryGetExisting();
    return level ? level->Round() + 2 : 1;
}

}  // namespace game::console
