#pragma once

#include "engine/registry/asset.h"

#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

// Groups for sounds that are played as clips, apart from the events and their buses. Volumes are in decibels;
// −80 is silence.
class AudioMixer : public DataAsset {
public:
    // Buses of the mix, such as "bus:/BGM/Clips".
    std::vector<std::string> groups;
    // Which group's volume a parameter sets.
    std::map<std::string, std::string> parameters;

    // The first group whose path holds the name; empty when there is none.
    std::string FindGroup(std::string_view name) const;
    // Unknown parameters do nothing.
    void SetFloat(const std::string& parameter, float decibels) const;
};

}  // namespace engine
