/*
 * Registers the content types of bullets and finds the template asset that belongs to an object
 * template. The object's name is cleaned, given a suffix and looked for in the projectile folder
 * and then in the area folder. What is found is kept by the object's instance id and by path. The
 * registry looks again after a failure, while the profile cache keeps its first answer, good or
 * bad, until it is cleared. A process reset empties both.
 */
#include "field/bullets/bullet_template_asset.h"

#include "engine/base/format.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/sorting_layers.h"
#include "engine/render/sprite.h"
#include "engine/scene/process_hooks.h"
#include "field/bullets/bullet_runtime.h"

#include <unordered_map>

namespace game {

REGISTER_ENUM(LightColliderShapeType).All();
REGISTER_ENUM(BulletKind).All();
REGISTER_ENUM(BulletRenderKind).All();
REGISTER_ENUM(BulletEffectPositionMode).All();
REGISTER_ENUM(BulletEffectRotationMode).All();
REGISTER_ENUM(BulletEffectScaleMode).All();
REGISTER_ENUM(BulletBlackholeEffectKind).All();
REGISTER_TYPE(BulletVisualEffectConfig)
    .Field("Enabled", &BulletVisualEffectConfig::Enabled)
    .Field("ObjectTemplate", &BulletVisualEffectConfig::ObjectTemplate)
    .Field("PositionMode", &BulletVisualEffectConfig::PositionMode)
    .Field("RotationMode", &BulletVisualEffectConfig::RotationMode)
    .Field("ScaleMode", &BulletVisualEffectConfig::ScaleMode)
    .Field("PositionOffset", &BulletVisualEffectConfig::PositionOffset)
    .Field("ZOffset", &BulletVisualEffectConfig::ZOffset)
    .Field("ScaleMultiplier", &BulletVisualEffectConfig::ScaleMultiplier)
    .Field("CustomRotationZ", &BulletVisualEffectConfig::CustomRotationZ);
REGISTER_TYPE(BulletBlackholeEffectConfig)
    .Field("Kind", &BulletBlackholeEffectConfig::Kind)
    .Field("LocalPosition", &BulletBlackholeEffectConfig::LocalPosition)
    .Field("LocalScale", &BulletBlackholeEffectConfig::LocalScale)
    .Field("Radius", &BulletBlackholeEffectConfig::Radius)
    .Field("DistortStrength", &BulletBlackholeEffectConfig::DistortStrength)
    .Field("Falloff", &BulletBlackholeEffectConfig::Falloff)
    .Field("EdgeGlow", &BulletBlackholeEffectConfig::EdgeGlow)
    .Field("VanishDuration", &BulletBlackholeEffectConfig::VanishDuration);
REGISTER_TYPE(BulletTemplateAsset)
    .Field("templateId", &BulletTemplateAsset::templateId)
    .Field("kind", &BulletTemplateAsset::kind)
    .Field("collisionShape", &BulletTemplateAsset::collisionShape)
    .Field("radius", &BulletTemplateAsset::radius)
    .Field("collisionSize", &BulletTemplateAsset::collisionSize)
    .Field("collisionOffset", &BulletTemplateAsset::collisionOffset)
    .Field("tickInterval", &BulletTemplateAsset::tickInterval)
    .Field("tickImmediately", &BulletTemplateAsset::tickImmediately)
    .Field("noDamageApply", &BulletTemplateAsset::noDamageApply)
    .Field("isGroundedBullet", &BulletTemplateAsset::isGroundedBullet)
    .Field("atGround", &BulletTemplateAsset::atGround)
    .Field("defaultSpeed", &BulletTemplateAsset::defaultSpeed)
    .Field("defaultLifeSpan", &BulletTemplateAsset::defaultLifeSpan)
    .Field("acceleration", &BulletTemplateAsset::acceleration)
    .Field("rotateSpeed", &BulletTemplateAsset::rotateSpeed)
    .Field("chaseTarget", &BulletTemplateAsset::chaseTarget)
    .Field("rotateToVelocity", &BulletTemplateAsset::rotateToVelocity)
    .Field("damageEachTargetOnlyOnce", &BulletTemplateAsset::damageEachTargetOnlyOnce)
    .Field("searchRadius", &BulletTemplateAsset::searchRadius)
    .Field("chaseTurnRate", &BulletTemplateAsset::chaseTurnRate)
    .Field("delayBeforeRetarget", &BulletTemplateAsset::delayBeforeRetarget)
    .Field("renderKind", &BulletTemplateAsset::renderKind)
    .Field("materialId", &BulletTemplateAsset::materialId)
    .Field("spriteId", &BulletTemplateAsset::spriteId)
    .Field("sprite", &BulletTemplateAsset::sprite)
    .Field("material", &BulletTemplateAsset::material)
    .Field("tint", &BulletTemplateAsset::tint)
    .Field("visualSize", &BulletTemplateAsset::visualSize)
    .Field("visualLocalPosition", &BulletTemplateAsset::visualLocalPosition)
    .Field("visualLocalEulerAngles", &BulletTemplateAsset::visualLocalEulerAngles)
    .Field("visualLocalScale", &BulletTemplateAsset::visualLocalScale)
    .Field("defaultRootScale", &BulletTemplateAsset::defaultRootScale)
    .Field("rootZ", &BulletTemplateAsset::rootZ)
    .Field("sortingOrder", &BulletTemplateAsset::sortingOrder)
    .Field("width", &BulletTemplateAsset::width)
    .Field("fadeDelay", &BulletTemplateAsset::fadeDelay)
    .Field("fadeDuration", &BulletTemplateAsset::fadeDuration)
    .Field("explosionObjectTemplate", &BulletTemplateAsset::explosionObjectTemplate)
    .Field("hasBlackholeEffect", &BulletTemplateAsset::hasBlackholeEffect)
    .Field("blackholeEffect", &BulletTemplateAsset::blackholeEffect)
    .Field("scaleToZeroBeforeRecycle", &BulletTemplateAsset::scaleToZeroBeforeRecycle)
    .Field("impactVisual", &BulletTemplateAsset::impactVisual)
    .Field("areaPulseVisual", &BulletTemplateAsset::areaPulseVisual)
    .Property(
        "physicsLayer", [](BulletTemplateAsset& asset) { return Layers::NameOf(asset.physicsLayer); },
        [](BulletTemplateAsset& asset, const std::string& name) {
            // Content holds the layer's name, the asset its number. Requests with a negative layer
            // fall back on this one, so it must be a real layer itself; an unknown name is a
            // content error.
            asset.physicsLayer = Layers::NumberOf(name);
            if (asset.physicsLayer < 0)
                throw Error(ErrorKind::BadContent, Format("there is no layer '{0}'", name));
        })
    .Property(
        "sortingLayer",
        [](BulletTemplateAsset& asset) { return sorting_layers::NameOf(asset.sortingLayerId); },
        [](BulletTemplateAsset& asset, const std::string& name) {
            asset.sortingLayerId = sorting_layers::IdOf(name);
        });

namespace {

constexpr const char* kNoObjectTemplate = "子弹预制体为空";

// An entry may hold null: the slot is made before the search, and a null one is searched for again
// at the next call.
std::unordered_map<std::int32_t, Ref<BulletTemplateAsset>> objectTemplateIdToTemplate;
std::unordered_map<std::string, Ref<BulletTemplateAsset>> templatePathToAsset;
// Failures are entries here too, with their reason, so a missing asset is not looked for at each
// shot.
std::unordered_map<std::int32_t, BulletRuntimeObjectProfile> profiles;

// The two caches are emptied together. Profiles hold templates that the registry found, and
// clearing only one side could leave the two with different answers for the same object.
REGISTER_HOOK(ProcessStage::Reset, "BulletTemplates", [] {
    BulletRuntimeTemplateRegistry::ClearCache();
    BulletRuntimeObjectProfileCache::ClearCache();
});

// An object named "Fire Ball" gives "Fire_Ball_RuntimeTemplate".
std::string TemplateNameOf(const SceneObject& objectTemplate) {
    return BulletRuntimeTemplateRegistry::SanitizeAssetName(objectTemplate.Name())
        .append(BulletRuntimeTemplateRegistry::TemplateSuffix);
}

// The order of the folders matters: when both have an asset of this name, the projectile one wins
// and the area one is never reached.
BulletTemplateAsset* LoadByName(const std::string& name) {
    using Registry = BulletRuntimeTemplateRegistry;
    for (const std::string_view folder : {Registry::ProjectileTemplateFolder, Registry::AreaTemplateFolder})
        if (BulletTemplateAsset* found = Registry::TryLoadTemplate(Format("{0}/{1}", folder, name)))
            return found;
    return nullptr;
}

}  // namespace

// Without an object template the config is made but disabled, so callers can pass null. The
// members not named here keep their defaults: the bullet's position, and the object template's own
// rotation and scale.
BulletVisualEffectConfig BulletVisualEffectConfig::CreateImpact(SceneObject* objectTemplate) {
    return {.Enabled = objectTemplate != nullptr, .ObjectTemplate = objectTemplate, .ScaleMultiplier = 1};
}

// Starts from the impact config, so null gives a disabled one here as well. Only the place and the
// scale change, to the centre and the radius of the area.
BulletVisualEffectConfig BulletVisualEffectConfig::CreateAreaPulse(SceneObject* objectTemplate) {
    BulletVisualEffectConfig config = CreateImpact(objectTemplate);
    config.PositionMode = BulletEffectPositionMode::AreaCenter;
    config.ScaleMode = BulletEffectScaleMode::AreaRadius;
    return config;
}

// The caller owns the asset. It is entered in neither cache, so a search by name does not find it
// through this call.
std::unique_ptr<BulletTemplateAsset> BulletTemplateAsset::CreateRuntime(
    const BulletTemplateRuntimeData& data) {
    auto asset = std::make_unique<BulletTemplateAsset>();
    asset->ApplyRuntimeData(data);
    return asset;
}

void BulletTemplateAsset::ApplyRuntimeData(const BulletTemplateRuntimeData& data) {
    // The cast picks the data part alone, so the DataAsset part keeps its state. Everything in the
    // data part is replaced, also by values that the given data left at their defaults; nothing is
    // merged.
    static_cast<BulletTemplateRuntimeData&>(*this) = data;
    // This and the next step must follow the copy, which would overwrite what they set.
    defaultRootScale = ScaleOrOne(defaultRootScale);
    // With kind None the other blackhole numbers are dropped too, so a radius or strength left in
    // the data does not linger in the asset.
    if (!blackholeEffect.Enabled()) blackholeEffect = BulletBlackholeEffectConfig::None();
}

BulletTemplateAsset* BulletRuntimeTemplateRegistry::TryResolve(const SceneObject* objectTemplate,
                                                               std::string* unsupportedReason) {
    // The reason is written on each call, also on success, so a caller that reuses one string does
    // not read the text of an earlier failure.
    if (unsupportedReason) *unsupportedReason = objectTemplate ? "" : kNoObjectTemplate;
    if (!objectTemplate) return nullptr;
    // References into an unordered_map stay valid while it grows, so the slot can be filled after
    // the load, even if other entries are added meanwhile.
    Ref<BulletTemplateAsset>& known = objectTemplateIdToTemplate[objectTemplate->InstanceId()];
    if (!known) known = LoadByName(TemplateNameOf(*objectTemplate));
    if (!known && unsupportedReason)
        *unsupportedReason = "找不到 BulletTemplateAsset: " + TemplateNameOf(*objectTemplate);
    return known.Get();
}

// Only a successful load is remembered. A path that gave nothing keeps a null entry and is loaded
// again when next asked for, so an asset that turns up later is still found.
BulletTemplateAsset* BulletRuntimeTemplateRegistry::TryLoadTemplate(const std::string& path) {
    Ref<BulletTemplateAsset>& known = templatePathToAsset[path];
    if (!known) known = Load<BulletTemplateAsset>(path);
    return known.Get();
}

// Letters are replaced one for one, so the length stays. A slash has to go because the name
// becomes the last part of a path and would otherwise read as a folder. Different names can meet:
// "A B" and "A/B" both become "A_B" and so share a template.
std::string BulletRuntimeTemplateRegistry::SanitizeAssetName(std::string_view name) {
    std::string sanitized(name);
    std::ranges::replace_if(
        sanitized, [](char letter) { return letter == '\0' || letter == '/' || letter == ' '; }, '_');
    return sanitized;
}

// Leaves the profiles alone; they have their own ClearCache.
void BulletRuntimeTemplateRegistry::ClearCache() {
    objectTemplateIdToTemplate.clear();
    templatePathToAsset.clear();
}

BulletRuntimeObjectProfile BulletRuntimeObjectProfileCache::GetProfile(SceneObject* objectTemplate) {
    // Null is answered before the cache is touched, as there is no instance id to keep it under.
    if (!objectTemplate) return {.UnsupportedReason = kNoObjectTemplate};
    // One lookup both finds and reserves the entry. Only a new one is filled, so an asset that
    // appears after a failed search stays unsupported here until ClearCache.
    const auto [entry, isNew] = profiles.try_emplace(objectTemplate->InstanceId());
    if (isNew) {
        const std::string name = TemplateNameOf(*objectTemplate);
        BulletTemplateAsset* found = LoadByName(name);
        entry->second = {objectTemplate, found, found != nullptr, found ? "" : "找不到模板资产: " + name};
    }
    // Returned as a copy, so what callers do to it does not reach the cache.
    return entry->second;
}

void BulletRuntimeObjectProfileCache::ClearCache() {
    profiles.clear();
}

}  // namespace game
