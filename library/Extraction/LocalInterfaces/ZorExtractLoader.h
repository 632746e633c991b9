#pragma once

#include "TopologyTools/ZorReplayTools.h"

struct ZorExtractionRecord {
  short FreezeMode = 1;
  int IsAssembled = 0;
  void Fields(ZorRecordFields& ioFields) { ioFields(FreezeMode, IsAssembled); }
};

// Rebuilds an extraction from its record, or answers null. `iAssemble` is the operation that asks for the assembly.
template <class Operator>
Operator* ZorLoadExtraction(ZorQelStream& ioStream, void (Operator::*iAssemble)()) {
  ZorLoadedBase base(ioStream);
  ZorExtractionRecord record;
  if (!base.Factory || !ZorReadRecord(ioStream, record)) return nullptr;
  ZorListPtrZorCell cells;
  for (ZorIQelObject* object : base.First) cells.Append(dynamic_cast<ZorCell*>(object));
  auto* const loaded = new Operator(base.Factory, &base.TopData, &cells, record.FreezeMode);
  if (record.IsAssembled) (loaded->*iAssemble)();
  base.Restore(loaded);
  return loaded;
}
