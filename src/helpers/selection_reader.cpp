#include "helpers/selection_reader.hpp"

#include "common/json.hpp"
#include "common/log.hpp"
#include "common/print.hpp"
#include "platform/computer.hpp"
#include "platform/screen.hpp"

namespace helpers {

void read_selection() {
    const platform::Environment environment(platform::Environment::of_process());
    std::string program, text;
    const auto window = platform::find_active_window(environment);
    if (window) {
        program = platform::process_program(window->process).value_or("").stem();
        if (auto selected = platform::read_selected_text(*window, environment))
            text = *std::move(selected);
        else
            common::log("ax-read: no selection: " + selected.error().text);
    }
    common::Json::Object answer(common::Json::Object::Order::declared);
    answer.append("app", program);
    answer.append("path", text.empty() ? "none" : "ax");
    answer.append("selected", text);
    answer.append("url", "");
    answer.append("window_title", window ? window->title : "");
    common::print_output(common::write_json(answer));
}

}  // namespace helpers
