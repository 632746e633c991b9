/*
 * Turns an engine shape into a body and, when given a journal, reports which geometry each new
 * cell came from. Closed faces are divided first, so a recorded shape is looked up through its
 * pieces, and the importer leads from each piece to its cell. Without a journal the body is built
 * and kept with no search for origins.
 */
#include "fill/CreatedBody.h"

#include <map>

#include "engine/ZorShapeImport.h"
#include "system/ZorNamedErrors.h"

ZorBody* ImportCreated(ZorGeoFactory* iFactory, const TopoDS_Shape& iShape, const std::vector<Creation>& iCreations,
                       ZorQelJournalList* ioJournal) {
  const DividedShape divided = DivideClosed(iShape);
  if (divided.Shape.IsNull()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllTopo);
  ZorShapeImport import(iFactory);
  ZorBody* const body = import.ImportBody(divided.Shape);
  if (ioJournal) {
    std::unordered_map<const ZorCell*, std::vector<const Creation*>> creations;  // asked by cell, never walked
    for (const Creation& creation : iCreations) {
      TopTools_ListOfShape pieces;
      divided.Pieces(creation.New, pieces);
      for (const TopoDS_Shape& piece : pieces)
        if (const ZorCell* const cell = import.Find(piece)) creations[cell].push_back(&creation);
    }
    // Faces come first, then edges, then vertices: a cell without a creation takes those of the
    // cells it bounds, so these must be settled before it. A vertex can thus inherit what its edge
    // took from a face.
    for (const int dimension : {2, 1, 0})
      for (ZorCell* cell : body->GetCells(dimension)) {
        if (!creations.contains(cell))
          for (const ZorCellUse& use : cell->GetBounded(body))
            for (const Creation* creation : std::vector(creations[use.Cell]))
              if (std::ranges::find(creations[cell], creation) == creations[cell].end()) creations[cell].push_back(creation);
        std::map<int, ZorQelJournal::Objects> origins;  // by info
        for (const Creation* creation : creations[cell])
          for (ZorGeometry* origin : creation->Origins)
            if (origins[creation->Info].Locate(origin) == 0) origins[creation->Info].Append(origin);
        for (const auto& [number, objects] : origins) {
          const auto info = ZorHandle<ZorQelJournalInfo>::Adopt(number ? new ZorQelJournalInfo(number) : nullptr);
          ioJournal->ReportCreation(objects, cell, info);
        }
      }
  }
  import.Keep();
  return body;
}
