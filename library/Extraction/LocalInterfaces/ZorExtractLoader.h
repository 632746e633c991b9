#pragma once

#include "TopologyTools/ZorReplayTools.h"

// Rebuilds an extraction from its record, or answers null. `iAssemble` is the operation that asks for the assembly.
template <class Operator>
Operator* ZorLoadExtraction(ZorQelStream& ioStream, const char* iAssemblyLabel, void (Operator::*iAssemble)()) {
  const ZorLoadedBase base(ioStream);
  std::int16_t version = -1, mode = 1;
  std::int32_t isAssembled = 0;
  if (base.Factory) {
    ioStream.OpenReadStreamHeader(1);
    ioStream.ReadShort("iVersion", version);
    if (version == 1) {
      ioStream.ReadShort("Mode", mode);
      ioStream.ReadLong(iAssemblyLabel, isAssembled);
    }
    ioStream.CloseReadStreamHeader();
  }
  if (version != 1) return nullptr;
  ZorListPtrZorCell cells;
  for (ZorIQelObject* object : base.First) cells.Append(dynamic_cast<ZorCell*>(object));
  ZorTopData topData = base.TopData;
  auto* const loaded = new Operator(base.Factory, &topData, &cells, mode);
  if (isAssembled) (loaded->*iAssemble)();
  base.Restore(loaded);
  return loaded;
}
