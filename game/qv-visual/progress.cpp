#include "qv-visual/progress.hpp"

#include <atomic>

namespace qv_visual {
namespace {

std::atomic<void (*)(std::string_view)> installed = nullptr;

}  // namespace

void progress::set(void (*hook)(std::string_view)) {
    void (*none)(std::string_view) = nullptr;
    installed.compare_exchange_strong(none, hook);
}

void progress::say(std::string_view text) {
    if (const auto hook = installed.load()) hook(text);
}

}  // namespace qv_visual
