// What the main window's start script reports of its page's errors.

#include "../common/tests_folder.hpp"
#include "gtk_shell_fixture.hpp"
#include "platform/files.hpp"

namespace {

TEST_F(GtkShell, ReportsErrorsUntilThePageDoesSoItself) {
    spec_.start_script = *platform::read_file(tests_folder() / "../src/app/start_script.js");
    open(R"(
        console.error("x".repeat(399) + "😀😀", "secret", { secret: 1 });
        console.error("%s", new TypeError("broken"));
        window.__WYF_DIAG_APP__ = true;
        console.error("secret");
        console.error("secret", new Map([["secret", 1]]));
        console.error(new TypeError("secret"));)");
    std::string long_message(399, 'x');
    for (const std::string& message :
         {long_message + "😀", std::string("%s TypeError: broken"), std::string("Map"), std::string("TypeError")}) {
        Call call = calls.pop();
        while (call.name != "webview_log") call = calls.pop();
        EXPECT_EQ(call.arguments["message"], Json(message));
    }
}

}  // namespace
