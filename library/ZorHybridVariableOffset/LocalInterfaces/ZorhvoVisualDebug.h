#pragma once

class ZorhvoConstraintsComputerContext;

// Leaves what the constraints computer has found in the model, in bodies with names and, at the ends of wires, with the offsets
// there.
void ZorhvoShowConstraints(const ZorhvoConstraintsComputerContext& iContext);
