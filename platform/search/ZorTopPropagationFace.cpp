#include "search/ZorTopPropagationFace.h"

#include <cmath>
#include <functional>

#include "geometry/ZorLocalAnalysis2D.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

// Marks what is reached from one face. `iCrosses` tells whether the way leads over the edge from one face to the other.
static void Reach(const ZorBodyTable& iTable, int iFrom, std::vector<bool>& ioIsReached,
                  const std::function<bool(const ZorEdge*, const ZorFace*, const ZorFace*)>& iCrosses) {
  std::vector<int> reached{iFrom};
  ioIsReached[static_cast<std::size_t>(iFrom)] = true;
  for (std::size_t i = 0; i < reached.size(); i++) {
    const int face = reached[i];
    for (const std::int32_t edge : iTable.EdgesOfFace(face))
      for (const ZorBodyTable::FaceUse& use : iTable.FacesOf(edge)) {
        const auto next = static_cast<std::size_t>(use.Face);
        if (ioIsReached[next] || !iCrosses(iTable.Edges()[static_cast<std::size_t>(edge)],
                                           iTable.Faces()[static_cast<std::size_t>(face)], iTable.Faces()[next]))
          continue;
        ioIsReached[next] = true;
        reached.push_back(use.Face);
      }
  }
}

static ZorTopSharpness SharpnessOf(const ZorEdge* iEdge, const ZorFace* iFirst, const ZorFace* iSecond) {
  ZorTopSharpness sharpness;
  TopologicalBasic::GetGlobalSharpness(nullptr, iEdge, iFirst, iSecond, sharpness, nullptr, nullptr);
  return sharpness;
}

static ZorListPtr<ZorFace> Collect(const ZorBodyTable& iTable, const std::vector<bool>& iIsReached) {
  ZorListPtr<ZorFace> faces;
  for (std::size_t face = 0; face < iIsReached.size(); face++)
    if (iIsReached[face]) faces.Append(iTable.Faces()[face]);
  return faces;
}

int ZorTopPropagationFace::RunOperator() {
  if (!_Body) ZorRaise(ZorErrors::TopOpInNull);
  SetResult(nullptr);
  const ZorBodyTable& table = _Body->GetTable();
  std::vector<bool> isReached(table.Faces().size(), false);
  for (int i = 1; i <= _StartFaces.Size(); i++) {
    const int start = table.IndexOf(_StartFaces[i]);
    if (start < 0) ZorRaise(ZorErrors::TopOpInInvalidOperator);
    const int places = _Options.Size();
    const int option = places == 0 ? 1 : _Options[std::min(i, places)];
    std::vector<bool> isReachedFromHere(isReached.size(), false);
    Reach(table, start, isReachedFromHere, [&](const ZorEdge* edge, const ZorFace* from, const ZorFace* to) {
      if (option == -1 || _Border.Locate(const_cast<ZorFace*>(to)) > 0) return false;
      if (option == 0) return true;
      const ZorTopSharpness sharpness = SharpnessOf(edge, from, to);
      return sharpness.Kind == 2 || (sharpness.Kind == 1 && _Convexity != 0 && sharpness.Convexity == _Convexity);
    });
    for (std::size_t face = 0; face < isReached.size(); face++)
      if (isReachedFromHere[face]) isReached[face] = true;
  }
  _Faces = Collect(table, isReached);
  return 0;
}

ZorBody* ZorTopPropagationFace::GetResult(ZorQelJournalList* iJournal) {
  if (!_Result && _Faces.Size() > 0) {
    std::vector<short> senses;
    for (const ZorFace* face : _Faces) {
      short sense = 1;
      ZorTopTools::GetShell(_Body, face, &sense);
      senses.push_back(sense == -1 ? short{-1} : short{1});
    }
    SetResult(ZorTopBuilder(GetFactory()).CreateBody(_Faces, senses.data()));
  }
  return ZorTopOperator::GetResult(iJournal);
}

ZorTopPropagationFace* ZorCreatePropagationFace(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                const ZorListPtr<ZorFace>& iFaces) {
  return iFactory && iBody && iFaces.Size() > 0 ? new ZorTopPropagationFace(iFactory, iTopData, iBody, iFaces) : nullptr;
}

// The strongest one in the middle of the face, per mm.
static double FindCurvature(const ZorFace* iFace) {
  double low = 0, high = 0;
  const ZorLocalAnalysis2D analysis(iFace->GetSurface(), iFace->GetInsideParam());
  return analysis.GetCurvatures(low, high) ? std::max(std::abs(low), std::abs(high)) : 0;
}

int ZorPrasqShapeSelectFaces(const ZorBody* iBody, ZorFace* iFace, int iMode, ZorListPtr<ZorFace>& oFaces) {
  constexpr double SameBend = 0.01, Flat = 1e-6;  // a share; a radius of a kilometre
  oFaces = {};
  if (!iBody || !iFace || !iBody->Contains(iFace)) return 1;
  const ZorBodyTable& table = iBody->GetTable();
  const double bend = FindCurvature(iFace);
  std::vector<bool> isReached(table.Faces().size(), false);
  Reach(table, table.IndexOf(iFace), isReached, [&](const ZorEdge* edge, const ZorFace* from, const ZorFace* to) {
    return SharpnessOf(edge, from, to).Kind == 2 && (iMode != 2 || std::abs(FindCurvature(to) - bend) <= SameBend * bend + Flat);
  });
  oFaces = Collect(table, isReached);
  return 0;
}
