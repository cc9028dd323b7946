#include "engine/content/content_check.h"

#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "engine/content/content_text.h"
#include "engine/content/scene_files.h"
#include "engine/scene/world.h"

#include <functional>

namespace engine {
namespace {

void CheckFile(const ContentFile& file) {
    if (file.path.starts_with("Scenes/")) {
        World world;
        ReadSceneFile(file.path, world);
    } else if (file.path.starts_with("Prefabs/")) {
        detail::GetAsset(typeid(SceneObject), file.path);
    } else {
        const ContentText text(file);
        if (text.Json().Find("class"))
            detail::GetAsset(typeid(DataAsset), file.path);
        else if (file.path.starts_with("SO/"))
            text.Fail(text.Json(), "the record doesn't name its \"class\"");
    }
}

void CheckClass(const TypeInfo& type) {
    for (const FieldInfo& field : type.Fields()) {
        field.Type().Name();
        if (const TypeInfo* record = field.Type().Record()) record->Fields();
    }
    if (TypeInfo::TryFind(type.Name()) != &type)
        ThrowInvalidOperation("'" + type.Name() + "' can't be found.");
}

}  // namespace

std::vector<std::string> CheckContent(const ContentFiles& files) {
    std::vector<std::string> faults;
    const auto check = [&](const std::function<void()>& look) {
        try {
            look();
        } catch (const std::exception& failure) {
            faults.push_back(failure.what());
        }
    };
    // What goes on with a stand-in is a fault all the same.
    const LogListener listener([&](const LogEntry& entry) {
        if (entry.type != LogType::Log) faults.push_back(entry.message);
    });
    for (const TypeInfo* type : TypeInfo::All()) check([&] { CheckClass(*type); });
    for (const ContentFile* file : files.FindBelow("", "json")) check([&] { CheckFile(*file); });
    return faults;
}

}  // namespace engine
