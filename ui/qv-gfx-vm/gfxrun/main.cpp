/*
 * Runs a movie from the command line, either listing its tags or playing it by a file of steps and
 * printing the transcript. Results go to stdout and errors to stderr, with exit code 1 for any
 * failure that is reported.
 */
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include "qv-base/files.hpp"
#include "qv-gfx-formats/file.hpp"
#include "qv-gfx-formats/listing.hpp"
#include "qv-gfx-vm/runner.hpp"
#include "qv-system/system.hpp"

namespace {

constexpr std::string_view usage =
    "gfxrun MOVIE STEPS    plays a movie by a script of steps (see qv-gfx-vm/runner.hpp) and prints what it does\n"
    "gfxrun --tags MOVIE   prints what is in it\n";

int fail(std::string_view text) {
    std::fprintf(stderr, "%.*s\n", static_cast<int>(text.size()), text.data());
    return 1;
}

void print(std::string_view text) {
    std::fwrite(text.data(), 1, text.size(), stdout);
}

}  // namespace

int main(int count, char** values) {
    const std::vector<std::string> args = qv_system::arguments(count, values);
    // Both forms take two arguments, so the count is checked before the first one tells them
    // apart.
    if (args.size() != 2) return fail(usage);
    const bool only_tags = args[0] == "--tags";
    const std::string& movie_name = args[only_tags ? 1 : 0];

    const auto bytes = qv_base::read_file(qv_base::path_from_utf8(movie_name));
    if (!bytes) return fail(movie_name + ": " + bytes.error().message());
    const auto movie = qv_gfx_formats::GfxFile::parse(*bytes);
    if (!movie) return fail(movie_name + ": " + movie.error().message);
    // Has to return before the steps are read, because in this form the second argument is the
    // movie.
    if (only_tags) {
        print(qv_gfx_formats::listing::text(*movie));
        return 0;
    }

    const auto steps = qv_base::read_file(qv_base::path_from_utf8(args[1]));
    if (!steps) return fail(args[1] + ": " + steps.error().message());
    // The steps are passed as a view of the bytes read, which must stay alive during the call.
    const auto transcript =
        qv_gfx_vm::runner::scenario(*movie, {reinterpret_cast<const char*>(steps->data()), steps->size()});
    if (!transcript) return fail(transcript.error());
    print(*transcript);
    return 0;
}
