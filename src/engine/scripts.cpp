#include "engine/scripts.hpp"

#include <algorithm>
#include <iterator>

#include "common/text.hpp"

namespace engine {

using common::fail, common::Json;

std::filesystem::path Scripts::interpreter(const std::filesystem::path& script) {
    const std::string ending = script.extension();
    if (ending == ".sh") return bash_.find_git_bash();
    const bool is_python = ending == ".py";
    std::error_code error;
    for (const std::filesystem::path& program :
         {std::filesystem::path(host_.environment.get_or(is_python ? "KESTREL_PY" : "KESTREL_NODE", "")),
          layout_.engine_dir() / (is_python ? "runtime/python/bin/python3" : "runtime/node/bin/node")})
        if (std::filesystem::exists(program, error)) return program;
    return is_python ? "python3" : "node";
}

common::Result<platform::Command> Scripts::command(const Question& question) {
    const auto script =
        question.script.is_absolute() ? question.script : layout_.resolve_engine_resource(question.script.native());
    if (!script) return fail(question.script.native() + " not bundled", common::ErrorKind::not_found);
    platform::Command command{.program = interpreter(*script),
                              .arguments = {*script},
                              // The machine's own Python would leave compiled files in the packaged engine.
                              .environment = {{"PATH", layout_.engine_path_env()}, {"PYTHONDONTWRITEBYTECODE", "1"}},
                              .folder = question.folder,
                              .input = question.input};
    std::ranges::copy(question.arguments, std::back_inserter(command.arguments));
    std::ranges::copy(question.environment, std::back_inserter(command.environment));
    return command;
}

common::Result<platform::Output> Scripts::run(const Question& question, std::stop_token stop) {
    TRY(const platform::Command command, this->command(question));
    auto output = question.limit ? platform::run_with_timeout(host_.children, host_.clock, command, *question.limit,
                                                              stop, question.at_stop)
                                 : host_.children.run(command, stop, question.at_stop);
    if (output || output.error().kind != common::ErrorKind::not_found) return output;
    return fail(output.error().text);  // it is bash, Python or Node.js that is missing, not the script
}

platform::ChildEnvPairs Scripts::engine_environment(std::stop_token stop) {
    std::error_code failed;  // then the script says so
    std::filesystem::create_directories(layout_.data_dir() / "run", failed);

    platform::ChildEnvPairs environment = network_.resolve_proxy_env(std::move(stop));
    environment.emplace(environment.begin(), "PATH", layout_.engine_path_env());
    environment.insert(environment.end(),
                       {{"KESTREL_APP_SUPPORT", layout_.data_dir()},
                        {"KESTREL_TMUX_SOCKET", layout_.tmux_socket()},
                        {"KESTREL_WORKSPACE_DIR", workspace_.resolve_workspace_cached().value_or("")},
                        {"WYF_DEVICE_ENV", layout_.lane_environment()}});
    return environment;
}

platform::Command Scripts::engine_script_command(const std::filesystem::path& script,
                                                 std::vector<std::string> arguments, platform::ChildEnvPairs extra,
                                                 std::stop_token stop) {
    arguments.insert(arguments.begin(), script);
    platform::Command command{.program = bash_.find_git_bash(),
                              .arguments = std::move(arguments),
                              .environment = engine_environment(std::move(stop))};
    std::ranges::move(extra, std::back_inserter(command.environment));
    return command;
}

Json printed_object(const std::string& output, Printed which) {
    const std::string text = common::to_utf8(output);
    const auto object_in = [](std::string_view text) {
        auto value = common::parse_json(text);
        return value && value->as_object() ? *std::move(value) : Json();
    };
    Json found = object_in(text);
    if (!found.is_null()) return found;
    for (const std::string_view line : common::lines(text)) {
        const size_t start = which == Printed::last ? std::min(line.find('{'), line.size()) : 0;
        Json object = object_in(line.substr(start));
        if (object.is_null()) continue;
        found = std::move(object);
        if (which == Printed::first) break;
    }
    return found;
}

}  // namespace engine
