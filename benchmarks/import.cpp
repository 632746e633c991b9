// What it costs to bring a part into a factory: time against the STEP reader's own, memory for each cell.
//
//   benchmark-import PART.stp...
#include <malloc.h>

#include "Support.h"
#include "engine/ZorEngineBridge.h"
#include "topology/ZorBody.h"

static bool MeasurePart(const char* iFile) {
  TopoDS_Shape part;
  const double reading = TimeOf(1, [&] { part = ReadStep(iFile); });
  if (part.IsNull()) return false;
  // The first import also pays for what the process needs once; the best of five is the part's own.
  double entering = 0;
  std::size_t bytes = 0;
  int cells = 0;
  for (int run = 0; run < 5; run++) {
    ZorGeoFactory* const factory = ZorCreateQelContainer();
    const std::size_t before = mallinfo2().uordblks + mallinfo2().hblkhd;
    ZorBody* body = nullptr;
    const double time = TimeOf(1, [&] { body = ZorCreateBodyFromShape(factory, part); });
    entering = run == 0 ? time : std::min(entering, time);
    bytes = mallinfo2().uordblks + mallinfo2().hblkhd - before;
    cells = 0;
    for (const int dimension : {0, 1, 2, 3}) cells += body->GetCells(dimension).Size();
    ZorCloseQelContainer(factory);
  }
  std::printf("%s: reader %.0f ms, into the factory %.1f ms (%.1f %%); %d cells, %zu bytes for each\n", iFile, reading, entering,
              100 * entering / reading, cells, bytes / static_cast<std::size_t>(cells));
  return true;
}

int main(int iCount, char** iFiles) {
  bool isRead = iCount > 1;
  for (int i = 1; i < iCount; i++) isRead = MeasurePart(iFiles[i]) && isRead;
  if (!isRead) std::fprintf(stderr, "usage: benchmark-import PART.stp..., files that the STEP reader can read\n");
  return isRead ? 0 : 1;
}
