#include "helpers/modes.hpp"

#include <sys/prctl.h>

#include <string_view>

#include "common/text.hpp"
#include "helpers/clip_recorder.hpp"
#include "helpers/pointer_overlay.hpp"
#include "helpers/selection_reader.hpp"
#include "platform/computer.hpp"
#include "platform/inherited_environment.hpp"

namespace helpers {
namespace {

struct Mode {
    std::string_view word;
    int (*run)(const std::string& file);
};
constexpr Mode modes[] = {{"--pointer-overlay", run_pointer_overlay}, {"--record-clip", run_clip_recorder}};

}  // namespace

std::optional<int> run_mode(int count, char** arguments) {
    if (count == 3 && *arguments[2] && common::is_utf8(arguments[2]))
        for (const Mode& mode : modes)
            if (arguments[1] == mode.word) {
                platform::clean_inherited_environment();
                ::prctl(PR_SET_NAME, "quill");  // else the name of the link by which it was started
                return mode.run(arguments[2]);
            }
    if (!common::equals_ignoring_ascii_case(platform::running_program().stem().native(), "ax-read"))
        return std::nullopt;
    platform::clean_inherited_environment();
    read_selection();
    return 0;
}

}  // namespace helpers
