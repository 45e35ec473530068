#pragma once

#include "qv-gfx-vm/vm.hpp"

namespace qv_gfx_vm {

// One call from the game into the machine: it starts with a fresh account, and what it left unused is collected when it
// ends, while no script runs.
class HostCall {
public:
    enum Kind { only_looks, runs_scripts };

    explicit HostCall(Vm& vm, Kind kind = only_looks) : vm_(vm) {
        if (vm_.host.events.empty()) vm_.account.events_were_taken();
        vm_.account.begin_call();
        if (kind == runs_scripts) vm_.account.reset_steps();
    }
    HostCall(const HostCall&) = delete;
    HostCall& operator=(const HostCall&) = delete;
    ~HostCall() {
        if (vm_.account.collection_is_due()) vm_.collect();
    }

private:
    Vm& vm_;
};

}  // namespace qv_gfx_vm
