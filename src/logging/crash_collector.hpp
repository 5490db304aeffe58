#pragma once
// The server that crash reports go to. Whoever builds the program's pages names it in their config.json:
//
//     {"rum": {"enabled": true, "url": "https://example.org/collect", "appKey": "…", "environment": "prd"}}

#include <optional>
#include <string>

#include "common/json.hpp"
#include "common/secret.hpp"
#include "logging/crash_record.hpp"

namespace logging {

struct CrashCollector {
    std::string url;
    common::Secret app_key;
    std::optional<std::string> environment;
};

// None when "rum" asks for no reports, or when anything in it is not as it should be.
std::optional<CrashCollector> find_crash_collector(const common::Json& web_config);

// What the collector gets of one crash. `version` is that of the program that reports it.
common::Json make_crash_event(const CrashRecord& record, const CrashCollector& collector, std::string_view version);

}  // namespace logging
