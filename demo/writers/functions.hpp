#pragma once

#include <cmath>
#include <concepts>

// Functions of floats that give the same last digit on every machine, so that the demo game is the same wherever it is
// written. They go by way of doubles: the run-time libraries' own for floats differ. (A double is refused; std:: has
// what it needs.)
namespace demo {

template <typename T>
concept Float = std::same_as<T, float>;

float sin(Float auto x) {
    return static_cast<float>(std::sin(double{x}));
}
float cos(Float auto x) {
    return static_cast<float>(std::cos(double{x}));
}
float tan(Float auto x) {
    return static_cast<float>(std::tan(double{x}));
}
float acos(Float auto x) {
    return static_cast<float>(std::acos(double{x}));
}
float atan2(Float auto y, Float auto x) {
    return static_cast<float>(std::atan2(double{y}, double{x}));
}
float exp(Float auto x) {
    return static_cast<float>(std::exp(double{x}));
}
float exp2(Float auto x) {
    return static_cast<float>(std::exp2(double{x}));
}
float pow(Float auto base, Float auto exponent) {
    return static_cast<float>(std::pow(double{base}, double{exponent}));
}

}  // namespace demo
