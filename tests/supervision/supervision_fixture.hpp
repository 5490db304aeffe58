#pragma once
// All that starts and restarts the engine. Small scripts stand in the engine's place.

#include "../engine/engine_fixture.hpp"
#include "supervision/supervision.hpp"

namespace supervision {

class SupervisionTest : public engine::EngineTest {
protected:
    ~SupervisionTest() override { end_tasks(); }

    std::string notices;
    int reloads = 0;  // of the main page
    Supervision supervision{engine,
                            {"1.2", [this] { notices += "shown "; }, [this] { notices += "hidden "; }},
                            [this] { return ++reloads > 0; },
                            [] { return false; }};
};

}  // namespace supervision
