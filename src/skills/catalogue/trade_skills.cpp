// Skills that trade: coins for health or for luck, sales for gifts, savings for interest.

#include "combat/unit_state/state/unit_state.h"
#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_goods.h"
#include "economy/shop_item_pool.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_place_holder.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "meta/achievement_events.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "save/save_manager.h"
#include "skills/catalogue/skill_kit.h"
#include "skills/mechanical_seed_runtime.h"

namespace game::skill_kit {
namespace {

// Selling something dear brings a common item.
class Skill_GiftVoucher : public StandingSkill {
public:
    explicit Skill_GiftVoucher(SkillDataSO& data) : StandingSkill(data) {
        // The handler captures this, so Cleanup has to disconnect it before the skill goes away.
        sales = AchievementEvents::OnItemSold.Subscribe([this](GridUnit* unit, std::int32_t, std::int32_t) {
            const ISalable* sold = unit ? unit->TryGet<ISalable>() : nullptr;
            const auto sellThreshold = static_cast<float>(Count(Value(0, 20)));
            // The threshold itself counts: at 20, a sale worth 20 earns a gift and one worth 19
            // does not. Units that the shop still regards as new earn none.
            if (sold && !ShopGoods::IsNew(unit) && sold->Reward() >= sellThreshold) Give();
        });
    }
    void Cleanup() override { sales.Disconnect(); }

private:
    // Gives up quietly if the storage, the item pool, a matching id or the stored item is lacking;
    // the bounce plays only when a gift was really stored.
    void Give() const {
        StorageBoxController* storage = StorageBoxController::TryGetExisting();
        auto* pool = World::Current().FindFirst<ShopItemPool>();
        const std::string id = pool ? pool->GetRandomSellableItemIDByExactRarity(EItemRarity::Rank1) : "";
        StorageBoxItem* gift = storage && !id.empty() ? storage->StoreNew(id) : nullptr;
        if (!gift) return;
        // The item must already be in storage here, since its grid unit comes from the object that
        // StoreNew returned.
        storage->SetStorageBoxOnSpawnPoint(gift->GridUnit());
        gift->ApplyPopForce();
        PlayBounce();
    }

    Subscription sales;
};
REGISTER_SKILL(Skill_GiftVoucher);

// Makes one attempt to give something whenever a wave ends, and flashes only if it succeeded.
// Derived classes supply the attempt. It is called from the trigger and not from this constructor,
// where the derived override would not yet be in force.
class WaveEndSkill : public StandingSkill {
public:
    explicit WaveEndSkill(SkillDataSO& data) : StandingSkill(data) {
        listeners.OnTrigger(ESkillTriggerType::OnWaveEnd, [this] {
            if (TryGive()) PlayFlash();
        });
    }
    void Cleanup() override { listeners.Clear(); }

private:
    // Returns whether something was really given; a false keeps the flash from playing.
    virtual bool TryGive() = 0;

    SkillListeners listeners;
};

// Coins bear interest.
class Skill_GoldenMycelium : public WaveEndSkill {
public:
    using WaveEndSkill::WaveEndSkill;

private:
    static constexpr std::int32_t kCoinsPerStep = 5, kMostInterest = 5;

    bool TryGive() override {
        CoinManager* coins = CoinManager::TryGetExisting();
        const std::int32_t coinRewardPerStep = Count(Value(0));
        // The integer division drops an incomplete step: 23 coins make 4 steps, so at 1 coin per
        // step the interest is 4. Without a coin manager it is 0, which also keeps the null
        // pointer from being used below.
        const std::int32_t interest = coins ? coinRewardPerStep * (coins->Coin() / kCoinsPerStep) : 0;
        if (interest > 0)
            coins->GetCoinWithAnimation(ECoinSpawnPos::Player, std::min(interest, kMostInterest));
        return interest > 0;
    }
};
REGISTER_SKILL(Skill_GoldenMycelium);

// A wave may leave a seed that grows into a gene.
class Skill_MechanicalSeed : public WaveEndSkill {
public:
    explicit Skill_MechanicalSeed(SkillDataSO& data) : WaveEndSkill(data) {
        // Makes sure that the runtime exists before the first wave end asks it for a seed.
        MechanicalSeedRuntime::EnsureInstance();
    }

private:
    bool TryGive() override {
        // The order matters: a run being restored stops before any lot is drawn, and the seed is
        // granted only after a won roll. A grant that fails returns false, so there is no flash.
        return !SaveManager::IsRunBeingRestored() && Rolls(Value(0, 0.25f)) &&
               MechanicalSeedRuntime::GrantMechanicalSeedToStorage(false);
    }
};
REGISTER_SKILL(Skill_MechanicalSeed);

// Every offer is discounted, and a reroll has a fixed price.
class Skill_GreedCodex : public StandingSkill {
public:
    explicit Skill_GreedCodex(SkillDataSO& data) : StandingSkill(data) {
        // SetRules does nothing while there is no shop controller, so the rules are applied again
        // when the level enters the shop state.
        listeners.OnLevelState([this](LevelState state) {
            if (state == LevelState::Shop) UpdateValues();
        });
    }
    // Without a configured price the fallback is -1, the same value that Cleanup sets, so the
    // reroll price stays as usual while the discounts still apply.
    void UpdateValues() override { SetRules(RoundToInt(Value(0, kUsualCost)), true); }
    void Cleanup() override {
        listeners.Clear();
        // Both rules are held by the shop and would outlast the skill if they were not put back
        // here.
        SetRules(kUsualCost, false);
    }

private:
    static constexpr std::int32_t kUsualCost = -1;

    static void SetRules(std::int32_t refreshCost, bool discountsAll) {
        ShopController* shop = ShopController::TryGetExisting();
        if (!shop) return;
        shop->SetRefreshCostOverride(refreshCost);
        shop->SetForceAllDiscounts(discountsAll);
    }

    SkillListeners listeners;
};
REGISTER_SKILL(Skill_GreedCodex);

// What the princess touches drops to 1 health, and pays by its rarity.
class Skill_GreedyHand : public CountedSkill {
public:
    using CountedSkill::CountedSkill;
    using CountedSkill::Execute;
    void UpdateValues() override { SetUsesPerWave(static_cast<float>(Count(Value(0, 1), 1))); }
    void Execute() override {
        if (!CheckCanExecute()) return;
        std::int32_t earned = 0, drained = 0;
        for (const Ref<FieldItem>& item : TouchedItems()) {
            // An item at 1 health has nothing left to lose, so it pays nothing and touching it
            // again earns no more. This also keeps the loss in Drain at 1 or above.
            if (!Helpers::IsOnField(item.Get()) || item->Hp() < 2) continue;
            earned += Drain(*item);
            ++drained;
        }
        // If nothing was drained, no coins are paid and the base Execute is not reached.
        if (drained == 0) return;
        if (CoinManager* coins = CoinManager::TryGetExisting())
            coins->GetCoinWithAnimation(ECoinSpawnPos::Player, earned);
        CountedSkill::Execute();
        // The bond receives the number of items drained, not the coins earned.
        BondEffects::OnGreedyHandApplied(drained);
    }

private:
    // Rarities count from 0.
    static std::int32_t GetCoinByRarity(EItemRarity rarity) {
        // Rarity 0 pays 1 coin and rarity 3 pays 4; from rarity 4 upwards the pay stays at 5.
        return std::min(static_cast<std::int32_t>(rarity) + 1, 5);
    }
    static std::int32_t Drain(FieldItem& item) {
        // Taken before the health is set, as it would come out as 0 afterwards. An item with 30
        // health loses 29.
        const auto loss = static_cast<float>(item.Hp() - 1);
        item.SetHp(1);
        FloatingTextManager* texts = FloatingTextManager::TryGetExisting();
        if (auto* tower = dynamic_cast<TowerBase*>(&item)) {
            if (texts) texts->ShowTowerHurtText(tower, loss);
            return GetCoinByRarity(tower->Rarity());
        }
        if (texts) texts->ShowGeneHurtText(item.Transform().Position(), loss);
        // The unchecked cast relies on every field item that is no tower being a gene; another
        // kind of item would need its own branch above. A gene without a record pays 1.
        const GeneDataSO* record = static_cast<GeneBase&>(item).Data();
        return record ? GetCoinByRarity(static_cast<EItemRarity>(record->RankLevel)) : 1;
    }
};
REGISTER_SKILL(Skill_GreedyHand);

// For coins, a weapon that the princess touches gets new numbers by lot, for good.
class Skill_GoldIngot : public ActiveSkill {
public:
    using ActiveSkill::ActiveSkill;
    using ActiveSkill::Execute;
    bool IsTooDear() const override {
        const CoinManager* coins = CoinManager::TryGetExisting();
        // A missing coin manager counts as too dear, in line with Execute, which also refuses
        // without one.
        return !coins || !coins->CanPay(CoinCost());
    }
    void Execute() override {
        CoinManager* coins = CoinManager::TryGetExisting();
        // Read once, so that the check and the payment below use the same amount.
        const std::int32_t coinCost = CoinCost();
        if (!CheckCanExecute() || !coins || !coins->CollectFor(coinCost)) return;
        for (const Ref<FieldItem>& item : TouchedItems()) {
            auto* tower = dynamic_cast<TowerBase*>(item.Get());
            // RandomizeBaseStats comes last because it changes the tower; the tests before it must
            // have passed by then. If its draws all match the present numbers it returns false,
            // and the next touched item is tried.
            if (!GuardTowerRules::IsLinkableWeaponTower(tower) || !tower->UnitState() ||
                !RandomizeBaseStats(*tower))
                continue;
            coins->ConsumeCoin(coinCost);
            ActiveSkill::Execute();
            // Returning from inside the loop limits a cast to one weapon, the first whose numbers
            // changed.
            return BondEffects::OnGoldIngotApplied(tower);
        }
    }

private:
    std::int32_t CoinCost() const { return Count(Value(0, 5)); }
    static float RandomIntegerValue(float least, float most) {
        return static_cast<float>(Random::Shared().RangeInclusive(RoundToInt(least), RoundToInt(most)));
    }
    // Rounds to one decimal: a draw of 2.34 becomes 23.4, then 23, then 2.3.
    static float RandomTenthValue(float least, float most) {
        return static_cast<float>(RoundToInt(Random::Shared().Range(least, most) * 10)) / 10;
    }

    // One number to redraw: the property, its limits, and the function that decides whether the
    // result is whole or in tenths.
    struct Range {
        EUnitProperty property;
        float least, most;
        float (*draw)(float least, float most);
    };
    static constexpr float MinAtk = 10, MaxAtk = 150, MinAttackSpeed = 1, MaxAttackSpeed = 4;
    static constexpr float MinAttackRange = 3, MaxAttackRange = 8, MinCritRate = 0, MaxCritRate = 100;
    static constexpr Range kRanges[] = {
        {EUnitProperty::Atk, MinAtk, MaxAtk, &RandomIntegerValue},
        {EUnitProperty::AttackSpeed, MinAttackSpeed, MaxAttackSpeed, &RandomTenthValue},
        {EUnitProperty::AttackRange, MinAttackRange, MaxAttackRange, &RandomTenthValue},
        {EUnitProperty::CriHitRate, MinCritRate, MaxCritRate, &RandomIntegerValue}};

    bool RandomizeBaseStats(TowerBase& tower) const {
        bool hasChanged = false;
        for (const Range& range : kRanges) {
            // The difference between the drawn number and the present base value, so it may be
            // negative and make the weapon worse.
            const float change = range.draw(range.least, range.most) -
                                 tower.ReadAttributeInput(range.property, EPropertyBonusType::BaseValue);
            // A draw that matches the present number is not stored and does not count as a change.
            if (ApproximatelyZero(change)) continue;
            const std::string name(EnumName(range.property)), rule = "Growth.GoldIngot." + name;
            const float before = tower.UnitState()->SumPersistentAttributeSources(
                rule, name, range.property, EPropertyBonusType::BaseValue);
            // The stored source is a running sum of differences. With a base of 20, a draw of 50
            // stores 30; a later draw of 35 is a change of -15 and stores 15, giving 35. Storing
            // the change alone would lose the earlier part.
            tower.UnitState()->SetRunPersistentAttributeSource(
                rule, name, SkillData()->ID, SkillData()->ID, "1", range.property,
                EPropertyBonusType::BaseValue, before + change);
            Helpers::ShowFlatStat(&tower.Object(), range.property, change);
            hasChanged = true;
        }
        // Done once after all the properties, so that the attack solver sees the finished set of
        // numbers.
        if (hasChanged) tower.RefreshAttackSolverRuntimeState();
        return hasChanged;
    }
};
REGISTER_SKILL(Skill_GoldIngot);

// Each valuable item on the field adds to the attack of the weapons.
class Skill_GoldenDenture : public BoardBonusSkill, public IRuntimeUnitRestoredHandler {
public:
    explicit Skill_GoldenDenture(SkillDataSO& data)
        : BoardBonusSkill(data,
                          {"Skill.GoldenDenture.Attack", EUnitProperty::Atk, EPropertyBonusType::Percent}) {
        // Takes any arguments, so one handler fits events with different signatures. It raises a
        // flag and leaves the counting to Execute.
        const auto flag = [this](auto&&...) { refreshPending = true; };
        listeners.OnTrigger(ESkillTriggerType::OnLinkChanged, flag);
        // Also where the drop is refused: what is dragged holds no tile.
        listeners += GridUnitPlaceHolder::OnPlaceGridUnit.Subscribe(flag);
        listeners += StorageBoxController::OnUnitStored.Subscribe(flag);
        // An item's reward decides whether it counts as valuable, so a change of reward can alter
        // the bonus without anything being moved.
        listeners += TowerBase::OnRewardChanged.Subscribe(flag);
        listeners += GeneBase::OnRewardChanged.Subscribe(flag);
    }
    void OnRuntimeUnitRestored(EntityWithData* unit) override {
        // The unit's id is remembered until the next Execute, so that its restored bonus is not
        // announced as if it were newly gained.
        suppressFeedbackOnce.Add(unit->InstanceId());
        refreshPending = true;
    }
    using BoardBonusSkill::Execute;
    void Execute() override {
        bonusPerItemPercent = Value(1, 0.03f) * 100;
        const float worth = Value(0, 20);
        // The reward is compared first, which spares the scan over the tiles for items that are
        // not worth enough. An item worth exactly the threshold counts.
        valuableCount = static_cast<std::int32_t>(std::ranges::count_if(
            Helpers::FieldItems(),
            [&](const Ref<FieldItem>& item) { return item->Reward() >= worth && HoldsTile(*item); }));
        const AttributeDependencyInput inputs[] = {
            {{}, InternedText("Skill.GoldenDenture.ValuableCount"), 0, valuableCount},
            {{}, InternedText("Skill.GoldenDenture.PercentPerItem"), 0, bonusPerItemPercent}};
        // Must come after the two fields are set, since BonusFor works from them, and before the
        // set of hushed ids is cleared, since ShowChange consults it.
        Refresh(inputs);
        suppressFeedbackOnce.clear();
    }

private:
    // One that is being dragged is still listed, but holds none.
    static bool HoldsTile(const FieldItem& item) {
        const GridMapManager* map = GridMapManager::TryGetExisting();
        // Without a map no item holds a tile, so the count and with it the bonus become 0.
        return map && std::ranges::any_of(map->gridTiles, [&](const Ref<GridTile>& tile) {
                   return tile && tile->gridUnit == item.gridUnit;
               });
    }
    float BonusFor(TowerBase& tower) override {
        // With 4 valuable items at 3 percent each, a weapon gets 12 percent. A tower that may not
        // be buffed gets 0.
        return Helpers::CanBuffWeapon(&tower) ? bonusPerItemPercent * static_cast<float>(valuableCount) : 0;
    }
    void ShowChange(TowerBase& tower, float change) override {
        // Hushes the text alone; the bonus itself does not depend on this set.
        if (!suppressFeedbackOnce.Contains(tower.InstanceId()))
            Helpers::ShowPercentStat(&tower, EUnitProperty::Atk, change);
    }

    float bonusPerItemPercent = 0;
    std::int32_t valuableCount = 0;
    OrderedSet<std::int32_t> suppressFeedbackOnce;
};
REGISTER_SKILL(Skill_GoldenDenture);

}  // namespace
}  // namespace game::skill_kit
