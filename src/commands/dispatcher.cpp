#include "commands/dispatcher.hpp"

#include "common/bug.hpp"

namespace commands {
namespace {

common::Result<shell::Answer> run(const Command& command, shell::Call& call, std::stop_token stop) {
    CHECK(shell::read_arguments(call));
    return command.run(call, std::move(stop));
}

}  // namespace

Dispatcher::Dispatcher(const Table& table, Origins origins, common::Tasks& tasks)
    : table_(table), origins_(std::move(origins)), tasks_(tasks) {}

void Dispatcher::handle(shell::Call call) const {
    if (!is_granted(call.name, call.caller, origins_))
        return call.answer(common::fail("Command " + call.name + " not allowed by ACL"));
    const Command* command = table_.find(call.name);
    if (!command) return call.answer(common::fail("Command " + call.name + " not found"));

    const std::string name = call.name;
    const auto answer = call.answer;
    auto job = [command, call = std::move(call)](std::stop_token stop) mutable {
        common::Result<shell::Answer> result = common::fail("Command " + call.name + " failed unexpectedly");
        common::guarded([&] { result = run(*command, call, stop); });
        call.answer(std::move(result));
    };
    const bool accepted = command->queue.empty() ? tasks_.run(name, std::move(job))
                                                 : tasks_.run_in_order(command->queue, name, std::move(job));
    if (!accepted) answer(common::fail("the program is quitting"));
}

}  // namespace commands
