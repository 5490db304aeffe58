// quill: a small program, since it also runs as its own helpers, which should start at once. What shows windows lies in
// a library that it opens when it is the program itself that was started.

#include <dlfcn.h>

#include <cstdio>

#include "app/updates/installed_versions.hpp"
#include "helpers/modes.hpp"

int main(int count, char** arguments) {
    if (const auto code = helpers::run_mode(count, arguments)) return *code;
    app::become_newest_version(arguments);
    void* windows = dlopen("libquill.so", RTLD_NOW | RTLD_LOCAL);  // found by the program's RUNPATH
    const auto run = windows ? reinterpret_cast<int (*)(int, char**)>(dlsym(windows, "run_quill")) : nullptr;
    if (run) return run(count, arguments);
    fprintf(stderr, "quill can't start: %s\n", dlerror());
    return 1;
}
