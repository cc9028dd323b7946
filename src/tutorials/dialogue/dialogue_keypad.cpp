// Plays dialogues from the numeric keypad. A developer puts it into a scene by hand.

#include "engine/input/input.h"
#include "engine/registry/register.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "tutorials/dialogue/dialogue_manager.h"

namespace game {

// Maps the digits to mixes of speakers, play modes and targets, so that waiting, queueing and
// overlapping can be watched in a running scene. OnUpdate reads the keys, Play builds the lines
// for a digit, and Say hands them to the DialogueManager. A digit that lacks what it needs logs a
// warning.
class DialogueTest : public Component {
public:
    // These choose which entries are drawn. The queued type is spoken by the player too, so it
    // shares a channel with the first one and has to wait for it.
    DialogueType playerDialogueType = DialogueType::Shop,
                 longLongDialogueType = DialogueType::Crisis_LongLong,
                 queuePlayerDialogueType = DialogueType::Crisis_Princess,
                 followTargetDialogueType = DialogueType::FirstAid;
    std::string playerCustomKeyPrefix = "Dialogue_Combat",
                longLongCustomKeyPrefix = "Dialogue_Crisis_LongLong";
    // Left open, they are units of the board.
    Ref<SceneObject> targetA, targetB;
    // Rounds of digit 9. Values below 1 still give one round.
    std::int32_t burstCount = 3;
    bool printKeyMapOnEnable = true;

    void OnEnable() override {
        if (printKeyMapOnEnable) PrintKeyMap();
    }
    void OnUpdate() override {
        const Input& input = Input::Shared();
        // Comes before the check for a manager, so the help can be printed in a scene that has
        // none.
        if (input.WentDown(key::kKeypad0)) PrintKeyMap();
        if (!DialogueManager::TryGetExisting()) return;
        // Counts on the keypad codes being consecutive. Digits pressed in the same frame play in
        // rising order until one of them warns.
        for (int digit = 1; digit <= 9; ++digit)
            if (input.WentDown(key::kKeypad0 + digit) && !Play(digit)) return;
    }

private:
    using Mode = DialoguePlayMode;
    using Speaker = DialogueSpeaker;

    static void PrintKeyMap() {
        // Written by hand apart from the cases in Play, so a change to a digit has to be made in
        // both places.
        GameLog::LogInfo(
            "[DialogueTest] 小键盘按键说明:\n"
            "0: 打印说明\n"
            "1: 玩家单句(同时)\n"
            "2: 龙龙单句(同时)\n"
            "3: 玩家+龙龙同时\n"
            "4: 玩家/龙龙队列\n"
            "5: 队列+跟随目标\n"
            "6: 玩家自定义Key(同时)\n"
            "7: 龙龙自定义Key(队列)\n"
            "8: 同主体双目标同时\n"
            "9: 压测(混合模式)");
    }
    static bool Say(Mode mode, const std::vector<DialogueLine>& lines) {
        // The pointer isn't checked here: OnUpdate has found the manager before it calls Play. The
        // true that follows means the lines were handed over, not that they are shown.
        DialogueManager::TryGetExisting()->Play({mode, lines});
        return true;
    }
    static bool Warn(const char* text) {
        GameLog::LogWarning(text);
        return false;
    }
    DialogueLine DragonLine() const {
        return DialogueLine::FromType(longLongDialogueType, Speaker::LongLong);
    }
    DialogueLine QueuedLine() const {
        return DialogueLine::FromType(queuePlayerDialogueType, Speaker::Player);
    }

    // False after a warning.
    bool Play(int digit) const {
        // Cases that can fail end in Warn, whose false stops the loop in OnUpdate.
        switch (digit) {
            case 1:
                return Say(Mode::Simultaneous, {DialogueLine::FromType(playerDialogueType, Speaker::Player)});
            case 2: return Say(Mode::Simultaneous, {DragonLine()});
            // Two dialogues of one speaker each, so princess and dragon can talk at the same
            // moment.
            case 3: return Play(1) && Play(2);
            // One queued dialogue: the dragon speaks first, and the princess waits until the
            // dragon's bubbles are over.
            case 4: return Say(Mode::Queue, {DragonLine(), QueuedLine()});
            case 5: return PlayOverTargets(Mode::Queue) || Warn("[DialogueTest] Keypad5 缺少可用跟随目标");
            case 6:
                if (playerCustomKeyPrefix.empty()) return Warn("[DialogueTest] playerCustomKeyPrefix 为空");
                return Say(Mode::Simultaneous,
                           {DialogueLine::FromKeyPrefix(playerCustomKeyPrefix, Speaker::Player)});
            case 7:
                if (longLongCustomKeyPrefix.empty())
                    return Warn("[DialogueTest] longLongCustomKeyPrefix 为空");
                return Say(Mode::Queue,
                           {DialogueLine::FromKeyPrefix(longLongCustomKeyPrefix, Speaker::LongLong)});
            case 8:
                return PlayOverTargets(Mode::Simultaneous) || Warn("[DialogueTest] Keypad8 缺少可用跟随目标");
            case 9:
                // Each round makes three dialogues, two simultaneous and one queued, so a
                // burstCount of 3 makes nine. They pile up on two channels, which shows how
                // waiting lines are worked off.
                for (int round = 0; round < std::max(1, burstCount); ++round) {
                    Play(3);
                    Say(Mode::Queue, {QueuedLine()});
                }
        }
        return true;
    }
    bool PlayOverTargets(Mode mode) const {
        // An open targetA becomes a tower, or a gene if no tower will do. An open targetB then
        // becomes a gene, but with targetA set it may be any other unit than that one.
        SceneObject* first = targetA ? targetA.Get() : AnySceneTarget(nullptr);
        SceneObject* second = targetB ? targetB.Get() : targetA ? AnySceneTarget(first) : LivingGene(nullptr);
        // With targetA open and no living gene, both lines stand over the same object. With
        // targetA set there is no such fallback, and the digit warns.
        if (!second && !targetA) second = first;
        if (!first || !second) return false;
        const DialogueLine one = DialogueLine::FromType(followTargetDialogueType, Speaker::Player, first),
                           other = DialogueLine::FromType(followTargetDialogueType, Speaker::Player, second);
        // Queued lines share one dialogue. Simultaneous ones are two, so even over the same object
        // each gets the timing of a first line.
        return mode == Mode::Queue ? Say(mode, {one, other}) : Say(mode, {one}) && Say(mode, {other});
    }
    SceneObject* LivingGene(const SceneObject* except) const {
        // Passing null for except leaves no living gene out.
        for (GeneBase* gene : World().FindAll<GeneBase>())
            if (!gene->IsDead() && &gene->Object() != except) return &gene->Object();
        return nullptr;
    }
    SceneObject* AnySceneTarget(const SceneObject* except) const {
        for (TowerBase* tower : World().FindAll<TowerBase>()) {
            const GridUnit* unit = tower->TryGet<GridUnit>();
            // A tower without a GridUnit isn't taken for the base and stays eligible.
            const bool isBase = unit && unit->UnitType() == GridUnitType::Basement;
            if (!tower->IsDead() && !isBase && &tower->Object() != except) return &tower->Object();
        }
        return LivingGene(except);
    }
};

// The names are plain strings, so renaming a member doesn't rename its entry here.
REGISTER_TYPE(DialogueTest)
    .Field("playerDialogueType", &DialogueTest::playerDialogueType)
    .Field("longLongDialogueType", &DialogueTest::longLongDialogueType)
    .Field("queuePlayerDialogueType", &DialogueTest::queuePlayerDialogueType)
    .Field("followTargetDialogueType", &DialogueTest::followTargetDialogueType)
    .Field("playerCustomKeyPrefix", &DialogueTest::playerCustomKeyPrefix)
    .Field("longLongCustomKeyPrefix", &DialogueTest::longLongCustomKeyPrefix)
    .Field("targetA", &DialogueTest::targetA)
    .Field("targetB", &DialogueTest::targetB)
    .Field("burstCount", &DialogueTest::burstCount)
    .Field("printKeyMapOnEnable", &DialogueTest::printKeyMapOnEnable);

}  // namespace game
