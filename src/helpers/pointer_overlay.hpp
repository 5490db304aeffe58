#pragma once
// `quill --pointer-overlay FILE` shows the agent's pointer, which glides to the place that FILE names whenever it is
// written anew: {"ts":1,"nx":0.5,"ny":0.5,"label":"here"}, where `ts` grows each time. It ends with its standard input.

#include <string>

namespace helpers {

int run_pointer_overlay(const std::string& command_file);  // gives the exit code

}  // namespace helpers
