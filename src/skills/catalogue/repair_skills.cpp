// Skills that heal towers and genes, give them armor, or rescue them.

#include "combat/unit_state/state/unit_state.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "mechanics/weight/weight_manager.h"
#include "meta/achievement_events.h"
#include "player/weapon_skill_artificial_heart.h"
#include "skills/catalogue/skill_kit.h"

namespace game::skill_kit {
namespace {

// Repairs leave the dragon out, unless the princess's weapon allows them.
void KeepTreatable(std::vector<Ref<FieldItem>>& items) {
    // The list is changed in place, so Skill_Wrench can filter its touch snapshot directly, while
    // Treatable wraps this for lists that are passed by value.
    if (!WeaponSkill_ArtificialHeart::CanTreatBasement())
        std::erase_if(items, [](const Ref<FieldItem>& item) { return Helpers::IsBasement(item.Get()); });
}

std::vector<Ref<FieldItem>> Treatable(std::vector<Ref<FieldItem>> items) {
    KeepTreatable(items);
    return items;
}

// Heals everything by a share of its health.
class Skill_Defect : public PassiveSkill {
public:
    using PassiveSkill::Execute;
    using PassiveSkill::PassiveSkill;
    void Execute() override {
        if (!CheckCanExecute()) return;
        ConsumeResources();
        // Each heal is rounded down. At a rate of 0.1, an item with 55 maximum health gets 5 and
        // one with 9 gets nothing, unless the bond raises its rate: at 0.2 the latter gets 1.
        for (const Ref<FieldItem>& item : Treatable(PlacedItems()))
            if (item)
                item->RecoverHp(ToInt32(std::floor(RateFor(*item) * static_cast<float>(item->MaxHp()))));
        PlayBounce();
    }

private:
    // Both sides are multiplied out, so no division by the maximum health is needed. With the
    // fallback of 50, an item at 49 of 100 is badly hurt (4900 < 5000) and one at 50 is not. The
    // fallback factor of 2 then doubles its rate.
    float RateFor(const FieldItem& item) const {
        constexpr std::string_view kBond = "B_FieldRepair";
        const bool isBadlyHurt = Bonds::IsActive(kBond) && static_cast<float>(item.Hp()) * 100 <
                                                               Bonds::GetAttributeValue(kBond, 0, 50) *
                                                                   static_cast<float>(item.MaxHp());
        return Value(0) * (isBadlyHurt ? std::max(0.0f, Bonds::GetAttributeValue(kBond, 1, 2)) : 1);
    }
};
REGISTER_SKILL(Skill_Defect);

// Heals what the princess touches. A cast that heals nothing is free.
class Skill_FirstAidKit : public CountedSkill {
public:
    using CountedSkill::CountedSkill;
    using CountedSkill::Execute;
    void UpdateValues() override { SetUsesPerWave(Value(0)); }
    void Execute() override {
        if (!CheckCanExecute()) return;
        // One list serves the whole cast, so what the bond notes in it for one item is still there
        // when the next is handled.
        std::vector<ILinkable*> healed;
        bool hasHelped = false;
        for (const Ref<FieldItem>& item : Treatable(TouchedItems())) {
            if (!item) continue;
            bool helps = false;
            // When the bond handles the item it returns true and reports through helps whether
            // that did any good. Only otherwise does the ordinary full heal run.
            if (!BondEffects::OnFirstAidKitApplied(item.Get(), &healed, &helps)) helps = HealFully(*item);
            hasHelped = hasHelped || helps;
        }
        // The base Execute is held back until some item was helped, because running it is what
        // spends the use.
        if (hasHelped) CountedSkill::Execute();
    }
};
REGISTER_SKILL(Skill_FirstAidKit);

// Repairs what the princess touches.
class Skill_Wrench : public PassiveSkill {
public:
    using PassiveSkill::Execute;
    using PassiveSkill::PassiveSkill;
    SkillValue Execute(const SkillValue& value) override {
        const std::int32_t frame = World::Current().Clock().Frame();
        // At most one repair happens in a frame. The frame is noted only after something treatable
        // was found, so an empty attempt does not block a later call in the same frame.
        if (!CheckCanExecute() || frame == _lastExecuteFrame) return value;
        const TouchSnapshot items;
        KeepTreatable(*items);
        if (items->empty()) return value;
        _lastExecuteFrame = frame;
        for (const Ref<FieldItem>& item : items) {
            if (!item) continue;
            // The repair is a share of the base maximum, so bonuses to maximum health do not
            // enlarge it. It is rounded up: a base of 25 at 0.1 gives 3.
            const float baseHealth =
                item->ReadAttributeInput(EUnitProperty::MaxHp, EPropertyBonusType::BaseValue);
            // The achievement gets the healing that was really applied, which can be less than the
            // amount asked for.
            AchievementEvents::TriggerWrenchRepair(
                item->RecoverHpWithResult(ToInt32(std::ceil(baseHealth * Value(0)))).AppliedHealing);
        }
        ConsumeResources();
        return value;
    }

private:
    std::int32_t _lastExecuteFrame = -1;
};
REGISTER_SKILL(Skill_Wrench);

// While the princess is with her dragon, everything heals a little.
class Skill_RedString : public PassiveSkill {
public:
    using PassiveSkill::Execute;
    using PassiveSkill::PassiveSkill;
    // Setting the cooldown to 0 makes the skill ready at once whenever its values change. The
    // period itself is applied in ConsumeResources.
    void UpdateValues() override {
        recoverCooldown = Value(0);
        SetCooldown(0);
    }
    void ConsumeResources() override {
        PassiveSkill::ConsumeResources();
        // Set after the base call, so that this skill's own period is the one that stands.
        SetCooldown(recoverCooldown);
    }
    float UpdateCooldownRatioUI() override {
        // The ratio grows as the wait runs out: with a period of 4 and 1 left it is 0.75. A period
        // of 0 shows as full and avoids the division.
        return recoverCooldown > 0 ? 1 - Clamp01(Cooldown() / recoverCooldown) : 1;
    }
    void Execute() override {
        // Nothing is spent while she is away from the dragon, so the skill stays ready and heals
        // as soon as she is near.
        if (!CheckCanExecute() || !IsWithDragon()) return;
        ConsumeResources();
        GameLog::LogFormat("[Skill_RedString] Execute, recoverCooldown: {0}", recoverCooldown);
        const std::int32_t armor =
            Bonds::IsActive("B_ArmorBond") ? Count(Bonds::GetAttributeValue("B_ArmorBond", 0, 1)) : 0;
        for (const Ref<FieldItem>& item : FieldItemSnapshot()) {
            if (!Helpers::IsOnField(item.Get())) continue;
            // Armor is decided before the heal. An item at 9 of 10 is healed to full now but gets
            // armor only from the next pulse, if it is still full then.
            if (armor > 0 && item->Hp() >= item->MaxHp()) item->AddArmor(armor);
            item->RecoverHp(recoverHPValue);
        }
    }

private:
    static constexpr float touchRadius = 1.5f;
    static constexpr std::int32_t recoverHPValue = 1;

    // Without a player the list stays empty and the answer is false.
    static bool IsWithDragon() {
        PlayerController* player = Helpers::MainPlayer();
        const ScratchList<Ref<SceneObject>> near;
        if (player) player->GetSurroundingObjects(*near, touchRadius);
        return std::ranges::any_of(*near, [](const Ref<SceneObject>& object) {
            return object && Helpers::IsBasement(object->TryGet<TowerBase>());
        });
    }

    float recoverCooldown = 4;
};
REGISTER_SKILL(Skill_RedString);

// What is destroyed in combat lands in the storage box, broken.
class Skill_WarpPortal : public StandingSkill {
public:
    explicit Skill_WarpPortal(SkillDataSO& data) : StandingSkill(data) { listeners.OnItemDead(&Rescue); }
    void Cleanup() override { listeners.Clear(); }

private:
    // This is 64 bits wide because std::min needs both arguments to have the same type as the
    // maximum health.
    static constexpr std::int64_t StoredHp = 1;

    // The dragon is left out, and outside combat nothing is saved. Unlike Skill_BigPolicy, this
    // gives the event no answer and does not release the field entity itself.
    static void Rescue(FieldItem* item) {
        StorageBoxController* storage = StorageBoxController::TryGetExisting();
        if (!storage || !Helpers::IsInCombat() || !item->gridUnit || Helpers::IsBasement(item) ||
            !item->UnitState())
            return;
        StorageBoxItem* stored =
            storage->StoreFromField(item->gridUnit.Get(), {}, [](StorageBoxItem* broken) {
                broken->SetStoredResources(std::min(broken->UnitState()->ReadMaximumHealth(), StoredHp), 0);
                broken->RefreshDamageMask();
                broken->MarkAsWarpPortalDestroyed();
            });
        if (!stored) return;
        stored->ResetVelocity();
        storage->SetStorageBoxOnSpawnPoint(stored->GridUnit());
    }

    SkillListeners listeners;
};
REGISTER_SKILL(Skill_WarpPortal);

// ---- armor

// Gives armor to what the princess touches.
class Skill_TurtleShell : public CountedSkill {
public:
    using CountedSkill::CountedSkill;
    using CountedSkill::Execute;
    // The limit comes from the record's cast limit, not from its values, and a fraction is cut
    // off: 2.9 gives 2 uses.
    void UpdateValues() override { SetUsesPerWave(std::trunc(SkillData()->SkillCastLimitValue)); }
    void Execute() override {
        if (!CheckCanExecute()) return;
        bool hasGiven = false;
        for (const Ref<FieldItem>& item : TouchedItems()) {
            if (!Helpers::IsOnField(item.Get())) continue;
            item->AddArmor(ToInt32(Value(0, 20)));
            hasGiven = true;
        }
        // A cast that reached nothing on the field does not get to the base Execute, so it costs
        // no use.
        if (hasGiven) CountedSkill::Execute();
    }
};
REGISTER_SKILL(Skill_TurtleShell);

// Defenders that stand side by side get armor.
class Skill_Dumbbell : public PassiveSkill {
public:
    using PassiveSkill::Execute;
    using PassiveSkill::PassiveSkill;
    void Execute() override {
        if (!CheckCanExecute()) return;
        // The cost is paid before any defender is looked for, so a cast that finds no pair is
        // spent as well.
        ConsumeResources();
        for (const Ref<FieldItem>& item : Helpers::FieldItems()) {
            // Both the item and at least one neighbour must be defenders. The number of neighbours
            // does not matter: a wall between two walls gets the armor once.
            if (!item || !IsDefender(item.Get()) || std::ranges::none_of(NeighboursOf(*item), &IsDefender))
                continue;
            item->AddArmor(ToInt32(Value(0, 5)));
            PlayBounce();
        }
    }

private:
    static bool IsDefender(const FieldItem* item) {
        return item->HasTag(EItemTag::Defend) ||
               SkillUtils::IsWallTower(dynamic_cast<const TowerBase*>(item));
    }
};
REGISTER_SKILL(Skill_Dumbbell);

// Each second of the princess's touch gives armor.
class Skill_SilverThread : public StandingSkill {
public:
    using StandingSkill::StandingSkill;
    void UpdateValues() override { armorPerSecond = RoundToInt(Value(0)); }
    void LogicUpdate() override {
        StandingSkill::LogicUpdate();
        // Part seconds are dropped outside combat, so none carries over into the next one.
        if (!Helpers::IsInCombat() || armorPerSecond < 1) return touches.clear();
        const TouchSnapshot items;
        // The bond treats the field walls as touched. One that she really touches is not added
        // twice, or its time would run at double speed.
        if (Bonds::IsActive("B_SilverReach"))
            for (const Ref<TowerBase>& wall : TowerSnapshot(&IsFieldWall))
                if (std::ranges::count(*items, Ref<FieldItem>(wall)) == 0) items->emplace_back(wall);
        // Whatever is not touched in this frame loses the part of a second that it had.
        std::erase_if(touches,
                      [&](const Touch& touch) { return std::ranges::count(*items, touch.item) == 0; });

        bool hasGiven = false;
        for (const Ref<FieldItem>& item : items) {
            if (!Helpers::IsOnField(item.Get())) continue;
            const std::int32_t seconds = TakeWholeSeconds(item);
            for (std::int32_t i = 0; i < seconds && item; ++i) item->AddArmor(armorPerSecond);
            hasGiven = hasGiven || seconds > 0;
        }
        if (hasGiven) PlayBounce();
    }
    void Cleanup() override { touches.clear(); }

private:
    struct Touch {
        Ref<FieldItem> item;
        float elapsed = 0;
    };

    // Time adds up for each item, and only whole seconds are paid out. At 0.98, a frame of 0.05
    // makes 1.03: 1 is returned and 0.03 stays for later.
    std::int32_t TakeWholeSeconds(const Ref<FieldItem>& item) {
        auto touch = std::ranges::find(touches, item, &Touch::item);
        // The insertion may move the vector's storage, so the iterator is replaced by the one that
        // insert returns.
        if (touch == touches.end()) touch = touches.insert(touch, {item});
        touch->elapsed += FrameSeconds();
        const float whole = std::floor(touch->elapsed);
        touch->elapsed -= whole;
        return ToInt32(whole);
    }

    std::vector<Touch> touches;
    std::int32_t armorPerSecond = 0;
};
REGISTER_SKILL(Skill_SilverThread);

// When a combat begins, the walls get armor for each heavy item.
class Skill_PressedBrick : public StandingSkill {
public:
    explicit Skill_PressedBrick(SkillDataSO& data) : StandingSkill(data) {
        listeners.OnTrigger(ESkillTriggerType::OnCombatStart, [this] { ArmWalls(); });
    }
    void Cleanup() override { listeners.Clear(); }

private:
    static constexpr float HeavyWeightThreshold = 20;

    void ArmWalls() {
        std::int32_t armor = 0;
        // A weight of exactly 20 counts, and walls are not excluded. With a value of 2 and three
        // heavy items, each wall gets 6. The sum saturates instead of overflowing.
        for (const Ref<FieldItem>& item : Helpers::FieldItems())
            if (WeightManager::GetWeight(&item->Object()) >= HeavyWeightThreshold)
                armor = AddSaturating(armor, Count(Value(0)));
        const std::vector<Ref<TowerBase>> walls = FieldWalls();
        if (armor < 1 || walls.empty()) return;
        for (const Ref<TowerBase>& wall : walls)
            if (wall) wall->AddArmor(armor);
        PlayBounce();
    }

    SkillListeners listeners;
};
REGISTER_SKILL(Skill_PressedBrick);

// Every few casts, everything gets armor.
class Skill_OrnamentalFan : public CastCountingSkill {
public:
    using CastCountingSkill::CastCountingSkill;

private:
    void OnThresholdReached() override {
        // The amount is the record's second value, with 2 as the fallback. The counting of casts
        // is left to the base class.
        Helpers::AddArmorToAllFieldItems(Count(Value(1, 2)));
        PlayBounce();
    }
};
REGISTER_SKILL(Skill_OrnamentalFan);

}  // namespace
}  // namespace game::skill_kit
