/*
 * Runs the motion widgets in a small world with a canvas and checks where things end up. The tests
 * build their objects, let time pass with Step or Run where a widget needs it, and compare places,
 * sizes, visibility or the number of tweens.
 */
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "engine/render/texture.h"
#include "engine/ui/canvas/canvas_group.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/input_fixture.h"
#include "ui/widgets/motion/hover_target_arrow.h"
#include "ui/widgets/motion/mobile_side_hint_layout.h"
#include "ui/widgets/motion/transform_state_recorder.h"
#include "ui/widgets/motion/ui_follow.h"
#include "ui/widgets/motion/ui_motion.h"

namespace game {
namespace {

struct MotionTest : InputFixture {
    // Only for objects that have a rectangle.
    static Vector2 PlaceOf(const SceneObject& object) {
        return object.Transform().TryRect()->AnchoredPosition();
    }
    // The test framework builds a new fixture for each test, so no test sees another's canvas.
    SceneObject& canvas = AddCanvas().Object();
};

TEST_F(MotionTest, FollowsOnTheWantedAxisAndLeavesTheOtherAlone) {
    AddCamera();
    SceneObject& enemy = world_.Create("Enemy");
    enemy.Transform().SetPosition({2, 2, 0});
    SceneObject& mark = AddRect(canvas, "Mark", {});
    // Anchors and pivot lie in the middle, so the anchored position counts from the middle of the
    // canvas, as the expected values do.
    mark.Transform().TryRect()->SetAll({0.5f, 0.5f}, {0.5f, 0.5f}, {0.5f, 0.5f}, {-40, 30}, {10, 10});
    mark.Add<UIFollowTarget>([&](UIFollowTarget& follow) {
        follow.target = enemy;
        follow.offset = {5, 50};
        follow.followPositionY = false;
    });
    // Long enough for the easing to arrive: at x 2 the enemy is 200 pixels from the middle, and
    // the offset of 5 makes 205.
    Run(3);
    // 5 units above the middle are 500 pixels.
    EXPECT_NEAR(PlaceOf(mark).x, 205, 0.1f);
    // Compared exactly, because the axis that is switched off must not move even a little.
    EXPECT_EQ(PlaceOf(mark).y, 30);
}

TEST_F(MotionTest, SpansTwoPointsOrSaysOnceThatItSeesNothing) {
    SceneObject& area = AddRect(canvas, "Area", {});
    auto& span = area.Add<UIFollowWorldObject>();
    // An error that is logged once stays remembered, so an earlier test could have used up the
    // message expected here.
    GameLog::ClearLogOnceCache();
    LogCapture log;
    // Several frames go by without a camera, yet there must be a single error.
    Run(0.1);
    EXPECT_EQ(log.Count(LogType::Error), 1);
    area.Transform().TryRect()->SetAnchors({0.5f, 0.5f}, {0.5f, 0.5f});
    // The component looked for a camera when it was created, before there was one, so it has to be
    // given this one.
    span.mainCamera = AddCamera();
    span.isUpdate = true;
    span.worldPoint1 = {-1, 2, 0};
    span.worldPoint2 = {1, -1, 0};
    Step();
    // From x -1 to x 1 is a width of 2.
    EXPECT_NEAR(area.Transform().TryRect()->Size().x, 2, 0.01f);
}

TEST_F(MotionTest, AHintStandsBesideItsButton) {
    canvas.Get<Canvas>().SetMode(CanvasMode::World);
    // At this scale the hint's 60 units aside and 10 up are 0.6 and 0.1 in the world.
    canvas.Transform().SetLocalScale({0.01f, 0.01f, 1});
    SceneObject& button = AddRect(canvas, "Button", {100, 100, 200, 80});
    Image& hint = AddImage(canvas, "Hint", {0, 0, 50, 50});
    // The middle of the button's right edge: its full width of 200 and half its height of 80,
    // counted from its lower left corner.
    const Vector3 edge = button.Transform().PointToWorld({200, 40, 0});
    MobileSideHintLayout::Place(&hint.Object(), &button, true);
    const Vector3 at = hint.Transform().Position();
    EXPECT_NEAR(at.x - edge.x, 0.6f, 1e-4f);
    EXPECT_NEAR(at.y - edge.y, 0.1f, 1e-4f);
    EXPECT_EQ(hint.Rect().Pivot(), (Vector2{0, 0.5f}));
    EXPECT_FALSE(hint.IsPointerTarget());
    MobileSideHintLayout::Place(&hint.Object(), &button, false);
    // The left edge lies the button's width further left, 200 * 0.01 = 2, and the hint another 0.6
    // beyond it.
    EXPECT_NEAR(hint.Transform().Position().x, edge.x - 2 - 0.6f, 1e-4f);
    // A missing hint must simply be passed over.
    MobileSideHintLayout::Place(nullptr, &button, false);
}

// A model with round numbers: a bob of 0.2 units and half a second each way. Its arrow is null at
// first, which is the case that must yield no arrow at all.
struct Chest : HoverArrowModel {
    SpriteRenderer* arrow = nullptr;
    SpriteRenderer* ArrowVisual() const override { return arrow; }
    float ArrowFloatDistance() const override { return 0.2f; }
    float ArrowMoveDuration() const override { return 0.5f; }
};

TEST_F(MotionTest, AnArrowBobsAboveWhatIsHovered) {
    Texture texture("square", 100, 100);
    // The sprite comes out one unit high, so its edges lie 0.5 from its centre.
    Sprite square("square", &texture, {.rect = {0, 0, 100, 100}});
    const auto addSprite = [&](const char* name, Vector3 place) {
        auto& renderer = world_.Create(name).Add<SpriteRenderer>();
        renderer.SetSprite(square);
        renderer.Transform().SetPosition(place);
        return Ref<SpriteRenderer>(renderer);
    };
    Chest chest;
    SceneObject& owner = world_.Create("Owner");
    // Far from the sprites, so that an arrow left at its owner's place would be noticed.
    owner.Transform().SetPosition({9, 9, 0});
    EXPECT_EQ(HoverTargetArrow::CreateLike(&chest, &owner), nullptr);
    chest.arrow = addSprite("Arrow", {-5, -5, 0}).Get();
    HoverTargetArrow* arrow = HoverTargetArrow::CreateLike(&chest, &owner);
    ASSERT_NE(arrow, nullptr);
    EXPECT_FALSE(arrow->Object().IsActive());

    const Ref<SpriteRenderer> chunk = addSprite("Chunk", {2, 3, 1});
    // Its lower edge, over the chunk's upper one at 3.5.
    const auto height = [&] { return arrow->Transform().Position().y - 0.5f - 3.5f; };
    arrow->ShowAbove(chunk.Get());
    // The bob begins at its top: the gap of 0.04 and the distance of 0.2 make 0.24.
    EXPECT_NEAR(height(), 0.24f, 1e-4f);
    EXPECT_NEAR(arrow->Transform().Position().x, 2, 1e-4f);
    Run(0.5);
    // The same sprite again must not restart the bob. After half a second it is at the bottom, and
    // only the gap of 0.04 is left.
    arrow->ShowAbove(chunk.Get());
    EXPECT_NEAR(height(), 0.04f, 0.002f);
    // Another sprite at the same place does restart it, so the height is back at 0.24.
    arrow->ShowAbove(addSprite("Other", {2, 3, 1}).Get());
    EXPECT_NEAR(height(), 0.24f, 1e-4f);
    arrow->ShowAbove(chunk.Get());
    // A disabled target isn't hidden at once; the arrow's next late update sees it.
    chunk->SetEnabled(false);
    Step();
    EXPECT_FALSE(arrow->Object().IsActive());
}

TEST_F(MotionTest, FloatsUpAndDownFromItsPlace) {
    SceneObject& object = AddRect(canvas, "Arrow", {10, 20, 5, 5});
    auto& effect = object.Add<UIEffect>();
    effect.SetFloating(true);
    // The second call must not start another tween beside the first.
    effect.SetFloating(true);
    EXPECT_EQ(CountTweens(), 1);
    Run(0.52);
    // By then it should be about 10 above the 20 it started from.
    EXPECT_NEAR(PlaceOf(object).y, 30, 0.5f);
    effect.SetFloating(false);
    // Switching off brings it back exactly, wherever the bob stood.
    EXPECT_EQ(PlaceOf(object), (Vector2{10, 20}));
}

TEST_F(MotionTest, TheRotateButtonIsThereOnlyForAUnitInTheHand) {
    Image& image = AddImage(canvas, "Rotate", {0, 0, 100, 100});
    image.Object().Add<RotateBtn>();
    Step();
    EXPECT_FALSE(image.Get<CanvasGroup>().BlocksPointer());
    // The event alone brings the button up, even with no unit given.
    GridUnitPlaceHolder::OnBeginDragGridUnit.Raise(nullptr);
    EXPECT_TRUE(image.Get<CanvasGroup>().BlocksPointer());
    GridUnitPlaceHolder::OnEndDragGridUnit.Raise(nullptr);
    EXPECT_EQ(image.Get<CanvasGroup>().Alpha(), 0);
}

TEST_F(MotionTest, PutsThingsBackAsTheyFirstLay) {
    SceneObject& panel = AddRect(canvas, "Panel", {10, 20, 30, 40});
    SceneObject& rock = world_.Create("Rock");
    rock.Transform().SetPosition({1, 2, 3});
    auto& recorder = canvas.Add<TransformStateRecorder>();
    // The null entry must be skipped in saving and in restoring.
    recorder.targetObjects = {panel, rock, nullptr};
    // With nothing saved yet this must change nothing, or the save that follows would keep wrong
    // places.
    recorder.RestoreState();
    recorder.SaveState();
    for (int i = 0; i < 2; ++i) {
        panel.Transform().TryRect()->SetAll({0, 0}, {1, 1}, {1, 1}, {7, 7}, {8, 8});
        rock.Transform().SetPosition({});
        // This save comes after the first and must not count; otherwise the restore would keep the
        // moved places. The second round shows that a restore doesn't use up what was saved.
        recorder.SaveState();
        recorder.RestoreState();
        EXPECT_EQ(PlaceOf(panel), (Vector2{10, 20}));
        EXPECT_EQ(panel.Transform().TryRect()->Size(), (Vector2{30, 40}));
        EXPECT_EQ(rock.Transform().Position(), (Vector3{1, 2, 3}));
    }
}

}  // namespace
}  // namespace game
