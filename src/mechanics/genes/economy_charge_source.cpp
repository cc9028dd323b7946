/*
 * Runs the effects of economy genes: a clock counts seconds towards a charge, a source acts for
 * the gene itself, and a link carries the effect to one unit. The service enters a source or link
 * in its maps and then calls Apply, which subscribes and writes first values. Tick moves the
 * clocks during combat, and Dispose takes back subscriptions, coins and attribute contributions.
 * Effects can run listeners that remove the gene or the record itself, so state is tested again
 * after them. A source reports its finished charges through ChargeCompletions, which resonators
 * hear.
 */
#include "mechanics/genes/economy_charge_source.h"

#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/coin_manager.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/numbers.h"
#include "engine/base/scope_exit.h"
#include "engine/scene/world.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stat_limits.h"
#include "field/maps/special_terrain_tiles.h"
#include "mechanics/genes/gene_runtime_utility.h"
#include "mechanics/genes/money_tree_walker.h"
#include "mechanics/genes/safe_runtime.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/weight/fixed_weight_service.h"
#include "mechanics/weight/weight_manager.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"
#include "skills/skill_event_manager.h"

namespace game {

namespace {

using enum EconomyGeneKind;

// Acceleration and filling stop a ChargeClock this far before the end of a charge, so the charge
// is completed by a Tick and never inside their call.
constexpr float kShortestCharge = TowerStatLimits::MinChargeDuration;
constexpr float kSecondsBetweenSafes = 0.3f;

// A copy, in the order of the links: a charge may change them.
std::vector<Ref<FieldItem>> LinkedItems(const FieldItem& owner) {
    std::vector<Ref<FieldItem>> items;
    for (const Ref<ILinkable>& link : owner.links) {
        const SceneObject* object = link ? link->GetSceneObject() : nullptr;
        FieldItem* item = object ? object->TryGet<FieldItem>() : nullptr;
        if (item && item != &owner) items.emplace_back(item);
    }
    return items;
}

bool ReachesNeighbour(const FieldItem* item, const FieldItem* other) {
    // A link alone isn't enough: both must also be neighbors on the grid, and the other one alive
    // and not cut off from genes.
    return item && other && !other->IsDead() &&
           GridAdjacencyRules::AreNeighbors(&item->Object(), &other->Object()) &&
           !LinkEffectReach::IsCutOffFromGenes(&other->Object());
}

void ChargeAttack(TowerBase* tower, const EconomyChargeConfiguration& charger, std::int32_t copies,
                  UnitId origin, std::string_view contentId) {
    GeneRuntimeUtility::AddPermanentAttack(tower, charger.attackGrowth * static_cast<float>(copies),
                                           "Growth.Charger", origin, contentId, "1", "Attack");
}

void ChargeArmor(FieldItem& item, const EconomyChargeConfiguration& shield, std::int32_t copies) {
    // Made a whole number before the copies multiply it, and a negative setting counts as 0.
    item.AddArmor(MultiplySaturating(std::max(0, ToInt32(shield.armorPerCharge)), copies));
}

// A listener that keeps its record alive while it runs, since what it does may remove the gene.
template <class Record, class Call>
auto Holding(Record* record, Call call) {
    // The listener captures a plain pointer, because a shared one would make the record own itself
    // through its subscriptions. shared_from_this needs an existing shared owner, so Apply can't
    // run from a constructor.
    return [record, call](const auto&... arguments) {
        const auto held = record->shared_from_this();
        call(arguments...);
    };
}

template <class Listener>
void SubscribeToCombatStartAndEnd(SubscriptionBag& subscriptions, const Listener& listener) {
    LevelManager* level = LevelManager::TryGetExisting();
    if (!level) return;
    subscriptions += level->OnCombatStart.Subscribe(listener);
    subscriptions += level->OnCombatEnd.Subscribe(listener);
}

}  // namespace

// ---- the clock

ChargeClock::ChargeClock(float seconds) : duration_(TowerStatLimits::ClampChargeDuration(seconds)) {}

// Takes off one duration and keeps the surplus: with a duration of 2 and 5 seconds elapsed it
// returns true twice and leaves 1. The new charge may again take the full share from neighbors.
bool ChargeClock::TakeCharge() {
    if (elapsed_ < duration_) return false;
    elapsed_ -= duration_;
    received_ = 0;
    return true;
}

// Grants the smallest of the request, the time left before the shortest rest, and what remains of
// the neighbors' share. Supposing a share of 0.5 and a shortest charge of 0.1: duration 10,
// elapsed 2 and received 3 leave 7.9 and 2, so a request for 4 gets 2. A negative result counts as
// 0.
void ChargeClock::Accelerate(float seconds) {
    const float left = std::max(0.0f, duration_ - kShortestCharge - elapsed_);
    const float most = TowerStatLimits::MostChargeFromNeighbors * duration_ - received_;
    const float taken = std::max(0.0f, std::min({seconds, left, most}));
    elapsed_ += taken;
    received_ += taken;
}

// Never moves the clock back, and doesn't use up the neighbors' share.
void ChargeClock::Fill() {
    elapsed_ = std::max(elapsed_, duration_ - kShortestCharge);
}

// ---- the source

EconomyChargeSource::EconomyChargeSource(GeneBase& gene, const EconomyChargeConfiguration& configuration,
                                         EconomyChargeService& service, FixedWeightService& fixedWeights)
    : gene_(&gene),
      objectId_(gene.Object().InstanceId()),
      id_(gene.ContentId()),
      kind_(configuration.kind),
      configuration_(configuration),
      service_(service),
      fixedWeights_(fixedWeights),
      clock_(configuration.chargeDuration),
      coinKey_(VirtualCoinManager::CreateSourceKey()) {}

EconomyChargeSource::~EconomyChargeSource() = default;

bool EconomyChargeSource::IsAvailable(const GeneBase* gene) {
    return gene && !gene->IsDead() && !gene->IsMortgaged() && !gene->IsTemporarilyDisabled();
}

// Tells by kind whether the clock is used at all; it stays true outside combat.
bool EconomyChargeSource::IsCharging() const {
    return kind_ == AccelHourglass || kind_ == Charger || kind_ == EnergyShield;
}

// Read anew on each call, so a source follows changes of the multiplier, while a link keeps the
// number it was built with. Without a gene, 1 leaves products as they are.
std::int32_t EconomyChargeSource::EffectCopies() const {
    return gene_ ? SnowAmplifierTiles::GetMultiplier(&gene_->Object()) : 1;
}

void EconomyChargeSource::Apply() {
    SubscribeToCombatStartAndEnd(subscriptions_, Holding(this, [this] { ResetCombat(); }));
    subscriptions_ += LevelManager::OnSwitchLevelState.Subscribe(
        [this](LevelState state) { StateChanged(state == LevelState::Shop); });
    switch (kind_) {
        case Safe: safe_ = std::make_unique<SafeRuntime>(*gene_, configuration_); break;
        case MoneyTree:
            moneyTree_ = std::make_unique<MoneyTreeWalker>(*gene_, configuration_.walkerPeriod,
                                                           configuration_.coinDropChance);
            break;
        case GoldenWeight:
            if (configuration_.fixedWeight > 0)
                fixedWeights_.Register(&gene_->Object(), configuration_.fixedWeight);
            // Registering the weight can run code that disposes this source, and a subscription
            // made after that would not be cleared.
            if (disposed_) return;
            // What makes all items heavier is told for all of them at once.
            subscriptions_ += WeightManager::OnWeightChanged.Subscribe([this] { weightCoinsDirty_ = true; });
            RecalculateWeightCoins();
            break;
        case MidasBloodfang:
            subscriptions_ +=
                gene_->OnOverheal.Subscribe(Holding(this, [this](std::int32_t amount) { Overheal(amount); }));
            break;
        case Resonator:
            subscriptions_ +=
                SkillEventManager::OnSkillTriggered.Subscribe([this](ESkillTriggerType trigger) {
                    if (trigger == ESkillTriggerType::OnTowerSpawned ||
                        trigger == ESkillTriggerType::OnCombatStart ||
                        trigger == ESkillTriggerType::OnLinkChanged)
                        RefreshResonatorTowers();
                });
            subscriptions_ += service_.ChargeCompletions().Completed.Subscribe(
                [this](SceneObject* source) { ChargeCompleted(source); });
            RefreshResonatorTowers();
            break;
        default: break;
    }
}

void EconomyChargeSource::Tick(float deltaSeconds) {
    RefreshAvailability(false);
    if (safe_) safe_->Tick(deltaSeconds);
    if (moneyTree_) moneyTree_->Tick();
    // A shop entered in frame 100 sets 101, and the first Tick from there on asks the safes, once.
    if (keyFrame_ && gene_ && gene_->Clock().Frame() >= *keyFrame_) {
        keyFrame_.reset();
        RequestLinkedSafes();
    }

    // Asked again before each charge, as completing one may disable the gene or end the combat.
    // Time outside combat isn't gathered.
    const auto canCharge = [this] { return IsUsable() && GeneRuntimeUtility::IsCombatActive(); };
    if (!IsCharging() || !canCharge()) return;
    clock_.Advance(deltaSeconds);
    while (canCharge() && clock_.TakeCharge()) {
        CompleteCharge();
        if (gene_) service_.ChargeCompletions().Notify(&gene_->Object());
    }
}

void EconomyChargeSource::CompleteCharge() {
    constexpr float kAllTheWay = std::numeric_limits<float>::max();
    for (const Ref<FieldItem>& item : LinkedItems(*gene_)) {
        // An earlier item's effect may have removed this item or the gene.
        if (!item || !gene_ || LinkEffectReach::IsCutOffFromGenes(&item->Object())) continue;
        auto* tower = item->Object().TryGet<TowerBase>();
        if (kind_ == AccelHourglass) {
            if (!ChargeAccelerationRules::IsLinkInLocalVerticalDirection(gene_->gridUnit.Get(), item.Get()))
                continue;
            // A tower with a load of its own is sped up in its attack solver; anything else has
            // its charge filled through the service, and completes it in its own Tick.
            if (ChargeAccelerationRules::CanAffectChargingTower(tower))
                tower->attackSolver->AccelerateLoad(kAllTheWay);
            // Two of them would complete each other without end.
            else if (const auto* other = service_.TryGetSource(&item->Object());
                     !other || other->kind_ != AccelHourglass)
                service_.Fill(&item->Object());
        } else if (ReachesNeighbour(Gene(), item.Get())) {
            if (kind_ == Charger)
                ChargeAttack(tower, configuration_, EffectCopies(), gene_->Persistence()->LogicalId(), id_);
            else if (!tower || !tower->IsBasement())
                ChargeArmor(*item, configuration_, EffectCopies());
        }
    }
}

void EconomyChargeSource::AccelerateCharge(float seconds) {
    // Outside combat or while the gene is unusable the seconds are dropped, not saved up.
    if (IsUsable() && GeneRuntimeUtility::IsCombatActive()) clock_.Accelerate(seconds);
}

void EconomyChargeSource::FillCharge() {
    if (IsUsable() && GeneRuntimeUtility::IsCombatActive()) clock_.Fill();
}

void EconomyChargeSource::RefreshResonatorTowers() {
    // Old subscriptions go first, or a tower's attack would count once for each refresh.
    resonatorTowers_.Clear();
    SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (!spawner) return;
    for (const Ref<TowerBase>& tower : spawner->TowerList())
        if (ChargeAccelerationRules::CanAffectChargingTower(tower.Get()))
            resonatorTowers_ += tower->OnTowerAttack.Subscribe([this, tower] {
                if (tower) ChargeCompleted(&tower->Object());
            });
}

void EconomyChargeSource::ChargeCompleted(const SceneObject* source) {
    if (!IsUsable()) return;
    SceneObject* resonator = &gene_->Object();
    // A resonator ignores itself and whatever doesn't lie in its local up direction. An
    // acceleration of 0.5 with 2 copies asks for 1 second for its neighbors.
    if (source != resonator && ChargeAccelerationRules::IsObjectInLocalUpDirection(resonator, source))
        ChargeAccelerationRules::AccelerateAdjacentChargingItems(
            resonator, configuration_.chargeAcceleration * static_cast<float>(EffectCopies()));
}

// Keys wait one frame, so that every safe has been reset before it is asked.
void EconomyChargeSource::StateChanged(bool isShop) {
    if (!isShop) return;
    if (safe_) safe_->ResetRound();
    if ((kind_ == SafeKey || kind_ == LuckyKey) && gene_) keyFrame_ = gene_->Clock().Frame() + 1;
}

void EconomyChargeSource::RequestLinkedSafes() {
    if (!IsUsable()) return;
    const bool isLucky = kind_ == LuckyKey;
    // Grows with each safe that is asked, not with each item passed over: three safes get 0, 0.3
    // and 0.6 seconds.
    float delay = 0;
    for (const Ref<FieldItem>& item : LinkedItems(*gene_)) {
        const EconomyChargeSource* source = service_.TryGetSource(&item->Object());
        if (!source || !source->IsUsable() || !source->safe_) continue;
        source->safe_->Request(isLucky, isLucky ? configuration_.doubleOpenChance : 0, delay);
        delay += kSecondsBetweenSafes;
    }
}

bool EconomyChargeSource::OpenSafe() {
    return IsUsable() && safe_ && safe_->Open(false);
}

std::int32_t EconomyChargeSource::ProvidedCoins() const {
    // An unusable gene provides 0 but virtualCoins_ is left alone: 5 coins with 2 copies give 10,
    // and 0 while the gene can't be used.
    return IsUsable() ? MultiplySaturating(virtualCoins_, EffectCopies()) : 0;
}

void EconomyChargeSource::PublishCoins() const {
    VirtualCoinManager::SetSourceValue(coinKey_, ProvidedCoins(), objectId_);
}

void EconomyChargeSource::FlushWeightConsumer() {
    // The mark is cleared first, so a weight change caused by the publishing marks the source
    // again for the next flush.
    if (std::exchange(weightCoinsDirty_, false)) RecalculateWeightCoins();
}

void EconomyChargeSource::RecalculateWeightCoins() {
    const float weight = IsUsable() ? std::max(0.0f, WeightManager::GetWeight(&gene_->Object())) : 0;
    // Whole steps count: weight 7.9 with a step of 2 gives 3 steps, and 4 coins per step make 12.
    // The lower bound on the step prevents a division by zero.
    const std::int32_t steps = FloorToInt(weight / std::max(0.0001f, configuration_.weightPerCoinStep));
    virtualCoins_ = MultiplySaturating(std::max(0, ToInt32(configuration_.coinsPerWeightStep)), steps);
    PublishCoins();
}

void EconomyChargeSource::Overheal(std::int32_t amount) {
    if (!IsUsable() || amount <= 0 || !GeneRuntimeUtility::IsCombatActive() ||
        configuration_.coinsPerOverhealStep <= 0)
        return;
    const std::int32_t step = std::max(1, ToInt32(configuration_.overhealPerStep));
    // The rest below a full step is carried over. With a step of 10 and 2 coins each, overheals of
    // 7 and 16 give nothing and then 4 coins, with 3 left over.
    overheal_ += amount;
    const std::int64_t steps = overheal_ / step;
    if (steps == 0) return;
    overheal_ %= step;
    virtualCoins_ = ClampToInt32(steps * ToInt32(configuration_.coinsPerOverhealStep) + virtualCoins_);
    PublishCoins();
}

void EconomyChargeSource::ResetCombat() {
    clock_.Reset();
    // Overheal coins are earned in one combat and cleared at its end; those of a golden weight
    // follow its weight and stay.
    if (kind_ != MidasBloodfang) return;
    overheal_ = virtualCoins_ = 0;
    VirtualCoinManager::Unregister(coinKey_);
}

void EconomyChargeSource::RefreshAvailability(bool topologyCommitted) {
    if (disposed_ || !gene_) return;
    const bool available = IsUsable();
    const std::int32_t multiplier = EffectCopies();
    // Runs each Tick, so it stops here unless something has changed or the caller forces the
    // refresh.
    if (lastAvailable_ == available && lastMultiplier_ == multiplier && !topologyCommitted) return;
    lastAvailable_ = available;
    lastMultiplier_ = multiplier;
    if (!available && moneyTree_) moneyTree_->ResetPlayerTracking();
    // The weight coins are worked out again from the weight, while the overheal coins are a sum
    // already earned and just need publishing.
    if (kind_ == GoldenWeight) RecalculateWeightCoins();
    if (kind_ == MidasBloodfang) PublishCoins();
}

EconomyChargeSnapshot EconomyChargeSource::GetSnapshot() const {
    EconomyChargeSnapshot snapshot{.virtualCoin = ProvidedCoins(),
                                   .chargeRemaining = IsCharging() ? clock_.Remaining() : 0};
    if (kind_ == MoneyTree && IsUsable())
        snapshot.attackPercent = configuration_.AttackPercentFromCoins(VirtualCoinManager::EffectiveCoin()) *
                                 static_cast<float>(EffectCopies());
    return snapshot;
}

void EconomyChargeSource::Dispose() {
    if (std::exchange(disposed_, true)) return;
    // The source's own listeners go first, so that the steps below can't call back into it through
    // them.
    subscriptions_.Clear();
    resonatorTowers_.Clear();
    CombatCleanupBatch batch;
    batch.Dispose(safe_);
    // Mirrors the condition in Apply. The release goes by id, as the gene may be gone by now.
    if (kind_ == GoldenWeight && configuration_.fixedWeight > 0)
        batch.Run([this] { fixedWeights_.Release(objectId_); });
    batch.Run([this] { VirtualCoinManager::Unregister(coinKey_); });
    batch.ThrowIfFailed();
}

// ---- the link

EconomyChargeLink::EconomyChargeLink(const EconomyChargeSource& source, FieldItem& target,
                                     const EconomyChargeService& service,
                                     AttributeContributionService& attributes,
                                     ChargeCompletionService& chargeCompletions)
    : contentId_(source.Id()),
      kind_(source.Kind()),
      source_(source.Gene()->Object()),
      sourceUnit_(source.Gene()->Persistence()->LogicalId()),
      sourceEntity_(source.Gene()->CombatEntity()),
      configuration_(source.Configuration()),
      effectCopies_(std::max(1, source.EffectCopies())),
      target_(&target),
      tower_(target.Object().TryGet<TowerBase>()),
      service_(service),
      attributes_(attributes),
      chargeCompletions_(chargeCompletions),
      clock_(configuration_.chargeDuration) {}

SceneObject* EconomyChargeLink::Target() const {
    return target_ ? &target_->Object() : nullptr;
}

bool EconomyChargeLink::IsCharging() const {
    // The hourglass is missing here because ApplyConnectorLink doesn't carry it.
    return kind_ == Charger || kind_ == EnergyShield;
}

void EconomyChargeLink::Apply() {
    SubscribeToCombatStartAndEnd(subscriptions_, Holding(this, [this] { CombatReset(); }));
    if (kind_ == MoneyTree) {
        const auto coinsChanged = Holding(this, [this](std::int32_t) { RefreshAttack(); });
        subscriptions_ += CoinManager::OnUpdateCoin.Subscribe(coinsChanged);
        subscriptions_ += VirtualCoinManager::OnVirtualCoinChanged.Subscribe(coinsChanged);
        RefreshAttack();
    } else if (kind_ == EnergyCell) {
        ReplaceAttackContribution(configuration_.attackPercent);
        // Writing the attack can dispose this link, and a later subscription would then stay
        // behind.
        if (disposed_ || !tower_) return;
        subscriptions_ +=
            tower_->UnitPropertyChanged.Subscribe(Holding(this, [this](EUnitProperty property, float) {
                // This link's own write to the load raises the same event, and answering it would
                // start the refresh over again.
                if (property == EUnitProperty::LoadDuration && !refreshingLoad_) RefreshLoad();
            }));
        RefreshLoad();
    }
}

void EconomyChargeLink::RefreshAttack() {
    ReplaceAttackContribution(configuration_.AttackPercentFromCoins(VirtualCoinManager::EffectiveCoin()));
}

void EconomyChargeLink::ReplaceAttackContribution(float percent) {
    if (disposed_ || !target_) return;
    const AttributeDependencyInput inputs[] = {
        {{}, "Economy.EffectiveCoin", 0, VirtualCoinManager::EffectiveCoin()},
        {sourceUnit_, "Economy.CoinsPerStep", 0, configuration_.coinsPerAttackStep},
        {sourceUnit_, "Economy.AttackPercentPerStep", 0, configuration_.attackPercentPerStep},
        {sourceUnit_, "EnergyCell.AttackPercent", 0, configuration_.attackPercent},
    };
    attributes_.SetSource(attack_, Target(), target_->CombatEntity(), "Gene." + contentId_ + ".EconomyAttack",
                          EUnitProperty::Atk, EPropertyBonusType::Percent,
                          percent * static_cast<float>(effectCopies_), sourceEntity_, inputs);
    // If a listener disposed the link during SetSource, Dispose may have run before the handle was
    // stored, so the contribution is taken back here.
    if (disposed_) RemoveContributions();
}

// All cells of a tower together take no more off its load than neighbors may, and share that, so their bonus
// follows all other changes of the load. None heeds what the others take: they would go on answering for
// ever.
void EconomyChargeLink::RefreshLoad() {
    if (disposed_ || !tower_ || !tower_->UnitState()) return;
    const std::string rule = "Gene." + contentId_ + ".LoadReduction";
    // Read without the cells' own rule, or each refresh would shorten a load that is already
    // shortened.
    const float base = tower_->UnitState()->ReadScalarWithoutRule(EUnitProperty::LoadDuration, rule);
    float reduction = 0;
    if (ChargeAccelerationRules::CanAffectChargingTower(tower_.Get())) {
        // Supposing a share of 0.5 and a shortest charge of 0.1, a base load of 2 allows the
        // smaller of 1.9 and 1, which is 1. With cells of 1 and 2 copies the count is 3, so each
        // copy may take a third, and the two take 1/3 and 2/3.
        const float most = std::clamp(base - kShortestCharge, 0.0f,
                                      TowerStatLimits::MostChargeFromNeighbors * std::max(0.0f, base));
        const auto cells = static_cast<float>(std::max(1, service_.CountCopies(Target(), kind_)));
        reduction = static_cast<float>(effectCopies_) *
                    Clamp(configuration_.chargeDurationReduction, 0.0f, most / cells);
    }
    const AttributeDependencyInput inputs[] = {
        {tower_->UnitState()->Id(), "LoadDuration.WithoutEnergyCell", tower_->UnitState()->Version(), base},
        {{}, "EnergyCell.MaximumReduction", 0, configuration_.chargeDurationReduction},
        {{}, "ChargeDuration.Minimum", 0, kShortestCharge},
    };
    refreshingLoad_ = true;
    // Reset even when SetSource throws; a flag left set would make the link deaf to later changes
    // of the load.
    const ScopeExit written([this] { refreshingLoad_ = false; });
    attributes_.SetSource(load_, Target(), tower_->CombatEntity(), rule, EUnitProperty::LoadDuration,
                          EPropertyBonusType::AddValue, -reduction, sourceEntity_, inputs);
    if (disposed_) RemoveContributions();
}

bool EconomyChargeLink::CanCharge() const {
    return !disposed_ && target_ && !target_->IsMortgaged() && GeneRuntimeUtility::IsCombatActive();
}

void EconomyChargeLink::Tick(float deltaSeconds) {
    // CanCharge comes before the test for death because it also proves that target_ is set.
    if (!IsCharging() || !CanCharge() || target_->IsDead()) return;
    clock_.Advance(deltaSeconds);
    while (CanCharge() && clock_.TakeCharge()) CompleteCharge();
}

void EconomyChargeLink::CompleteCharge() {
    // The linked unit itself is served at any distance; the neighbor test applies to the items
    // around a linked gene.
    if (kind_ == EnergyShield) return ChargeArmor(*target_, configuration_, effectCopies_);
    if (tower_) return ChargeAttack(tower_.Get(), configuration_, effectCopies_, sourceUnit_, contentId_);
    // A gene at the connector's other end acts as a charger itself.
    for (const Ref<FieldItem>& item : LinkedItems(*target_))
        if (ReachesNeighbour(target_.Get(), item.Get()))
            ChargeAttack(item->Object().TryGet<TowerBase>(), configuration_, effectCopies_, sourceUnit_,
                         contentId_);
    chargeCompletions_.Notify(Target());
}

void EconomyChargeLink::AccelerateCharge(float seconds) {
    if (CanCharge()) clock_.Accelerate(seconds);
}

void EconomyChargeLink::FillCharge() {
    if (CanCharge()) clock_.Fill();
}

void EconomyChargeLink::CombatReset() {
    clock_.Reset();
    if (kind_ == MoneyTree) RefreshAttack();
}

void EconomyChargeLink::Dispose() {
    // Set before the clean-up, so a nested call returns at once and the refreshes above do nothing
    // while contributions are removed.
    if (std::exchange(disposed_, true)) return;
    subscriptions_.Clear();
    RemoveContributions();
}

void EconomyChargeLink::RemoveContributions() {
    CombatCleanupBatch batch;
    // The handles are emptied before the removal, so a second call can't remove the same
    // contribution twice.
    for (const AttributeContributionHandle handle : {std::exchange(attack_, {}), std::exchange(load_, {})})
        batch.Run([&] { attributes_.Remove(handle); });
    batch.ThrowIfFailed();
}

}  // namespace game
