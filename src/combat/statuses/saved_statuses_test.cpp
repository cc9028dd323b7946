// Statuses that outlast a save: as the run's checkpoint brings them back, and as saved effects.

#include "combat/statuses/armor_retention_service.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/statuses/status_test_fixture.h"
#include "field/physics2d/light_body.h"
#include "mechanics/links/link_manager.h"
#include "save/save_manager.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

// Knows units by their content ids.
class Names final : public IGameplayPersistentEntityResolver {
public:
    std::map<std::string, EntityHandle> entities;

    std::string GetPersistentId(EntityHandle entity) override {
        // The map is keyed by name, so the way back is a search. An entity that nobody named gets
        // the empty id.
        for (const auto& [name, known] : entities)
            if (known == entity) return name;
        return {};
    }
    EntityHandle ResolvePersistentId(const std::string& name) override {
        // An unknown name gives an empty handle instead of an exception, which leaves the refusal
        // to the effect's codec; the broken states that name "Z" depend on this.
        return entities.contains(name) ? entities.at(name) : EntityHandle();
    }
};

// Takes an active effect apart into the pieces a save would hold and puts them on another unit,
// without writing a file. Sources are stored as ids and looked up again through the names
// resolver.
class SavedStatuses : public StatusFixture {
protected:
    struct Saved {
        GameplayEffectSpec spec;
        double remaining = -1, remainingPeriod = -1;
        GameplayCustomEffectStateSnapshot state;
    };

    // Usable for effects whose state factory is also a codec. For another one the cast gives null,
    // which Save would dereference.
    static ICustomEffectStatePersistence* PersistenceOf(EffectRuntimeId effect) {
        return dynamic_cast<ICustomEffectStatePersistence*>(
            &*Session().world.Catalogs().effects.Get(effect).CustomStateFactory());
    }
    Saved Save(const Component& unit, std::string_view assetId) {
        const ActiveGameplayEffect& effect = *Carried(unit, assetId);
        ICustomEffectStatePersistence& codec = *PersistenceOf(effect.effectRuntimeId);
        // Effects keep absolute times, but a saved one may return at another time, so the
        // difference is kept: expiring at 7 when it is 4 gives 3. Endless times become -1.
        const auto left = [](double time) { return std::isinf(time) ? -1 : time - Session().Time(); };
        return {
            {.effectRuntimeId = effect.effectRuntimeId,
             .effectConfigHandle = effect.effectConfigHandle,
             .source = effect.source,
             .stackDelta = effect.stackCount,
             .duration = std::isinf(effect.duration) ? -1 : effect.duration,
             .level = effect.level,
             .magnitude = effect.magnitude,
             .period = effect.period},
            left(effect.expirationTime),
            left(effect.nextPeriodicTime),
            {codec.PersistenceId(), codec.PersistenceVersion(), codec.Capture(*effect.customState, names)}};
    }
    // Empty when it is back, else why not.
    std::string Restore(const Component& unit, const Saved& saved) {
        // A failure can come as a result or as an Error. Both become text, so that a test can
        // compare with the codec's exact message.
        try {
            return SystemOf(unit)
                           .RestoreEffect(saved.spec, saved.remaining, saved.remainingPeriod, &saved.state,
                                          &names)
                           .Succeeded()
                       ? ""
                       : "refused";
        } catch (const Error& failure) {
            return failure.Message();
        }
    }
    TowerBase& Named(const std::string& id, Vector2Int cell) {
        TowerBase& wall = Wall(id, cell);
        names.entities[id] = wall.CombatEntity();
        return wall;
    }

    Names names;
};

TEST_F(SavedStatuses, AContinuedRunHasThemAgainFromTheSameSources) {
    PutTower(*this, "T_IceShooter", {1, 1});
    PutGene(*this, "P_WhiteLily", {0, 1});
    PutGene(*this, "P_LizardTails", {2, 1});
    PutTower(*this, "T_ThornsWall", {1, 4});
    PutGene(*this, "P_CrystalSpike", {1, 5});
    PutTower(*this, "T_FrostAssaultCannon", {8, 0});
    PutTower(*this, "T_IceShooter", {7, 0});
    for (const char* skill : {"S_Fridge", "S_HedgehogSkin", "S_ConchShell"}) GrantSkill(*this, skill);
    LinkManager::Instance()->UpdateLinks();
    Run(1);
    // Looks the units up by cell on each call, because handles from before the reload no longer
    // apply. The text holds periods and strengths but no time left, so running 1 second before and
    // 3 after does not matter.
    const auto describe = [&] {
        auto &gun = UnitOnCell({1, 1})->Get<TowerBase>(), &wall = UnitOnCell({1, 4})->Get<TowerBase>();
        const auto cannon = Services().ProjectileStatuses()->TryGetRegisteredConfig(
            UnitOnCell({8, 0})->Get<TowerBase>().CombatEntity());
        names.entities = {{"gun", gun.CombatEntity()},
                          {"lily", UnitOnCell({0, 1})->Get<GeneBase>().CombatEntity()},
                          {"tails", UnitOnCell({2, 1})->Get<GeneBase>().CombatEntity()}};
        // An empty text says that the setup itself did not take effect. The ASSERT_NE below relies
        // on it, since two empty texts would compare as equal.
        if (Stacks(gun, "GE_Heal") != 2 || !Carried(gun, "GE_KeepArmor") ||
            !(cannon->frozenDurationBonus > 0))
            return std::string();
        return Format("{0} every {1}; {2} and {3} %; spikes {4}; blocks {5} %; freezes {6} longer",
                      Save(gun, "GE_Heal").state.data, Carried(gun, "GE_Heal")->period,
                      Services().ArmorRetention()->GetKeepArmor(&gun.Object()),
                      Services().ArmorRetention()->GetKeepArmorPercent(&gun.Object()), SpikesOf(wall),
                      DamageNegationRules::GetDamageNegateChance(&wall.Object()),
                      cannon->frozenDurationBonus);
    };
    const std::string before = describe();
    ASSERT_NE(before, "");
    const auto saves = [] { return SaveManager::TryGetExisting(); };
    ASSERT_TRUE(saves()->SaveLevel() && saves()->SaveAutoSave());
    Start({.scene = "MainMenu", .seed = 99});
    ASSERT_TRUE(saves()->CheckCanContinue());
    saves()->ContinueGame();
    // Continuing takes a while to reload the scene. Asking earlier would look for units on cells
    // that may not be filled yet.
    ASSERT_TRUE(RunUntil([&] { return !saves()->IsReloadingScene(); }));
    Run(3);
    EXPECT_EQ(describe(), before);
}

TEST_F(SavedStatuses, EachSavedStateComesBackAndGoesOnWorking) {
    TowerBase &a = Named("A", {0, 0}), &b = Named("B", {2, 0}), &holder = Wall("Holder", {4, 0}),
              &heir = Wall("Heir", {6, 0});
    Fight();
    EnemyBase &bearer = Dummy(), &twin = Dummy(), &warded = Dummy(), &wardedTwin = Dummy();
    const GameplayStatusCatalog& known = Catalog();
    // The last number returns as ProviderId 7 or 8 in the expected armor texts, and the 0 as
    // SourceTypeId.
    const GameplaySource fromA(a.CombatEntity(), 0, 7), fromB(b.CombatEntity(), 0, 8);
    // Goes on before the poison, whose 1 + 3 stacks make up the expected state of 4.
    Apply(bearer, known.ColdVenom->CreateSpec(fromA, false));
    Poison(bearer, 1, &a);
    Poison(bearer, 3, &b);
    Freeze(bearer, 5, 3);
    // Order counts: the plague of 30 comes second and must leave the 50 in place, and stone skin
    // gets its 3 before a wound uses one up, so 2 are expected. Slow keeps its 1 and 2 apart by
    // source.
    for (const GameplayEffectSpec& spec :
         {known.Plagued->CreateSpec(fromA, 5, 50), known.Plagued->CreateSpec(fromA, 5, 30),
          known.Slow->CreateSpec(fromA, 1, 5, 1), known.Slow->CreateSpec(fromB, 2, 5, 1),
          known.Wound->CreateStoneSkinSpec(fromA, 3), known.Wound->CreateSpec(fromA, 1),
          GameplayEffectSpec{.effectRuntimeId = known.Frozen->BossGate, .source = fromA, .stackDelta = 1}})
        Apply(bearer, spec);
    Apply(warded, known.MagicProtection->CreateSpec(fromA, 2));
    // One spike each of their own, so the restored skill's 3 must add up to 4 on the heir.
    for (TowerBase* wall : {&holder, &heir}) SpikeHostCommands::Apply(&wall->Object(), 1);
    for (const GameplayEffectSpec& spec :
         {known.Regeneration->CreatePeriodicSpec(fromA, 2, 4),
          known.Regeneration->CreatePeriodicSpec(fromB, 2, 6), known.Armor->CreateKeepArmorSpec(fromA, 10),
          known.Armor->CreateKeepArmorSpec(fromB, 15), known.Armor->CreateCombatStartSpec(fromA, 1),
          known.Armor->CreateCombatEndSpec(fromB, 2), known.TimedSkills->CreatePuffSpikesSpec(fromA, 5, 3)})
        Apply(holder, spec);

    const std::string poison = Format(
        R"({{"Sources":[{{"Source":"A","SourceTypeId":{0},"Stacks":1}},{{"Source":"B","SourceTypeId":{1},"Stacks":3}}]}})",
        SourceOf(a).sourceTypeId, SourceOf(b).sourceTypeId);
    // Each row saves an effect from one unit and restores it on another, with the codec written as
    // id/version. The texts are exact, so a changed save format shows up here.
    const struct {
        const Component *from, *to;
        std::string_view effect;
        std::string codec, data;
    } kCases[] = {
        {&bearer, &twin, kPoison, "Status.Poison.Sources/1", poison},
        {&bearer, &twin, "GameplayEffect.Debuff.Plagued", "Content.Status.Plagued/1", "50"},
        {&bearer, &twin, "GameplayEffect.Debuff.ColdVenom", "Content.Status.ColdVenom/1", "4"},
        {&bearer, &twin, kFrozen, "Status.Frozen.Mass/1", "3"},
        {&bearer, &twin, "Control.BossFrozenGate", "Control.BossFrozenGate/1", "0"},
        {&bearer, &twin, kSlow, "Status.Slow.Sources/1",
         R"({"Sources":[{"Source":"A","Stacks":1},{"Source":"B","Stacks":2}]})"},
        {&bearer, &twin, "GE_ET_StoneSkin", "Trait.StoneSkin.WoundImmunity/1", "2"},
        {&warded, &wardedTwin, "GE_ET_MagicProtection", "NewGAS.MagicProtection.State/1", "2"},
        {&holder, &heir, "GE_Heal", "Status.Regeneration.PeriodicSources/1",
         R"({"Sources":[{"Source":"A","Amount":4.0},{"Source":"B","Amount":6.0}]})"},
        {&holder, &heir, "GE_KeepArmor", "Status.Armor.Keep/2",
         R"({"Sources":[{"Source":"A","SourceTypeId":0,"ProviderId":7,"Armor":10},{"Source":"B","SourceTypeId":0,"ProviderId":8,"Armor":15}]})"},
        {&holder, &heir, "GE_GetArmorOnCombatStart", "Status.Armor.CombatStart/2",
         R"({"Sources":[{"Source":"A","SourceTypeId":0,"ProviderId":7,"Armor":1}]})"},
        {&holder, &heir, "GE_GetArmorOnCombatEnd", "Status.Armor.CombatEnd/2",
         R"({"Sources":[{"Source":"B","SourceTypeId":0,"ProviderId":8,"Armor":2}]})"},
        {&holder, &heir, "GE_PuffSpikes", "Content.Skill.PuffSpikes/1", "3"},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.effect);
        const Saved saved = Save(*row.from, row.effect);
        EXPECT_EQ(Format("{0}/{1}", saved.state.codecId, saved.state.version), row.codec);
        EXPECT_EQ(saved.state.data, row.data);
        // Stops on failure, because the next Save would find no effect on the receiver.
        ASSERT_EQ(Restore(*row.to, saved), "");
        // Saving the copy again shows that the codec kept what it was given, not merely that it
        // accepted the text.
        EXPECT_EQ(Save(*row.to, row.effect).state.data, row.data);
        EXPECT_EQ(Stacks(*row.to, row.effect), Stacks(*row.from, row.effect));
    }

    heir.SetHp(10);
    Run(1.05);
    EXPECT_EQ(HealthLost(twin), 5 * 6);
    EXPECT_EQ(twin.Rb()->Mass(), bearer.Rb()->Mass());
    EXPECT_EQ(twin.ReadPropertyValue(EUnitProperty::MoveSpeed),
              bearer.ReadPropertyValue(EUnitProperty::MoveSpeed));
    EXPECT_EQ(SpikesOf(heir), 4);
    // A restored share must still belong to its living source: with A gone, its poison stack, its
    // 10 kept armor and its healing of 4 go too, and those of B stay.
    Remove(a);
    EXPECT_EQ(PoisonShares(twin), "B:3");
    EXPECT_EQ(Services().ArmorRetention()->GetKeepArmor(&heir.Object()), 15);
    Run(1);
    // Regeneration has a period of 2 seconds, so its tick falls between 1.05 and 2.05 seconds,
    // after A left. The 10 health therefore gains B's 6 and not 4 + 6.
    EXPECT_EQ(heir.Hp(), 16);
}

TEST_F(SavedStatuses, ABrokenStateIsRefusedAndLeavesNothing) {
    TowerBase& a = Named("A", {0, 0});
    // Puts nothing on the bearer, but a slow row names it. If it were unknown, that row could be
    // refused for its source instead of its stacks, with the same words.
    Named("B", {2, 0});
    Fight();
    EnemyBase &bearer = Dummy(), &twin = Dummy();
    const GameplayStatusCatalog& known = Catalog();
    const GameplaySource source = SourceOf(a);
    Poison(bearer, 2, &a);
    Freeze(bearer, 5);
    for (const GameplayEffectSpec& spec :
         {known.Plagued->CreateSpec(source, 5, 50), known.Slow->CreateSpec(source, 2, 5, 1),
          known.ColdVenom->CreateSpec(source, false), known.Armor->CreateKeepArmorSpec(source, 10),
          known.Regeneration->CreatePeriodicSpec(source, 2, 4),
          GameplayEffectSpec{.effectRuntimeId = known.Frozen->BossGate, .source = source, .stackDelta = 1}})
        Apply(bearer, spec);
    // The bearer has 2 poison stacks, so naming A twice with 1 gives the right total and leaves
    // the duplicate as the fault, while A with 3 is a valid source with the wrong total.
    const struct {
        std::string_view effect;
        std::string data, message;
    } kCases[] = {
        {kPoison, "{}", "毒状态存档缺少来源贡献。"},
        {kPoison, R"({"Sources":[{"Source":"A","Stacks":0}]})", "毒状态存档的来源或层数无效。"},
        {kPoison, R"({"Sources":[{"Source":"Z","Stacks":2}]})", "毒状态存档引用了无效来源。"},
        {kPoison, R"({"Sources":[{"Source":"A","Stacks":1},{"Source":"A","Stacks":1}]})",
         "毒状态存档包含重复来源。"},
        {kPoison, R"({"Sources":[{"Source":"A","Stacks":3}]})", "毒状态存档的来源总层数与活动效果不一致。"},
        {kSlow, R"({"Sources":[{"Source":"A","Stacks":3},{"Source":"B","Stacks":2}]})",
         "迟缓存档来源或层数无效。"},
        {kSlow, R"({"Sources":[{"Source":"A","Stacks":1}]})", "迟缓存档总层数与来源贡献不一致。"},
        {kFrozen, "0", "冰冻质量倍率存档无效。"},
        {"Control.BossFrozenGate", "3.5", "Boss 冰冻间隔存档无效。"},
        {"GameplayEffect.Debuff.Plagued", "-1", "瘟疫状态存档的毒伤倍率无效。"},
        {"GameplayEffect.Debuff.ColdVenom", "6", "寒毒状态存档的累计余数无效。"},
        {"GE_KeepArmor", R"({"Sources":[{"Source":"Z","Armor":1}]})", "护甲状态存档来源失效或重复。"},
        {"GE_Heal", R"({"Sources":[{"Source":"A","Amount":0}]})", "周期治疗存档来源或数值无效。"},
    };
    for (const auto& row : kCases) {
        Saved saved = Save(bearer, row.effect);
        // Codec, version, spec and times stay as saved, so a refusal can be blamed on the text.
        saved.state.data = row.data;
        EXPECT_EQ(Restore(twin, saved), row.message);
        // The rows share one twin, so a leftover from one would distort the next.
        EXPECT_EQ(EffectsOf(twin), std::vector<std::string>()) << row.message;
    }
    // An effect may be gone and its slowdown still in force, so the speed is compared with that of
    // a fresh dummy.
    EXPECT_EQ(twin.ReadPropertyValue(EUnitProperty::MoveSpeed),
              Dummy().ReadPropertyValue(EUnitProperty::MoveSpeed));

    // The counterpart to the refused 3.5: 1.5 is accepted and counts down, so half a second later
    // about 1 is left. The tolerance allows for time passing in steps.
    Saved gate = Save(bearer, "Control.BossFrozenGate");
    gate.state.data = "1.5";
    ASSERT_EQ(Restore(twin, gate), "");
    Run(0.5);
    EXPECT_NEAR(std::stod(Save(twin, "Control.BossFrozenGate").state.data), 1, 0.02);
}

}  // namespace
}  // namespace game
