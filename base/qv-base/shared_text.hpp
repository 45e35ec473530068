#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>

namespace qv_base {

// A text that never changes and lies in memory once, however many copies there are. For what a file says once and many
// records repeat: thousands of entries that each kept a group's long path could fill the memory.
class SharedText {
public:
    SharedText() = default;
    SharedText(std::string text) : text_(std::make_shared<const std::string>(std::move(text))) {}
    SharedText(const char* text) : SharedText(std::string(text)) {}

    std::string_view view() const { return text_ ? std::string_view(*text_) : std::string_view(); }
    operator std::string_view() const { return view(); }

    friend bool operator==(const SharedText& a, const SharedText& b) { return a.view() == b.view(); }

private:
    std::shared_ptr<const std::string> text_;
};

}  // namespace qv_base
