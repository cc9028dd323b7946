/*
 * Turns JSON files into engine objects in two ways. Templates go through an asset loader in two
 * steps: Begin parses the text and makes a bare root, and Finish fills that root from the same
 * text, which waits in begun_ in between. Scenes are read in one go into a world, through the
 * populator that ConnectSceneFiles installs.
 */
#include "engine/content/scene_files.h"

#include "engine/content/assets.h"
#include "engine/content/content_faults.h"
#include "engine/content/object_reader.h"
#include "engine/scene/world.h"

namespace engine {
namespace {

// Reads "Prefabs/…" and every other file that describes one object.
class TemplateLoader : public AssetLoader {
public:
    std::unique_ptr<Tracked> Begin(const std::string& path, const ContentFiles& files) override {
        const ContentFile* file = files.TryFind(path, "json");
        if (!file) return nullptr;
        auto text = std::make_unique<ContentText>(*file);
        if (!IsObjectNode(text->Json())) return nullptr;
        begun_[path] = std::move(text);
        const JsonValue* name = begun_[path]->Json().Find("name");
        // Without a textual name the last part of the path serves: "Prefabs/UI/Window" gives
        // "Window". If there is no slash, npos + 1 wraps to 0 and the whole path is taken.
        return SceneObject::CreateTemplate(name && name->IsText() ? name->AsText()
                                                                  : path.substr(path.rfind('/') + 1));
    }
    void Finish(Tracked& asset, const std::string& path, const ContentFiles&) override {
        // Needs a Begin that succeeded for this path, since the value of an empty node must not be
        // read. Extracting also frees the text when Finish returns or throws.
        const std::unique_ptr<ContentText> text = std::move(begun_.extract(path).mapped());
        ObjectReader(*text).ReadTemplate(dynamic_cast<SceneObject&>(asset));
    }
    std::vector<std::string> List(std::string_view folder, const ContentFiles& files) override {
        return ListFiles(folder, "json", files);
    }

private:
    // Tables, records and scenes lie in JSON files too.
    static bool IsObjectNode(const JsonValue& json) {
        return !json.Find("class") && (json.Find("name") || json.Find("template") ||
                                       json.Find("components") || json.Find("children"));
    }
    std::map<std::string, std::unique_ptr<ContentText>> begun_;
};
REGISTER_ASSET_LOADER(SceneObject, TemplateLoader);

}  // namespace

void ReadSceneFile(const std::string& path, World& world) {
    const ContentFile* file = GameContent().TryFind(path, "json");
    if (!file) throw Error(ErrorKind::BadContent, "there is no scene '" + path + "'");
    try {
        const ContentText text(*file);
        ObjectReader(text).ReadScene(world);
    } catch (const Error& error) {
        // Recorded for the list of faults, then thrown on, so that the caller still learns that
        // the scene failed.
        AddContentFault(error.Message());
        throw;
    }
}

void ConnectSceneFiles(World& world) {
    world.SetScenePopulator([](World& into, Scene& scene) { ReadSceneFile("Scenes/" + scene.Name(), into); });
}

}  // namespace engine
