#include "helpers/modes.hpp"

#include "common/text.hpp"
#include "helpers/selection_reader.hpp"
#include "platform/computer.hpp"
#include "platform/inherited_environment.hpp"

namespace helpers {

std::optional<int> run_mode(int, char**) {
    if (!common::equals_ignoring_ascii_case(platform::running_program().stem().native(), "ax-read"))
        return std::nullopt;
    platform::clean_inherited_environment();
    read_selection();
    return 0;
}

}  // namespace helpers
