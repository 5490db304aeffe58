#include "app/operations/operations.hpp"

namespace app {

void add_event_operations(commands::Table& table, shell::Events& events) {
    using Payload = std::optional<common::Json>;
    // What a page emits arrives in that order, and at every listener that it has asked for before.
    table.add("plugin:event|listen", {"event", "handler"},
              [&events](const shell::Caller& caller, const std::string& event, shell::ChannelHandle handler) {
                  return events.listen(caller.window, event, std::move(handler));
              });
    table.add("plugin:event|unlisten", {"eventId"}, &events, &shell::Events::unlisten);
    table.add("plugin:event|emit", {"event", "payload"}, [&events](const std::string& event, const Payload& payload) {
        events.emit(event, payload.value_or(common::Json()));
    });
    table.add("plugin:event|emit_to", {"target", "event", "payload"},
              [&events](const std::string& window, const std::string& event, const Payload& payload) {
                  events.emit(event, payload.value_or(common::Json()), window);
              });
}

}  // namespace app
