#pragma once

#include <memory>
#include <vector>

namespace engine {

// A std::vector borrowed for a scope, empty at first, so that work in every frame allocates nothing. Whoever
// borrows one while another is out gets a list of its own. Main thread only.
template <class T>
class ScratchList {
public:
    ScratchList() {
        auto& spare = Spare();
        if (spare.empty()) {
            list_ = std::make_unique<std::vector<T>>();
        } else {
            list_ = std::move(spare.back());
            spare.pop_back();
        }
    }
    ~ScratchList() {
        list_->clear();
        if (Spare().size() < Spare().capacity()) Spare().push_back(std::move(list_));
    }
    ScratchList(const ScratchList&) = delete;
    ScratchList& operator=(const ScratchList&) = delete;

    std::vector<T>& operator*() const { return *list_; }
    std::vector<T>* operator->() const { return list_.get(); }
    T& operator[](std::size_t index) const { return (*list_)[index]; }
    auto begin() const { return list_->begin(); }
    auto end() const { return list_->end(); }

private:
    // More than any nesting needs. With its room set aside, giving a list back can't fail.
    static constexpr std::size_t kMostKept = 16;

    static std::vector<std::unique_ptr<std::vector<T>>>& Spare() {
        static auto spare = [] {
            std::vector<std::unique_ptr<std::vector<T>>> lists;
            lists.reserve(kMostKept);
            return lists;
        }();
        return spare;
    }
    std::unique_ptr<std::vector<T>> list_;
};

}  // namespace engine
