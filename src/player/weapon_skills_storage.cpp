// The weapon skills that act on units and on the storage box.

#include "catalog/black_board/game_black_board.h"
#include "core/events/events_manager.h"
#include "economy/combinable_unit.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/base/random.h"
#include "engine/scene/process_hooks.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "player/weapon_skill_3d_printer.h"
#include "player/weapon_skill_jack.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"
#include "skills/mechanical_seed_runtime.h"
#include "skills/skill_event_manager.h"

namespace game {

namespace {

// Kept outside the skill, since the two ingredient choosers below read it without using a member
// of any printer. While it is 0, nothing is preserved.
float globalPreserveChance = 0;
// The printer built last. It serves only for the comparison in Cleanup and is not read through.
const WeaponSkill_3DPrinter* activePrinter = nullptr;
REGISTER_HOOK(ProcessStage::Reset, "WeaponSkill_3DPrinter", &WeaponSkill_3DPrinter::ResetGlobalState);

// A chance of 0 draws no number.
bool Succeeds(float chance) {
    return chance > 0 && Random::Shared().Unit() < chance;
}

// Decides which ingredient of a combination survives, or gives null when the roll fails. It only
// chooses; storing is left to the caller.
template <class Ingredient>
Ingredient* TryChooseKept(Ingredient* main, Ingredient* sub) {
    // The roll comes before the look at the ingredients, so with a chance above 0 a number is
    // drawn even if both are null.
    if (!Succeeds(globalPreserveChance)) return nullptr;
    // The second draw happens only when both exist: a 1 keeps sub, anything else main. If one is
    // missing the other is taken, and two nulls give null.
    return !main || (sub && Random::Shared().Below(2) == 1) ? sub : main;
}

// The end of a wave may bring a mechanical seed.
class WeaponSkill_MechanicalSeed final : public WeaponSkillRuntime {
public:
    // The chance is read once, here. The runtime is made ready before the subscription, so that a
    // wave end can grant a seed straight away.
    WeaponSkill_MechanicalSeed(WeaponSkillDataSO& data, std::int32_t level)
        : WeaponSkillRuntime(data, level), grantChance_(Chance(0)) {
        MechanicalSeedRuntime::EnsureInstance();
        SkillEventManager::OnSkillTriggered.Add(this, &WeaponSkill_MechanicalSeed::OnSkillTriggered);
    }

    void Cleanup() override {
        SkillEventManager::OnSkillTriggered.Remove(this, &WeaponSkill_MechanicalSeed::OnSkillTriggered);
    }

private:
    void OnSkillTriggered(ESkillTriggerType trigger) {
        // A wave end raised while a saved run is being restored must not roll, or loading could
        // add a seed to the box.
        if (trigger != ESkillTriggerType::OnWaveEnd || grantChance_ <= 0 || SaveManager::IsRunBeingRestored())
            return;
        // With <= a chance of 1 succeeds even on a draw of exactly 1. The test for <= 0 above
        // keeps a chance of 0 from succeeding on a draw of 0.
        if (Random::Shared().Unit() <= grantChance_)
            MechanicalSeedRuntime::GrantMechanicalSeedToStorage(false);
    }

    float grantChance_;
};

// Acts when a tower or a gene falls in combat, the dragon excepted.
class FallenItemSkill : public WeaponSkillRuntime {
public:
    // Both events end in Consider, which filters them and hands the rest to the derived skill.
    // Cleanup has to undo both subscriptions, as they are bound to this object.
    FallenItemSkill(WeaponSkillDataSO& data, std::int32_t level) : WeaponSkillRuntime(data, level) {
        EventsManager::AddEventListening<EventType::T1_OnTowerDead>(this, &FallenItemSkill::OnTowerDead);
        EventsManager::AddEventListening<EventType::T1_OnGeneDead>(this, &FallenItemSkill::OnGeneDead);
    }

    void Cleanup() override {
        EventsManager::RemoveEvent<EventType::T1_OnTowerDead>(this, &FallenItemSkill::OnTowerDead);
        EventsManager::RemoveEvent<EventType::T1_OnGeneDead>(this, &FallenItemSkill::OnGeneDead);
    }

protected:
    // Called only in combat, with an existing storage box and an item that has its data and its
    // grid unit, so an override need not test these again.
    virtual void OnItemFallen(FieldItem& item, std::int32_t rank, StorageBoxController& storage) = 0;

private:
    void OnTowerDead(TowerBase* tower) { Consider(tower); }
    void OnGeneDead(GeneBase* gene) { Consider(gene); }

    // One body serves towers and genes, which need only share Data(), gridUnit and the base
    // FieldItem. The rank becomes a plain integer, so that overrides compare both kinds alike.
    template <class Item>
    void Consider(Item* item) {
        auto* storage = StorageBoxController::TryGetExisting();
        // The pointers are tested first because the later conditions read through them.
        if (storage && item && item->Data() && item->gridUnit &&
            item->gridUnit->UnitType() != GridUnitType::Basement &&
            LevelManager::CurrentState() == LevelState::Combat)
            OnItemFallen(*item, static_cast<std::int32_t>(item->Data()->RankLevel), *storage);
    }
};

// A fallen item may leave a random one of its rank in the storage box.
class WeaponSkill_TransmutePod final : public FallenItemSkill {
public:
    using FallenItemSkill::FallenItemSkill;

private:
    // Only the rank of the fallen item matters. For rank 2 the list gathers the ids of the towers
    // and then of the genes whose RankLevel is 2, and one pick is made from the joint list, not
    // one per kind.
    void OnItemFallen(FieldItem& /*item*/, std::int32_t rank, StorageBoxController& storage) override {
        const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
        // The roll stands before the scan of the catalogue, so a failed one costs no more than a
        // draw.
        if (!Succeeds(transmuteChance_) || !board) return;
        std::vector<std::string> candidateIds;
        // An id without data is passed over and does not end the scan.
        for (const std::string& id : board->GetAllTowersID())
            if (const auto tower = board->GetTowerData(id);
                tower && static_cast<std::int32_t>(tower->RankLevel) == rank)
                candidateIds.push_back(id);
        for (const std::string& id : board->GetAllGenesID())
            if (const auto gene = board->GetGeneData(id); gene && gene->RankLevel == rank)
                candidateIds.push_back(id);
        // An empty list must not reach Pick, which would have nothing to choose from; the skill
        // then ends quietly, as it does when the box stores nothing.
        StorageBoxItem* stored =
            candidateIds.empty() ? nullptr : storage.StoreNew(Random::Shared().Pick(candidateIds));
        if (!stored) return;
        // The item is placed first and pushed afterwards, so that it pops out from the spawn
        // point.
        storage.SetStorageBoxOnSpawnPoint(stored->TryGet<GridUnit>());
        stored->ApplyPopForce();
    }

    float transmuteChance_ = Chance(0);
};

// A fallen item goes into the storage box, broken, and can be repaired there.
class WeaponSkill_WarpPortal final : public FallenItemSkill {
public:
    static constexpr std::int32_t StoredHp = 1;

    using FallenItemSkill::FallenItemSkill;

private:
    void OnItemFallen(FieldItem& item, std::int32_t /*rank*/, StorageBoxController& storage) override {
        if (!item.UnitState()) return;
        // The lower of the two counts: a maximum of 10 gives 1, and a maximum of 0 gives 0, so the
        // stored health does not exceed what the item can have.
        const std::int32_t health = std::min(StoredHp, item.MaxHp());
        // The callback marks the item as broken: health first, then the mask that shows the
        // damage, then the terms of repair. It captures health by reference and so must run before
        // this method returns.
        StorageBoxItem* stored = storage.StoreFromField(item.gridUnit.Get(), {}, [&](StorageBoxItem* broken) {
            broken->SetStoredResources(health, 0);
            broken->RefreshDamageMask();
            broken->MarkAsWarpPortalDestroyed(repairCost_, repairHp_);
        });
        if (!stored) return;
        // Any speed is cleared before the item is placed, so it rests at the spawn point, whereas
        // a transmuted one gets a push.
        stored->ResetVelocity();
        storage.SetStorageBoxOnSpawnPoint(stored->TryGet<GridUnit>());
    }

    std::int32_t repairCost_ = Count(0, 3);
    std::int32_t repairHp_ = Count(1, 10);
};

REGISTER_WEAPON_SKILL(WeaponSkill_3DPrinter);
REGISTER_WEAPON_SKILL(WeaponSkill_Jack);
REGISTER_WEAPON_SKILL(WeaponSkill_MechanicalSeed);
REGISTER_WEAPON_SKILL(WeaponSkill_TransmutePod);
REGISTER_WEAPON_SKILL(WeaponSkill_WarpPortal);

}  // namespace

// ---- printer

WeaponSkill_3DPrinter::WeaponSkill_3DPrinter(WeaponSkillDataSO& data, std::int32_t level)
    : WeaponSkillRuntime(data, level) {
    // A second printer replaces the chance of the first; the two do not add up.
    globalPreserveChance = Chance(0);
    activePrinter = this;
}

void WeaponSkill_3DPrinter::Cleanup() {
    // If A is built, then B, and A is cleaned up last, activePrinter is B and its chance stays in
    // force.
    if (activePrinter == this) ResetGlobalState();
}

float WeaponSkill_3DPrinter::GlobalPreserveChance() {
    return globalPreserveChance;
}

// Leaves activePrinter alone, so the cleanup of the active printer still clears a chance set here.
void WeaponSkill_3DPrinter::SetGlobalPreserveChance(float chance) {
    globalPreserveChance = chance;
}

// Runs at the Reset stage as well as from Cleanup, so neither the chance nor the pointer to a
// printer outlives the run of the process stage.
void WeaponSkill_3DPrinter::ResetGlobalState() {
    globalPreserveChance = 0;
    activePrinter = nullptr;
}

// Returns the ingredient that really went into the box. Null covers a missing box, a failed roll,
// an ingredient without a grid unit and a refused store alike.
CombinableUnit* WeaponSkill_3DPrinter::TryStoreRandomIngredient(CombinableUnit* main, CombinableUnit* sub) {
    auto* storage = StorageBoxController::TryGetExisting();
    CombinableUnit* kept = storage ? TryChooseKept(main, sub) : nullptr;
    GridUnit* unit = kept ? kept->TryGet<GridUnit>() : nullptr;
    return unit && storage->StoreFromField(unit) ? kept : nullptr;
}

// Here the ingredients lie in the box already, so nothing is stored; the caller has to spare the
// item returned.
StorageBoxItem* WeaponSkill_3DPrinter::TryPreserveStorageBoxIngredient(StorageBoxItem* mainItem,
                                                                       StorageBoxItem* subItem) {
    return TryChooseKept(mainItem, subItem);
}

// ---- jack

WeaponSkill_Jack::WeaponSkill_Jack(WeaponSkillDataSO& data, std::int32_t level)
    : WeaponSkillRuntime(data, level), maxMoveTimesPerRound_(Count(0)) {
    GridUnit::OnJackMovableUnitMoved.Add(this, &WeaponSkill_Jack::OnUnitMoved);
    LevelManager::OnSwitchLevelState.Add(this, &WeaponSkill_Jack::OnLevelStateChanged);
    // Stated at once, because the grant is otherwise renewed only when the count is set.
    Grant(CanMoveObstacle());
}

void WeaponSkill_Jack::Cleanup() {
    GridUnit::OnJackMovableUnitMoved.Remove(this, &WeaponSkill_Jack::OnUnitMoved);
    LevelManager::OnSwitchLevelState.Remove(this, &WeaponSkill_Jack::OnLevelStateChanged);
    Grant(false);
}

// While a run is being restored the shop must not clear the count, or the progress brought back
// would be lost.
bool WeaponSkill_Jack::ShouldResetMoveTimes(LevelState state, bool restoring) {
    return state == LevelState::Shop && !restoring;
}

// Moves and resets pass through here too, so the grant is renewed with the count. A negative value
// throws before anything has changed.
void WeaponSkill_Jack::SetCheckpointProgress(std::int32_t value) {
    if (value < 0) throw Error(ErrorKind::ArgumentOutOfRange, "value");
    currentMoveTimes_ = value;
    Grant(CanMoveObstacle());
}

// Once the allowance is used up, further moves are not counted.
void WeaponSkill_Jack::OnUnitMoved(GridUnit* unit) {
    if (unit && CanMoveObstacle()) SetCheckpointProgress(currentMoveTimes_ + 1);
}

void WeaponSkill_Jack::OnLevelStateChanged(LevelState state) {
    if (ShouldResetMoveTimes(state, SaveManager::IsRunBeingRestored())) SetCheckpointProgress(0);
}

// The skill itself is the key of the grant, so Cleanup withdraws just the one it gave.
void WeaponSkill_Jack::Grant(bool mayMove) const {
    if (auto* level = LevelManager::TryGetExisting()) level->SetMoveGrant(this, mayMove);
}

}  // namespace game
