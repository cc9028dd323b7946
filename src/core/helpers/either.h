/*
 * Holds a left or a right value and a tag that says which one counts. Both members exist at all
 * times, so both types need a default constructor, and the unused one keeps its default. Match
 * ends in a plain result, while Select and SelectMany pass a left value on untouched, so steps can
 * be chained and the first left one skips the rest.
 */
#pragma once

#include "engine/base/error.h"
#include "engine/base/format.h"

#include <functional>
#include <string>

namespace game {

// Exactly one of two values.
template <class L, class R>
class Either {
public:
    enum class EitherType { Left, Right };

    // Gives a left value made by L's default constructor; the two factories start from it.
    Either() = default;
    // With equal types the two converting constructors would have the same signature, so they drop
    // out and FromLeft or FromRight must name the side.
    Either(L left) requires(!std::is_same_v<L, R>) : left_(std::move(left)) {}
    Either(R right) requires(!std::is_same_v<L, R>) : right_(std::move(right)), type_(EitherType::Right) {}
    static Either FromLeft(L left) {
        Either made;
        made.left_ = std::move(left);
        return made;
    }
    static Either FromRight(R right) {
        Either made;
        made.right_ = std::move(right);
        made.type_ = EitherType::Right;
        return made;
    }

    EitherType Type() const { return type_; }
    bool IsRight() const { return type_ == EitherType::Right; }
    // Asking for the wrong side throws. The reference points into this object and must not outlive
    // it.
    const L& Left() const {
        if (IsRight()) engine::ThrowInvalidOperation("No Left Value");
        return left_;
    }
    const R& Right() const {
        if (!IsRight()) engine::ThrowInvalidOperation("No Right Value");
        return right_;
    }

    template <class OnLeft, class OnRight>
    auto Match(OnLeft&& onLeft, OnRight&& onRight) const {
        // Both functions need results with a common type, since one conditional expression joins
        // them.
        return IsRight() ? std::invoke(onRight, right_) : std::invoke(onLeft, left_);
    }
    // The right value changed; a left one stays.
    template <class Map>
    auto Select(Map&& map) const {
        using Result = Either<L, std::remove_cvref_t<std::invoke_result_t<Map, const R&>>>;
        return IsRight() ? Result::FromRight(std::invoke(map, right_)) : Result::FromLeft(left_);
    }
    // As Select, with a function that answers an Either itself.
    template <class Bind>
    auto SelectMany(Bind&& bind) const {
        using Result = std::remove_cvref_t<std::invoke_result_t<Bind, const R&>>;
        // The function must answer an Either whose left type can take this one's left value.
        return IsRight() ? std::invoke(bind, right_) : Result::FromLeft(left_);
    }

    std::string ToString() const {
        return IsRight() ? engine::Format("Right: {0}", right_) : engine::Format("Left: {0}", left_);
    }

private:
    L left_{};
    R right_{};
    EitherType type_ = EitherType::Left;
};

}  // namespace game
