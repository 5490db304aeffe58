#pragma once
// Calls a command as the main window's page does.

#include "commands/table.hpp"

// What the page gets: the JSON text of a result, or "!" and the error.
inline std::string text_of(const common::Result<shell::Answer>& answer) {
    return answer ? common::write_json(std::get<common::Json>(*answer)) : "!" + answer.error().text;
}

// For tests that look at the failure's kind, too.
inline common::Result<common::Json> run_command(const commands::Table& table, const std::string& name,
                                                const common::Json& arguments = common::Json::Object(),
                                                std::stop_token stop = {}) {
    const commands::Command* command = table.find(name);
    if (!command) return common::fail("there is no such command");
    TRY(const shell::Answer answer, command->run({.caller = {"main", "http://localhost:44548"},
                                                  .name = name,
                                                  .arguments = arguments,
                                                  .channel = {},
                                                  .answer = {}},
                                                 std::move(stop)));
    return std::get<common::Json>(answer);
}

inline std::string call(const commands::Table& table, const std::string& name,
                        const common::Json& arguments = common::Json::Object(), std::stop_token stop = {}) {
    const auto answer = run_command(table, name, arguments, std::move(stop));
    return answer ? common::write_json(*answer) : "!" + answer.error().text;
}
