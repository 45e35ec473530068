#pragma once

#include <vector>

#include "qv-modes/session.hpp"
#include "qv-sandbox/event_rules.hpp"

namespace qv_sandbox {

// An elimination: the last racer is out at the end of each interval, until one is left.
class Elimination final : public EventRules {
public:
    explicit Elimination(qv_modes::session::Session rules) : session_(std::move(rules)) {}

    void tick(Sim& race) override;
    Placing placing(const Sim& race) const override;
    std::optional<qv_career::career::Outcome> outcome(const Sim& race) const override;
    EventHud hud(const Sim& race) const override;

    const qv_modes::session::Session& session() const { return session_; }

private:
    qv_modes::session::Session session_;
    std::vector<float> scores_;  // of all racers; kept so that no tick allocates
};

}  // namespace qv_sandbox
