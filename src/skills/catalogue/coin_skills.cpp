// Skills that pay coins, lower prices and find chests.

#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "engine/base/random.h"
#include "save/save_manager.h"
#include "skills/catalogue/skill_doge.h"
#include "skills/catalogue/skill_kit.h"
#include "skills/companions/doge_follower_controller.h"
#include "skills/skill_ui_manager.h"

namespace game {
namespace {

using namespace skill_kit;

// Without a coin manager nothing is paid, and the caller isn't told.
void PayAtPlayer(std::int32_t amount) {
    if (CoinManager* coins = CoinManager::TryGetExisting())
        coins->GetCoinWithAnimation(ECoinSpawnPos::Player, amount);
}

// Pays whenever its record's trigger comes.
class Skill_PiggyBank : public PassiveSkill {
public:
    using PassiveSkill::Execute;
    using PassiveSkill::PassiveSkill;
    // The check comes before resources are consumed, so a refused call costs nothing and pays
    // nothing.
    void Execute() override {
        if (!CheckCanExecute()) return;
        ConsumeResources();
        PayAtPlayer(ToInt32(Value(0)));
        PlayBounce();
    }
};
REGISTER_SKILL(Skill_PiggyBank);

// Behaves just like its base and differs only in the name it is registered under, so a change to
// the base's payment changes both skills.
class Skill_Lantern : public Skill_PiggyBank {
public:
    using Skill_PiggyBank::Skill_PiggyBank;
};
REGISTER_SKILL(Skill_Lantern);

// Pays where something was destroyed.
class Skill_Recoverer : public PassiveSkill {
public:
    using PassiveSkill::Execute;
    using PassiveSkill::PassiveSkill;
    // Hands the value back unchanged on every path, whether or not it paid.
    SkillValue Execute(const SkillValue& value) override {
        if (!CheckCanExecute()) return value;
        ConsumeResources();
        const auto* place = std::get_if<Ref<Transform>>(&value);
        // The value may hold something other than a transform, or an empty reference. In both
        // cases the coins come at the player instead.
        if (CoinManager* coins = CoinManager::TryGetExisting(); coins && place && *place)
            coins->GetCoinWithAnimation((*place)->Position(), ToInt32(Value(0)));
        else
            PayAtPlayer(ToInt32(Value(0)));
        PlayBounce();
        return value;
    }
};
REGISTER_SKILL(Skill_Recoverer);

// Pays a throw of a die, once for each level.
class Skill_BagofGold : public PassiveSkill {
public:
    using PassiveSkill::Execute;
    using PassiveSkill::PassiveSkill;
    void LevelUp() override {
        PassiveSkill::LevelUp();
        ++unpaidLevels;
    }
    // A loaded skill would otherwise still owe the one level that the field starts with, and would
    // pay it again.
    void MarkAsLoadedFromSave() override { unpaidLevels = 0; }
    void Execute() override {
        // The debt is tested first, so a call with nothing owed consumes no resources.
        if (unpaidLevels < 1 || !CheckCanExecute()) return;
        ConsumeResources();
        // The debt is cleared before paying, and resources are consumed once however many levels
        // are owed. Three unpaid levels give three separate throws, 3 to 18 coins in all.
        for (std::int32_t left = std::exchange(unpaidLevels, 0); left > 0; --left) {
            GameLog::LogInfo("[Skill_BagofGold] Execute, coinBonus: (1, 6)");
            PayAtPlayer(1 + static_cast<std::int32_t>(Random::Shared().Below(6)));
        }
    }

private:
    // Several levels may come with one card.
    std::int32_t unpaidLevels = 1;
};
REGISTER_SKILL(Skill_BagofGold);

// Lowers the prices of what the shop shows: when it is taken, when the shop is filled, and for a single slot
// that is filled again after a purchase.
class Skill_Coupon : public PassiveSkill {
public:
    using PassiveSkill::PassiveSkill;
    // Only the first call lowers prices; later ones, such as after a change of values, leave the
    // shop alone. The flag is spent even if Execute finds no shop.
    void UpdateValues() override {
        if (std::exchange(isNew, false)) Execute();
    }
    void Execute() override {
        const ShopController* shop = ShopController::TryGetExisting();
        if (!shop || !CheckCanExecute()) return;
        ConsumeResources();
        for (const Ref<ShopSlot>& slot : shop->Slots())
            if (slot) LowerPrice(*slot);
    }
    SkillValue Execute(const SkillValue& value) override {
        const auto* place = std::get_if<Ref<Transform>>(&value);
        // Anything that doesn't lead to a shop slot ends as null and is returned before resources
        // are consumed.
        ShopSlot* slot = place && *place ? (*place)->Object().TryGet<ShopSlot>() : nullptr;
        if (!slot || !CheckCanExecute()) return value;
        ConsumeResources();
        LowerPrice(*slot);
        return value;
    }

private:
    // Locked slots and slots without an item keep their price.
    void LowerPrice(ShopSlot& slot) const {
        ShopItem* item = slot.Locked() ? nullptr : slot.ShopItem();
        if (!item) return;
        // Works from the current cost, so repeated calls on one item add up: at a value of 0.5, a
        // cost of 20 becomes 10, then 5. The slot is updated afterwards because it shows the
        // item's new cost.
        item->SetCost(Count((1 - Value(0)) * static_cast<float>(item->Cost())));
        // What is on sale still shows what it cost before.
        slot.HasDiscount() ? slot.SetDiscount(slot.Cost(), item->Cost()) : slot.SetCoin(item->Cost());
    }

    bool isNew = true;
};
REGISTER_SKILL(Skill_Coupon);

}  // namespace

REGISTER_SKILL(Skill_Doge);

// Mixes seed and wave into a number from 0 to 1 without touching the shared random generator, so
// asking again for the same wave gives the same answer.
float Skill_Doge::GetDeterministicChestRoll(std::int32_t seed, std::int32_t waveNumber) {
    // The arithmetic is unsigned because it is meant to wrap around; signed overflow would be
    // undefined.
    std::uint32_t x = (static_cast<std::uint32_t>(seed) ^ 0x9E3779B9u) +
                      static_cast<std::uint32_t>(waveNumber) * 0x85EBCA6Bu;
    x = (x ^ (x >> 16)) * 0x7FEB352Du;
    x = (x ^ (x >> 15)) * 0x846CA68Bu;
    return static_cast<float>((x ^ (x >> 16)) / 4294967296.0);
}

void Skill_Doge::LogicUpdate() {
    PassiveSkill::LogicUpdate();
    // Runs on every update but spawns only while the reference is empty, so an update after
    // Cleanup would bring a new dog.
    if (!dogeFollower) dogeFollower = DogeFollowerController::Spawn(Helpers::MainPlayer());
}

void Skill_Doge::Execute() {
    const LevelManager* level = LevelManager::TryGetExisting();
    SkillUIManager* ui = SkillUIManager::TryGetExisting();
    if (!level || !ui || !CheckCanExecute()) return;
    ConsumeResources();
    const std::int32_t round = level->Round();
    // Waves count from 1: round 0 gives 1 and round 4 gives 5. A negative round, or one too large
    // to add to, falls back to 1.
    const std::int32_t waveNumber =
        round >= 0 && round < std::numeric_limits<std::int32_t>::max() ? round + 1 : 1;
    const std::int32_t seed = SaveManager::Instance()->EnsureSingleRunRandomSeed();
    const float extraChestRate = Value(0), roll = GetDeterministicChestRoll(seed, waveNumber);
    GameLog::LogFormat("[Skill_Doge] Execute, extraChestRate: {0}, seed: {1}, waveNumber: {2}, roll: {3}",
                       extraChestRate, seed, waveNumber, roll);
    // With a rate of 0.25, a roll of 0.24 brings a chest and 0.25 doesn't; a rate of 0 never does.
    // Resources are already consumed by then.
    if (roll >= extraChestRate) return;
    ui->SpawnSkillChest();
    PlayBounce();
}

void Skill_Doge::Cleanup() {
    // The member is emptied before the dog is destroyed, so a second Cleanup finds nothing to do.
    if (const Ref<DogeFollowerController> dog = std::exchange(dogeFollower, nullptr))
        World::Current().Destroy(dog->Object());
}

}  // namespace game
