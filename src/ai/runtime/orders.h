// What tests on a host make our neural runtime do. A phone's knows no orders.
//
// They stand in the environment variable neuron_orders, which is read when an instance is created:
//
//     identity      the output is the input
//     clear=0       channel 0 of the output is 0
//     fail=7        the 7th run fails, counted over all instances that live together
//     refuse        no instance can be created
#pragma once
#ifndef NORVALE_ON_PHONE
#include "ai/runtime/strips.h"

class Orders {
public:
    Orders();   // throws a Fault when told to refuse
    Orders(const Orders&) = delete;
    ~Orders();

    // In place of strips.run.
    int run(Strips& strips, const int16_t* in, int16_t* out) const;

private:
    bool identity_ = false;
    int cleared_channel_ = -1, failing_run_ = 0;
};
#endif
