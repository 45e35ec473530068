#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <utility>
#include <vector>

// Texts of scripts. Every text is shared and never changes. The names of members and variables are texts that exist
// only once in their machine, so that members are found by comparing pointers.
namespace qv_gfx_vm {

// What a name means to the machine itself, beyond being a name.
enum class Role : std::uint8_t {
    none,
    this_,
    arguments,
    super_,
    proto,
    length,
    gfx_extensions,
    color_transform,
    // What a clip answers itself.
    x,
    y,
    x_scale,
    y_scale,
    rotation,
    alpha,
    visible,
    width,
    height,
    name,
    target,
    parent,
    root,
    x_mouse,
    y_mouse,
    current_frame,
    total_frames,
    text_width,
    text_height,
};

// The letters follow this header in memory. Counts are plain: a machine and its texts stay on one thread.
struct Text {
    std::uint32_t uses;
    std::uint32_t size;  // bytes of UTF-8

    // The rest is known of names only.
    std::uint32_t hash;
    std::uint32_t clips;        // living clips that bear this name; a clip's children need not be searched for others
    std::uint32_t latest_clip;  // that was given the name; when only one bears it, mostly that one
    std::uint32_t index;        // of the array element that it names, or not_an_index
    Role role;
    bool is_name;
    bool is_path;   // leads through several clips or objects: "menu.title"
    bool is_plain;  // a name that means nothing special, as nearly all do

    static constexpr std::uint32_t not_an_index = 0xFFFFFFFF;

    std::string_view view() const { return {reinterpret_cast<const char*>(this + 1), size}; }
};

// Holds a text. It may outlive the machine that made it.
class TextRef {
public:
    TextRef() = default;  // no text
    explicit TextRef(std::string_view letters);
    explicit TextRef(Text* text) : text_(text) { ++text->uses; }
    static TextRef join(std::string_view first, std::string_view second);
    TextRef(const TextRef& other) : text_(other.text_) {
        if (text_) ++text_->uses;
    }
    TextRef(TextRef&& other) noexcept : text_(std::exchange(other.text_, nullptr)) {}
    TextRef& operator=(TextRef other) noexcept {
        std::swap(text_, other.text_);
        return *this;
    }
    ~TextRef() {
        if (text_) drop(text_);
    }

    std::string_view view() const { return text_ ? text_->view() : std::string_view(); }
    Text& operator*() const { return *text_; }
    Text* operator->() const { return text_; }
    Text* get() const { return text_; }
    Text* release() { return std::exchange(text_, nullptr); }

    static void drop(Text* text) {
        if (--text->uses == 0) free(text);
    }

private:
    static Text* make(std::size_t size);  // its letters are still to be written
    static void free(Text* text);

    Text* text_ = nullptr;
};

// Whether a text names an array element: digits after an optional "+". Elements beyond what an array can hold all get
// the last index.
std::uint32_t index_named(std::string_view letters);
bool leads_on(std::string_view letters);  // holds ".", "/" or ":"

// The names of one machine.
class Names {
public:
    Names();
    Names(const Names&) = delete;
    Names& operator=(const Names&) = delete;
    ~Names();

    Text& intern(std::string_view letters);      // held until a sweep finds no other user
    Text* find(std::string_view letters) const;  // null when nobody has this name: reading by it finds nothing
    void sweep();
    std::size_t size() const { return count_; }

private:
    std::size_t place(std::string_view letters, std::uint32_t hash) const;
    void resize(std::size_t places);

    std::vector<Text*> table_;
    std::size_t count_ = 0;
};

}  // namespace qv_gfx_vm
