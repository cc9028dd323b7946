// Records in files of their own: {"class": "TowerRecord", "ID": "T_Pistol", …}.

#include "engine/content/assets.h"
#include "engine/content/content_text.h"

namespace engine {
namespace {

constexpr std::string_view kClass = "class";

// Looks up each reference among the assets at once, without searching the record's own file as
// ObjectReader does for objects.
class AssetNames final : public ReferenceNames {
    Tracked* Find(std::string_view text, const ReferenceTarget& wanted) const override {
        return &detail::GetReferenced(text, wanted);
    }
    std::string NameOf(const Tracked& target) const override { return detail::PathOfAsset(target); }
};

class DataAssetLoader : public AssetLoader {
public:
    // Null means that the path holds no record: there is no JSON file, or it has no "class". A
    // class that is written but unknown, or isn't text, is an error at its place in the file.
    std::unique_ptr<Tracked> Begin(const std::string& path, const ContentFiles& files) override {
        const ContentFile* file = files.TryFind(path, "json");
        if (!file) return nullptr;
        auto text = std::make_unique<ContentText>(*file);
        const JsonValue* name = text->Json().Find(kClass);
        if (!name) return nullptr;
        const TypeInfo* type = name->IsText() ? TypeInfo::TryFind(name->AsText()) : nullptr;
        std::unique_ptr<DataAsset> asset = type ? type->CreateAsset() : nullptr;
        if (!asset) text->Fail(*name, "there is no data asset of class " + WriteJson(*name));
        // Finish reads the fields from this text and takes places for its messages from it, so it
        // has to be kept until then.
        begun_[path] = std::move(text);
        return asset;
    }
    void Finish(Tracked& asset, const std::string& path, const ContentFiles&) override {
        // Needs an entry from Begin for the same path. It is taken out of the map first, so that
        // none is left behind when reading the fields throws.
        const std::unique_ptr<ContentText> text = std::move(begun_.extract(path).mapped());
        const std::function<std::string(const JsonValue&, std::string_view)> describe =
            [&](const JsonValue& at, std::string_view message) {
                return text->Place(at) + std::string(message);
            };
        const AssetNames names;
        const TypeInfo& type = TypeInfo::Get(typeid(asset));
        void* record = type.From(asset);
        // The last argument names the member that Begin has used already and that isn't a field.
        ReadFields(type, record, text->Json(), {ReadStyle::Content, &names, &describe}, kClass);
        // Both calls come after ReadFields, so that they find the record with the file's values.
        type.RunLoaded(record);
        dynamic_cast<DataAsset&>(asset).OnAssetEnabled();
    }
    std::vector<std::string> List(std::string_view folder, const ContentFiles& files) override {
        return ListFiles(folder, "json", files);
    }

private:
    std::map<std::string, std::unique_ptr<ContentText>> begun_;
};
REGISTER_ASSET_LOADER(DataAsset, DataAssetLoader);

}  // namespace
}  // namespace engine
