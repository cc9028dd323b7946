#include "field/entities/coin_storage_tower.h"

#include "economy/coin_manager.h"
#include "engine/registry/register.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"

namespace game {

REGISTER_TYPE(CoinStorageTower)
    .Base<TowerBase>()
    .Field("coinEachRoundSpawn", &CoinStorageTower::coinEachRoundSpawn);

// This runs on every enabling, so a tower that was switched off for a while pays again.
void CoinStorageTower::RegistEvents() {
    TowerBase::RegistEvents();
    roundSwitch_ = LevelManager::OnSwitchRound.Subscribe(this, &CoinStorageTower::PayCoins);
}

void CoinStorageTower::PayCoins(std::int32_t round, std::int32_t /*maxRound*/) {
    if (IsMortgaged()) return;
    // A continued run announces its round again, and more than once. It has paid for that round, unless it
    // was saved on the very threshold of the shop, where the round's own coins are still due too.
    if (const SaveManager* saves = SaveManager::TryGetExisting(); saves && saves->IsReloadingScene()) {
        const LevelManager& level = *LevelManager::Instance();
        if (level.State() != LevelState::Shop || level.ShopRewardSettledRound() == round) return;
    }
    if (auto* coins = CoinManager::Instance())
        coins->GetCoinWithAnimation(Transform().Position(), coinEachRoundSpawn);
}

}  // namespace game
