/*
 * Holds the functions and classes that scripts find ready made to exact results, oddities
 * included. Most tests are tables of expressions that expect_traces runs one by one through
 * output(), comparing the traced text. The rest load a movie into a Vm and read its variables or
 * the events that reached the host. In an expected text, a bar parts one traced line from the
 * next, or from a complaint of the movie.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing.hpp"

namespace qv_gfx_vm {
namespace {

// The expression is put inside trace(...), so it must be a single one, with any texts in single
// quotes. It is also the message on failure, to tell which row it was.
void expect_traces(std::initializer_list<std::pair<std::string_view, std::string_view>> cases) {
    for (const auto& [expression, expected] : cases)
        EXPECT_EQ(output("trace(" + std::string(expression) + ");"), expected) << expression;
}

TEST(GlobalFunctions, ReadNumbers) {
    // A prefix of 0x counts only when the base allows it: with base 10 the reading of '0x10' stops
    // at the x and gives 0. The largest whole number read is 2^63 - 1, and one more gives NaN. The
    // sum of -3 needs int to cut towards zero and to make 0 of a text that is no number.
    expect_traces({
        {"parseInt('  -0x1A')", "-26"},
        {"parseInt('12abc')", "12"},
        {"parseInt('z', 36)", "35"},
        {"parseInt('10', 16)", "16"},
        {"parseInt('0x10', 10)", "0"},
        {"parseInt('0x')", "NaN"},
        {"parseInt('5', 1)", "NaN"},
        {"parseInt('5', 37)", "NaN"},
        {"parseInt('9223372036854775807')", "9.22337203685478e+18"},
        {"parseInt('9223372036854775808')", "NaN"},
        {"parseFloat('3.5e')", "3.5"},
        {"parseFloat('  .5px')", "0.5"},
        {"parseFloat('1e5x')", "100000"},
        {"parseFloat('Infinity and beyond')", "Infinity"},
        {"parseFloat('inf')", "NaN"},
        {"parseFloat('abc')", "NaN"},
        {"int(-3.7) + int('x')", "-3"},
        {"isNaN('12') || isNaN()", "true"},
        {"isFinite(null) && !isFinite(1 / 0)", "true"},
    });
}

TEST(GlobalFunctions, DrawTheSameNumbersInEveryMachine) {
    Vm vm;
    vm.load(
        parsed(demo::MovieTags().run("var a = Math.random(); var b = Math.random(); var c = Math.random();").frame()));
    // Exact values hold because each Vm starts its draws from the same state. In the same way
    // random(10) gives 4 below, which is 0.4977 times 10 cut down.
    EXPECT_EQ(vm.get_path("a"), Arg(0.4977440861790998));
    EXPECT_EQ(vm.get_path("b"), Arg(0.8923507647386716));
    EXPECT_EQ(vm.get_path("c"), Arg(0.20738662810683417));
    expect_traces({{"random(10)", "4"}, {"random(-5)", "0"}});
}

TEST(Classes, ConvertValues) {
    // Some rows add up several cases. Of the 3 for the arrays, new Array(1, 2) gives 2, so '3' and
    // -1 leave just 1 between them. A base of 37 is out of range and falls back to decimal.
    expect_traces({
        {"(255).toString(16)", "ff"},
        {"(-8).toString(2)", "-1000"},
        {"(2.5).toString(2)", "2.5"},
        {"(10).toString(37)", "10"},
        {"String(5) + String()", "5"},
        {"Number('0x10') + Number()", "16"},
        {"Boolean('0') && !Boolean('') && !Boolean()", "true"},
        {"new Array('3').length + new Array(-1).length + new Array(1, 2).length", "3"},
        {"Object.prototype.hasOwnProperty.call(_global, 'Math')", "true"},
        {"this.hasOwnProperty('_x')", "false"},
        {"Array.prototype.constructor === Array && Array.prototype === Array.prototype", "true"},
        {"[3, 1].join.apply([1, 2], ['-'])", "1-2"},
        {"Array.prototype.toString.call(5, 2)", "undefined"},
        {"String.prototype.toString.call(5, 2)", "undefined|String.toString is not implemented [_level0]"},
        {"new flash.display.BitmapData()", "undefined|native flash.display.BitmapData is not implemented [_level0]"},
        {"new flash.geom.ColorTransform(2).redMultiplier + new flash.geom.ColorTransform().blueMultiplier", "3"},
        {"Key.DELETE + Key.SPACE", "78"},
        {"Math.LN2", "undefined"},
    });
}

TEST(Mathematics, FollowsTheUsualRules) {
    // Halves round upwards, so -2.5 becomes -2. Math.max and Math.min want two arguments: one
    // gives NaN, and a third is passed over, which is why the 0 does not win. The sum is 2 - 2 -
    // 1.
    expect_traces({
        {"Math.round(-2.5)", "-2"},
        {"Math.max(3)", "NaN"},
        {"Math.min(1, 2, 0)", "1"},
        {"Math.max(1, 2) + Math.floor(-1.5) + Math.ceil(-1.5)", "-1"},
        {"Math.atan2(1, 0) == Math.PI / 2", "true"},
        {"Math.pow(2, 10) + Math.sqrt(-1)", "NaN"},
    });
}

TEST(Texts, CountCharacters) {
    // Positions count characters and not bytes: 3 characters and the code 233 make 236. In "HISS",
    // 55296 is half of a surrogate pair and leaves nothing, while 223 becomes two letters in
    // capitals. The search that gives 3 has its match begin inside an earlier one that failed.
    expect_traces({
        {"'abcdef'.substr(-3, 2)", "de"},
        {"'abcdef'.substr(2) + '/' + 'abcdef'.substr() + '/' + 'abcdef'.substr(1, -1)", "cdef//"},
        {"'abcdef'.substring(3, 1) + 'abcdef'.substring(-2)", "bcabcdef"},
        {"'abcdef'.slice(-2) + 'abcdef'.slice(2, -1) + 'abcdef'.slice(4, 2)", "efcde"},
        {"'abc'.indexOf('', 5) + '/' + 'abc'.indexOf('', 3) + '/' + 'abcabc'.indexOf('c', 3)", "-1/3/5"},
        {"'abcb'.lastIndexOf('b') + '/' + 'abc'.lastIndexOf('') + '/' + 'aaa'.lastIndexOf('aa')", "3/3/1"},
        {"'aabaabaaab'.indexOf('aabaaab')", "3"},
        {"'a,b,,c,'.split(',').length + '/' + 'abc'.split('') + '/' + ''.split(',').length", "5/a,b,c/1"},
        {"'abc'.charAt(1) + 'abc'.charAt(9) + 'abc'.charCodeAt(1)", "b98"},
        {"String.fromCharCode(72, 105, 55296, 223).toUpperCase()", "HISS"},
        {"String.fromCharCode(104, 233, 108).length + String.fromCharCode(104, 233).charCodeAt(1)", "236"},
    });
}

TEST(Arrays, ChangeInPlace) {
    // concat opens its arguments by one level only: two items, then 4, [5] and 6 make 5.
    expect_traces({
        {"[1, 2].push(3, 4) + '/' + [].pop() + '/' + [1, 2, 3].shift() + '/' + [1, 2].unshift(0)", "4/undefined/1/3"},
        {"[1, [2, [3]]].concat([4, [5]], 6).length", "5"},
        {"[1, null, 3].join('-') + '/' + [1, 2].join(undefined)", "1-null-3/1undefined2"},
        {"[1, 2, 3, 4].slice(-2) + '/' + [1, 2, 3].slice(2, 1).length + '/' + [1, 2, 3].reverse()", "3,4/0/3,2,1"},
        {"Array.prototype.push.call({}, 1)", "undefined"},
    });
}

TEST(Listeners, StandOnceInTheirList) {
    // Adding a again moves it behind b, so the length stays 2 and a has index 1. Removing a
    // stranger still answers true, but a _listeners that is no array makes addListener answer
    // false.
    EXPECT_EQ(output("var a = {}; var b = {}; Key.addListener(a); Key.addListener(b); Key.addListener(a);"
                     " trace(Key._listeners.length + '/' + (Key._listeners[1] === a) + '/' + Key.removeListener({}));"
                     " trace(Mouse._listeners.length); Key._listeners = {}; trace(Key.addListener(a));"),
              "2/true/true|0|false");
}

TEST(Requests, GoToTheGame) {
    Vm vm;
    // The prefix "FSCommand:" goes by its case, so "fscommand:x" stays a plain geturl. "PlaySound"
    // does too: in small letters it is an ordinary fscommand. A function that nobody defined
    // reaches the game with its arguments' types kept.
    vm.load(parsed(demo::MovieTags()
                       .run("getURL('FSCommand:PlaySound', 'beep'); fscommand('quit', true); getURL('fscommand:x', '');"
                            " other(1, 'a'); getURL('FSCommand:playsound', 't');")
                       .frame()));
    std::vector<std::string> lines;
    for (const auto& [tick, event] : vm.host.events) lines.push_back(event.line());
    EXPECT_THAT(lines, testing::ElementsAre("playsound beep", "fscommand quit \"true\"", "geturl \"fscommand:x\" \"\"",
                                            "external other(Num(1.0), Str(\"a\"))", "fscommand playsound \"t\""));
}

}  // namespace
}  // namespace qv_gfx_vm
