#include "combat/session/gameplay_runtime_composition_root.h"

namespace game {

// UNBUILT: everything in this file must do what its header says.

struct GameplayRuntimeCompositionRoot::Bullets {};
class GameplayRuntimeCompositionRoot::ManagerBindings {};
GameplayRuntimeCompositionRoot::GameplayRuntimeCompositionRoot() = default;
GameplayRuntimeCompositionRoot::~GameplayRuntimeCompositionRoot() = default;
GameplayAbilitySystemWorld* GameplayRuntimeCompositionRoot::GameplayWorld() const {
    return {};
}
game::GameplayEntityMap* GameplayRuntimeCompositionRoot::GameplayEntityMap() const {
    return {};
}
void GameplayRuntimeCompositionRoot::BindEntityForContentLoad(EntityWithData*) {}
bool GameplayRuntimeCompositionRoot::TryCaptureRuntimeRows(std::vector<CombatRuntimeRow>&) const {
    return {};
}
void GameplayRuntimeCompositionRoot::OnEnable() {}
void GameplayRuntimeCompositionRoot::OnUpdate() {}
void GameplayRuntimeCompositionRoot::OnDisable() {}

}  // namespace game
