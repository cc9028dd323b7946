#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/render/particle_system.h"
#include "field/bullets/bullet_effect_manager.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "presentation/effects/armor_effect_pool.h"
#include "presentation/effects/classified_safe_open_effect.h"
#include "presentation/effects/lightning_fx.h"
#include "presentation/effects/particle_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "presentation/floating_text/mesh_floating_text_renderer.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"

#include <set>

namespace game {
namespace {

class Effects : public PlayFixture {
protected:
    Effects() { StartOnOpenBoard(*this); }
    static Vector2 Spot(int index) {
        return {static_cast<float>(index % 9) * 1.4f - 5.6f, 3.4f - static_cast<float>(index / 9) * 1.6f};
    }
};

TEST_F(Effects, EveryParticleEffectShowsAndIsUsedAgain) {
    ParticleManager& particles = Find<ParticleManager>();
    std::vector<ParticleSystem*> played;
    for (const Ref<ParticleSystem>& original : particles.particleTemplates)
        played.push_back(particles.PlayOneShot(original->Name(), Spot(static_cast<int>(played.size()))));
    Step(8);
    SavePicture("effects-particles");
    for (const ParticleSystem* system : played) EXPECT_GT(system->LiveCount(), 0) << system->Name();

    Run(5);
    for (const ParticleSystem* system : played) EXPECT_EQ(system->LiveCount(), 0) << system->Name();
    const auto id = ParticleEffectId::OnTowerPlace;
    EXPECT_EQ(particles.PlayOneShot(id, {}), played[static_cast<std::size_t>(id)]);
}

TEST_F(Effects, FloatingTextsOfEveryKindRiseAndGo) {
    FloatingTextManager& texts = Find<FloatingTextManager>();
    int next = 0;
    const auto spot = [&] { return Vector3(Spot(next += 2), 0); };
    for (const DamageType type : {DamageType::Normal, DamageType::Fire, DamageType::Poison, DamageType::Ice})
        for (const bool isCritical : {false, true})
            texts.ShowEnemyHurtText(spot(), type, 40 * next + 5, isCritical);
    texts.ShowExecuteText(spot());
    texts.ShowGeneHurtText(spot(), 12);
    texts.ShowObstacleHurtText(spot(), 12);
    texts.ShowUnitRecoveryText(spot(), 8);
    texts.ShowManaGainText(spot(), 3);
    texts.ShowItemActionFailure(spot(), "ItemFixedCannotMove");
    Run(0.25);
    SavePicture("effects-texts");
    EXPECT_EQ(texts.meshTextRenderer->ActiveCount(), next / 2);
    Run(2);
    EXPECT_EQ(texts.meshTextRenderer->ActiveCount(), 0);
    EXPECT_EQ(texts.meshTextRenderer->VisibleGlyphCount(), 0);
}

TEST_F(Effects, StatChangesInQuickSuccessionBecomeOneText) {
    FloatingTextManager& texts = Find<FloatingTextManager>();
    std::vector<std::string> shown;
    const Subscription listening = texts.textShown.Subscribe(
        [&](std::string_view text, EFloatingTextType) { shown.emplace_back(text); });
    SceneObject* dragon = &DragonUnit().Object();
    for (const float change : {2.0f, 3.0f}) texts.ShowMergedStatChange(dragon, EUnitProperty::Atk, change);
    for (const float change : {1.0f, -1.0f}) texts.ShowMergedStatChange(dragon, EUnitProperty::Armor, change);
    Run(0.5);
    EXPECT_EQ(shown, std::vector<std::string>{"Attack +5"});
}

TEST_F(Effects, ArmorCountsWhenItsTokenArrivesAndNotForATowerThatIsGone) {
    auto &tower = PutUnit(*this, "T_Pistol", {1, 3}).Get<TowerBase>(),
         &doomed = PutUnit(*this, "T_Pistol", {1, 5}).Get<TowerBase>();
    for (TowerBase* receiver : {&tower, &doomed})
        ArmorEffectPool::Play(receiver, &receiver->Transform(), ArmorEffectPool::LoadDefaultPrefab(), 4,
                              {3, 0, 0}, receiver->Transform().Position());
    Run(0.2);
    EXPECT_EQ(tower.Armor(), 0);
    World().Destroy(doomed.Object());
    Run(1);
    EXPECT_EQ(tower.Armor(), 4);
}

TEST_F(Effects, WavesLightningAndConfettiTakeThemselvesAway) {
    std::set<const SceneObject*> standing;
    for (const Renderer* renderer : World().FindAll<Renderer>(true))
        standing.insert(&renderer->Object().Root());
    BulletEffectManager::Instance()->Play(
        {.Config = BulletVisualEffectConfig::CreateAreaPulse(
             Load<SceneObject>("Prefabs/Effect/BulletRuntime/FX_Bullet_FrozenForcewave").Get()),
         .BulletPosition = {-4, 2, 0},
         .RootScale = {1.5f, 1.5f, 1.5f}});
    for (int tier = 0; tier < 5; ++tier)
        ClassifiedSafeOpenEffect::Play({Spot(36 + 2 * tier), 0}, static_cast<ClassifiedSafeEffectTier>(tier),
                                       DragonUnit().Get<TowerBase>().sr.Get());
    Run(0.15);
    const Vector3 struck[] = {{5, 3, 0}, {4, 0, 0}};
    Instantiate(*Load<SceneObject>("Prefabs/Effect/Lightning"))
        .Get<LightningFx>()
        .SetManualLinks({2, 2, 0}, struck, 0.3f);
    Step(5);
    SavePicture("effects-others");
    std::vector<Ref<Renderer>> made;
    for (Renderer* renderer : World().FindAll<Renderer>())
        if (!standing.contains(&renderer->Object().Root())) made.emplace_back(renderer);
    EXPECT_GT(made.size(), 20u);
    Run(6);
    for (const Ref<Renderer>& renderer : made)
        EXPECT_FALSE(renderer && renderer->IsLive()) << renderer->Name();
}

}  // namespace
}  // namespace game
