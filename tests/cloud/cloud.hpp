#pragma once
// A server that plays the cloud for a test; server.py beside this file says what answers may hold.
//
//     Cloud cloud;
//     cloud.answers({{"GET /api/me", Json::Object{{"body", Json::Object{{"name", "Ada"}}}}}});
//     … cloud.address() …
//     EXPECT_EQ(cloud.requests()[0]["request"], "GET /api/me");

#include <cstdio>
#include <fstream>
#include <iterator>

#include "../common/temporary_folder.hpp"
#include "../common/tests_folder.hpp"
#include "common/json.hpp"
#include "common/text.hpp"

class Cloud {
public:
    explicit Cloud(const std::string& scheme = "http") {
        const std::string command = "\"" + (tests_folder() / "cloud/server.py").string() + "\" " +
                                    folder_.path().string() + (scheme == "https" ? " --https" : "");
        FILE* server = ::popen(command.c_str(), "r");
        char port[16] = "";
        if (!::fgets(port, sizeof port, server) || ::pclose(server) != 0) throw std::runtime_error("no cloud");
        address_ = scheme + "://127.0.0.1:" + std::string(common::trim(port));
    }

    const std::string& address() const { return address_; }
    void answers(common::Json::Object answers) {
        std::ofstream(folder_ / "answers.json") << common::write_json(std::move(answers));
    }

    // Those that came since the last call.
    std::vector<common::Json> requests() {
        std::ifstream file(folder_ / "requests");
        file.seekg(seen_);
        std::vector<common::Json> requests;
        for (std::string line; std::getline(file, line); seen_ += line.size() + 1)
            requests.push_back(common::parse_json(line).value_or({}));
        return requests;
    }

private:
    const TemporaryFolder folder_;
    std::string address_;
    std::streamoff seen_ = 0;
};
