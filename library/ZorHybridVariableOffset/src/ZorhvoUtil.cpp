/*
 * Helpers on edges, bodies and journals: closeness tests, measures, new bodies around existing
 * cells, debug output, errors with locations, and the joining of bodies. They keep no state of
 * their own; the context passed in supplies the factory, the top data, new journals and the length
 * tolerance. The kernel's lists count from 1 while the standard containers beside them count from
 * 0. The journal helpers filter or query a journal that another step has filled, and
 * AssembleBodies writes to one only after it has settled on a result.
 */
#include "ZorhvoUtil.h"

#include <functional>

#include "ZorhvoErrors.h"
#include "cut/ZorHybAssemble.h"
#include "search/ZorPointSolutions.h"
#include "topology/ZorBodyFigures.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorDynMassProperties3D.h"
#include "topology/ZorEdgeQueries.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

// The comparison is strict, so with tolerance 0 even a vertex and itself are not close.
bool ZorhvoUtil::AreVerticesClose(const ZorVertex* iFirst, const ZorVertex* iSecond, double iTolerance) {
  return iFirst->GetMathPoint().DistanceTo(iSecond->GetMathPoint()) < iTolerance;
}

// Two arcs of one circle have the same ends.
bool ZorhvoUtil::AreEdgesClose(const ZorEdge* iFirst, const ZorEdge* iSecond, double iTolerance) {
  // The same edge passes at any tolerance, even at 0, where the strict comparisons below would
  // fail.
  if (iFirst == iSecond) return true;
  const auto areClose = [&](const ZorVertex* iStart, const ZorVertex* iEnd) {
    return AreVerticesClose(iFirst->GetStartVertex(), iStart, iTolerance) &&
           AreVerticesClose(iFirst->GetEndVertex(), iEnd, iTolerance);
  };
  // The ends are tried both ways round, so edges that run against each other can still be close.
  if (!areClose(iSecond->GetStartVertex(), iSecond->GetEndVertex()) &&
      !areClose(iSecond->GetEndVertex(), iSecond->GetStartVertex()))
    return false;
  // Equal ends are not enough. On two halves of a circle of radius 10, the point a quarter turn
  // from both ends lies about 14.1 from the other half, so measuring from a point of the first
  // edge tells them apart.
  ZorPointOnCurveSearch nearest(iSecond->GetFactory(), GetPointOn(iFirst), iSecond->GetEdgeCurve(), ZorPointSearch::Nearest);
  // Without the limits the search would see the whole curve, and an arc's point would lie on the
  // other arc's full circle.
  nearest.SetLimits(iSecond->GetLimits());
  nearest.Run();
  return nearest.GetDistance() < iTolerance;
}

ZorMathPoint ZorhvoUtil::GetPointOn(const ZorEdge* iEdge, double iRatio) {
  ZorCrvParam param;
  // The ratio is taken between the edge's own limits, since the curve below may go on past them.
  param.SetParam(iRatio, iEdge->GetLimits());
  return iEdge->GetEdgeCurve()->Eval(param).Point;
}

double ZorhvoUtil::GetLength(const ZorListPtrZorEdge& iEdges) {
  double length = 0;
  for (const ZorEdge* edge : iEdges) length += edge->GetLength();
  return length;
}

double ZorhvoUtil::ComputeArea(const ZorhvoContext& iContext, const ZorBody* iBody) {
  ZorTopData data = iContext.MakeData();
  const std::unique_ptr<ZorDynMassProperties3D> properties(ZorDynCreateMassProperties3D(&data, iBody));
  // A failure becomes a message and the area 0, so a caller can't take 0 as proof of an empty
  // body.
  try {
    return properties->GetArea();
  } catch (const ZorXHContext&) {
    ZorhvoTell("ZorDynCreateMassProperties3D failed.");
    return 0;
  }
}

std::vector<ZorCell*> ZorhvoUtil::GetSupports(ZorCell* iCell, const ZorBody* iBody) {
  // A cell that the body holds counts as its own support; otherwise the result is what the cell
  // reports for this body, and may be empty.
  if (iBody->Contains(iCell)) return {iCell};
  std::vector<ZorCell*> supports;
  for (const ZorCellUse& support : iCell->GetSupports(iBody)) supports.push_back(support.Cell);
  return supports;
}

bool ZorhvoUtil::IsTangentContinuousVertex(const ZorVertex* iVertex, const ZorBody* iSkin) {
  const ZorListPtr<ZorEdge> edges = GetBorderEdgesOnVertex(iVertex, iSkin);
  // The size is tested first, so the list is read only when it has exactly two edges. An answer
  // other than 2 from the continuity check counts as a corner.
  return edges.Size() == 2 && TopologicalBasic::CheckTangencyContinuity(edges[1], edges[2], iVertex) == 2;
}

std::array<ZorVertex*, 2> ZorhvoUtil::GetEnds(const ZorBody* iWire) {
  const std::vector<ZorDirectedEdge> edges = ZorGetDirectedEdges(iWire->GetDomain(1));
  ZorVertex *const start = edges.front().GetFirstVertex(), *const end = edges.back().GetLastVertex();
  // A closed wire has one vertex for both ends, so the start of its middle edge serves as the
  // second: with 4 edges, that of the third. A closed wire of one edge still gives the same vertex
  // twice. The first domain must have an edge.
  return {start, start == end ? edges[edges.size() / 2].GetFirstVertex() : end};
}

ZorFace* ZorhvoUtil::GetBoundedFace(const ZorEdge* iEdge, const ZorBody* iSkin, int iPos) {
  ZorListPtr<ZorFace> faces;
  ZorTopTools::GetBnddFacesOnShell(iEdge, nullptr, iSkin, faces);
  // The position counts from 0 and the list from 1. Past the last face the result is null, as for
  // position 1 when the edge bounds one face.
  return faces.GetOrNull(iPos + 1);
}

ZorBody* ZorhvoUtil::ShareBody(const ZorhvoContext& iContext, const ZorBody* iBody, bool iIsInverted) {
  ZorBody* const shared = iContext.GetFactory()->CreateBody();
  for (int i = 1; i <= iBody->GetNumberOfDomains(); i++) {
    ZorDomain* const domain = iBody->GetDomain(i);
    if (!iIsInverted) {
      // The domain itself goes into the new body, so nothing is copied, and a change to that
      // domain would concern both bodies.
      shared->AddDomain(domain);
      continue;
    }
    // Orientations are kept in the domain's entries, so the inverted body needs domains of its
    // own. The cells stay shared and the source keeps its orientations.
    ZorDomain* const inverted = shared->CreateDomain(domain->GetDimension());
    for (const ZorDomain::Entry& entry : domain->GetEntries())
      inverted->AddCell(entry.Cell, static_cast<short>(-entry.Orientation));
    shared->AddDomain(inverted);
  }
  return shared;
}

ZorBody* ZorhvoUtil::CreateBody(const ZorhvoContext& iContext, const ZorListPtrZorCell& iCells) {
  ZorBody* const body = iContext.GetFactory()->CreateBody();
  for (ZorCell* cell : iCells) {
    // Each cell gets its own domain, so the cells need not touch or have the same dimension. An
    // empty list gives an empty body.
    ZorDomain* const domain = body->CreateDomain(cell->GetDimension());
    domain->AddCell(cell, 1);
    body->AddDomain(domain);
  }
  return body;
}

void ZorhvoUtil::NameBody(const ZorhvoContext& iContext, ZorBody* iBody, const char* iName, int iNumber) {
  if (iContext.DebugObjectMode <= 0 || !iBody) return;
  std::string name(iName);
  // A number from 1 up is appended, so "BorderWire" with 3 becomes "BorderWire#3"; 0 leaves the
  // name alone.
  if (iNumber > 0) (name += '#') += std::to_string(iNumber);
  ZorBodyPutName(iBody, name.c_str());
}

void ZorhvoUtil::DumpTag(ZorQelOutput& ioOutput, const char* iName, const ZorIQelObject* iObject) {
  if (iObject) ioOutput << iName << " = tag" << iObject->GetPersistentTag() << "\n";
}

void ZorhvoUtil::DumpCells(ZorQelOutput& ioOutput, const ZorListPtrZorCell& iCells, const char* iLabel) {
  // Indexed by dimension, 0 to 3; only vertices and edges have a word.
  static constexpr const char* kinds[] = {"Vertex", "Edge", "", ""};
  if (&ioOutput == &ZorQelOutput::GetOut()) ioOutput << "HybrdiVariableOffset Debug :\n";
  ioOutput << "  " << iLabel << ".Size =" << iCells.Size() << "\n";
  for (int i = 1; i <= iCells.Size(); i++)
    ioOutput << "  " << iLabel << "[" << i << "] = " << kinds[iCells[i]->GetDimension()] << " tag"
             << iCells[i]->GetPersistentTag() << "\n";
}

ZorQelDiagnosis* ZorhvoUtil::Diagnose(const ZorNamedError& iError, const ZorListPtrZorBody& iPlaces,
                                      const ZorListPtrZorBody& iOthers) {
  auto* const diagnosis = new ZorQelDiagnosis(iError.Key, iError.Catalog);
  diagnosis->SetLocation(iPlaces, iOthers, 0);
  return diagnosis;
}
void ZorhvoUtil::RaiseAt(const ZorNamedError& iError, const ZorListPtrZorBody& iPlaces) { RaiseAll(Diagnose(iError, iPlaces)); }
void ZorhvoUtil::RaiseAll(const ZorListPtr<ZorQelDiagnosis>& iDiagnoses) {
  // The list must not be empty: the first diagnosis gives the error its message, and all of them
  // go along with it.
  auto* const error = new ZorTopOpInError(iDiagnoses[1]->GetMsgId(), "ZorTopologicalOperators");
  error->SetDiagnosisList(iDiagnoses, 0);
  error->Throw();
}

void ZorhvoUtilJournal::Insert(ZorQelJournalList* ioJournal, ZorQelJournalList* iAdded) {
  if (!iAdded) return;
  // The extra reference is for the journal that takes the list in, so the caller's own reference
  // stays the caller's.
  iAdded->AddRef();
  ioJournal->InsertJournal(iAdded);
}

static void RemoveItems(ZorQelJournalList* ioJournal, const std::function<bool(const ZorQelJournalItem&)>& iIsWrong) {
  ioJournal->Tass();
  for (ZorQelJournal* entry = ioJournal->Next(nullptr); entry;) {
    ZorQelJournalItem* const item = entry->CastToReportItem();
    // The next entry is fetched before the current one may be removed and released; afterwards it
    // could no longer be asked for its successor.
    entry = ioJournal->Next(entry);
    if (!item || !iIsWrong(*item)) continue;
    ioJournal->RemoveReport(item, 0);
    item->Release();
  }
}

void ZorhvoUtilJournal::RemoveItemsOfCutter(ZorQelJournalList* ioJournal, const ZorBody* iCutter, const ZorBody* iResult) {
  const auto isIn = [](const ZorBody* iBody, const ZorGeometry* iObject) {
    const auto* const cell = dynamic_cast<const ZorCell*>(iObject);
    return cell && iBody->Contains(cell) != 0;
  };
  RemoveItems(ioJournal, [&](const ZorQelJournalItem& iItem) {
    // An item goes only if it starts from cutter cells alone and leads to nothing in the result.
    // One that also starts from another body's cell stays, as does a cutter edge that became an
    // edge of the result. An item without firsts passes the first test.
    return std::ranges::all_of(iItem.Firsts(), [&](const auto& iFirst) { return isIn(iCutter, iFirst); }) &&
           std::ranges::none_of(iItem.Lasts(), [&](const auto& iLast) { return isIn(iResult, iLast); });
  });
}

void ZorhvoUtilJournal::RemoveItemsOf(ZorQelJournalList* ioJournal, const ZorDomain* iDomain) {
  const auto isOfDomain = [&](const ZorGeometry* iObject) {
    const auto* const cell = dynamic_cast<const ZorCell*>(iObject);
    return cell && iDomain->GetCells(cell->GetDimension()).Locate(const_cast<ZorCell*>(cell)) > 0;
  };
  // Here one first object in the domain is enough, whatever the item leads to; an item without
  // firsts stays.
  RemoveItems(ioJournal, [&](const ZorQelJournalItem& iItem) { return std::ranges::any_of(iItem.GetFirstObjs(), isOfDomain); });
}

ZorListPtrZorCell ZorhvoUtilJournal::FindLastCells(const ZorQelJournalList* iJournal, ZorCell* iCell) {
  ZorQelJournal::Objects lasts;
  iJournal->FindLasts(iCell, lasts);
  ZorListPtrZorCell cells;
  for (ZorGeometry* object : lasts)
    if (auto* const cell = dynamic_cast<ZorCell*>(object); cell && cell->GetDimension() == iCell->GetDimension())
      cells.Append(cell);
  // Without a descendant of the same dimension the cell stands for itself, so the list is not
  // empty, but an unchanged cell and a deleted one look alike.
  return cells.Size() > 0 ? cells : ZorListPtrZorCell(iCell);
}

// A wide tolerance bridges gaps, but edges that are shorter can spoil the result: then a close one may do.
ZorBody* ZorhvoUtilOperator::AssembleBodies(const ZorhvoContext& iContext, const ZorListPtrZorBody& iBodies, double iTolerance,
                                            ZorQelJournalList* ioJournal, const char* iLine) {
  // A single body needs no joining; its cells stay the same, so nothing is written to the journal.
  if (iBodies.Size() == 1) return ZorhvoUtil::ShareBody(iContext, iBodies[1]);
  const auto join = [&](double iWithin, ZorQelJournalList* oMade) {
    ZorTopData data = iContext.MakeData(oMade);
    ZorHybAssemble assembly(iContext.GetFactory(), &data, iBodies);
    assembly.SetTolerance(iWithin);
    assembly.SetFreezeMode(0);
    try {
      assembly.Run();
    } catch (const ZorXHContext&) {
      ZorhvoTell(iLine);
      throw;
    }
    return ZorTemporary<ZorBody>(assembly.GetResult());
  };
  // Each attempt writes to its own journal, so entries of a rejected one can't reach the caller's.
  ZorHandle<ZorQelJournalList> made = iContext.MakeJournal();
  ZorTemporary<ZorBody> joined = join(iTolerance, made);
  // A second try makes sense only if the first was wider than the length tolerance; otherwise it
  // would repeat it.
  if (iTolerance > iContext.LengthTolerance && !ZorIsSoundBody(*joined)) {
    const ZorHandle<ZorQelJournalList> madeClosely = iContext.MakeJournal();
    ZorTemporary<ZorBody> closely = join(iContext.LengthTolerance, madeClosely);
    // The closer join must be sound without falling into more pieces. If the wide one gives 1
    // domain and the close one 2, the wide one is kept although it is not sound.
    if (closely->GetNumberOfDomains() <= joined->GetNumberOfDomains() && ZorIsSoundBody(*closely)) {
      joined = std::move(closely);
      made = madeClosely;
    }
  }
  if (ioJournal) made->Duplicate(ioJournal, 1);
  return joined.release();
}
