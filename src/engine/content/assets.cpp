#include "engine/content/assets.h"

#include "engine/base/log.h"
#include "engine/content/content_faults.h"
#include "engine/content/content_watch.h"

#include <algorithm>
#include <typeindex>

namespace engine {
namespace {

struct Family {
    std::unique_ptr<AssetLoader> loader;
    std::map<std::string, std::unique_ptr<Tracked>, std::less<>> loaded;
    std::map<std::string, std::unique_ptr<Tracked>, std::less<>> standIns;
    // Why a file can't be used, so that it is read and told only once.
    std::map<std::string, std::string, std::less<>> damaged;
};

// Never destroyed: assets outlive all who refer to them.
std::unordered_map<std::type_index, Family>& Families() {
    // Made at the first call, as loaders register from static initializers of other .cpp files,
    // whose order among each other is not fixed.
    static auto* families = new std::unordered_map<std::type_index, Family>;
    return *families;
}

Family& FamilyOf(const std::type_info& type) {
    const auto found = Families().find(type);
    if (found == Families().end())
        ThrowInvalidOperation("Nobody loads assets of type " + detail::NameOfType(type) + ".");
    return found->second;
}

detail::AssetVisitor whenLoaded;

// Null when there is none; throws when it is damaged.
Tracked* Find(Family& family, std::string_view path) {
    if (const auto known = family.loaded.find(path); known != family.loaded.end()) return known->second.get();
    if (const auto known = family.damaged.find(path); known != family.damaged.end())
        throw Error(ErrorKind::BadContent, known->second);
    const std::string key(path);
    try {
        std::unique_ptr<Tracked> made = family.loader->Begin(key, GameContent());
        // A missing asset is not remembered, so the loader is asked again next time.
        if (!made) return nullptr;
        if (auto* asset = dynamic_cast<Asset*>(made.get())) {
            // Without a slash rfind gives npos, and npos + 1 wraps to 0, which keeps the whole
            // key. "Sprites/Towers/T_Pistol" becomes "T_Pistol".
            asset->SetAssetName(key.substr(key.rfind('/') + 1));
            asset->SetAssetPath(key);
        }
        // Entered before Finish: when two assets name each other, the second finds the first here
        // instead of loading it without end.
        Tracked* asset = family.loaded.emplace(key, std::move(made)).first->second.get();
        family.loader->Finish(*asset, key, GameContent());
        if (whenLoaded) whenLoaded(key, *asset);
        return asset;
    } catch (const Error& error) {
        // A half-filled asset must not be found later. When Begin itself failed, there is nothing
        // to erase.
        family.loaded.erase(key);
        family.damaged.emplace(key, error.Message());
        AddContentFault(error.Message(), ReachOfContent(key));
        throw;
    }
}

Tracked* FindStandIn(Family& family, std::string_view path) {
    const auto known = family.standIns.find(path);
    if (known != family.standIns.end()) return known->second.get();
    const std::string key(path);
    std::unique_ptr<Tracked> made = family.loader->MakeStandIn(key);
    if (auto* asset = dynamic_cast<Asset*>(made.get())) asset->SetAssetPath(key);
    return (family.standIns[key] = std::move(made)).get();
}

Tracked* FindOrLog(Family& family, std::string_view path) {
    // Asked before Find, which enters the path among the damaged when it fails; afterwards every
    // failure would look old.
    const bool isNews = family.damaged.find(path) == family.damaged.end();
    try {
        return Find(family, path);
    } catch (const Error& error) {
        if (isNews) LogError(error.Message());
        return nullptr;
    }
}

}  // namespace

std::vector<std::string> AssetLoader::ListFiles(std::string_view folder, std::string_view extension,
                                                const ContentFiles& files) {
    std::vector<std::string> paths;
    for (const ContentFile* file : files.FindBelow(folder, extension)) paths.push_back(file->path);
    return paths;
}

namespace detail {

bool AddAssetLoader(const std::type_info& family, std::unique_ptr<AssetLoader> loader) {
    // The family comes into being here if need be; registering again replaces its loader. The
    // result only serves to initialize the macro's static.
    Families()[family].loader = std::move(loader);
    return true;
}

Tracked* LoadAsset(const std::type_info& family, std::string_view path) {
    return FindOrLog(FamilyOf(family), path);
}

Tracked& GetAsset(const std::type_info& family, std::string_view path) {
    if (Tracked* found = Find(FamilyOf(family), path)) return *found;
    throw Error(ErrorKind::BadContent, "there is no " + NameOfType(family) + " '" + std::string(path) + "'");
}

Tracked& GetReferenced(std::string_view path, const ReferenceTarget& wanted) {
    Family& family = FamilyOf(wanted.family);
    Tracked* found = Find(family, path);
    if (!found) found = FindStandIn(family, path);
    if (!found) found = &GetAsset(wanted.family, path);
    if (!wanted.isAsset) found = wanted.from(dynamic_cast<SceneObject&>(*found));
    if (found && wanted.accepts(*found)) return *found;
    throw Error(ErrorKind::BadContent, "'" + std::string(path) + "' is no " + wanted.name);
}

std::string PathOfAsset(const Tracked& asset) {
    if (const auto* named = dynamic_cast<const Asset*>(&asset)) return named->AssetPath();
    // Templates are scene objects and carry no path, so theirs is found by comparing addresses
    // with all that are loaded.
    for (const auto& [path, loaded] : FamilyOf(typeid(SceneObject)).loaded)
        if (loaded.get() == &asset) return path;
    return {};
}

std::vector<Tracked*> LoadAllAssets(const std::type_info& type, std::string_view folder) {
    Family& family = FamilyOf(type);
    std::vector<std::string> paths = family.loader->List(folder, GameContent());
    // Loaders list in any order; sorting fixes both the result and the order of loading.
    std::sort(paths.begin(), paths.end());
    std::vector<Tracked*> all;
    for (const std::string& path : paths)
        if (Tracked* asset = FindOrLog(family, path)) all.push_back(asset);
    return all;
}

void VisitLoadedAssets(const AssetVisitor& visit) {
    for (const auto& [type, family] : Families())
        for (const auto& [path, asset] : family.loaded) visit(path, *asset);
}

void SetAssetVisitor(AssetVisitor visit) {
    whenLoaded = std::move(visit);
}

}  // namespace detail

void ForgetLoadedAssets() {
    for (auto& [type, family] : Families()) {
        // Only what was loaded goes. The loaders stay, since their static registration doesn't run
        // a second time.
        family.loaded.clear();
        family.standIns.clear();
        family.damaged.clear();
    }
    ForgetContentFaults();
}

// ---- texts

class TextLoader : public AssetLoader {
public:
    std::unique_ptr<Tracked> Begin(const std::string& path, const ContentFiles& files) override {
        // The order of the extensions decides: where a path has both a json and a txt file, the
        // json is read.
        for (const std::string_view extension : kExtensions)
            if (const ContentFile* file = files.TryFind(path, extension)) {
                auto text = std::make_unique<TextAsset>();
                text->text_ = ReadTextFile(file->file);
                return text;
            }
        return nullptr;
    }
    std::vector<std::string> List(std::string_view folder, const ContentFiles& files) override {
        std::vector<std::string> paths;
        for (const std::string_view extension : kExtensions)
            for (std::string& path : ListFiles(folder, extension, files)) paths.push_back(std::move(path));
        // A path with both a json and a csv file is listed twice. unique drops neighbours only, so
        // sorting comes first; otherwise one asset would be returned twice.
        std::sort(paths.begin(), paths.end());
        paths.erase(std::unique(paths.begin(), paths.end()), paths.end());
        return paths;
    }

private:
    static constexpr std::string_view kExtensions[] = {"json", "txt", "csv", "xml"};
};
REGISTER_ASSET_LOADER(TextAsset, TextLoader);

}  // namespace engine
