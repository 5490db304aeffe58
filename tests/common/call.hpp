#pragma once
// Calls a command as the main window's page does.

#include "commands/table.hpp"

// For tests that look at the failure's kind, too.
inline common::Result<common::Json> run_command(const commands::Table& table, const std::string& name,
                                                const common::Json& arguments = common::Json::Object()) {
    const commands::Command* command = table.find(name);
    if (!command) return common::fail("there is no such command");
    return command->run({.caller = {"main", "http://localhost:44548"},
                         .name = name,
                         .arguments = arguments,
                         .channel = {},
                         .answer = {}},
                        {});
}

// What the page gets: the JSON text of a result, or "!" and the error.
inline std::string call(const commands::Table& table, const std::string& name,
                        const common::Json& arguments = common::Json::Object()) {
    const auto answer = run_command(table, name, arguments);
    return answer ? common::write_json(*answer) : "!" + answer.error().text;
}
