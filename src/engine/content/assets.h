#pragma once

#include "engine/content/content_files.h"
#include "engine/registry/values.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

// Content by path, without extension: `Load<Sprite>("Sprites/Towers/T_Pistol")`. What is loaded lives for the
// whole process and is shared: the same request gives the same object.
namespace engine {

// A text file of content: tables, translations.
class TextAsset : public Asset {
public:
    const std::string& Text() const { return text_; }

private:
    friend class TextLoader;
    std::string text_;
};

// Brings one family of assets into memory. A folder registers its own once, in a .cpp file:
//
//   REGISTER_ASSET_LOADER(Sprite, SpriteLoader);
class AssetLoader {
public:
    virtual ~AssetLoader() = default;
    // Null when there is none of this family under the path.
    virtual std::unique_ptr<Tracked> Begin(const std::string& path, const ContentFiles& files) = 0;
    // Fills what Begin made. By now others can refer to it, so two assets may name each other. Failures are
    // BadContent errors that name file and place.
    virtual void Finish(Tracked& /*asset*/, const std::string& /*path*/, const ContentFiles& /*files*/) {}
    // What files that name a missing one get instead, with a line in the log; null makes them fail. Load<T>
    // still finds none.
    virtual std::unique_ptr<Tracked> MakeStandIn(const std::string& /*path*/) { return nullptr; }
    // Paths below a folder that may hold one, in any order.
    virtual std::vector<std::string> List(std::string_view folder, const ContentFiles& files) = 0;

protected:
    static std::vector<std::string> ListFiles(std::string_view folder, std::string_view extension,
                                              const ContentFiles& files);
};

namespace detail {

// None when missing, damaged (which is logged once) or of another type.
Tracked* LoadAsset(const std::type_info& family, std::string_view path);
// Throws BadContent instead.
Tracked& GetAsset(const std::type_info& family, std::string_view path);
// What a text refers to, or throws BadContent.
Tracked& GetReferenced(std::string_view path, const ReferenceTarget& wanted);
// Empty for what was not loaded from a file.
std::string PathOfAsset(const Tracked& asset);
std::vector<Tracked*> LoadAllAssets(const std::type_info& family, std::string_view folder);
bool AddAssetLoader(const std::type_info& family, std::unique_ptr<AssetLoader> loader);

}  // namespace detail

#define REGISTER_ASSET_LOADER(Type, Loader)                                               \
    [[maybe_unused]] static const bool ENGINE_REGISTERED(registeredLoader, __COUNTER__) = \
        ::engine::detail::AddAssetLoader(typeid(Type), std::make_unique<Loader>())

// None when missing or of another type; never a failure. T: SceneObject for a template, a class of components
// for the one on a template's root, a data asset's class or a base of it, TextAsset, and what other folders
// register.
template <class T>
Ref<T> Load(std::string_view path) {
    const ReferenceTarget& wanted = detail::ReferenceTargetOf<T>();
    Tracked* found = detail::LoadAsset(wanted.family, path);
    if (found && !wanted.isAsset) found = wanted.from(dynamic_cast<SceneObject&>(*found));
    return dynamic_cast<T*>(found);
}

// All of a folder and those below it that are a T, in the order of their paths, byte-wise.
template <class T>
std::vector<Ref<T>> LoadAll(std::string_view folder) {
    const ReferenceTarget& wanted = detail::ReferenceTargetOf<T>();
    std::vector<Ref<T>> all;
    for (Tracked* found : detail::LoadAllAssets(wanted.family, folder)) {
        if (!wanted.isAsset) found = wanted.from(dynamic_cast<SceneObject&>(*found));
        if (T* asset = dynamic_cast<T*>(found)) all.emplace_back(asset);
    }
    return all;
}

// For tests that change the content folders: everything is loaded anew, and what was loaded tests as none.
void ForgetLoadedAssets();

// A data asset made in memory. Fill fields in `fill`: its enabled hook runs afterwards.
template <class T, class Fill>
std::unique_ptr<T> MakeDataAsset(std::string name, Fill&& fill) {
    auto asset = std::make_unique<T>();
    asset->SetAssetName(std::move(name));
    fill(*asset);
    asset->OnAssetEnabled();
    return asset;
}
template <class T>
std::unique_ptr<T> MakeDataAsset(std::string name) {
    return MakeDataAsset<T>(std::move(name), [](T&) {});
}

}  // namespace engine
