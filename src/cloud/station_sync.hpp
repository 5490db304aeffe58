#pragma once
// Gives the agent on a cloud station the cloud's tools, in the name of whoever is signed in here. Its core has them
// after a restart, for which the station's engine is asked. Any thread may call.

#include <map>
#include <mutex>
#include <stop_token>
#include <string>

#include "cloud/session.hpp"
#include "cloud/station_connection.hpp"

namespace cloud {

class StationSync {
public:
    StationSync(engine::Engine& engine, Session& session, StationConnection& station)
        : engine_(engine), session_(session), station_(station) {}

    // "pushed", or "present" when the agent had them already.
    common::Result<std::string> sync(const StationTarget& target, std::stop_token stop);
    // For whoever opens the station's terminal: in the background, at most once a minute for each station, and not when
    // it has succeeded since the program's start.
    void sync_on_attach(const StationTarget& target);

    void add_commands(commands::Table& table);

private:
    struct Try {
        common::Instant at;
        bool has_succeeded = false;
    };

    engine::Engine& engine_;
    Session& session_;
    StationConnection& station_;
    std::mutex mutex_;
    std::map<std::string, Try> last_;  // by the station's name
};

}  // namespace cloud
