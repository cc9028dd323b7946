#pragma once

#include <memory>
#include <utility>
#include <vector>

namespace game {

// Keeps up to 256 spare objects of one type. Main thread only.
template <class T>
class ReusePool {
public:
    static std::unique_ptr<T> Rent() {
        auto& spare = Spare();
        if (spare.empty()) return std::make_unique<T>();
        std::unique_ptr<T> object = std::move(spare.back());
        spare.pop_back();
        return object;
    }
    // Cleared by the caller. Can't fail: the room is set aside.
    static void Return(std::unique_ptr<T> object) noexcept {
        auto& spare = Spare();
        if (spare.size() < kMostKept) spare.push_back(std::move(object));
    }

private:
    static constexpr std::size_t kMostKept = 256;

    static std::vector<std::unique_ptr<T>>& Spare() {
        static auto spare = [] {
            std::vector<std::unique_ptr<T>> objects;
            objects.reserve(kMostKept);
            return objects;
        }();
        return spare;
    }
};

}  // namespace game
