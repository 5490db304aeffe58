#include "tests_folder.hpp"

// The only file that is compiled anew for each place of the source.
std::filesystem::path tests_folder() { return QUILL_TESTS_DIR; }
