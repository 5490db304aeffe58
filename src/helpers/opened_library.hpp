#pragma once
// Functions of a library that only one helper opens, for each one that the program itself names makes all of them start
// later. Whoever inherits from them calls them as ever:
//
//     struct BellFunctions {
//         void* const library = ::dlopen("libbells.so.1", RTLD_NOW);
//         QUILL_FUNCTION(bells_ring);  // declared in the library's header
//     };
//     struct Ringer : BellFunctions {
//         void ring() { bells_ring(); }
//     };

#include <dlfcn.h>

#define QUILL_FUNCTION(name) decltype(&::name) name = reinterpret_cast<decltype(&::name)>(::dlsym(library, #name))
