#include "engine/base/exact_math.h"

#include <cmath>

// Not inline: a compiler would work out some of these calls by itself, or replace two of them by a third
// function.
namespace engine::exact {

float Sin(double radians) {
    return static_cast<float>(std::sin(radians));
}
float Cos(double radians) {
    return static_cast<float>(std::cos(radians));
}
float Tan(double radians) {
    return static_cast<float>(std::tan(radians));
}
float Asin(double sine) {
    return static_cast<float>(std::asin(sine));
}
float Acos(double cosine) {
    return static_cast<float>(std::acos(cosine));
}
float Atan2(double y, double x) {
    return static_cast<float>(std::atan2(y, x));
}
float Exp(double power) {
    return static_cast<float>(std::exp(power));
}
float Log(double value) {
    return static_cast<float>(std::log(value));
}
float Log2(double value) {
    return static_cast<float>(std::log2(value));
}
float Pow(double base, double power) {
    return static_cast<float>(std::pow(base, power));
}

}  // namespace engine::exact
