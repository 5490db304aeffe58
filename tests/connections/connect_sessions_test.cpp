#include "connections/connect_sessions.hpp"

#include <signal.h>
#include <sys/resource.h>

#include <future>

#include "../common/host_test.hpp"

namespace connections {
namespace {

using namespace std::chrono_literals;

class ConnectSessionsTest : public HostTest {
protected:
    static std::string outcome_of(const auto& result) { return result ? "" : result.error().text; }
    static std::string obsolete(const std::string& reason, const std::string& operation) {
        return "obsolete_operation: " + reason + ": connect operation " + operation +
               " is no longer current; nothing was written";
    }
    // Where no file may grow.
    static auto on_full_disk(const auto& work) {
        rlimit before;
        ::getrlimit(RLIMIT_FSIZE, &before);
        const rlimit none{0, before.rlim_max};
        const auto handler = ::signal(SIGXFSZ, SIG_IGN);
        ::setrlimit(RLIMIT_FSIZE, &none);
        auto outcome = work();
        ::setrlimit(RLIMIT_FSIZE, &before);
        ::signal(SIGXFSZ, handler);
        return outcome;
    }
    void restart() { sessions.emplace(host); }
    std::string issue(const std::string& account, const std::string& journey = "") {
        const auto operation = sessions->issue(account, journey);
        EXPECT_TRUE(operation) << outcome_of(operation);
        return operation ? operation->value_or("") : "";
    }

    const std::filesystem::path channels = host.folders.app_data_dir() / "channels";
    const std::filesystem::path journal = channels / "wayfarer/connect-ended.json";
    const std::string no_session =
        "session_required: no live session for this account on this host; begin one and retry";
    state::Addresses addresses;
    state::Lanes lanes{host.folders, addresses};
    std::optional<ConnectSessions> sessions{std::in_place, host};
};

TEST_F(ConnectSessionsTest, LastUntilTheUserSignsOut) {
    EXPECT_EQ(outcome_of(sessions->issue("u1", {})), no_session);
    EXPECT_FALSE(*sessions->issue(" ", {}));
    ASSERT_TRUE(sessions->begin(" u1 "));
    const std::string operation = issue("u1", "j");
    EXPECT_EQ(*sessions->resume("u1", " j "), operation);
    EXPECT_EQ(outcome_of(sessions->resume("u1", "k")), obsolete("unknown_operation", "-"));
    EXPECT_FALSE(read(journal).contains("u1"));

    restart();
    EXPECT_EQ(outcome_of(sessions->resume("u1", "j")), no_session);
    const std::string before = read(journal);
    ASSERT_TRUE(sessions->begin("u1"));
    EXPECT_EQ(read(journal), before);
    EXPECT_EQ(*sessions->resume("u1", "j"), operation);

    EXPECT_EQ(*sessions->end("u1"), 0);
    EXPECT_GT(*sessions->ended_at("u1"), 0);
    ASSERT_TRUE(sessions->begin("u1"));
    EXPECT_EQ(outcome_of(sessions->resume("u1", "j")), obsolete("session_ended", operation));
}

TEST_F(ConnectSessionsTest, NeverWriteOverADamagedFile) {
    EXPECT_TRUE(
        outcome_of(on_full_disk([&] { return sessions->begin("u1"); })).starts_with("session_persist_failed: "));
    ASSERT_TRUE(sessions->begin("u1"));
    ASSERT_TRUE(sessions->begin("u2"));
    const std::string whole = read(journal), half = whole.substr(0, whole.size() / 2);

    for (const bool is_restarted : {false, true}) {
        if (is_restarted) restart();
        write(journal, half);
        for (const auto& outcome : {sessions->begin("u3"), sessions->begin("u1")})
            EXPECT_TRUE(outcome_of(outcome).starts_with("session_unknown: parse ")) << outcome_of(outcome);
        EXPECT_TRUE(outcome_of(sessions->end("u2")).starts_with("session_unknown: "));
        EXPECT_EQ(read(journal), half);
    }
    ASSERT_TRUE(sessions->reset("u1"));
    size_t aside = 0;
    for (const auto& entry : std::filesystem::directory_iterator(journal.parent_path()))
        aside += entry.path().filename().native().starts_with("connect-ended.json.quarantined-") &&
                 read(entry.path()) == half;
    EXPECT_EQ(aside, 1);
    ASSERT_TRUE(sessions->begin("u3"));

    // A reset takes nothing from the other accounts.
    const std::string operation = issue("u3", "j");
    restart();
    ASSERT_TRUE(sessions->reset("u1"));
    ASSERT_TRUE(sessions->begin("u3"));
    EXPECT_EQ(*sessions->resume("u3", "j"), operation);

    std::filesystem::remove(journal);
    restart();
    EXPECT_EQ(outcome_of(sessions->begin("u1")),
              "session_unknown: " + journal.native() + " is missing after a session began here");
}

TEST_F(ConnectSessionsTest, LetTheNewestWishForALaneWin) {
    ASSERT_TRUE(sessions->begin("u1"));
    const auto take_turn = [&](ConnectSessions::Attempt& attempt) { return outcome_of(attempt.take_turn(lanes, {})); };

    const std::string first = issue("u1"), second = issue("u1");
    std::future<std::string> waiting;
    ConnectSessions::Attempt old(*sessions, "two", first, "u1");
    ASSERT_TRUE(old.arrive());
    {
        ConnectSessions::Attempt newer(*sessions, "two", second, "u1");
        ASSERT_TRUE(newer.arrive());
        waiting = std::async(std::launch::async, take_turn, std::ref(old));
        const auto guard = newer.take_turn(lanes, {});
        ASSERT_TRUE(guard);
        ASSERT_TRUE(newer.admit({}, "@a:b", "", ""));
        newer.finish();
    }
    EXPECT_EQ(waiting.get(), obsolete("superseded", first));

    for (const bool is_refused : {true, false}) {  // One that writes nothing holds nobody up.
        const std::string valid = issue("u1"), wrong = issue("u1", "journey");
        ConnectSessions::Attempt waits(*sessions, "two", valid, "u1");
        ASSERT_TRUE(waits.arrive());
        {
            ConnectSessions::Attempt newer(*sessions, "two", wrong, "u1");
            ASSERT_TRUE(newer.arrive());
            waiting = std::async(std::launch::async, take_turn, std::ref(waits));
            EXPECT_EQ(take_turn(newer), "");
            if (is_refused) {
                EXPECT_EQ(outcome_of(newer.admit({}, "@a:b", "", "")), obsolete("journey_mismatch", wrong));
            }
        }
        EXPECT_EQ(waiting.get(), "");
    }

    // The newer one never comes to its end.
    const std::string third = issue("u1"), fourth = issue("u1");
    ConnectSessions::Attempt patient(*sessions, "two", third, "u1"), hanging(*sessions, "two", fourth, "u1");
    ASSERT_TRUE(patient.arrive() && hanging.arrive());
    waiting = std::async(std::launch::async, take_turn, std::ref(patient));
    while (waiting.wait_for(10ms) != std::future_status::ready) host.clock.advance(30s);
    EXPECT_EQ(waiting.get(), obsolete("retry", third));

    EXPECT_TRUE(sessions->cancel(fourth));
    EXPECT_EQ(take_turn(hanging), obsolete("cancelled", fourth));
    const std::string fifth = issue("u1");
    ConnectSessions::Attempt signed_out(*sessions, "two", fifth, "u1");
    ASSERT_TRUE(signed_out.arrive());
    EXPECT_EQ(*sessions->end("u1"), 1);
    EXPECT_EQ(take_turn(signed_out), obsolete("cancelled", fifth));

    ASSERT_TRUE(sessions->begin("u1"));
    const std::string sixth = issue("u1");
    ConnectSessions::Attempt forgotten(*sessions, "two", sixth, "u1");
    ASSERT_TRUE(forgotten.arrive());
    sessions->forget();
    EXPECT_FALSE(std::filesystem::exists(journal));
    EXPECT_EQ(take_turn(forgotten), obsolete("cancelled", sixth));
    EXPECT_EQ(outcome_of(sessions->issue("u1", {})), no_session);
}

TEST_F(ConnectSessionsTest, AdmitWhatFitsTheLane) {
    const state::LaneState free, bound{.record = {.account = "u1", .journey = "j", .agent = "@a:b"}, .agent = "@a:b"};
    const struct {
        const char* issued_journey;
        std::string account, journey, agent;
        const state::LaneState& lane;
        std::string refusal;  // none: admitted
        bool replaces_account = false;
    } cases[] = {
        {"j", "u1", "j", "@a:b", free, ""},
        {"j", "u1", "", "@a:b", free, "journey_mismatch"},
        {"", "u1", "j", "@a:b", free, "journey_mismatch"},
        {"j", "u1", "j", "@a:b", bound, "already_committed"},
        {"k", "u1", "k", "@a:b", bound, ""},
        {"k", "u1", "k", "@c:d", bound, "lane_bound_to_other_agent"},
        {"", "u1", "", "@c:d", bound, ""},
        {"k", "u2", "k", "@c:d", bound, "", true},
        {"", "u3", "", "@a:b", free, "unknown_operation"},  // issued to u1
    };
    ASSERT_TRUE(sessions->begin("u1") && sessions->begin("u2"));
    for (const auto& [issued_journey, account, journey, agent, lane, refusal, replaces_account] : cases) {
        const std::string operation = issue(account == "u3" ? "u1" : account, issued_journey);
        ConnectSessions::Attempt attempt(*sessions, operation, operation, account);
        ASSERT_TRUE(attempt.arrive());
        const auto guard = attempt.take_turn(lanes, {});
        const auto binding = attempt.admit(lane, agent, journey, "");
        EXPECT_EQ(outcome_of(binding), refusal.empty() ? "" : obsolete(refusal, operation)) << account << journey;
        EXPECT_EQ(binding && binding->replaced_other_account, replaces_account);
    }

    // Pages that know no operations are served until one is needed.
    for (const bool is_first : {true, false}) {
        std::filesystem::remove_all(channels);
        restart();
        ASSERT_TRUE(is_first || sessions->begin("u1"));
        ConnectSessions::Attempt attempt(*sessions, "two", "", "u1");
        ASSERT_TRUE(attempt.arrive());
        EXPECT_EQ(outcome_of(attempt.admit(free, "@a:b", "", "")), is_first ? "" : obsolete("unknown_operation", "-"));
    }
}

}  // namespace
}  // namespace connections
