/*
 * Registers the princess's entity type and her data asset, and answers each of the three content
 * calls with the same exception, so a caller can't mistake a null or a skipped load for success.
 */
#include "player/player_base.h"

#include "engine/registry/register.h"
#include "engine/render/sprite.h"

namespace game {

REGISTER_TYPE(PlayerBase).Base<EntityWithData>();
REGISTER_TYPE(PlayerDataSO)
    .Base<EntityDataSO>()
    .Field("Sprite", &PlayerDataSO::Sprite)
    .Field("PlayerPrefab", &PlayerDataSO::PlayerPrefab)
    .Field("WeaponPrefab", &PlayerDataSO::WeaponPrefab);

namespace {

// Never returns, which is why GetEntityData needs no return value.
[[noreturn]] void ThrowNoContent() {
    throw Error(ErrorKind::NotSupported, "The player has no content record.");
}

}  // namespace

EntityDataSO* PlayerBase::GetEntityData() const {
    ThrowNoContent();
}

// onLoaded is never called.
void PlayerBase::LoadData(EntityDataSO* /*data*/, const LoadCallback& /*onLoaded*/) {
    ThrowNoContent();
}

void PlayerBase::LoadDataByID(const std::string& /*id*/, const LoadCallback& /*onLoaded*/) {
    ThrowNoContent();
}

}  // namespace game
