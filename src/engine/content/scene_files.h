#pragma once

#include <string>

namespace engine {

class World;

// From now on the world reads its scenes from "Scenes/NAME.json". Object templates come through
// Load<SceneObject>("Prefabs/…"). docs/content.md describes both.
void ConnectSceneFiles(World& world);

// Fills a scene with the file's objects, dormant. Throws a BadContent error that names file, line and object.
void ReadSceneFile(const std::string& path, World& world);

}  // namespace engine
