/*
 * Loads content through the game's own readers and gathers whatever goes wrong as lines of text.
 * CheckContent sends each registered type and each indexed JSON file through one wrapper that
 * turns an exception into a line, while a log listener adds what is merely logged. Both write to
 * the same list, so it holds faults in the order they came up, types before files. A last pass
 * takes out faults that repeat another file's.
 */
#include "engine/content/content_check.h"

#include "engine/base/format.h"
#include "engine/base/json.h"
#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "engine/content/content_text.h"
#include "engine/content/scene_files.h"
#include "engine/scene/world.h"
#include "engine/storage/files.h"

#include <algorithm>
#include <functional>

namespace engine {

// What is loaded is dropped again; the call matters for what it throws. The folder decides the
// reader: a scene goes into a World that ends with this call, a prefab is asked for as a
// SceneObject.
void ReadWholeFile(const ContentFile& file) {
    if (file.extension != "json") {
        ReadBinaryFile(file.file);
    } else if (file.path.starts_with("Scenes/")) {
        World world;
        ReadSceneFile(file.path, world);
    } else if (file.path.starts_with("Prefabs/")) {
        detail::GetAsset(typeid(SceneObject), file.path);
    } else {
        // Outside scenes and prefabs a "class" makes the file a record to be loaded. Without one
        // it is a fault below "SO/" and plain data elsewhere.
        const ContentText text(file);
        if (text.Json().Find("class"))
            detail::GetAsset(typeid(DataAsset), file.path);
        else if (file.path.starts_with("SO/"))
            text.Fail(text.Json(), "the record doesn't name its \"class\"");
    }
}

namespace {

// "Prefabs/UI/Window.json:4:12: " where a file names what the message has between quotes, or nothing. For
// what is logged without its place.
std::string PlaceOfNamed(const ContentFiles& files, std::string_view message) {
    // Without any quote begin is npos, begin + 1 wraps to 0 and the second search fails too, so
    // testing end covers both.
    const std::size_t begin = message.find('\''), end = message.find('\'', begin + 1);
    if (end == message.npos) return {};
    // The double quotes make it match a whole JSON string: 'Lost' finds "Lost" but not "Lost key".
    // The first file by path that holds it gives the place.
    const std::string written = '"' + std::string(message.substr(begin + 1, end - begin - 1)) + '"';
    for (const ContentFile* file : files.FindBelow("", "json")) {
        const std::string text = ReadTextFile(file->file);
        const std::size_t at = text.find(written);
        if (at == text.npos) continue;
        const TextPlace place = PlaceInText(text, at);
        return Format("{0}:{1}:{2}: ", file->Name(), place.line, place.column);
    }
    return {};
}

// A file that can't be read is told once, and not for each file that contains it too.
void DropRetold(std::vector<std::string>& faults) {
    // A copy, since erase_if moves the elements while the predicate still compares with all of
    // them. "Scenes/A.json:1:5: SO/B.json:2:3: bad" goes if "SO/B.json:2:3: bad" is there as well.
    const std::vector<std::string> all = faults;
    std::erase_if(faults, [&](const std::string& fault) {
        return std::ranges::any_of(all, [&](const std::string& other) {
            return other.find(".json:") != other.npos && fault.ends_with(": " + other);
        });
    });
}

void CheckClass(const TypeInfo& type) {
    for (const FieldInfo& field : type.Fields()) {
        // The results are dropped: the calls are here for the errors they may throw.
        field.Type().Name();
        if (const TypeInfo* record = field.Type().Record()) record->Fields();
    }
    // Of two types with one name at most one gets itself back, so a doubled name shows here.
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
        if (entry.type != LogType::Log) faults.push_back(PlaceOfNamed(files, entry.message) + entry.message);
    });
    for (const TypeInfo* type : TypeInfo::All()) check([&] { CheckClass(*type); });
    for (const ContentFile* file : files.FindBelow("", "json")) check([&] { ReadWholeFile(*file); });
    DropRetold(faults);
    return faults;
}

}  // namespace engine
