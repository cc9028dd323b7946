#include "skills/catalogue/shared_skills.h"

#include "combat/statuses/host_damage_commit.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/combinable_unit.h"
#include "economy/shop_goods.h"
#include "economy/storage_box_controller.h"
#include "engine/base/random.h"
#include "field/bullets/explosion.h"
#include "field/grid/grid_unit.h"
#include "field/maps/map_atmosphere.h"
#include "mechanics/links/connector_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "meta/achievement_events.h"
#include "run/waves/spawn_manager.h"

namespace game {

using namespace skill_kit;

REGISTER_SKILL(Skill_BackupEnergy);
REGISTER_SKILL(Skill_PaperAirplane);
REGISTER_SKILL(Skill_AlmsBox);
REGISTER_SKILL(Skill_PlumbBob);
REGISTER_SKILL(Skill_TwinStars);
REGISTER_SKILL(Skill_3DPrinter);

// ---- backup energy

SkillValue Skill_BackupEnergy::Execute(const SkillValue& value) {
    if (const auto* target = std::get_if<Ref<Transform>>(&value))
        ExecuteAtRadius(target->Get(), explosionRadius);
    else
        GameLog::LogError("[Skill_BackupEnergy] value is not Transform");
    return value;
}

void Skill_BackupEnergy::ExecuteAt(Transform* target, float radiusMultiplier) {
    ExecuteAtRadius(target, std::max(0.0f, radiusMultiplier) * explosionRadius);
}

void Skill_BackupEnergy::ExecuteAtRadius(Transform* target, float radius) {
    if (!CheckCanExecute() || !target) return;
    ConsumeResources();
    const FieldItem* item = target->Object().TryGet<FieldItem>();
    const Vector3 center = target->Position();
    DamageInfo blast;
    blast.damage = Count(Value(0) * BackupBlastFactor());
    blast.sourceID = item ? item->ContentId() : SkillData()->ID;
    blast.sourceObj = blast.hitObj = &target->Object();
    blast.sourceKind = DamageSourceKind::Skill;

    radius = Explosion::ResolveFinalRadius(nullptr, nullptr, radius);
    Explosion::Show(center, radius);
    std::vector<Ref<EnemyBase>> explosionTargets;
    if (SpawnManager* spawns = SpawnManager::TryGetExisting())
        spawns->GetEnemiesInRange(UnitStandPoint::Monster, center, radius, explosionTargets);
    std::int32_t kills = 0;
    for (const Ref<EnemyBase>& enemy : explosionTargets) {
        if (!enemy || enemy->IsDead()) continue;
        DamageInfo hit = blast;
        hit.targetObj = &enemy->Object();
        hit.hitPosition = enemy->Transform().Position();
        hit.dir = (hit.hitPosition - center).XY().Normalized();
        if (HostDamageCommit::BeforeDamage(enemy.Get(), hit) &&
            HostDamageCommit::CommitDamage(enemy.Get(), hit).Killed)
            Explosion::NotifyExplosionKill(nullptr, enemy.Get(), ++kills);
    }
    PlayBounce();
}

// ---- paper airplane

void Skill_PaperAirplane::UpdateValues() {
    moveSpeedBonus = Value(0);
    distancePerAttackBonus = std::max(0.01f, Value(1, 5));
    attackBonusPerStep = Value(2, 0.01f);
}

SkillValue Skill_PaperAirplane::Execute(const SkillValue& value) {
    if (!CheckCanExecute()) return value;
    ConsumeResources();
    const float* speed = std::get_if<float>(&value);
    return speed ? SkillValue(*speed * (1 + moveSpeedBonus)) : value;
}

void Skill_PaperAirplane::LogicUpdate() {
    PassiveSkill::LogicUpdate();
    const PlayerController* player = Helpers::MainPlayer();
    if (!player) return;
    const Vector2 position = player->BodyPosition();
    const std::optional<Vector2> before = std::exchange(lastPosition, position);
    if (before) AddTravelDistance((position - *before).Length());
}

void Skill_PaperAirplane::AddTravelDistance(float distance) {
    // A dash may end after the fight has.
    if (!(distance > 0) || !Helpers::IsInCombat()) return;
    accumulatedDistance += distance;
    const float steps = std::floor(accumulatedDistance / distancePerAttackBonus);
    if (steps < 1) return;
    accumulatedDistance -= steps * distancePerAttackBonus;
    for (const Ref<TowerBase>& tower : FieldTowers())
        if (tower) towerSources.Add(*tower, attackBonusPerStep * steps * 100);
}

void Skill_PaperAirplane::ResetResources() {
    PassiveSkill::ResetResources();
    accumulatedDistance = 0;
    lastPosition.reset();
    towerSources.Clear();
}

// ---- alms box

Skill_AlmsBox::Skill_AlmsBox(SkillDataSO& data) : StandingSkill(data) {
    listeners += AchievementEvents::OnItemSold.Subscribe([this](GridUnit* sold, std::int32_t, std::int32_t) {
        CountSales(ShopGoods::IsNew(sold) ? 0 : 1, sold);
    });
    listeners.OnTrigger(ESkillTriggerType::OnTowerSpawned, [this] { RequestRefresh(); });
    listeners.FlagBoardChanges(refreshPending);
}

void Skill_AlmsBox::RestoreSoldItemCount(std::int32_t count) {
    soldItemCount = std::max(0, count);
    RequestRefresh();
}

void Skill_AlmsBox::CountSales(std::int32_t count, const GridUnit* sold) {
    if (count < 1) return;
    RestoreSoldItemCount(AddSaturating(soldItemCount, count));
    for (const Ref<TowerBase>& tower : FieldWeapons())
        if (tower->gridUnit.Get() != sold)
            Helpers::ShowFlatStat(&tower->Object(), EUnitProperty::Atk, Value(0) * static_cast<float>(count));
}

void Skill_AlmsBox::LogicUpdate() {
    StandingSkill::LogicUpdate();
    if (!std::exchange(refreshPending, false)) return;
    const float attackBonusPerSale = Value(0), bonus = attackBonusPerSale * static_cast<float>(soldItemCount);
    const AttributeDependencyInput inputs[] = {
        {{}, InternedText("Skill.AlmsBox.SoldItemCount"), 0, soldItemCount},
        {{}, InternedText("Skill.AlmsBox.AttackPerSale"), 0, attackBonusPerSale}};
    towerSources.FollowTowers([&](TowerBase& tower) { return IsFieldWeapon(&tower) ? bonus : 0; }, inputs);
}

void Skill_AlmsBox::Cleanup() {
    listeners.Clear();
    refreshPending = false;
    towerSources.Clear();
}

// ---- plumb bob

namespace {

bool IsMassLocked(const FieldItem& item) {
    return BondEffects::IsMassLockTarget(&item.Object());
}

}  // namespace

Skill_PlumbBob::Skill_PlumbBob(SkillDataSO& data) : PassiveSkill(data) {
    listeners.OnItemDead(
        [this](FieldItem* dead) { RemoveWhere([&](const FieldItem& item) { return &item == dead; }); });
}

void Skill_PlumbBob::UpdateValues() {
    weightBonus = Value(0);
    for (const Ref<FieldItem>& item : std::vector(appliedTargets))
        if (item) Apply(*item);
}

void Skill_PlumbBob::Apply(FieldItem& item) {
    if (weightBonus <= 0 || (item.UnitState() && item.UnitState()->CementBucketLocked()))
        return RemoveWhere([&](const FieldItem& other) { return &other == &item; });
    if (std::ranges::find(appliedTargets, Ref(&item)) == appliedTargets.end())
        appliedTargets.emplace_back(&item);
    WeightManager::SetBonusWeightContribution(&item.Object(), RuntimeWeightSourceKey, weightBonus);
}

void Skill_PlumbBob::RemoveWhere(FunctionRef<bool(const FieldItem&)> isDropped) {
    const ScratchList<Ref<FieldItem>> held;
    *held = appliedTargets;
    for (const Ref<FieldItem>& item : held) {
        if (item && !isDropped(*item)) continue;
        std::erase(appliedTargets, item);
        if (item) WeightManager::RemoveBonusWeightContribution(&item->Object(), RuntimeWeightSourceKey);
    }
}

void Skill_PlumbBob::LogicUpdate() {
    PassiveSkill::LogicUpdate();
    const PlayerController* player = Helpers::MainPlayer();
    if (!player) return;
    const Vector2 position = player->BodyPosition();
    const Vector2 before = std::exchange(lastPlayerPosition, position).value_or(position);
    const bool isInCombat = Helpers::IsInCombat();
    // The wind of the desert carries her along; that isn't walking. To stay beside an item there, she leans
    // on it with a key held, and that isn't walking either.
    const bool isInWind = MapAtmosphere::IdlePlayerDrift(player->Object().Scene()) != Vector2();
    const bool triesToWalk = !isInWind && player->GetMoveInput().SquaredLength() > 0.0001f;
    const bool isMoving = Distance(position, before) > SlowestWalkPerSecond * FrameSeconds();
    if (!isInCombat || triesToWalk || isMoving) {
        idleTimer = 0;
        RemoveWhere([&](const FieldItem& item) { return !isInCombat || !IsMassLocked(item); });
        return;
    }
    idleTimer += FrameSeconds();
    if (idleTimer >= IdleThresholdSeconds) Execute();
}

void Skill_PlumbBob::Execute() {
    if (!Helpers::IsInCombat()) return;
    const TouchSnapshot touched;
    RemoveWhere([&](const FieldItem& item) {
        return !IsMassLocked(item) && std::ranges::none_of(*touched, [&](const Ref<FieldItem>& other) {
            return other.Get() == &item;
        });
    });
    for (const Ref<FieldItem>& item : touched)
        if (item) Apply(*item);
}

void Skill_PlumbBob::ApplyMassLockBonus(SceneObject* target, UnitState* state, bool grantPermanentBonus) {
    if (!target || !state || !Helpers::IsInCombat() || !BondEffects::IsMassLockTarget(target)) return;
    RemoveWhere([&](const FieldItem& item) { return &item.Object() == target; });
    if (grantPermanentBonus && weightBonus > 0)
        WeightManager::AddPersistentBonusWeight(target, state, MassLockWeightMultiplier * weightBonus,
                                                RunSource(*this, "Growth.MassLock.Weight", "Permanent"));
}

void Skill_PlumbBob::Cleanup() {
    listeners.Clear();
    RemoveWhere([](const FieldItem&) { return true; });
}

// ---- twin stars

namespace {

bool IsConnector(const FieldItem* item) {
    if (!Helpers::IsOnField(item) || !item->CombatEntity().IsValid()) return false;
    return Carries(*item, EItemTag::Connect) || ConnectorRules::IsConnectorGeneId(item->ContentId());
}

}  // namespace

Skill_TwinStars::Skill_TwinStars(SkillDataSO& data) : PassiveSkill(data) {
    listeners.FlagBoardChanges(refreshPending);
}

void Skill_TwinStars::LogicUpdate() {
    PassiveSkill::LogicUpdate();
    if (std::exchange(refreshPending, false)) Execute();
}

void Skill_TwinStars::Execute() {
    for (const Ref<FieldItem>& item : Helpers::FieldItems())
        if (IsConnector(item.Get())) GrantNewConnectorHealth(item->UnitState());
}

void Skill_TwinStars::GrantNewConnectorHealth(UnitState* state) {
    if (!state) return;
    const std::int64_t maxHpBonus = ToInt32(Value(0));
    const UnitAttributeSourcePtr source =
        UnitAttributeSource::Create({.target = state->Id(),
                                     .identity = RunSource(*this, MaximumHealthRule, "Primary"),
                                     .attributeKey = InternedText("Combat.MaximumHealth"),
                                     .value = maxHpBonus,
                                     .scope = AttributeSourceScope::Stored | AttributeSourceScope::Field,
                                     .savePolicy = AttributeSourceSavePolicy::Unit});
    // The bonus never shrinks.
    if (const UnitAttributeSourcePtr held = state->TryGetSource(source->StableId());
        held && held->Value().GetInteger() >= maxHpBonus)
        return;
    state->SetPersistentMaximumHealthSource(source, true);
}

// ---- printer

namespace {

float preserveChance = 0;
Skill_3DPrinter* currentPrinter = nullptr;
const GlobalSkillEffect reset(&Skill_3DPrinter::ResetGlobalState);

}  // namespace

void Skill_3DPrinter::ResetGlobalState() {
    preserveChance = 0;
    currentPrinter = nullptr;
}

void Skill_3DPrinter::ApplyGlobalEffect() {
    preserveChance = Clamp01(Value(0));
    currentPrinter = this;
}

void Skill_3DPrinter::Cleanup() {
    if (currentPrinter == this) ResetGlobalState();
}

CombinableUnit* Skill_3DPrinter::SelectRandomIngredient(CombinableUnit* main, CombinableUnit* sub) {
    if (!main || !sub) return main ? main : sub;
    return Random::Shared().Below(2) == 1 ? sub : main;
}

StorageBoxItem* Skill_3DPrinter::TryPreserveStorageBoxIngredient(StorageBoxItem* main, StorageBoxItem* sub) {
    if (!Rolls(preserveChance)) return nullptr;
    if (currentPrinter) currentPrinter->PlayBounce();
    return Rolls(0.5f) ? sub : main;
}

CombinableUnit* Skill_3DPrinter::TryStoreRandomIngredient(CombinableUnit* main, CombinableUnit* sub) {
    StorageBoxController* storage = StorageBoxController::TryGetExisting();
    if (!storage || preserveChance <= 0 || Random::Shared().Unit() >= preserveChance) return nullptr;
    CombinableUnit* chosen = SelectRandomIngredient(main, sub);
    GridUnit* unit = chosen ? chosen->Object().TryGet<GridUnit>() : nullptr;
    if (!unit || !storage->StoreFromField(unit)) return nullptr;
    if (currentPrinter) currentPrinter->PlayBounce();
    return chosen;
}

}  // namespace game
