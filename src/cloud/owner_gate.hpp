#pragma once
// Whether the engine may work with the cloud account that is signed in: only if it is its owner's, or nobody has said
// whose it is. Any thread may call.

#include <atomic>
#include <string>

#include "state/agent_owner.hpp"

namespace engine {
struct Engine;
}

namespace cloud {

class OwnerGate {
public:
    explicit OwnerGate(engine::Engine& engine) : engine_(engine) {}

    state::OwnerRecord read_owner_record() const;
    // The account may be empty. The log hears of it when the verdict is another than last time; `component` asks.
    bool owner_gate_allows(const state::OwnerRecord& record, const std::string& user_id, const std::string& component);

private:
    engine::Engine& engine_;
    std::atomic<int> last_ = 0;  // of the verdicts
};

}  // namespace cloud
