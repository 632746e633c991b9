/*
 * Gives the offset tests their common ground: a journal, the operator data that carries it, and
 * helpers that build skins from faces, pick faces by their bounding boxes and check results. A
 * test turns chosen faces into bodies with SkinOf, hands the base to MakeOffset, appends the
 * pieces and runs the operator. The checks read the same Journal that Data passes to the operator,
 * so they belong after the run.
 */
#pragma once

#include "ZorHybridVariableOffsetOpe.h"
#include "mesh/ZorTessPolyMeshTessellator.h"
#include "search/ZorBodySearch.h"
#include "support/CapturedOutput.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"
#include "topology/ZorBodyFigures.h"
#include "topology/ZorTopBuilder.h"

// Googletest builds a new fixture for each test, but several offsets within one test share its
// Journal and Data.
class HybridVariableOffset : public Operators {
 protected:
  // Faces of a solid, looking out of it.
  ZorBody* SkinOf(const ZorListPtrZorFace& iFaces, const ZorBody* iSolid, bool iIsTurned = false) const {
    // Lists count from 1 here. Senses are read from this shell alone, so iFaces must belong to it.
    const ZorDomain* const shell = iSolid->GetCells<ZorVolume>()[1]->GetOwnDomains()[1];
    std::vector<short> senses;
    // One sense per face in the order of iFaces, since CreateBody gets a bare array. Orientation 1
    // becomes -1, or stays 1 when turned.
    for (const ZorFace* face : iFaces) senses.push_back(static_cast<short>(shell->GetOrientation(face) * (iIsTurned ? 1 : -1)));
    return ZorTopBuilder(Factory).CreateBody(iFaces, senses.data());
  }
  ZorBody* WireOf(ZorEdge* iEdge) const { return ZorTopBuilder(Factory).CreateBody(ZorListPtrZorCell(iEdge)); }
  static ZorListPtrZorFace FacesIn(const ZorBody* iBody, const std::function<bool(const ZorMathBox&)>& iIsWanted) {
    ZorListPtrZorFace faces;
    for (ZorFace* face : iBody->GetCells<ZorFace>())
      if (iIsWanted(face->GetBoundingBox())) faces.Append(face);
    return faces;
  }
  static ZorEdge* EdgeIn(const ZorBody* iBody, const std::function<bool(const ZorMathBox&)>& iIsWanted) {
    for (ZorEdge* edge : iBody->GetCells<ZorEdge>())
      if (iIsWanted(edge->GetBoundingBox())) return edge;
    return nullptr;
  }

  // How far points all over the result lie from the skin, told with the points.
  static std::vector<std::pair<ZorMathPoint, double>> MeasureDistances(const ZorBody* iResult, const ZorBody* iSkin) {
    // ExpectSmoothlyJoined only leaves itself when there is no result, so a test still gets here.
    // The empty list lets its loop do nothing.
    if (!iResult) return {};
    ZorIPolyMesh mesh;
    EXPECT_EQ(ZorTessPolyMeshTessellator::Compute(iResult, ZorTessSettings(0.01f, 8, 0.3f), 1, &mesh, nullptr), 0);
    std::vector<std::pair<ZorMathPoint, double>> distances;
    for (const ZorMathPoint& point : mesh.GetPoints().subspan(1))
      distances.emplace_back(point, ZorFindNearestOnBody(iSkin, point).Distance);
    return distances;
  }
  void ExpectSmoothlyJoined(const ZorBody* iResult, const ZorBody* iBase) const {
    ASSERT_TRUE(iResult) << Output.Get();
    EXPECT_EQ(iResult->GetNumberOfDomains(), 1);
    EXPECT_TRUE(ZorIsSoundBody(*iResult));
    ExpectCompleteJournal(Journal, {}, iResult, iBase);
    ExpectImageOfEachFace(iResult, iBase);
  }
  void ExpectImageOfEachFace(const ZorBody* iResult, const ZorBody* iBase) const {
    for (ZorFace* face : iBase->GetCells<ZorFace>()) {
      ZorQelJournal::Objects images;
      Journal->FindLasts(face, images);
      // One image in the result is enough if a face has several. A face without images fails, as
      // any_of is false for an empty list.
      EXPECT_TRUE(std::ranges::any_of(
          images, [&](const ZorGeometry* iImage) { return iResult->Contains(dynamic_cast<const ZorFace*>(iImage)) != 0; }));
    }
  }

  std::unique_ptr<ZorHybridVariableOffsetOpe> MakeOffset(ZorBody* iBase) {
    return std::unique_ptr<ZorHybridVariableOffsetOpe>(ZorCreateTopHybridVariableOffset(&Data, iBase));
  }
  static bool HasWarned(ZorHybridVariableOffsetOpe& ioOffset, const std::string& iKey) {
    const auto warning = ZorHandle<ZorTopOpInError>::Adopt(ioOffset.GetWarning());
    if (!warning) return false;
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    warning->GetDiagnosisList(diagnoses, 1);
    // iKey is a std::string, so this compares the text and not the pointers.
    return std::ranges::any_of(diagnoses, [&](const ZorQelDiagnosis* iDiagnosis) { return iKey == iDiagnosis->GetMsgId(); });
  }

  CapturedOutput Output;
  const ZorHandle<ZorQelJournalList> Journal = MakeJournal();
  const ZorHandle<ZorSoftwareConfiguration> Newest = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  // Must stay below Newest and Journal: members are built in the order of their declaration.
  ZorTopData Data{Newest, Journal};
};
