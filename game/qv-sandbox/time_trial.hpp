#pragma once

#include "qv-sandbox/event_rules.hpp"

namespace qv_sandbox {

// A time trial: the race's own time against seven others.
class TimeTrial final : public EventRules {
public:
    explicit TimeTrial(const PlaceTable& times) : times_(times) {}

    void tick(Sim&) override {}
    Placing placing(const Sim& race) const override;
    std::optional<qv_career::career::Outcome> outcome(const Sim& race) const override;
    bool ends_by_laps() const override { return true; }
    EventHud hud(const Sim& race) const override;

private:
    PlaceTable times_;
};

}  // namespace qv_sandbox
