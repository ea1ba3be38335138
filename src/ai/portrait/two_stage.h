// Runs the segmentation models that look twice: coarsely for the person, then closely for the edge.
//
// Picture and mask have the output's size, and the mask is one plane. Another kind throws 2, a network its status.
#pragma once
#include "ai/portrait/handle.h"

void QSEG_RunTwoStage(QSegHandle& handle, const uint8_t* picture, uint8_t* mask);
