#pragma once

#include <string>
#include <string_view>
#include <vector>

// The readable source of movie scripts, taken apart. script.hpp says what the language is.
namespace demo::script_source {

enum class Kind {
    number,
    text,
    boolean,
    null,
    undefined,
    name,    // name: also "this" and "super"
    member,  // parts: object, name of the member (any expression)
    call,
    construct,  // parts: what is called, arguments
    array,
    object,    // object: names and values by turns
    function,  // text: its name, names: its parameters, parts: its statements
    unary,
    binary,
    choice,
    assign,  // text: the sign; number: 1 when it gives the value from before, as i++ does
    block,
    variable,
    branch,
    loop,
    give_back,
    nothing,
};

struct Node {
    Kind kind = Kind::nothing;
    std::string text;
    double number = 0;
    std::vector<Node> parts;
    std::vector<std::string> names;
};

Node parse(std::string_view source);

// Throws std::invalid_argument.
[[noreturn]] void fail(std::string_view what, std::string_view where = {});

}  // namespace demo::script_source
