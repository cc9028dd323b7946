#pragma once

#include <functional>
#include <utility>

namespace game {

// A value that tells one listener when it changes.
template <class T>
class BindableProperty {
public:
    BindableProperty() = default;
    explicit BindableProperty(T value) : value_(std::move(value)) {}

    std::function<void(const T&)> OnValueChanged;

    const T& Value() const { return value_; }
    operator const T&() const { return value_; }
    // Writing an equal value changes and tells nothing.
    void SetValue(T value) {
        if (value == value_) return;
        value_ = std::move(value);
        if (OnValueChanged) OnValueChanged(value_);
    }

private:
    T value_{};
};

}  // namespace game
