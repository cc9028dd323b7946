// A crowd of objects, and tens of thousands of things done to them at random, from outside and from inside
// hooks, routines and tweens. Every hook must come when it is due, after each frame the world's books must
// agree, and the same seed must tell the same story.

#include "engine/base/log.h"
#include "engine/base/random.h"
#include "engine/base/test_mode.h"
#include "engine/scene/routine.h"
#include "engine/scene/world.h"
#include "engine/tween/tween.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

class Playground;

// Knows which hook may come next.
class Imp : public Component {
public:
    // Set by AddImp's callback. Hook goes through it without a check, so the callback has to run
    // before the first hook.
    Playground* ground = nullptr;
    int label = 0;

    // Each condition reads the flags as they were before this hook: creation comes once and while
    // off, enabling after creation and while off.
    void OnCreate() override { Hook('C', !wasCreated_ && !isOn_); }
    void OnEnable() override { Hook('E', wasCreated_ && !isOn_); }
    void OnStart() override { Hook('S', isOn_ && !wasStarted_); }
    void OnFixedUpdate() override { Hook('f', isOn_ && wasStarted_); }
    void OnUpdate() override { Hook('u', isOn_ && wasStarted_); }
    void OnLateUpdate() override { Hook('l', isOn_ && wasStarted_); }
    // No start is asked for, since an imp may be switched off before its started hook has come.
    void OnDisable() override { Hook('D', isOn_); }
    // An imp that is on must hear OnDisable first; one that was never enabled may go straight from
    // created to destroyed.
    void OnDestroy() override { Hook('X', wasCreated_ && !isOn_); }

private:
    void Hook(char hook, bool isDue);
    bool wasCreated_ = false, isOn_ = false, wasStarted_ = false, isGone_ = false;
};
class EarlyImp : public Imp {
public:
    static constexpr int kOrder = -3;
};
class Stone : public Component {};

// The random choices here all come from one generator, and hooks, deeds and object counts are
// folded into story_, so equal seeds must give equal stories.
class Playground {
public:
    explicit Playground(std::uint64_t seed) : random_(seed), world_(std::make_unique<World>()) {
        world_->SetScenePopulator([this](World&, Scene&) {
            for (int i = 0; i < 3; ++i) Make(&world_->CreateDormant("guest"));
        });
        world_->CreateScene("Home");
        for (int i = 0; i < 10; ++i) Make(nullptr);
    }
    ~Playground() { End(); }

    void Frame() {
        // Deeds set off hooks, and hooks may act again; the budget bounds that chain. From 25, the
        // 25th Act still goes through, the 26th makes it -1 and returns. During the constructor it
        // is 0, so hooks add no deeds of their own there.
        budget_ = 25;
        for (int i = random_.Range(0, 5); i > 0; --i) Act();
        world_->Step(random_.Range(0.0f, 0.05f));
        // Within a frame the lists may hold dead entries, which Any hands out as null. They are
        // dropped here, between steps.
        std::erase_if(objects_, [](const auto& object) { return !object; });
        std::erase_if(imps_, [](const auto& imp) { return !imp; });
        std::erase_if(tweens_, [](const Tween& tween) { return !tween.IsActive(); });
        try {
            world_->Validate();
        } catch (const Error& error) {
            ADD_FAILURE() << error.Message();
        }
        Note(objects_.size());
    }
    // Tell calls this, and then the destructor does again: the second call finds no world and just
    // returns the story.
    std::uint64_t End() {
        if (!world_) return story_;
        // Refilled so that hooks and guards can still act while the world shuts down.
        budget_ = 25;
        world_->ShutDown();
        world_.reset();
        EXPECT_EQ(created_, 0) << "each created hook has its destroyed one";
        EXPECT_EQ(guards_, 0) << "each coroutine's frame is destroyed";
        EXPECT_EQ(CountTweens(), 0);
        for (const LogEntry& entry : capture_.Entries())
            EXPECT_NE(entry.message.find("A routine can't start on"), std::string::npos) << entry.message;
        capture_.Clear();
        return story_;
    }
    void Heard(Imp& imp, char hook, bool isDue) {
        EXPECT_TRUE(isDue) << hook << " of " << imp.label;
        EXPECT_FALSE(imp.IsDestroyed()) << hook << " of " << imp.label;
        created_ += hook == 'C' ? 1 : hook == 'X' ? -1 : 0;
        // Label and hook share one number without overlap: label 3 with 'C', which is 67, gives 3
        // * 256 + 67 = 835.
        Note(static_cast<std::uint64_t>(imp.label * 256 + hook));
        // Frame hooks come again and again for each running imp, so they act far less often than
        // those that mark a change of state.
        if (Chance(hook == 'u' || hook == 'f' || hook == 'l' ? 3 : 25)) Act();
    }

private:
    struct Guard {
        explicit Guard(Playground* owner) : ground(owner) { ++ground->guards_; }
        ~Guard() {
            // Runs when the routine finishes and when it is stopped, so deeds also come from
            // inside a frame's destruction. It is counted off before such a deed can start further
            // guards.
            --ground->guards_;
            if (ground->Chance(20)) ground->Act();
        }
        Playground* ground;
    };

    // Range leaves out its upper end, as the indexing in Any needs: 3 percent is met by 0, 1 and
    // 2.
    bool Chance(int percent) { return random_.Range(0, 100) < percent; }
    // Mixes the value in before multiplying, so the order of events matters and not just their
    // sum.
    void Note(std::uint64_t value) { story_ = (story_ ^ value) * 0x100000001b3ull; }
    template <class T>
    T* Any(const std::vector<Ref<T>>& list) {
        return list.empty()
                   ? nullptr
                   : list[static_cast<std::size_t>(random_.Range(0, static_cast<int>(list.size())))].Get();
    }

    void Make(SceneObject* object) {
        // Tested before adding, so the list can reach 61. A given object is then left as it is,
        // without imps and off the list.
        if (objects_.size() > 60) return;
        if (!object) object = &world_->Create("o", Chance(60) ? Any(objects_) : nullptr);
        objects_.emplace_back(*object);
        for (int i = random_.Range(0, 3); i > 0; --i) AddImp(*object);
    }
    void AddImp(SceneObject& object) {
        const auto fill = [&](Imp& imp) {
            imp.ground = this;
            imp.label = ++labels_;
            imps_.emplace_back(imp);
        };
        if (Chance(30))
            object.Add<EarlyImp>(fill);
        else
            object.Add<Imp>(fill);
        if (Chance(10)) object.Add<Stone>();
    }

    static Routine Rest(Playground* ground) {
        const Guard guard(ground);
        co_await NextFrame();
    }
    static Routine Wander(Playground* ground) {
        const Guard guard(ground);
        for (int i = 0; i < 6; ++i) {
            if (ground->Chance(30))
                co_await Rest(ground);
            else if (ground->Chance(50))
                co_await Delay(0.03);
            else
                co_await EndOfFrame();
            ground->Act();
        }
    }

    void Act() {
        // Resetting the unique_ptr clears it before the world is deleted, so whatever acts during
        // that deletion ends here and doesn't reach a half-destroyed world.
        if (--budget_ < 0 || !world_) return;
        SceneObject* object = Any(objects_);
        SceneObject* other = Any(objects_);
        Imp* imp = Any(imps_);
        const int deed = random_.Range(0, 22);
        // Noted before the check below, so a deed skipped for want of a live object or imp still
        // counts in the story.
        Note(static_cast<std::uint64_t>(deed));
        if (!object || !imp) return;
        try {
            Do(deed, *object, other, *imp);
        } catch (const Error& error) {
            // Moved below itself, or a hook has destroyed what we were building.
            EXPECT_TRUE(error.Is(ErrorKind::Argument) || error.Is(ErrorKind::NullReference))
                << error.Message();
        }
    }

    // Repeated cases are weights: of the 22 deeds, three make an object and three toggle one,
    // while a change of scenes has a single chance.
    void Do(int deed, SceneObject& object, SceneObject* other, Imp& imp) {
        switch (deed) {
            case 0:
            case 1:
            case 2: return Make(nullptr);
            case 3: return world_->Destroy(object);
            case 4: return world_->DestroyNow(object);
            case 5: return world_->Destroy(imp);
            case 6: return world_->DestroyNow(imp);
            case 7:
            case 8:
            case 9: return object.SetActive(!object.IsActiveSelf());
            case 10:
            case 11: return imp.SetEnabled(!imp.IsEnabled());
            case 12:
            case 13: return object.SetParent(Chance(70) ? other : nullptr, Chance(50));
            case 14: return AddImp(object);
            // Holds just the latest routine started; earlier ones run on and can be stopped
            // through their imp.
            case 15: handle_ = imp.StartRoutine(Wander(this)); return;
            case 16: return Chance(50) ? imp.StopRoutines() : handle_.Stop();
            case 17:
                // Both callbacks act in turn and draw on the same budget, so tweens can't feed an
                // endless chain within a frame.
                tweens_.push_back(MoveTo(object.Transform(), {1, 2}, 0.05)
                                      .SetLoops(random_.Range(1, 3), LoopKind::BackAndForth)
                                      .LinkTo(object, Chance(50))
                                      .OnKill([this] { Act(); })
                                      .OnComplete([this] { Act(); }));
                return;
            case 18:
                if (!tweens_.empty()) Chance(50) ? tweens_.front().Kill() : tweens_.back().Complete();
                return;
            case 19: return object.SetSiblingIndex(random_.Range(0, 4));
            case 20: return Chance(30) ? world_->KeepAcrossScenes(object) : WakeTree();
            case 21: return ChangeScenes();
        }
    }
    void WakeTree() {
        SceneObject& root = world_->CreateDormant("tree");
        // The root may be destroyed while the tree is being built, so it is woken only if this
        // still finds it.
        const Ref<SceneObject> life(root);
        Make(&root);
        for (int i = 0; i < 3; ++i) AddImp(root.AddChild("twig"));
        if (life) world_->Wake(root);
    }
    void ChangeScenes() {
        // With one scene the chance isn't even drawn and another is loaded. With two or three, 60
        // percent unload the last and the rest load; with four, the rest do nothing.
        if (world_->Scenes().size() > 1 && Chance(60))
            world_->UnloadScene(*world_->Scenes().back());
        else if (world_->Scenes().size() < 4)
            world_->LoadScene("Guest");
    }

    Random random_;
    std::uint64_t story_ = 0xcbf29ce484222325ull;
    int budget_ = 0, labels_ = 0, created_ = 0, guards_ = 0;
    LogCapture capture_;
    std::vector<Ref<SceneObject>> objects_;
    std::vector<Ref<Imp>> imps_;
    std::vector<Tween> tweens_;
    RoutineHandle handle_;
    // Declared last, so the generator, lists and counters exist before the world and outlive it:
    // its hooks call back into them.
    std::unique_ptr<World> world_;
};

// The verdict is taken before the flags change, and the flags change before Heard. Heard may act
// and bring the next hook to this same imp, which must then find them up to date.
void Imp::Hook(char hook, bool isDue) {
    const bool isFine = isDue && !isGone_;
    wasCreated_ |= hook == 'C';
    wasStarted_ |= hook == 'S';
    isGone_ |= hook == 'X';
    if (hook == 'E' || hook == 'D') isOn_ = hook == 'E';
    ground->Heard(*this, hook, isFine);
}

std::uint64_t Tell(std::uint64_t seed) {
    Playground ground(seed);
    // Stops at the first failure, so later frames don't bury it under errors that follow from it.
    for (int i = 0; i < 40 && !::testing::Test::HasFailure(); ++i) ground.Frame();
    return ground.End();
}

TEST(World, StaysConsistentWhateverHooksDoToEachOther) {
    for (RandomTest test(20'000); test.Next();) {
        const auto seed = static_cast<std::uint64_t>(test.Run()) + 1;
        const std::uint64_t story = Tell(seed);
        // Telling twice doubles the cost, so one run in twenty is repeated: run 40, with seed 41,
        // is, and run 41 isn't.
        if (test.Run() % 20 == 0) {
            EXPECT_EQ(Tell(seed), story);
        }
        // Leaves the test at the first bad seed and names it, so that Tell can replay it alone.
        ASSERT_FALSE(HasFailure()) << "seed " << seed;
    }
}

}  // namespace
}  // namespace engine
