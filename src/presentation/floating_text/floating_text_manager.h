#pragma once

#include "core/scene/singleton.h"
#include "core/vocabulary/damage_type.h"
#include "core/vocabulary/unit_property.h"
#include "engine/base/gradient.h"
#include "presentation/floating_text/floating_text_type.h"

#include <deque>
#include <optional>
#include <unordered_map>

namespace engine {
class Font;
}

namespace game {

class EnemyBodyView;
class MeshFloatingTextRenderer;
class TowerBase;

struct FloatingTextConfig {
    float LifeTime = 1;
    // The size factor goes from x to y as the amount goes through ValueClampRange.
    Vector2 ScaleRange{1, 1};
    Vector2 ValueClampRange{0, 1};
    std::optional<Gradient> ColorGradient;  // Over the text's life; white without one.
    Ref<Font> FontAsset;
};

struct FloatingTextConfigEntry {
    EFloatingTextType type = EFloatingTextType::EnemyNormalHurt;
    FloatingTextConfig config;
};

// The texts of the most recent damage values. When it is full, the one that came first goes.
class DamageTextCache {
public:
    DamageTextCache(std::int32_t capacity, std::string prefix);
    // Good until the next call.
    const std::string& Get(std::int32_t damage);

private:
    std::size_t capacity_;
    std::string prefix_;
    std::unordered_map<std::int32_t, std::string> entries_;
    std::deque<std::int32_t> insertionOrder_;
};

// Shows short texts that rise from a place on the field. They appear late in the frame; of a position only x
// and y count.
class FloatingTextManager : public Singleton<FloatingTextManager> {
public:
    static constexpr int kOrder = 10;

    float mobileTextScale = 1.3f;
    std::vector<FloatingTextConfigEntry> floatingTextConfigList;
    Ref<Font> koreanFontAsset;
    Ref<Font> dragonSkillNoticeFontAsset;
    Ref<MeshFloatingTextRenderer> meshTextRenderer;  // Left open it is the one on this object.

    FloatingTextManager();
    ~FloatingTextManager() override;

    void ShowEnemyHurtText(Vector3 position, DamageType damageType, std::int32_t damage, bool isCritical);
    void ShowTowerHurtText(TowerBase* tower, float damage);
    void ShowGeneHurtText(Vector3 position, float damage);
    void ShowObstacleHurtText(Vector3 position, float damage);
    void ShowNpcHurtText(Vector3 position, float damage);
    void ShowExecuteText(Vector3 position);
    void ShowUnitRecoveryText(Vector3 position, float amount);
    void ShowManaGainText(Vector3 position, float mana);
    // All gains of one unit in a frame become one text.
    void ShowManaGainText(SceneObject* unit, float mana);
    void ShowStatBuffChange(Vector3 position, std::string_view text);
    void ShowStatDebuffChange(Vector3 position, std::string_view text);
    // The key is one of the table "FloatingText".
    void ShowItemActionFailure(Vector3 position, std::string_view localizationKey);
    // The same for a skill, over the princess. She may walk on and press again, and then it is said only
    // there.
    void ShowSkillFailure(Vector3 position, std::string_view localizationKey);
    void ShowDragonSkillNotice(Vector3 position, std::string_view text, bool isNegative);
    // Good news in words. Like all words it stays until a slow reader has read it, at any game speed.
    void ShowNews(Vector3 position, std::string_view text);
    // A burst of changes of one value of one unit becomes one text.
    void ShowMergedStatChange(SceneObject* unit, EUnitProperty property, float delta);
    void ShowMergedStatPercentChange(SceneObject* unit, EUnitProperty property, float delta);

    const std::string& GetDamageText(std::int32_t damage, bool isCritical);

    // A view that sums up its hits is asked for their number once, late in this frame.
    void RegisterEnemyDamageTextFlush(EnemyBodyView* view);
    void UnregisterEnemyDamageTextFlush(EnemyBodyView* view);

    // Raised for each text as it is handed to the renderer.
    Event<std::string_view, EFloatingTextType> textShown;

    void OnCreate() override;
    void OnLateUpdate() override;

private:
    struct Queues;
    struct Look {
        const Gradient* color = nullptr;
        Font* font = nullptr;
        bool isOverInterface = false;
        bool isRead = false;
        bool isSaidInOnePlace = false;
    };

    void Show(Vector3 position, std::string_view text, float intensity, EFloatingTextType type, Look look);
    void Queue(Vector3 position, std::string_view text, float intensity, const FloatingTextConfig& config,
               EFloatingTextType type, Look look);
    void ShowHurtNumber(Vector3 position, float damage, EFloatingTextType type, Look look);
    const FloatingTextConfig* FindConfig(EFloatingTextType type) const;
    const FloatingTextConfig* TryGetFloatingTextConfig(EFloatingTextType type);
    Font* ResolveFontAsset(const FloatingTextConfig& config) const;
    void QueueMergedStatChange(SceneObject* unit, EUnitProperty property, float delta, bool isPercent);
    void ShowPendingStatChange(Vector3 position, EUnitProperty property, float delta, bool isPercent);
    void FlushManaGains();
    void FlushStatChanges();
    void FlushEnemyDamageTexts();
    void FlushSpawnRequests();

    DamageTextCache normalDamageTextCache_;
    DamageTextCache critDamageTextCache_;
    std::unique_ptr<Queues> queues_;
};

}  // namespace game
