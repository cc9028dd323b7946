#include "presentation/floating_text/floating_text_manager.h"

#include "combat/statuses/pooled_map.h"
#include "core/language/localization_kit.h"
#include "engine/base/numbers.h"
#include "engine/language/language.h"
#include "engine/platform/platform.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/text/font.h"
#include "field/enemies/presentation/enemy_body_view.h"
#include "field/entities/base_register.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "presentation/camera/camera_controller.h"
#include "presentation/floating_text/mesh_floating_text_renderer.h"

#include <limits>
#include <set>

namespace game {

using Type = EFloatingTextType;

REGISTER_ENUM(EFloatingTextType).All();
REGISTER_TYPE(FloatingTextConfig)
    .Field("LifeTime", &FloatingTextConfig::LifeTime)
    .Field("ScaleRange", &FloatingTextConfig::ScaleRange)
    .Field("ValueClampRange", &FloatingTextConfig::ValueClampRange)
    .Field("ColorGradient", &FloatingTextConfig::ColorGradient)
    .Field("FontAsset", &FloatingTextConfig::FontAsset);
REGISTER_TYPE(FloatingTextConfigEntry)
    .Field("type", &FloatingTextConfigEntry::type)
    .Field("config", &FloatingTextConfigEntry::config);
REGISTER_TYPE(FloatingTextManager)
    .Field("mobileTextScale", &FloatingTextManager::mobileTextScale)
    .Field("floatingTextConfigList", &FloatingTextManager::floatingTextConfigList)
    .Field("koreanFontAsset", &FloatingTextManager::koreanFontAsset)
    .Field("dragonSkillNoticeFontAsset", &FloatingTextManager::dragonSkillNoticeFontAsset)
    .Field("meshTextRenderer", &FloatingTextManager::meshTextRenderer);
MAY_STAY_EMPTY(FloatingTextManager, "dragonSkillNoticeFontAsset", "koreanFontAsset", "meshTextRenderer");

namespace {

constexpr const char* kTable = "FloatingText";
constexpr const char* kCritSpritePrefix = "<sprite name=\"暴击\">";
constexpr const char* kManaSpritePrefix = "<sprite name=\"Mana\">";
constexpr const char* kNoTypeOfItsOwn = "未配置DamageType:{0}对应的FloatingTextType";
// A merged change is shown when it has been quiet for the first time, or has waited for the second.
constexpr double kStatChangeMergeQuietSeconds = 0.06;
constexpr double kStatChangeMergeMaxWaitSeconds = 0.2;
constexpr float kTextDepth = 10;
constexpr float kExecuteIntensity = 999;
// The room that a notice takes, in world units, with some for the sway and the rise of its neighbours.
constexpr float kNoticeLineHeight = 0.44f;
// A higher pile would no longer point at its unit. Texts rise, so fewer fit below.
constexpr std::int32_t kMostLinesAbove = 5, kMostLinesBelow = 3;

float NoticeWidth(std::string_view text) {
    float width = 0;
    // A Chinese letter has three bytes.
    for (const char byte : text) width += static_cast<signed char>(byte) < 0 ? 0.15f : 0.24f;
    return width;
}

// Seconds of the player, half of one to notice the words. A Chinese letter has three bytes, and takes three
// times as long.
float ReadingSeconds(std::string_view text) {
    constexpr float kBytesPerSecond = 12;
    return 0.5f + static_cast<float>(text.size()) / kBytesPerSecond;
}
// The part of its life in which a text can be read anyway.
constexpr float kReadableShare = 0.6f;

const Gradient& NpcHurtColorGradient() {
    static const Gradient red = Gradient::Between({1, 0, 0, 1}, {1, 0, 0, 1});
    return red;
}

float FiniteOr(float value, float otherwise) {
    return std::isfinite(value) ? value : otherwise;
}

float PositiveOrOne(float value) {
    return std::isfinite(value) && value > 0 ? value : 1;
}

float ResolveSpawnIntensity(const FloatingTextConfig& config, float intensity) {
    const float low = FiniteOr(config.ValueClampRange.x, 0);
    const float high = FiniteOr(config.ValueClampRange.y, low + 1);
    const float amount = FiniteOr(intensity, 0);
    const float share =
        Approximately(high, low) ? (low >= amount ? 0.0f : 1.0f) : Clamp01((amount - low) / (high - low));
    const float smallest = FiniteOr(config.ScaleRange.x, 1);
    return PositiveOrOne(LerpUnclamped(smallest, FiniteOr(config.ScaleRange.y, smallest), share));
}

Type TypeOfEnemyHit(DamageType damageType, bool isCritical) {
    switch (damageType) {
        case DamageType::Normal: return isCritical ? Type::EnemyNormalCriHurt : Type::EnemyNormalHurt;
        case DamageType::Fire: return Type::EnemyFireHurt;
        case DamageType::Poison: return Type::EnemyPoisonHurt;
        case DamageType::Ice: return Type::EnemyIceHurt;
        case DamageType::Mana: return Type::EnemyManaHurt;
        // True damage is an ordinary kind of hit that has no colour of its own.
        case DamageType::True: return Type::EnemyNormalHurt;
    }
    GameLog::WTF(Format(kNoTypeOfItsOwn, static_cast<int>(damageType)));
    return Type::EnemyNormalHurt;
}

bool IsKoreanLocale() {
    const Locale* locale = Language::Shared().Selected();
    return locale && locale->code.size() >= 2 && (locale->code[0] | 0x20) == 'k' &&
           (locale->code[1] | 0x20) == 'o';
}

// Of all bases only the dragon shows what it suffers.
bool ShouldShowTowerHurtText(TowerBase& tower) {
    const GridUnit* unit = tower.gridUnit.Get();
    return !unit || unit->UnitType() != GridUnitType::Basement ||
           BaseRegister::IsDragonTowerId(tower.ContentId());
}

// Keeps notices that are shown together from being written over each other.
class NoticeLines {
public:
    // The nearest free line; the place itself when there is none.
    float Take(Vector2 place, std::string_view text, float scale, double now, float seconds) {
        std::erase_if(taken_, [&](const Line& line) { return line.endTime <= now; });
        const float halfWidth = NoticeWidth(text) * scale / 2;
        const float height = kNoticeLineHeight * scale;
        for (std::int32_t step = 0; step <= 2 * kMostLinesAbove; ++step) {
            // By turns above and below it.
            const std::int32_t index = step % 2 ? (step + 1) / 2 : -step / 2;
            if (index < -kMostLinesBelow) continue;
            const Vector2 middle{place.x, place.y + static_cast<float>(index) * height};
            const auto isInTheWay = [&](const Line& line) {
                return std::abs(line.middle.x - middle.x) < line.halfWidth + halfWidth &&
                       std::abs(line.middle.y - middle.y) < height * 0.9f;
            };
            if (std::ranges::any_of(taken_, isInTheWay)) continue;
            taken_.push_back({middle, halfWidth, now + seconds, std::hash<std::string_view>()(text)});
            return middle.y;
        }
        return place.y;
    }
    // Of the same text within that distance.
    void Free(Vector2 place, std::string_view text, float distance) {
        std::erase_if(taken_, [&, hash = std::hash<std::string_view>()(text)](const Line& line) {
            return line.hashOfText == hash && Distance(line.middle, place) < distance;
        });
    }

private:
    struct Line {
        Vector2 middle;
        float halfWidth;
        double endTime;
        std::size_t hashOfText;
    };
    std::vector<Line> taken_;
};

}  // namespace

DamageTextCache::DamageTextCache(std::int32_t capacity, std::string prefix)
    : capacity_(static_cast<std::size_t>(capacity)), prefix_(std::move(prefix)) {
    if (capacity < 1) ThrowOutOfRange("capacity");
}

const std::string& DamageTextCache::Get(std::int32_t damage) {
    if (const auto known = entries_.find(damage); known != entries_.end()) return known->second;
    if (entries_.size() >= capacity_) {
        entries_.erase(insertionOrder_.front());
        insertionOrder_.pop_front();
    }
    insertionOrder_.push_back(damage);
    return entries_[damage] = prefix_ + ToText(damage);
}

// What waits for the late flush.
struct FloatingTextManager::Queues {
    struct SpawnRequest {
        FloatingTextSpawn spawn;
        // Where its text stands in `letters`.
        std::size_t textBegin, textLength;
    };
    struct ManaGain {
        std::int32_t unitId;
        Vector3 position;
        float mana;
    };
    struct StatChange {
        Ref<SceneObject> unit;
        Vector3 position;
        EUnitProperty property;
        float delta;
        bool isPercent;
        double firstChangedTime, lastChangedTime;
    };

    std::vector<SpawnRequest> spawnRequests;
    std::string letters;
    std::vector<ManaGain> manaGains;
    std::vector<StatChange> statChanges;
    NoticeLines noticeLines;
    // A view that unregisters leaves an empty place, so that a flush under way keeps its index.
    std::vector<Ref<EnemyBodyView>> enemyViews;
    // By the view's id: in a crowd, searching the list would cost more than the hits themselves.
    PooledMap<std::int32_t, std::size_t> enemyViewPlaces;
    std::set<EFloatingTextType> missingConfigWarnings;
    bool hasToldOfTrueDamage = false;
};

FloatingTextManager::FloatingTextManager()
    : normalDamageTextCache_(2048, ""),
      critDamageTextCache_(1024, kCritSpritePrefix),
      queues_(std::make_unique<Queues>()) {}

FloatingTextManager::~FloatingTextManager() = default;

void FloatingTextManager::OnCreate() {
    Singleton::OnCreate();
    if (!meshTextRenderer) meshTextRenderer = TryGet<MeshFloatingTextRenderer>();
}

void FloatingTextManager::ShowEnemyHurtText(Vector3 position, DamageType damageType, std::int32_t damage,
                                            bool isCritical) {
    if (damageType == DamageType::True && !std::exchange(queues_->hasToldOfTrueDamage, true))
        GameLog::LogFormat(kNoTypeOfItsOwn, EnumName(damageType));
    const Type type = TypeOfEnemyHit(damageType, isCritical);
    if (const FloatingTextConfig* config = TryGetFloatingTextConfig(type))
        Queue(position, GetDamageText(damage, isCritical), static_cast<float>(damage), *config, type, {});
}

void FloatingTextManager::ShowTowerHurtText(TowerBase* tower, float damage) {
    if (tower && ShouldShowTowerHurtText(*tower))
        ShowHurtNumber(tower->Transform().Position(), damage, Type::TowerHurt, {});
}

void FloatingTextManager::ShowGeneHurtText(Vector3 position, float damage) {
    ShowHurtNumber(position, damage, Type::TowerHurt, {});
}

void FloatingTextManager::ShowObstacleHurtText(Vector3 position, float damage) {
    ShowHurtNumber(position, damage, Type::ObstacleHurt, {});
}

void FloatingTextManager::ShowNpcHurtText(Vector3 position, float damage) {
    ShowHurtNumber(position, damage, Type::ObstacleHurt, {.color = &NpcHurtColorGradient()});
}

void FloatingTextManager::ShowHurtNumber(Vector3 position, float damage, Type type, Look look) {
    Show(position, GetDamageText(RoundToInt(damage), false), damage, type, look);
}

void FloatingTextManager::ShowExecuteText(Vector3 position) {
    Show(position, kCritSpritePrefix + LocalizationKit::GetLocalizedText(kTable, "Execute"),
         kExecuteIntensity, Type::EnemyExcetuted, {});
}

void FloatingTextManager::ShowUnitRecoveryText(Vector3 position, float amount) {
    Show(position, Format("+{0}", RoundToInt(amount)), amount, Type::UnitRecovery, {});
}

void FloatingTextManager::ShowManaGainText(Vector3 position, float mana) {
    if (!(mana > 0)) return;
    std::array<char, 48> text;
    const std::size_t length = FormatInto(text, "{0}+{1}", kManaSpritePrefix, RoundToInt(mana));
    Show(position, {text.data(), length}, mana, Type::ManaGain, {});
}

void FloatingTextManager::ShowManaGainText(SceneObject* unit, float mana) {
    if (!unit || !(mana > 0)) return;
    auto& gains = queues_->manaGains;
    const Vector3 position = unit->Transform().Position();
    const auto known = std::ranges::find(gains, unit->InstanceId(), &Queues::ManaGain::unitId);
    if (known == gains.end()) {
        gains.push_back({unit->InstanceId(), position, mana});
        return;
    }
    known->position = position;
    known->mana += mana;
}

void FloatingTextManager::ShowStatBuffChange(Vector3 position, std::string_view text) {
    Show(position, text, 0, Type::StatBuffChanged, {});
}

void FloatingTextManager::ShowStatDebuffChange(Vector3 position, std::string_view text) {
    Show(position, text, 0, Type::StatDebuffChanged, {});
}

void FloatingTextManager::ShowItemActionFailure(Vector3 position, std::string_view localizationKey) {
    Show(position, LocalizationKit::GetLocalizedText(kTable, localizationKey), 0, Type::StatDebuffChanged,
         {.isOverInterface = true, .isRead = true});
}

void FloatingTextManager::ShowSkillFailure(Vector3 position, std::string_view localizationKey) {
    Show(position, LocalizationKit::GetLocalizedText(kTable, localizationKey), 0, Type::StatDebuffChanged,
         {.isOverInterface = true, .isRead = true, .isSaidInOnePlace = true});
}

void FloatingTextManager::ShowDragonSkillNotice(Vector3 position, std::string_view text, bool isNegative) {
    Font* font =
        IsKoreanLocale() && koreanFontAsset ? koreanFontAsset.Get() : dragonSkillNoticeFontAsset.Get();
    Show(position, text, 0, isNegative ? Type::StatDebuffChanged : Type::StatBuffChanged,
         {.font = font, .isOverInterface = true, .isRead = true, .isSaidInOnePlace = true});
}

void FloatingTextManager::ShowNews(Vector3 position, std::string_view text) {
    Show(position, text, 0, Type::StatBuffChanged, {.isOverInterface = true, .isRead = true});
}

void FloatingTextManager::ShowMergedStatChange(SceneObject* unit, EUnitProperty property, float delta) {
    QueueMergedStatChange(unit, property, delta, false);
}

void FloatingTextManager::ShowMergedStatPercentChange(SceneObject* unit, EUnitProperty property,
                                                      float delta) {
    QueueMergedStatChange(unit, property, delta, true);
}

const std::string& FloatingTextManager::GetDamageText(std::int32_t damage, bool isCritical) {
    return (isCritical ? critDamageTextCache_ : normalDamageTextCache_).Get(damage);
}

void FloatingTextManager::RegisterEnemyDamageTextFlush(EnemyBodyView* view) {
    if (!view) return;
    auto& views = queues_->enemyViews;
    if (queues_->enemyViewPlaces.try_emplace(view->InstanceId(), views.size()).second)
        views.emplace_back(view);
}

void FloatingTextManager::UnregisterEnemyDamageTextFlush(EnemyBodyView* view) {
    if (!view) return;
    if (const auto place = queues_->enemyViewPlaces.extract(view->InstanceId()))
        queues_->enemyViews[place.mapped()] = nullptr;
}

// A later entry of one type takes the place of an earlier one.
const FloatingTextConfig* FloatingTextManager::FindConfig(Type type) const {
    for (auto entry = floatingTextConfigList.rbegin(); entry != floatingTextConfigList.rend(); ++entry)
        if (entry->type == type) return &entry->config;
    return nullptr;
}

const FloatingTextConfig* FloatingTextManager::TryGetFloatingTextConfig(Type type) {
    if (const FloatingTextConfig* config = FindConfig(type)) return config;
    if (queues_->missingConfigWarnings.insert(type).second)
        LogWarning(
            Format("[FloatingTextManager] Missing floating text config for type: {0}. Falling back to "
                   "EnemyNormalHurt.",
                   EnumName(type)));
    return FindConfig(Type::EnemyNormalHurt);
}

Font* FloatingTextManager::ResolveFontAsset(const FloatingTextConfig& config) const {
    if (koreanFontAsset && IsKoreanLocale()) return koreanFontAsset.Get();
    if (config.FontAsset) return config.FontAsset.Get();
    for (const FloatingTextConfigEntry& entry : floatingTextConfigList)
        if (entry.config.FontAsset) return entry.config.FontAsset.Get();
    return koreanFontAsset ? koreanFontAsset.Get() : dragonSkillNoticeFontAsset.Get();
}

void FloatingTextManager::Show(Vector3 position, std::string_view text, float intensity, Type type,
                               Look look) {
    const FloatingTextConfig* config = FindConfig(type);
    if (!config)
        throw Error(ErrorKind::KeyNotFound,
                    Format("[FloatingTextManager] Missing floating text config for text: {0}", text));
    Queue(position, text, intensity, *config, type, look);
}

void FloatingTextManager::Queue(Vector3 position, std::string_view text, float intensity,
                                const FloatingTextConfig& config, Type type, Look look) {
    Font* font = look.font ? look.font : ResolveFontAsset(config);
    if (!font) {
        GameLog::LogWarningFormat("[FloatingTextManager] Missing font channel for text: {0}", text);
        return;
    }
    const float platformScale = Platform::IsMobile() ? std::max(1.0f, mobileTextScale) : 1;
    const float markScale = CameraController::MarkScale();
    const Gradient* configured = config.ColorGradient ? &*config.ColorGradient : nullptr;
    FloatingTextSpawn spawn{
        .position = {FiniteOr(position.x, 0), FiniteOr(position.y, 0), kTextDepth},
        .scaleMultiplier = ResolveSpawnIntensity(config, intensity) * platformScale * markScale,
        .spread = markScale,
        .lifetime = PositiveOrOne(config.LifeTime),
        .colorGradient = look.color ? look.color : configured,
        .font = font,
        .type = type,
        .isOverInterface = look.isOverInterface};
    const bool isStatChange = type == Type::StatBuffChanged || type == Type::StatDebuffChanged;
    // The player reads no faster in a faster game.
    const float pace = isStatChange ? std::max(1.0f, Clock().TimeScale()) : 1;
    spawn.lifetime *= pace;
    if (look.isRead) {
        const float needed = ReadingSeconds(text) * pace;
        spawn.readingSeconds = std::max(0.0f, needed - spawn.lifetime * kReadableShare);
        // Said again, it takes its own place.
        const float distance = look.isSaidInOnePlace ? std::numeric_limits<float>::infinity()
                                                     : MeshFloatingTextRenderer::kNearby;
        queues_->noticeLines.Free(spawn.position.XY(), text, distance);
        if (meshTextRenderer) meshTextRenderer->Withdraw(text, spawn.position.XY(), distance);
    }
    if (isStatChange) {
        spawn.position.y = queues_->noticeLines.Take(spawn.position.XY(), text, platformScale * markScale,
                                                     Clock().Time(), spawn.lifetime + spawn.readingSeconds);
        spawn.keepsItsLine = true;
    }
    queues_->spawnRequests.push_back({spawn, queues_->letters.size(), text.size()});
    queues_->letters += text;
}

void FloatingTextManager::QueueMergedStatChange(SceneObject* unit, EUnitProperty property, float delta,
                                                bool isPercent) {
    if (!unit || ApproximatelyZero(delta)) return;
    const double now = Clock().UnscaledTime();
    const Vector3 position = unit->Transform().Position();
    for (Queues::StatChange& change : queues_->statChanges) {
        if (change.unit != unit || change.property != property || change.isPercent != isPercent) continue;
        change.position = position;
        change.delta += delta;
        change.lastChangedTime = now;
        return;
    }
    queues_->statChanges.push_back({unit, position, property, delta, isPercent, now, now});
}

void FloatingTextManager::ShowPendingStatChange(Vector3 position, EUnitProperty property, float delta,
                                                bool isPercent) {
    const float value = static_cast<float>(RoundToInt(delta * 10)) / 10;
    if (ApproximatelyZero(value)) return;
    const float size = std::abs(value);
    const bool isWhole = Approximately(RoundHalfToEven(size), size);
    const std::string text = Format(
        "{0} {1}{2}{3}", LocalizationKit::GetLocalizedText(kTable, EnumName(property)), value > 0 ? "+" : "-",
        isWhole ? ToText(RoundToInt(size)) : FormatNumber(size, "0.0"), isPercent ? "%" : "");
    if (value > 0)
        ShowStatBuffChange(position, text);
    else
        ShowStatDebuffChange(position, text);
}

void FloatingTextManager::OnLateUpdate() {
    FlushManaGains();
    FlushStatChanges();
    FlushEnemyDamageTexts();
    FlushSpawnRequests();
    if (meshTextRenderer) meshTextRenderer->Tick(Clock().Time());
}

void FloatingTextManager::FlushManaGains() {
    for (const Queues::ManaGain& gain : queues_->manaGains) ShowManaGainText(gain.position, gain.mana);
    queues_->manaGains.clear();
}

void FloatingTextManager::FlushStatChanges() {
    const double now = Clock().UnscaledTime();
    auto& changes = queues_->statChanges;
    for (std::size_t i = changes.size(); i-- > 0;) {
        if (now - changes[i].lastChangedTime < kStatChangeMergeQuietSeconds &&
            now - changes[i].firstChangedTime < kStatChangeMergeMaxWaitSeconds)
            continue;
        const Queues::StatChange change = changes[i];
        changes.erase(changes.begin() + static_cast<std::ptrdiff_t>(i));
        ShowPendingStatChange(change.unit ? change.unit->Transform().Position() : change.position,
                              change.property, change.delta, change.isPercent);
    }
}

void FloatingTextManager::FlushEnemyDamageTexts() {
    auto& views = queues_->enemyViews;
    for (std::size_t i = 0; i < views.size(); ++i)
        if (EnemyBodyView* view = views[i].Get()) view->FlushPendingDamageTextFromScheduler();
    views.clear();
    queues_->enemyViewPlaces.clear();
}

void FloatingTextManager::FlushSpawnRequests() {
    Queues& queues = *queues_;
    if (queues.spawnRequests.empty()) return;
    if (!meshTextRenderer) GameLog::LogWarning("[FloatingTextManager] Missing MeshFloatingTextRenderer.");
    for (std::size_t i = 0; meshTextRenderer && i < queues.spawnRequests.size(); ++i) {
        const Queues::SpawnRequest request = queues.spawnRequests[i];
        const std::string_view text =
            std::string_view(queues.letters).substr(request.textBegin, request.textLength);
        meshTextRenderer->Spawn(text, request.spawn);
        textShown.Raise(text, request.spawn.type);
    }
    queues.spawnRequests.clear();
    queues.letters.clear();
}

}  // namespace game
