#include "catalog/black_board/game_black_board.h"
#include "combat/statuses/spike_target_registry.h"
#include "core/language/localization_kit.h"
#include "economy/coin_manager.h"
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/shop_controller.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/content/instantiate.h"
#include "engine/render/material.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "run/waves/spawn_manager.h"
#include "seeds/seed_manager.h"
#include "skills/catalogue/decoy_puppet_armor.h"
#include "skills/catalogue/global_bonus_skills.h"
#include "skills/catalogue/skill_clown_mask.h"
#include "skills/catalogue/skill_kit.h"
#include "skills/catalogue/skill_patrol_map.h"
#include "skills/catalogue/whetstone_qte_session.h"
#include "skills/focus_lens_temporary_controller.h"
#include "skills/hud/whetstone_qte_view.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_event_manager.h"
#include "skills/skill_manager.h"
#include "skills/skill_texts.h"
#include "skills/skill_ui_manager.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_next_run.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

// A gun and a wall beside it, with the princess between them.
class Catalogue : public PlayFixture {
protected:
    void SetUp() override {
        PlayFixture::SetUp();
        StartOnOpenBoard(*this);
        gun = PutUnit(*this, "T_Revolver", {2, 3}).TryGet<TowerBase>();
        wall = PutUnit(*this, "T_SapphireWall", {1, 2}).TryGet<TowerBase>();
    }
    void Fight() {
        LevelManager::Instance()->SwitchState(LevelState::Combat);
        Step(2);
        Princess().TeleportTo(gun->Transform().Position().XY() + Vector2{0, -0.5f});
        Step(2);
    }
    // Far from the gun, unless it is to stand beside the princess.
    EnemyBase& SpawnFoe(Vector2 fromPrincess = {9, 0}) {
        const Vector2 place = Princess().BodyPosition() + fromPrincess;
        EnemyBase& enemy = *SpawnManager::Instance()->SpawnEnemy("Armor", {place.x, place.y, 0});
        Step(2);
        return enemy;
    }
    void Cast() { PressKey(key::kSpace); }
    void Drop(std::string_view id) { SkillUIManager::Instance()->RemoveSkill(&SkillRecord(id)); }
    PlayerController& Princess() { return Find<PlayerController>(); }
    float Gun(EUnitProperty property) const { return gun->ReadPropertyValue(property); }

    Ref<TowerBase> gun, wall;
};

TEST_F(Catalogue, EveryRecordHasAClassAPictureAndWordsForAllItsNumbers) {
    for (const auto& [id, record] : SkillManager::Instance()->SkillDataManager()->SkillDataDict()) {
        SCOPED_TRACE(id);
        EXPECT_TRUE(SkillRegistry::TryFind(record->SkillClassName));
        EXPECT_TRUE(record->Icon);
        const std::string key = SkillTexts::Key(id) + "_Desc",
                          words = LocalizationKit::GetLocalizedText(SkillTexts::Table(*record), key);
        EXPECT_NE(words, key);
        for (std::size_t i = 0; i < record->SkillAttributeConfigs.size(); ++i)
            EXPECT_NE(words.find("{" + std::to_string(i) + "}"), words.npos);
    }
}

TEST_F(Catalogue, EverySkillPlaysInCombatAndLeavesNothingBehind) {
    const auto numbers = [&] {
        using enum EUnitProperty;
        return std::array{Gun(Atk),        Gun(AttackSpeed),  Gun(AttackRange),     Gun(BulletNum),
                          Gun(CriHitRate), Gun(CriHitDamage), Princess().BodyMass()};
    };
    Fight();
    // Time stands all but still, so that the wave neither ends nor harms the board.
    World().Clock().SetTimeScale(0.05f);
    SpawnFoe({1, 0});
    const auto before = numbers();
    for (const std::string& id : SkillManager::Instance()->SkillDataManager()->GetAllSkillsID()) {
        // What these give runs out by itself, or is meant to stay.
        const bool lingers = id == "S_Coal" || id == "S_EdibleOil" || id == "S_GoldIngot";
        if (lingers) continue;
        SCOPED_TRACE(id);
        GrantSkill(*this, id);
        Cast();
        if (SkillRecord(id).MaxStack > 1) GrantSkill(*this, id);
        Step(3);
        Drop(id);
        Step();
        ASSERT_TRUE(gun);
        ASSERT_EQ(numbers(), before);
    }
}

TEST_F(Catalogue, AllPassiveSkillsTogetherGetThroughAWave) {
    for (const auto& [id, record] : SkillManager::Instance()->SkillDataManager()->SkillDataDict())
        if (record->SkillType == ESkillType::Passive) GrantSkill(*this, id, record->MaxStack > 1 ? 2 : 1);
    Fight();
    Run(8);
    SavePicture("skills_all_passive");
    if (NewMetaSkillHelpers::IsInCombat()) SkipToLoot(*this);
    PlayToNextShop(*this);
}

TEST_F(Catalogue, CastsChangeTheGunForTheirTimeAndThenCoolDown) {
    const struct {
        std::string_view id;
        EUnitProperty property;
        float factor, added;
    } cases[] = {{"S_Coal", EUnitProperty::Atk, 1.3f, 0}, {"S_Whetstone", EUnitProperty::CriHitRate, 0, 100}};
    Fight();
    for (const auto& cast : cases) {
        SCOPED_TRACE(cast.id);
        const float before = Gun(cast.property);
        const Skill& skill = GrantSkill(*this, cast.id);
        Cast();
        EXPECT_NEAR(Gun(cast.property), before * cast.factor + cast.added, 0.01f);
        Run(1);
        SavePicture("skills_cast");
        Run(2.2);
        EXPECT_FLOAT_EQ(Gun(cast.property), before);
        EXPECT_FALSE(skill.CanExecute());
        Drop(cast.id);
    }
}

TEST_F(Catalogue, ABagOfGoldPaysForEachLevelThatCameWithIt) {
    CoinManager::Instance()->SetCoin(0);
    GrantSkill(*this, "S_BagofGold", 10);
    for (int throws = 0; throws < 2; ++throws) {
        SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnLootGot);
        Run(4);
        EXPECT_GE(CoinManager::Instance()->Coin(), 10);
        EXPECT_LE(CoinManager::Instance()->Coin(), 60);
    }
}

// Oil that is still wet isn't renewed, so the skill has to be ready when it dries.
TEST_F(Catalogue, AGunStaysOiledWhileThePrincessStandsBesideIt) {
    constexpr int kSeconds = 15;
    StartEmptyFight(*this);
    Princess().TeleportTo(gun->Transform().Position().XY());
    const float dry = Gun(EUnitProperty::AttackSpeed);
    for (int level = 1; level <= SkillRecord("S_EdibleOil").MaxStack; ++level) {
        SCOPED_TRACE(level);
        GrantSkill(*this, "S_EdibleOil");
        int dryFrames = 0;
        for (int frame = 0; frame < kSeconds * 60; ++frame) {
            Step();
            dryFrames += Gun(EUnitProperty::AttackSpeed) == dry;
        }
        EXPECT_LT(dryFrames, kSeconds);
    }
}

TEST_F(Catalogue, DoublePopEndsWithItsLastAttack) {
    GrantSkill(*this, "S_DoublePop");
    Fight();
    const float shots = Gun(EUnitProperty::BulletNum);
    Cast();
    gun->CallOnTowerAttack();
    EXPECT_EQ(Gun(EUnitProperty::BulletNum), 2 * shots);
    gun->CallOnTowerAttack();
    EXPECT_EQ(Gun(EUnitProperty::BulletNum), shots);
}

TEST_F(Catalogue, TheIceCubeFreezesWhatIsNearAndTheDeicerExecutesIt) {
    GrantSkill(*this, "S_IceCube");
    Fight();
    const Ref<EnemyBase> near = &SpawnFoe({-2, 0}), far = &SpawnFoe();
    Cast();
    EXPECT_TRUE(near->MovementController()->IsFrozen());
    EXPECT_FALSE(far->MovementController()->IsFrozen());
    GrantSkill(*this, "S_Deicer");
    Cast();
    EXPECT_TRUE(near->IsDead());
    EXPECT_FALSE(far->IsDead());
}

TEST_F(Catalogue, NoCastKillsABossAtOnce) {
    // A wave that ends meanwhile would take the boss with it.
    StartEmptyFight(*this);
    Princess().TeleportTo(gun->Transform().Position().XY() + Vector2{0, -0.5f});
    const auto trial = [&](const std::string& id) -> std::string {
        const Skill& skill = GrantSkill(*this, id);
        EnemyBase& boss = PutEnemy(*this, "B_SwordHero", Princess().BodyPosition() + Vector2{1, 0});
        const EnemyLife life(&boss);
        boss.FillHpTo(1'000'000);
        NewMetaSkillHelpers::Freeze(boss, nullptr, 3, 2);
        NewMetaSkillHelpers::Wound(boss, nullptr, 3);
        Step(2);
        if (!skill.CanExecute()) return "it can't be cast";
        Cast();
        Run(2.5);
        const bool survives = life.IsCurrent();
        if (survives) boss.Recycle();
        Drop(id);
        return survives ? "" : "it does";
    };
    const FamilyException exceptions[] = {{"S_Deicer", "It executes whoever is frozen, heroes too"}};
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::ActiveSkills), 6, {"S_Deicer"}), trial, exceptions), "");
}

TEST_F(Catalogue, TheFirstAidKitSpendsAUseOnlyWhenItHeals) {
    const Skill& kit = GrantSkill(*this, "S_FirstAidKit");
    Fight();
    Cast();
    EXPECT_EQ(kit.UseTimes(), 1);
    gun->SetHp(1);
    Cast();
    EXPECT_EQ(gun->Hp(), gun->MaxHp());
    EXPECT_EQ(kit.UseTimes(), 0);
}

TEST_F(Catalogue, TheFirstAidKitIsNoFeastForGunsThatLiveOnOverhealing) {
    GrantSkill(*this, "S_FirstAidKit");
    TowerBase& leech = PutTower(*this, "T_BloodPistol", {4, 3});
    Fight();
    const float attack = leech.ReadPropertyValue(EUnitProperty::Atk);
    Princess().TeleportTo(leech.Transform().Position().XY() + Vector2{0, -0.5f});
    leech.SetHp(leech.MaxHp() - 1);
    Cast();
    EXPECT_EQ(leech.Hp(), leech.MaxHp());
    EXPECT_EQ(leech.ReadPropertyValue(EUnitProperty::Atk), attack);
}

TEST_F(Catalogue, TheWrenchRepairsWhatThePrincessTouches) {
    GrantSkill(*this, "S_Wrench");
    gun->SetHp(1);
    Fight();
    Run(2.5);
    EXPECT_GT(gun->Hp(), 1);
}

TEST_F(Catalogue, TheJarMovesAllArmorToTheTowerWithTheLeast) {
    GrantSkill(*this, "S_MagneticJar");
    StartEmptyFight(*this);
    const auto standBetween = [&] {
        Princess().TeleportTo(gun->Transform().Position().XY() + Vector2{0, -0.5f});
        Step(2);
    };
    standBetween();
    gun->AddArmor(3);
    wall->AddArmor(4);
    Cast();
    EXPECT_EQ(gun->Armor() + wall->Armor(), 0);
    Run(0.5);
    standBetween();
    gun->AddArmor(1);
    Cast();
    EXPECT_EQ(wall->Armor(), 7);
}

// She chooses it by where she stands, whichever way the two lie.
TEST_F(Catalogue, OneThatIsForASingleGunTakesTheNearerOfTwo) {
    for (const char* skill : {"S_CursedBlade", "S_GoldIngot"})
        for (const Vector2Int beside : {Vector2Int{2, 1}, Vector2Int{1, 2}})
            for (const float way : {0.4f, 0.6f}) {
                StartOnOpenBoard(*this);
                const TowerBase& first = PutTower(*this, "T_Pistol", {1, 1});
                const TowerBase& second = PutTower(*this, "T_Pistol", beside);
                const float before = first.ReadPropertyValue(EUnitProperty::Atk);
                GrantSkill(*this, skill);
                CoinManager::Instance()->SetCoin(50);
                StartQuietFight(*this);
                PlayerController::MainPlayer()->TeleportTo(
                    LerpUnclamped(first.Transform().Position(), second.Transform().Position(), way).XY());
                Step(2);
                PressKey(key::kSpace);
                EXPECT_EQ(first.ReadPropertyValue(EUnitProperty::Atk) == before, way > 0.5f) << skill << way;
                EXPECT_EQ(second.ReadPropertyValue(EUnitProperty::Atk) == before, way < 0.5f) << skill << way;
            }
}

TEST_F(Catalogue, WhatItTakesFromAGunStandsOverIt) {
    for (const char* skill : {"S_CursedBlade", "S_GreedyHand"}) {
        StartOnOpenBoard(*this);
        const TowerBase& gun = PutTower(*this, "T_Pistol", {1, 1});
        GrantSkill(*this, skill);
        StartQuietFight(*this);
        std::vector<std::string> numbers;
        const Subscription reading = FloatingTextManager::Instance()->textShown.Subscribe(
            [&](std::string_view text, EFloatingTextType type) {
                if (type == EFloatingTextType::TowerHurt) numbers.emplace_back(text);
            });
        PlayerController::MainPlayer()->TeleportTo(gun.Transform().Position().XY());
        Step(2);
        PressKey(key::kSpace);
        EXPECT_EQ(gun.Hp(), 1) << skill;
        EXPECT_EQ(numbers, std::vector{std::to_string(gun.MaxHp() - 1)}) << skill;
    }
}

TEST_F(Catalogue, TheGoldenBulletFollowsThePurse) {
    const float attack = Gun(EUnitProperty::Atk);
    GrantSkill(*this, "S_GoldenBullet");
    CoinManager::Instance()->SetCoin(20);
    EXPECT_FLOAT_EQ(Gun(EUnitProperty::Atk), attack + 4);
    CoinManager::Instance()->SetCoin(0);
    EXPECT_FLOAT_EQ(Gun(EUnitProperty::Atk), attack);
}

TEST_F(Catalogue, ABonusForNeighboursReachesWhatIsCombinedAndEndsWithASale) {
    const auto speed = [this](Vector2Int cell) {
        Step(3);
        return Ref(UnitOnCell(cell))->Get<TowerBase>().ReadPropertyValue(EUnitProperty::AttackSpeed);
    };
    GrantSkill(*this, "S_Lubricant");
    CombinableUnit& main = PutUnit(*this, "T_Pistol", {6, 1}).Get<CombinableUnit>();
    CombinableUnit* sub[] = {&PutUnit(*this, "T_Pistol", {8, 3}).Get<CombinableUnit>()};
    GridUnit& neighbour = PutUnit(*this, "T_PierceArrow", {6, 2});
    Step(3);
    CombinationManager::Instance()->Combine(&main, sub);
    const float together = speed({6, 1});
    Find<ShopController>().Sell(&neighbour);
    const float alone = speed({6, 1});
    EXPECT_GT(together, alone);
    Drop("S_Lubricant");
    EXPECT_FLOAT_EQ(speed({6, 1}), alone);
}

TEST_F(Catalogue, TheCatalystLetsGoOfAGunThatACoatingCures) {
    TowerBase& poisoner = PutUnit(*this, "T_PoisonGun", {5, 3}).Get<TowerBase>();
    GrantSkill(*this, "S_Catalyst");
    const float reduced = poisoner.ReadPropertyValue(EUnitProperty::Atk);
    poisoner.Coatings()->ApplyCoating(poisoner.gridUnit.Get(), "P_DiamondCoating", false);
    Step(2);
    const float cured = poisoner.ReadPropertyValue(EUnitProperty::Atk);
    EXPECT_GT(cured, reduced);
    Drop("S_Catalyst");
    EXPECT_FLOAT_EQ(poisoner.ReadPropertyValue(EUnitProperty::Atk), cured);
}

TEST_F(Catalogue, TheWarpPortalRescuesADestroyedTower) {
    GrantSkill(*this, "S_WarpPortal");
    Fight();
    DamageInfo blow;
    blow.damage = 9999;
    gun->TakeDamage(blow);
    Run(1);
    const std::vector<StorageBoxItem*> stored = StorageBoxController::Instance()->Items();
    ASSERT_EQ(stored.size(), 1u);
    EXPECT_TRUE(stored[0]->WasWarpPortalDestroyed());
    EXPECT_TRUE(stored[0]->repairBadge->IsActiveSelf());
}

TEST_F(Catalogue, TheAirFreshenerActsOnlyInAFightAlsoAfterContinuing) {
    const float plain = Gun(EUnitProperty::Atk);
    GrantSkill(*this, "S_AirFreshener", 2);
    EXPECT_EQ(Gun(EUnitProperty::Atk), plain);
    SaveAndContinueInShop(*this);
    gun = UnitOnCell({2, 3})->TryGet<TowerBase>();
    EXPECT_EQ(Gun(EUnitProperty::Atk), plain);
    Fight();
    EXPECT_GT(Gun(EUnitProperty::Atk), plain);
}

TEST_F(Catalogue, TheStopwatchShortensCooldownsAndAddsUses) {
    GrantSkill(*this, "S_Stopwatch");
    const Skill &coal = GrantSkill(*this, "S_Coal"), &shell = GrantSkill(*this, "S_TurtleShell");
    EXPECT_EQ(shell.UseTimes(), 3);
    Fight();
    Cast();
    EXPECT_NEAR(coal.Cooldown(), coal.SkillData()->SkillCastLimitValue * 0.8f, 0.1f);
}

TEST_F(Catalogue, TheWhetstonesGameIsPaidWhenItsThirdPressEndsIt) {
    const Skill& whetstone = GrantSkill(*this, "S_WhetstoneV2");
    Fight();
    Cast();
    Run(0.5);
    SavePicture("skills_whetstone");
    // It lies over every window.
    const auto& bar = *Find<WhetstoneQteView>().panel;
    EXPECT_TRUE(bar.IsActive());
    PressKey(key::kEscape);
    Run(0.5);
    EXPECT_FALSE(bar.IsActive());
    PressKey(key::kEscape);
    Run(0.5);
    EXPECT_TRUE(bar.IsActive());
    Cast();
    Cast();
    EXPECT_EQ(whetstone.Cooldown(), 0);
    Cast();
    EXPECT_GT(whetstone.Cooldown(), 0);
    EXPECT_FLOAT_EQ(Gun(EUnitProperty::CriHitRate), 100);
    Run(0.5);
    EXPECT_FALSE(World().FindFirst<WhetstoneQteView>());
}

TEST_F(Catalogue, AFireworkGainedWhileThePepperBurnsKeepsItsWholeBonus) {
    GrantSkill(*this, "S_Pepper");
    Fight();
    Cast();
    GrantSkill(*this, "S_Firework");
    const float firework = SkillRecord("S_Firework").GetSkillAttributeValues(1)[0];
    EXPECT_FLOAT_EQ(Skill_Firework::GlobalExplosionRadiusBonus,
                    firework + SkillRecord("S_Pepper").GetSkillAttributeValues(1)[0]);
    SkipToLoot(*this);
    EXPECT_FLOAT_EQ(Skill_Firework::GlobalExplosionRadiusBonus, firework);
}

TEST_F(Catalogue, TheDiceIsAnotherSkillForTheLengthOfACombat) {
    const Skill& dice = GrantSkill(*this, "S_Dice", 2);
    Fight();
    EXPECT_NE(dice.DisplayData(), dice.SkillData());
    EXPECT_EQ(dice.DisplayData()->SkillType, ESkillType::Active);
    Cast();
    SkipToLoot(*this);
    EXPECT_EQ(dice.DisplayData(), dice.SkillData());
}

TEST_F(Catalogue, TheGrenadeBurnsAndPullsWhenItsFuseHasRunDown) {
    GrantSkill(*this, "S_GravityGrenade");
    Fight();
    const Vector2 center = Princess().BodyPosition();
    Cast();
    Run(1.8);
    const Ref<EnemyBase> enemy = &SpawnFoe({-3, 0});
    const std::int32_t health = enemy->Hp();
    ASSERT_TRUE(RunUntil([&] { return enemy->Hp() <= health - 40; }, 1));
    Run(0.25);
    SavePicture("skills_grenade");
    EXPECT_LT((enemy->Transform().Position().XY() - center).Length(), 2);
}

TEST_F(Catalogue, WhatIsDroppedOnTheFieldIsGoneAfterTheWave) {
    for (const char* id : {"S_TrashCan", "S_DecoyDoll", "S_CompoundEye", "S_PenguinSuit", "S_Doge"})
        GrantSkill(*this, id);
    StartEmptyFight(*this);
    float x = -6;
    for (const char* id : {"S_TrashCan", "S_DecoyDoll", "S_CompoundEye"}) {
        Princess().TeleportTo({x += 2, -2.5f});
        Step(2);
        SkillManager::Instance()->FindSkillById(id)->Execute();
    }
    Princess().TeleportTo({3, -2.5f});
    Run(1);
    SavePicture("skills_dropped");
    const Ref<SceneObject> dropped[] = {&Find("TrashBin(Clone)"), &Find("Skill_DecoyDoll_Runtime"),
                                        &Find("CompoundEyeTemporary(Clone)")};
    SkipToLoot(*this);
    for (const Ref<SceneObject>& object : dropped) EXPECT_FALSE(object);
}

TEST_F(Catalogue, ACanIsSetDownClearOfThePrincessEvenInACorner) {
    GrantSkill(*this, "S_TrashCan");
    StartEmptyFight(*this);
    for (const Vector2 place : {Vector2{3, 2}, Vector2{99, 99}, Vector2{-99, -99}}) {
        Princess().TeleportTo(place);
        Step(3);
        const Vector2 before = Princess().BodyPosition();
        Cast();
        Run(0.3);
        EXPECT_LT((Princess().BodyPosition() - before).Length(), 0.02f);
    }
}

TEST_F(Catalogue, TheLensIsAHologramThatFadesAway) {
    StartEmptyFight(*this);
    const Ref<SceneObject> lens = Instantiate(*Load<SceneObject>("Prefabs/Skills/FocusLensTemporary"),
                                              Placement{.position = Vector3{3, 0, 0}});
    auto& controller = lens->Get<FocusLensTemporaryController>();
    controller.Initialize(2, 0.3f, 0.3f, 30);
    Run(1);
    SavePicture("skills_lens");
    EXPECT_EQ(controller.spriteRenderer->OwnMaterial().GetFloat(PropertyIdOf("_HologramBlend")), 1);
    Run(1.2);
    EXPECT_FALSE(lens);
}

TEST_F(Catalogue, EnemiesBreakTheDecoyBeforeTheyGoOn) {
    GrantSkill(*this, "S_DecoyDoll");
    StartEmptyFight(*this);
    Princess().TeleportTo({-8, 0});
    Cast();
    const Ref<DecoyPuppetArmor> puppet = &Find<DecoyPuppetArmor>();
    const std::int32_t armor = puppet->Armor();
    CeaseFire(*this);
    PutEnemy(*this, "Armor", {-8, 2});
    EXPECT_TRUE(RunUntil([&] { return !puppet || puppet->Armor() < armor; }));
}

TEST_F(Catalogue, TheBarricadeGivesSpikesOnlyAtTheEdge) {
    const auto spikesOf = [](const SceneObject& unit) {
        std::int32_t stack = 0, damage = 0;
        return SpikeHostQuery::TryGetState(&unit, stack, damage) ? stack : 0;
    };
    const GridUnit& corner = PutUnit(*this, "T_Revolver", {0, 0});
    auto& land = Find<UnlockChunkManager>();
    land.CreateChunk(Board().GridPosToWorldPos({2, 4}));
    GrantSkill(*this, "S_Barricade");
    EXPECT_EQ(spikesOf(corner.Object()), 2);
    EXPECT_EQ(spikesOf(gun->Object()), 2);
    // As a shovel does, in the middle of a fight.
    land.TryOpenChunkAtGridPos({2, 4}, true);
    Step(2);
    EXPECT_EQ(spikesOf(corner.Object()), 2);
    EXPECT_EQ(spikesOf(gun->Object()), 0);
}

TEST_F(Catalogue, TheBarricadeLeavesTheGunInASurvivorsHandsAlone) {
    GameBlackBoard::Instance()->SetGameMode(EGameMode::Survivor);
    TowerBase& held = PutUnit(*this, "T_Pistol", {0, 0}).Get<TowerBase>();
    Ref(SurvivorWeaponSlot::Ensure(PlayerController::MainPlayer()))->Attach(&held);
    PlayerController::MainPlayer()->TeleportTo({-7, 3});
    Step(2);
    GrantSkill(*this, "S_Barricade");
    Step(2);
    std::int32_t stack = 0, damage = 0;
    EXPECT_FALSE(SpikeHostQuery::TryGetState(&held.Object(), stack, damage) && stack > 0);
}

TEST_F(Catalogue, AScrapClaimSavesAnItemFromItsDeath) {
    GrantSkill(*this, "S_BigPolicy");
    GrantSkill(*this, "S_Recoverer");
    StartEmptyFight(*this);
    std::size_t destroyed = 0;
    for (int x = 0; x < 12; ++x, ++destroyed) {
        auto& tower = PutUnit(*this, "T_Revolver", {x, 0}).Get<TowerBase>();
        Step();
        DamageInfo blow;
        blow.damage = 9999;
        tower.TakeDamage(blow);
    }
    Run(1);
    const std::size_t saved = StorageBoxController::Instance()->Items().size();
    EXPECT_TRUE(saved > 0 && saved < destroyed) << saved;
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(Catalogue, EthyleneRipensEverySeedThatTheSowingBagDoubled) {
    GrantSkill(*this, "S_SowingBag", 3);
    const Skill& ethylene = GrantSkill(*this, "S_Ethylene");
    StartEmptyFight(*this);
    Cast();
    EXPECT_EQ(ethylene.UseTimes(), 2);
    SeedManager& seeds = Find<SeedManager>();
    for (int i = 0; i < 20; ++i) seeds.PlaceSeed({3, 2, 0}, false, 5);
    const std::int32_t sown = seeds.SeedCount();
    EXPECT_TRUE(sown > 20 && sown <= 40) << sown;
    Run(1);
    Cast();
    EXPECT_EQ(seeds.FruitCount(), sown);
    EXPECT_EQ(ethylene.UseTimes(), 1);
}

TEST_F(Catalogue, TheCoinsThatABossTakesToStayAwayAreExplained) {
    GrantSkill(*this, "S_GoldenIdol");
    CoinManager::Instance()->SetCoin(60);
    EnemySpawnDataPerPoint boss;
    boss.ID = "B_ShieldHero";
    boss.Count = 1;
    std::string shown;
    const Subscription listening =
        Find<FloatingTextManager>().textShown.Subscribe([&](std::string_view text, auto) { shown += text; });
    StartWaveOf(*this, {boss});
    ASSERT_TRUE(RunUntil([] { return CoinManager::Instance()->Coin() == 20; }));
    Run(0.3);
    SavePicture("paid_boss");
    EXPECT_EQ(shown, "A boss took 40 coins to stay away");
}

TEST(PatrolMap, TheRouteGoesRoundTheLargestRegion) {
    const PatrolRoute route = PatrolRoute::Around({{0, 0}, {0, 1}, {1, 0}, {2, 1}, {5, 5}}, {}, 2);
    EXPECT_FLOAT_EQ(route.Length(), 16);
    EXPECT_EQ(route.SamplePath(-16), Vector2(-1, -1));
    EXPECT_FLOAT_EQ(route.FindClosestPathDistance({2, -5}), 3);
}

TEST(WhetstoneGame, TheWindowNarrowsAndItsEdgesCount) {
    WhetstoneQteSession game;
    game.Begin(0);
    EXPECT_TRUE(game.Submit(1));
    EXPECT_FLOAT_EQ(game.WindowStart, 0.7f);
    EXPECT_FALSE(game.Submit(1));
    game.Tick(1.1f);
    EXPECT_TRUE(game.Submit(0));
    EXPECT_FALSE(game.Active);
    EXPECT_EQ(game.Successes, 2);
}

// Blows that do no damage may come as fast as they like, and cost who strikes a wall with spikes.
TEST_F(Catalogue, EachLevelOfTheClownMaskIsBetterForAWall) {
    std::int64_t lostBefore = INT64_MAX, prickedBefore = 0;
    for (std::int32_t level = 1; level <= SkillRecord("S_ClownMask").MaxStack; ++level) {
        StartOnOpenBoard(*this);
        const auto& target = PutUnit(*this, "T_SapphireWall", {2, 4}).Get<TowerBase>();
        GrantSkill(*this, "S_HedgehogSkin");
        GrantSkill(*this, "S_ClownMask", level);
        StartEmptyFight(*this);
        CeaseFire(*this);
        const EnemyBase& knight = PutEnemy(
            *this, "Knight", NearestPlaceToStand(*this, target.Transform().Position().XY(), {-1, 0}));
        Run(1);
        Cast();
        Run(8);
        const std::int64_t lost = target.MaxHp() - target.Hp(), pricked = knight.MaxHp() - knight.Hp();
        EXPECT_LE(lost, lostBefore) << level;
        EXPECT_GT(pricked, prickedBefore) << level;
        lostBefore = lost;
        prickedBefore = pricked;
    }
}

// The lower level of the Dice lasts two seconds less.
TEST_F(Catalogue, AClownMaskGoesOnWhenThatOfTheDiceEnds) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_SapphireWall", {2, 4});
    GrantSkill(*this, "S_ClownMask", 3);
    GrantSkill(*this, "S_Dice");
    SkillManager::Instance()->RegisterRuntimeSkillFilter(
        this, [](const SkillDataSO& record) { return record.ID == "S_ClownMask"; });
    StartQuietFight(*this);
    const EnemyBase& dummy = PutDummy(*this, {4, 2});
    Cast();
    const auto isWorn = [&] {
        return dummy.AttackController()->IsClownMaskDamageSuppressed() && Skill_ClownMask::IsEffectActive();
    };
    EXPECT_FALSE(RunUntil([&] { return !isWorn(); }, 4.8));
    EXPECT_TRUE(RunUntil([] { return !Skill_ClownMask::IsEffectActive(); }, 0.5));
}

}  // namespace
}  // namespace game
