/*
 * Offers the buttons of a test scene operations that add and remove boss bars, play their
 * animations, and try out a feedback, the time scale and a floating text. AddWithAnim goes through
 * BossHealthBarManager, while RemoveWithAnim works on the grid alone. The remaining operations act
 * on the referenced objects or just write to the log.
 */
#include "engine/animation/feedback_player.h"
#include "engine/base/parse.h"
#include "engine/registry/register.h"
#include "field/enemies/enemy_base.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "ui/hud/boss_health_bar_manager.h"
#include "ui/widgets/motion/animated_grid_layout_group.h"

namespace game {
namespace {

// Operations for the buttons of a scene in which the bars' animations are tried out.
class BossHealthBarDebug : public Component {
public:
    // Has to be set for RemoveWithAnim, as Effect has for Test and bossHealthBarView for TestAnim.
    Ref<AnimatedGridLayoutGroup> layoutGroup;
    Ref<SceneObject> Effect;
    Ref<BossHealthBarView> bossHealthBarView;

    void AddWithAnim() {
        auto& enemy = Object().Add<EnemyBase>();
        // Health comes first, because the manager turns away an enemy that has none.
        enemy.FillHpTo(100);
        if (BossHealthBarManager* manager = BossHealthBarManager::Instance())
            manager->AddBossHealthBar(&enemy);
    }
    void RemoveWithAnim() {
        // Child(0) needs at least one child, so an empty container ends here with a warning.
        if (layoutGroup->visualContainer->ChildCount() == 0)
            return GameLog::LogWarning("没有可移除的子对象！");
        SceneObject& first = layoutGroup->visualContainer->Child(0);
        GameLog::LogInfo("移除的子对象：" + first.Name());
        layoutGroup->RemoveChildWithAnimation(first);
    }
    void Test() {
        GameLog::LogInfo("Test");
        ScaleTo(Effect->Transform(), 2.0f, 1).SetRelative().SetEase(Ease::Linear);
        // The player is optional: without one, just the scaling runs.
        if (auto* player = Effect->TryGet<FeedbackPlayer>()) player->Play();
    }
    void SetTimeScale(const std::string& timeScaleText) {
        // Text that isn't a number leaves the clock as it is; the 0 that scale starts with isn't
        // applied.
        if (float scale = 0; TryParseFloat(timeScaleText, scale)) World().Clock().SetTimeScale(scale);
    }
    void TestAnim() { bossHealthBarView->PlayAddingAnimation(); }
    void TestDebug() { GameLog::LogInfo("TestDebug"); }
    void OnMouseOver1() { GameLog::LogInfo("OnMouseOver"); }
    void TestFloatingText() {
        if (FloatingTextManager* texts = FloatingTextManager::Instance())
            texts->ShowEnemyHurtText(Transform().Position(), DamageType::Normal, 534, false);
    }
};

}  // namespace

// The strings needn't equal the members: "AnimatedGridLayoutGroup" stands for layoutGroup.
// Whatever refers to a string has to change with it.
REGISTER_TYPE(BossHealthBarDebug)
    .Field("AnimatedGridLayoutGroup", &BossHealthBarDebug::layoutGroup)
    .Field("Effect", &BossHealthBarDebug::Effect)
    .Field("bossHealthBarView", &BossHealthBarDebug::bossHealthBarView)
    .Operation("AddWithAnim", &BossHealthBarDebug::AddWithAnim)
    .Operation("RemoveWithAnim", &BossHealthBarDebug::RemoveWithAnim)
    .Operation("Test", &BossHealthBarDebug::Test)
    .Operation("SetTimeScale", &BossHealthBarDebug::SetTimeScale)
    .Operation("TestAnim", &BossHealthBarDebug::TestAnim)
    .Operation("TestDebug", &BossHealthBarDebug::TestDebug)
    .Operation("OnMouseOver1", &BossHealthBarDebug::OnMouseOver1)
    .Operation("TestFloatingText", &BossHealthBarDebug::TestFloatingText);

}  // namespace game
