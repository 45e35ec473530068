/*
 * Runs a shell command for a test and collects its exit status, its output through a pipe and its
 * errors through a temporary file. When the pipe cannot be opened, the status stays -1.
 */
#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

namespace qv_base {

struct ProgramRun {
    int status = -1;
    std::string output, errors;
};

// Runs a command of the shell and waits for its end.
inline ProgramRun run_program(const std::string& command) {
    const auto error_file =
        std::filesystem::path(testing::TempDir()) / ("errors-of-" + std::to_string(getpid()) + ".txt");
    ProgramRun run;
    FILE* output = popen((command + " 2>" + error_file.string()).c_str(), "r");
    if (!output) return run;
    char buffer[4096];
    while (const auto size = std::fread(buffer, 1, sizeof buffer, output)) run.output.append(buffer, size);
    // pclose waits for the command, so the error file is read only after that.
    run.status = WEXITSTATUS(pclose(output));
    std::ifstream errors(error_file);
    run.errors.assign(std::istreambuf_iterator<char>(errors), {});
    std::filesystem::remove(error_file);
    return run;
}

}  // namespace qv_base
