// Skills that protect the towers and genes.

#include "combat/session/combat_entity_lifecycle.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "mechanics/genes/fixed_asset_service.h"
#include "mechanics/links/link_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "save/save_manager.h"
#include "skills/catalogue/skill_kit.h"

namespace game::skill_kit {
namespace {

// Whatever stands at the edge of the open grid has spikes.
class Skill_Barricade : public StandingSkill {
public:
    // The listeners do no work themselves. They only raise refreshPending, so several board
    // changes between two updates cost one pass over the field in LogicUpdate.
    explicit Skill_Barricade(SkillDataSO& data) : StandingSkill(data) {
        const auto flag = [this](auto&&...) { refreshPending = true; };
        listeners.FlagBoardChanges(refreshPending);
        listeners.OnTrigger(ESkillTriggerType::OnLinkChanged, flag);
        listeners += UnlockChunkManager::OnChunkProgressUpdated.Subscribe(flag);
        // Land that the princess digs open in a fight tells of itself only by the links.
        if (LinkManager* links = LinkManager::TryGetExisting())
            listeners += links->OnUpdateLinks.Subscribe(flag);
        listeners += GridUnit::OnObstacleMoved.Subscribe(flag);
    }
    void UpdateValues() override { refreshPending = true; }
    void LogicUpdate() override {
        StandingSkill::LogicUpdate();
        // The flag is cleared before Refresh runs, so a change reported during the pass is kept
        // for the next update instead of being wiped.
        if (std::exchange(refreshPending, false)) Refresh(Count(Value(0, 5)));
    }
    void Cleanup() override {
        listeners.Clear();
        Refresh(0);
    }

private:
    static bool IsOnEdge(const FieldItem& item) {
        constexpr Vector2Int kDirections[] = {{0, 1}, {1, 0}, {0, -1}, {-1, 0}};
        const GridMapManager* map = GridMapManager::TryGetExisting();
        // The gun in the princess's hands goes with her, and stands on no tile.
        const SurvivorWeaponSlot* hands = SurvivorWeaponSlot::Current();
        if (!map || (hands && hands->HeldTower() == &item)) return false;
        // A unit can cover several cells, and one closed or missing neighbour of one cell is
        // enough. A unit on (0,0) and (1,0) is on the edge if (2,0) is locked. Diagonal neighbours
        // do not count.
        for (const Vector2Int cell : GridUnitManager::GetMapGridPosList(item.gridUnit.Get()))
            for (const Vector2Int direction : kDirections)
                if (const GridTile* tile = map->GetTileByGridPos(cell + direction);
                    !tile || !tile->IsUnlocked())
                    return true;
        return false;
    }
    static void Refresh(std::int32_t spikeStack) {
        // Items off the edge are written too, with 0, so one that has moved inland does not keep
        // the stack of an earlier pass. Cleanup uses the same loop to take all the spikes away.
        for (const Ref<FieldItem>& item : Helpers::FieldItems())
            if (SpikeTargetRegistry* spikes = item->Spikes())
                ShowSpikeChange(item->Object(), spikes->SetNamedStack(&item->Object(), "Skill.Barricade",
                                                                      IsOnEdge(*item) ? spikeStack : 0));
    }

    // Starts true so that the first update covers the items that already stand on the field.
    bool refreshPending = true;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_Barricade);

// A skill that keeps one listener on each tower and gene.
class ItemWatchingSkill : public StandingSkill {
public:
    using StandingSkill::StandingSkill;
    void LogicUpdate() override {
        StandingSkill::LogicUpdate();
        // Entries of items that have left go first. An item that comes back after that is then
        // seen as new and gets a fresh listener.
        std::erase_if(watches, [](const Watched& watch) { return !Helpers::IsOnField(watch.item.Get()); });
        for (const Ref<FieldItem>& item : FieldItemSnapshot())
            if (std::ranges::find(watches, item, &Watched::item) == watches.end())
                watches.push_back({item, Watch(*item)});
    }
    void Cleanup() override { watches.clear(); }

private:
    struct Watched {
        Ref<FieldItem> item;
        Subscription listener;
    };
    // Called once when an item is first seen. The returned subscription is held until the item is
    // found off the field or Cleanup runs.
    virtual Subscription Watch(FieldItem& item) = 0;

    std::vector<Watched> watches;
};

// An asset that would be destroyed goes into the storage box instead. Under its bond, so may any item.
class Skill_BigPolicy : public ItemWatchingSkill {
public:
    using ItemWatchingSkill::ItemWatchingSkill;

private:
    // The bond's attributes are read by index: 0 is the chance in percent, 1 the health that the
    // item keeps, 2 how many claims one item may have.
    static constexpr std::string_view kBond = "B_ScrapClaim";

    Subscription Watch(FieldItem& item) override {
        return item.OnUnitDeadBefore.Subscribe([this, &item] { return TryRescue(item); });
    }
    // The roll comes last, so nothing is rolled while the bond is off or the item's claims are
    // used up. With the fallbacks, an item has one claim at a chance of 30 / 100 = 0.3.
    static bool TryClaim(const UnitState& state) {
        return Bonds::IsActive(kBond) &&
               state.ScrapClaimTriggerCount() < Count(Bonds::GetAttributeValue(kBond, 2, 1)) &&
               Rolls(Bonds::GetAttributeValue(kBond, 0, 30) / 100);
    }
    bool TryRescue(FieldItem& item) const {
        StorageBoxController* storage = StorageBoxController::TryGetExisting();
        if (!storage || !item.gridUnit || !item.UnitState()) return false;
        std::int32_t coins = 0;
        const bool isAsset = item.FixedAssets() && item.FixedAssets()->TryGet(&item.Object(), true, coins);
        // An asset passes without TryClaim, so it needs no roll, and its claim count stays as it
        // was.
        if (!isAsset && !TryClaim(*item.UnitState())) return false;
        const std::int64_t returnedHp =
            Count(isAsset ? Value(0, 1) : Bonds::GetAttributeValue(kBond, 1, 1), 1);

        // This object lives until the method returns, so the storing, the S_Recoverer cast and the
        // release of the field entity all happen within it.
        const auto transition = storage->BeginUnitTransition();
        const Ref<FieldItem> rescued = &item;
        StorageBoxItem* stored = storage->StoreFromField(item.gridUnit.Get(), {}, [&](StorageBoxItem* saved) {
            UnitState& state = *saved->UnitState();
            if (!isAsset) state.SetScrapClaimTriggerCount(state.ScrapClaimTriggerCount() + 1);
            // The health is capped at the item's maximum: a value of 50 on an item with a maximum
            // of 30 stores 30.
            saved->SetStoredResources(std::min(state.ReadMaximumHealth(), returnedHp), 0);
            saved->RefreshDamageMask();
        });
        if (!stored) return false;
        if (Skill* recoverer = Owned<Skill>("S_Recoverer"); recoverer && Bonds::IsActive(kBond)) {
            try {
                recoverer->Execute(rescued ? SkillValue(Ref(&rescued->Transform())) : SkillValue());
            } catch (...) {
                // The item is already in the box here, but its field entity is not yet released.
                // An exception that left the method from the cast would skip that release.
                SaveManager::Instance()->RejectIncompleteUnitTransition(std::current_exception());
            }
        }
        if (rescued && rescued->EntityLifecycle())
            rescued->EntityLifecycle()->ReleaseEntity(&rescued->Object(), false);
        stored->ResetVelocity();
        storage->SetStorageBoxOnSpawnPoint(stored->GridUnit());
        LinkManager::UpdateBoardLinks();
        return true;
    }
};
REGISTER_SKILL(Skill_BigPolicy);

// Once in a combat, an item that falls below a fifth of its health gets armor.
class Skill_BloodClot : public ItemWatchingSkill {
public:
    // The ids must be cleared before the loop, or last combat's grants would block new ones. Zero
    // damage tests the health as it stands, so items that enter combat already low get their armor
    // at once.
    explicit Skill_BloodClot(SkillDataSO& data) : ItemWatchingSkill(data) {
        listeners.OnLevelState([this](LevelState state) {
            if (state != LevelState::Combat) return;
            activatedUnitIds.clear();
            for (const Ref<FieldItem>& item : Helpers::FieldItems()) TryGrant(*item, 0);
        });
    }
    void Cleanup() override {
        listeners.Clear();
        ItemWatchingSkill::Cleanup();
    }

private:
    static constexpr float kLowShare = 0.2f;

    Subscription Watch(FieldItem& item) override {
        return item.OnCombatDamageResolving.Subscribe(
            [this, &item](DamageInfo& hit) { TryGrant(item, hit.damage); });
    }
    void TryGrant(FieldItem& item, std::int32_t damage) {
        // The hit is counted before the health shows it. With 30 of 100 health, a hit of 11 leaves
        // 0.19 and grants armor, while a hit of 10 leaves exactly 0.2 and does not. Negative
        // damage counts as none.
        const bool isLow = item.MaxHp() > 0 && static_cast<float>(item.Hp() - std::max(0, damage)) /
                                                       static_cast<float>(item.MaxHp()) <
                                                   kLowShare;
        // The order matters: Add records the id, so it may run only for a low item. Otherwise a
        // first light hit would use up the item's grant for this combat.
        if (!isLow || !activatedUnitIds.Add(item.InstanceId())) return;
        item.AddArmor(RoundToInt(Value(0)));
        PlayBounce();
    }

    OrderedSet<std::int32_t> activatedUnitIds;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_BloodClot);

}  // namespace
}  // namespace game::skill_kit
