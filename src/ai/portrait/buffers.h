// Makes a handle ready to run once its model is described, and takes that back.
#pragma once
#include "ai/portrait/handle.h"

// Creates the networks, then the planes of the model's kind. Throws 12 without a network, 2 for a description that
// doesn't fit its kind, and what a network answers.
void QSEG_InitBuffers(QSegHandle& handle);

// Releases every network, whatever the others answer. Returns the last complaint.
int QSEG_ReleaseBuffers(QSegHandle& handle);
