#pragma once
// Where the tests' own files lie, for those that use scripts and documents from there.

#include <filesystem>

std::filesystem::path tests_folder();
