#pragma once

#include <string>

namespace engine {

// What labels implement to show a text that comes from elsewhere.
class TextReceiver {
public:
    virtual ~TextReceiver() = default;
    virtual void ReceiveText(const std::string& text) = 0;
};

}  // namespace engine
