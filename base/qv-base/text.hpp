#pragma once

#include <string>
#include <string_view>
#include <vector>

// Texts are UTF-8. Names in the game's files differ only in the case of ASCII letters, so the helpers for names leave
// every other character alone; texts that a player reads go through the Unicode ones.
namespace qv_base {

constexpr char ascii_lower(char letter) {
    return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter + ('a' - 'A')) : letter;
}
constexpr char ascii_upper(char letter) {
    return letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - ('a' - 'A')) : letter;
}
std::string ascii_lower(std::string_view text);
std::string ascii_upper(std::string_view text);
bool equal_ignoring_case(std::string_view left, std::string_view right);  // of ASCII letters

// Pieces of a text. They point into it, so the text must outlive them. White space is what Unicode calls so.
bool is_white_space(char32_t character);
std::string_view trim(std::string_view text);
std::string_view trim_start(std::string_view text);
std::string_view trim_end(std::string_view text);
std::vector<std::string_view> words(std::string_view text);                  // what stands between runs of white space
std::vector<std::string_view> split(std::string_view text, char separator);  // at least one piece, maybe empty
std::vector<std::string_view> lines(std::string_view text);  // without their "\n" or "\r\n"; the last may lack one

// Reads a text character by character: takes the first one off `rest`, which must not be empty. A byte that begins no
// character reads as U+FFFD, and so do the bytes of a character that breaks off, as one.
char32_t take_character(std::string_view& rest);

std::u32string characters(std::string_view text);
void append_character(std::string& text, char32_t character);  // U+FFFD for what is no character, such as a surrogate
std::string from_characters(std::u32string_view characters);

bool is_utf8(std::string_view bytes);
std::string repair_utf8(std::string_view bytes);  // with U+FFFD for what take_character cannot read
std::string from_latin1(std::string_view bytes);  // every byte is the character of that code

// Full Unicode case mapping: a character may become several ("ß" becomes "SS").
std::string to_upper(std::string_view text);
std::string to_lower(std::string_view text);

}  // namespace qv_base
