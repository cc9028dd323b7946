#pragma once

// What the rules compute with, in place of `std::sin` and the like: the same bits on every machine. C
// libraries differ in a float's last place; in that of a double they differ too, but rounding to a float
// hides it. Roots, remainders and roundings are exact anyway.
namespace engine::exact {

float Sin(double radians);
float Cos(double radians);
float Tan(double radians);
float Asin(double sine);
float Acos(double cosine);
float Atan2(double y, double x);
float Exp(double power);
float Log(double value);
float Log2(double value);
float Pow(double base, double power);

}  // namespace engine::exact
