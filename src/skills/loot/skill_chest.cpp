#include "skills/loot/skill_chest.h"

#include "engine/animation/feedback_player.h"
#include "engine/base/random.h"
#include "engine/bodies/body.h"
#include "engine/bodies/collider.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/process_hooks.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/physics2d/light_collider.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/effects/feedback_manager.h"
#include "presentation/effects/particle_manager.h"
#include "save/format/save_fields.h"
#include "skills/loot/skill_selection_system.h"
#include "skills/loot/skill_spawn_kit.h"
#include "skills/skill_ui_manager.h"

namespace game {

REGISTER_TYPE(SkillChest)
    .Field("isTokenChest", &SkillChest::isTokenChest)
    .Field("_feedbackOnSpawn", &SkillChest::_feedbackOnSpawn)
    .Field("_feedbackOnIdle", &SkillChest::_feedbackOnIdle)
    .Field("_feedbackOnDestroy", &SkillChest::_feedbackOnDestroy)
    .Field("_rendererParent", &SkillChest::_rendererParent)
    .Field("_rendererBody", &SkillChest::_rendererBody)
    .Field("_initialSpeed", &SkillChest::_initialSpeed)
    .Field("_moveDuration", &SkillChest::_moveDuration)
    .Field("_sprites", &SkillChest::_sprites)
    .Field("_spritesOnHover", &SkillChest::_spritesOnHover)
    .Field("_spritesOnClick", &SkillChest::_spritesOnClick)
    .Field("_arrow", &SkillChest::_arrow)
    .Field("_arrowMoveDistance", &SkillChest::_arrowMoveDistance)
    .Field("_arrowMoveDuration", &SkillChest::_arrowMoveDuration)
    .Operation("SetCanOpen", &SkillChest::SetCanOpen)
    .Operation("OpenChest", &SkillChest::OpenChest);

REGISTER_TYPE(LootChestSaveData)
    .Field("Position", &LootChestSaveData::Position)
    .Field("IsNightChest", &LootChestSaveData::IsNightChest)
    .Field("IsTokenChest", &LootChestSaveData::IsTokenChest)
    .Field("OptionCount", &LootChestSaveData::OptionCount)
    .Field("RarityList", &LootChestSaveData::RarityList)
    .Field("SeedContext", &LootChestSaveData::SeedContext)
    .Field("FixedOptionIds", &LootChestSaveData::FixedOptionIds);

REGISTER_SAVE_FIELDS({SaveField::Of<std::vector<LootChestSaveData>>("LootChestSaveData", {.run = 44},
                                                                    RunOnlyKeys)});

Event<> SkillChest::OnTokenChestOpened;

namespace {

constexpr float kSecondsUntilBurst = 0.5f, kSecondsUntilOffer = 1.2f;

REGISTER_HOOK(ProcessStage::Reset, "SkillChest", [] { SkillChest::OnTokenChestOpened.Clear(); });

}  // namespace

// ---- arriving

void SkillChest::InitializeSkillChest(std::vector<float> rarities, std::int32_t optionCount,
                                      std::optional<LootChestSeedContext> context, bool isNight) {
    generateSkillOptionsOnOpen = true;
    skillRarityList = std::move(rarities);
    skillOptionCount = optionCount;
    skillOptions.clear();
    SetUp(context, isNight);
}

void SkillChest::Initialize(SkillDataList options, std::optional<LootChestSeedContext> context,
                            bool isNight) {
    generateSkillOptionsOnOpen = false;
    skillRarityList.clear();
    skillOptionCount = static_cast<std::int32_t>(options.size());
    skillOptions = std::move(options);
    SetUp(context, isNight);
}

void SkillChest::SetUp(std::optional<LootChestSeedContext> context, bool isNight) {
    seedContext = context;
    isNightChest = isNight;
    ShowSprite(_sprites);
    if (SkillUIManager* ui = SkillUIManager::TryGetExisting(); ui && lootChestId < 0)
        lootChestId = ui->RegisterLootChest();
    if (_arrow) {
        KillTweens(_arrow->Transform());
        LocalMoveYTo(_arrow->Transform(), _arrowMoveDistance, _arrowMoveDuration)
            .SetEase(Ease::InOutSine)
            .SetLoops(-1, LoopKind::BackAndForth);
    }
    _smoothMoveRoutine.Stop();
    // Chests that appear together go a third of a turn apart, or one could come to rest on another.
    const std::vector<SkillChest*> chests = World().FindAll<SkillChest>();
    const auto last = std::ranges::max_element(
        chests, {}, [this](const SkillChest* chest) { return chest == this ? 0 : chest->InstanceId(); });
    slideDegrees_ =
        last == chests.end() || *last == this ? Random::Shared().Unit() * 360 : (*last)->slideDegrees_ + 120;
    _smoothMoveRoutine = StartRoutine(Slide((Quaternion::FromZ(slideDegrees_) * Vector3{1, 0, 0}).XY()));
    if (_feedbackOnSpawn) _feedbackOnSpawn->Play();
}

void SkillChest::ShowSprite(const std::vector<Ref<Sprite>>& variants) {
    _rendererBody->SetSprite(variants.at(isTokenChest ? 2 : isNightChest ? 1 : 0));
}

Routine SkillChest::Slide(Vector2 direction) {
    for (float elapsed = 0; elapsed < _moveDuration; elapsed += Clock().Delta()) {
        Get<Body>().velocity = direction * (_initialSpeed * (1 - elapsed / _moveDuration));
        co_await NextFrame();
    }
    ComeToRest();
    SetCanOpen(true);
    if (isWanted_) OnPointerClick(nullptr);
}

void SkillChest::ComeToRest() {
    Body& body = Get<Body>();
    body.velocity = {};
    body.kind = BodyKind::Static;
}

void SkillChest::SetCanOpen(bool value) {
    canOpen = value;
    if (_feedbackOnIdle) _feedbackOnIdle->Play();
}

// ---- touch and pointer

bool SkillChest::AnswersPlayer() const {
    return CanOpen() && !GameplayInputGate::IsLocked();
}

void SkillChest::TryOpenByTouch(const SceneObject* other) {
    if (other && other->Tag() == "Player" && AnswersPlayer()) OpenChest();
}

void SkillChest::OnLightCollisionStay(const LightCollisionInfo& info) {
    if (info.Other) TryOpenByTouch(&info.Other->Object());
}

void SkillChest::OnPointerEnter(PointerEvent*) {
    if (CanOpen()) ShowSprite(_spritesOnHover);
}

void SkillChest::OnPointerExit(PointerEvent*) {
    if (CanOpen()) ShowSprite(_sprites);
}

void SkillChest::OnPointerClick(PointerEvent*) {
    // A quick hand clicks it while it slides: it then opens as soon as it lies still.
    if (!canOpen && !GameplayInputGate::IsLocked()) {
        isWanted_ = true;
        ShowSprite(_spritesOnClick);
    }
    if (!AnswersPlayer()) return;
    // The cards of another one wait behind their eye, and come first.
    if (const SkillUIManager& ui = *SkillUIManager::Instance(); ui.IsChestOpening())
        return ui.SkillSelectionSystem()->ShowHiddenCards();
    ShowSprite(_spritesOnClick);
    OpenChest();
}

// ---- opening

void SkillChest::OpenChest() {
    SkillUIManager& ui = *Ref(SkillUIManager::Instance());
    if (isOpen || ui.IsChestOpening()) return;
    isOpen = true;
    _smoothMoveRoutine.Stop();
    ComeToRest();
    ui.SetChestOpeningState(true);
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_Loot_Open);
    if (_arrow) {
        KillTweens(_arrow->Transform());
        _arrow->SetActive(false);
    }
    if (_feedbackOnIdle) _feedbackOnIdle->Stop();
    if (_feedbackOnDestroy) _feedbackOnDestroy->Play();
    StartRoutine(Open());
}

Routine SkillChest::Open() {
    co_await Delay(kSecondsUntilBurst);
    _rendererParent->SetActive(false);
    const Vector3 place = Transform().Position();
    if (ParticleManager* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShot("OnChestOpen", place.XY());
    if (FeedbackManager* feedback = FeedbackManager::TryGetExisting()) feedback->PlayChestOpenFeedback();
    co_await Delay(kSecondsUntilOffer - kSecondsUntilBurst);
    World().Destroy(Object());
    HandOverOffer();
}

void SkillChest::HandOverOffer() {
    const LootChestSeedContext* context = seedContext ? &*seedContext : nullptr;
    if (generateSkillOptionsOnOpen)
        skillOptions = isTokenChest ? SkillSpawnKit::GenerateDeterministicToken(skillOptionCount, context)
                                    : SkillSpawnKit::GenerateDeterministicSkill(skillOptionCount,
                                                                                skillRarityList, context);
    // A fixed offer may have become unavailable since it was drawn.
    skillOptions = SkillSpawnKit::ApplyRuntimeSkillFilters(std::move(skillOptions));
    if (skillOptions.empty()) {
        if (isTokenChest)
            GameLog::LogWarning("SkillChest: 信物宝箱没有可获取内容", this);
        else
            GameLog::LogError("SkillChest: 开启普通技能宝箱时没有可用技能候选", this);
        return CompleteLootSelection(lootChestId, nullptr);
    }
    if (isTokenChest) OnTokenChestOpened.RaiseLogged();
    SkillUIManager::Instance()->SkillSelectionSystem()->ShowSkillSelection(
        {.options = skillOptions,
         .onSelected = [id = lootChestId](SkillDataSO* skill) { CompleteLootSelection(id, skill); },
         .isCancelable = !isTokenChest,
         .seedContext = seedContext,
         .rarities = skillRarityList,
         .onAllSelected =
             [id = lootChestId](const SkillDataList& skills) { CompleteAllLootSelection(id, skills); },
         .allowsReroll = true});
}

void SkillChest::CompleteLootSelection(std::int32_t chestId, SkillDataSO* skillData) {
    if (SkillUIManager* ui = SkillUIManager::TryGetExisting()) ui->CallSkillSelected(chestId, skillData);
}

void SkillChest::CompleteAllLootSelection(std::int32_t chestId, std::span<const Ref<SkillDataSO>> skills) {
    if (SkillUIManager* ui = SkillUIManager::TryGetExisting()) ui->CallAllSkillsSelected(chestId, skills);
}

// ---- what others read

LootChestSaveData SkillChest::BuildSaveData() const {
    LootChestSaveData data{.Position = Transform().Position(),
                           .IsNightChest = isNightChest,
                           .IsTokenChest = isTokenChest,
                           .OptionCount = skillOptionCount,
                           .RarityList = skillRarityList,
                           .SeedContext = seedContext.value_or(LootChestSeedContext())};
    if (generateSkillOptionsOnOpen) return data;
    for (const Ref<SkillDataSO>& option : skillOptions)
        if (option) data.FixedOptionIds.push_back(option->ID);
    data.OptionCount = static_cast<std::int32_t>(data.FixedOptionIds.size());
    return data;
}

SpriteRenderer* SkillChest::ArrowVisual() const {
    return _arrow ? _arrow->TryGet<SpriteRenderer>() : nullptr;
}

float SkillChest::ArrowFloatDistance() const {
    constexpr float kWithoutArrow = 0.2f;
    return _arrow ? std::abs(_arrowMoveDistance - _arrow->Transform().LocalPosition().y) : kWithoutArrow;
}

}  // namespace game
