/*
 * Puts given faces back into a volume in place of the images they have there on one side. The
 * journal leads from a face to its image, and a sewing then swaps that for a body made of the face
 * alone. Each pass works on the volume of the pass before and adds its own journal to the
 * caller's. Without a journal no image can be found, and the volume is returned as it came.
 */
#include "ZorInitialFaces.h"

#include "build/ZorBodyOfCells.h"
#include "cut/ZorDynTrimSew.h"
#include "geometry/ZorGeoFactory.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopTools.h"

namespace {

// Half a degree in radians, about 0.0087.
constexpr double SmoothAngle = M_PI / 360;

// What the volume has in the face's place on the side that didn't move.
ZorFace* FindUnmovedImage(const ZorQelJournalList& iJournal, const ZorBody* iVolume, ZorFace* iFace, int iSide) {
  for (ZorQelJournal* entry = iJournal.Next(nullptr); entry; entry = iJournal.Next(entry)) {
    const ZorQelJournalItem* const item = entry->CastToReportItem();
    if (!item || !item->GetAssociatedInfo() || item->GetAssociatedInfo()->GetNumber() != iSide) continue;
    auto* const image = dynamic_cast<ZorFace*>(item->GetConstructedObject());
    if (!image || !iVolume->Contains(image)) continue;
    ZorQelJournal::Objects origins;
    iJournal.FindFirsts(image, origins);
    // An image that other faces have a part in is passed over, since this face alone couldn't fill
    // its place.
    if (origins.Size() == 1 && origins[1] == iFace) return image;
  }
  return nullptr;
}

// Where faces that stay go on smoothly from it.
void FindSmoothEdges(const ZorBody* iBody, const ZorFace* iFace, ZorListPtr<ZorEdge>& oEdges, ZorRawCollint& oOrientations) {
  const ZorBodyTable& table = iBody->GetTable();
  const int face = table.IndexOf(iFace);
  for (const int edge : table.EdgesOfFace(face))
    for (const ZorBodyTable::FaceUse& next : table.FacesOf(edge)) {
      ZorTopSharpness sharpness;
      // The face is itself among the users of its edge.
      if (next.Face == face) continue;
      table.Edges()[edge]->GetSharpness(nullptr, iFace, table.Faces()[next.Face], sharpness, nullptr, nullptr, SmoothAngle);
      if (sharpness.Kind != 2) continue;
      oEdges.Append(table.Edges()[edge]);
      // The opposite of the side on which the neighbour uses the edge: 1 there is handed on as -1.
      oOrientations.Append(-next.Side);
    }
}

}  // namespace

ZorBody* ZorGiveInitialFacesBack(const ZorTopData& iTopData, ZorBody* iVolume, ZorBody* iSkin, const ZorListPtrZorFace& iFaces,
                                 int iSide, bool iIsTurned) {
  // Owns the volume from here on, so an error in any pass removes it.
  ZorTemporary<ZorBody> volume(iVolume);
  ZorQelJournalList* const journal = iTopData.GetJournal();
  if (!journal) return volume.release();
  journal->Tass();
  for (ZorFace* face : iFaces) {
    ZorFace* const image = FindUnmovedImage(*journal, volume.get(), face, iSide);
    // A face without an image of its own is left out and the volume keeps what it has there.
    if (!image) continue;
    const auto steps = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iTopData.GetSoftwareConfiguration()));
    ZorTopData data(iTopData.GetSoftwareConfiguration(), steps);
    const ZorTemporary<ZorBody> tool(CreateBodyMonoShellMonoFace(face, volume->GetFactory()));
    short side = 1;
    ZorTopTools::GetShell(iSkin, face, &side);
    ZorListPtr<ZorEdge> edges;
    ZorRawCollint orientations;
    FindSmoothEdges(volume.get(), image, edges, orientations);
    const std::unique_ptr<ZorDynTrimSew> sewing(ZorCreateDynTrimSew(volume->GetFactory(), &data, volume.get()));
    sewing->Replace(image, volume.get(), ZorTopTools::GetShell(volume.get(), image), tool.get(),
                    static_cast<ZorShell*>(tool->GetDomain(1)), static_cast<short>(iIsTurned ? -side : side));
    if (edges.Size() > 0) sewing->SetFreeEdges(edges, orientations);
    sewing->Run();
    volume.reset(sewing->GetResult());
    steps->Tass();
    // The handle gives up its reference at the end of the pass; this one stays for the journal
    // that the steps go into.
    steps->AddRef();
    journal->InsertJournal(steps);
  }
  journal->Tass();
  return volume.release();
}
