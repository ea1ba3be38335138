// Runs a segmentation model of one network, with the inputs that its kind asks for.
//
// The raw output has out_channels planes of the output's size. A kind that can't be run this way throws 2; a network
// that fails throws its status, and the guides stay as they were.
#pragma once
#include "ai/portrait/handle.h"

void QSEG_RunNet(QSegHandle& handle, const uint8_t* picture, float* raw);
