#include "health/engine_checks.hpp"

#include <re2/re2.h>
#include <unistd.h>

#include <algorithm>

#include "common/text.hpp"
#include "engine/engine.hpp"
#include "engine/engine_processes.hpp"
#include "platform/computer.hpp"
#include "platform/files.hpp"
#include "platform/listeners.hpp"

namespace health {
namespace {

using common::Json;
using Path = std::filesystem::path;
using Processes = std::vector<platform::ProcessInfo>;

Finding check_disk(const engine::Engine& engine, Stage stage) {
    constexpr uint64_t needed = uint64_t{2} << 30;
    const auto free = platform::free_disk_bytes(engine.layout.data_dir());
    if (!free) return {Verdict::warn, {{"outcome", "unreadable"}}};
    return {*free >= needed ? Verdict::pass : problem_at(stage), {{"free_bytes", *free}, {"need_bytes", needed}}};
}

// As the process was started: its program, and the script if it interprets one.
bool is_supervisor(int process) {
    const std::string command = platform::read_command_line(process);
    const auto words = common::split(std::string_view(command), '\0');
    const std::string program = Path(words[0]).filename();
    if (program != "node" && program != "bun") return false;
    const auto script = std::find_if(words.begin() + 1, words.end(), [](auto word) { return !word.starts_with('-'); });
    return script != words.end() && Path(*script).filename() == "sidecar-supervisor.mjs";
}

// The one that works on the program's own engine.
std::optional<int> find_supervisor(const engine::Layout& layout) {
    for (const Path& workspace : {layout.workspace_link(), layout.workspace_dir()}) {
        const Path file = workspace / "state/backend-supervisor.pid";
        const Json record = platform::read_json(file.native() + ".json");
        const std::string text = platform::read_file(file).value_or("");
        auto id = record["v"] == Json(1) ? record["pid"].as_unsigned() : std::nullopt;
        if (!id || *id < 2 || *id > INT32_MAX) id = common::parse_unsigned(common::trim(text));
        if (id && *id >= 2 && *id <= INT32_MAX && is_supervisor(static_cast<int>(*id))) return static_cast<int>(*id);
    }
    return std::nullopt;
}

// This program, the engine's supervisor, and all that they have started.
class Family {
public:
    Family(const engine::Layout& layout, const Processes& processes) : processes_(processes), heads_{::getpid()} {
        if (const auto supervisor = find_supervisor(layout)) heads_.insert(*supervisor);
    }
    bool contains(int id) const {
        constexpr int most_steps = 64;  // the table was read while processes came and went, so it may hold a circle
        for (int step = 0; step <= most_steps; ++step) {
            if (heads_.contains(id)) return true;
            const auto process = std::ranges::find(processes_, id, &platform::ProcessInfo::id);
            if (process == processes_.end()) return false;
            id = process->parent;
        }
        return false;
    }

private:
    const Processes& processes_;
    std::set<int> heads_;
};

Finding check_ports(const engine::Engine& engine, Stage stage) {
    const auto module = engine.layout.resolve_engine_resource("engine/backend-supervisor.mjs");
    std::set<uint16_t> ports = read_service_ports(module ? platform::read_file(*module).value_or("") : std::string());
    ports.insert(engine.addresses.vision_port);  // no service of the list
    auto listeners = platform::find_listeners(ports);
    if (!listeners) return {Verdict::warn, {{"outcome", "lsof-unavailable"}}};
    if (listeners->empty()) return {};
    const Processes processes = engine.list_processes();
    if (processes.empty()) return {Verdict::warn, {{"outcome", "ps-unavailable"}}};

    const Family family(engine.layout, processes);
    for (const auto& [port, id, is_local] : *listeners) {
        // Its services have no parent by which they could be known.
        if (id != 0 && (family.contains(id) || engine::runs_from(engine.layout.engine_dir(), id))) continue;
        const std::string command = id != 0 ? platform::read_command_line(id) : "";
        const std::string holder = Path(command.c_str()).filename();  // up to the end of the first word
        return {problem_at(stage), {{"holder", common::to_utf8(holder)}, {"pid", id}, {"port", port}}};
    }
    return {};
}

Finding check_strays(const engine::Engine& engine, Stage stage) {
    const Processes processes = engine.list_processes();
    const Family family(engine.layout, processes);
    for (const platform::ProcessInfo& process : processes)
        if (process.command.contains("sidecar-supervisor.mjs") && is_supervisor(process.id) &&
            engine::is_of_this_user(process.id) && !family.contains(process.id))
            return {problem_at(stage), {{"pid", process.id}, {"source", "process"}}};
    return {};
}

}  // namespace

std::set<uint16_t> read_service_ports(std::string_view module) {
    std::set<uint16_t> ports;
    constexpr std::string_view beginning = "export const SERVICES = [";
    const size_t begin = module.find(beginning);
    if (begin == module.npos) return ports;
    const std::string_view list = module.substr(begin, module.find("\n];", begin) - begin);
    static const re2::RE2 property(R"((?:^|\W)port:\s*(\w+))");
    for (std::string_view line : common::lines(list)) {
        if (common::trim(line).starts_with("//")) continue;
        re2::StringPiece rest(line.data(), line.size());
        for (std::string value; re2::RE2::FindAndConsume(&rest, property, &value);) {
            uint16_t port = 0;
            const re2::RE2 constant(R"((?m)^\s*(?:export\s+)*const\s+)" + value + R"(\s*=\s*(\d+)[\s;]*$)");
            if (!re2::RE2::FullMatch(value, R"((\d+))", &port) &&
                !re2::RE2::PartialMatch(re2::StringPiece(module.data(), module.size()), constant, &port))
                continue;
            ports.insert(port);
            break;
        }
    }
    return ports;
}

std::vector<Check> engine_checks(engine::Engine& engine) {
    const auto check = [&engine](Finding (*look)(const engine::Engine&, Stage)) {
        return [&engine, look](const Asked& asked, std::stop_token) { return look(engine, asked.stage); };
    };
    return {{"disk", check(check_disk)}, {"ports", check(check_ports)}, {"stray-kestrel", check(check_strays)}};
}

}  // namespace health
