#include "helpers/modes.hpp"

namespace helpers {

std::optional<int> run_mode(int, char**) { return std::nullopt; }

}  // namespace helpers
