#pragma once

#include <array>

#include "ZorhvoContext.h"
#include "topology/ZorBody.h"

struct ZorhvoUtil {
  static bool AreVerticesClose(const ZorVertex* iFirst, const ZorVertex* iSecond, double iTolerance);
  // Also when they run opposite ways.
  static bool AreEdgesClose(const ZorEdge* iFirst, const ZorEdge* iSecond, double iTolerance);
  static ZorMathPoint GetPointOn(const ZorEdge* iEdge, double iRatio = 0.5);
  static double GetLength(const ZorListPtrZorEdge& iEdges);
  static double ComputeArea(const ZorhvoContext& iContext, const ZorBody* iBody);  // 0 when there is none to be had
  // The cells of the body that carry the cell: itself when the body holds it.
  static std::vector<ZorCell*> GetSupports(ZorCell* iCell, const ZorBody* iBody);
  // Two free edges of the skin meet there, and one goes on where the other ends.
  static bool IsTangentContinuousVertex(const ZorVertex* iVertex, const ZorBody* iSkin);
  // Of a closed wire its first vertex, and one half the edges away.
  static std::array<ZorVertex*, 2> GetEnds(const ZorBody* iWire);
  static ZorFace* GetBoundedFace(const ZorEdge* iEdge, const ZorBody* iSkin, int iPos = 0);  // null beyond the last one

  // A new body on the same cells.
  static ZorBody* ShareBody(const ZorhvoContext& iContext, const ZorBody* iBody, bool iIsInverted = false);
  // One domain for each cell.
  static ZorBody* CreateBody(const ZorhvoContext& iContext, const ZorListPtrZorCell& iCells);
  static void NameBody(const ZorhvoContext& iContext, ZorBody* iBody, const char* iName, int iNumber = 0);  // in debug mode
  static void DumpTag(ZorQelOutput& ioOutput, const char* iName, const ZorIQelObject* iObject);  // nothing without object
  static void DumpCells(ZorQelOutput& ioOutput, const ZorListPtrZorCell& iCells, const char* iLabel);

  // Raises an error with a diagnosis for it.
  [[noreturn]] static void RaiseAt(const ZorNamedError& iError, const ZorListPtrZorBody& iPlaces);
  [[noreturn]] static void RaiseAll(const ZorListPtr<ZorQelDiagnosis>& iDiagnoses);  // with the key of the first one
  static ZorQelDiagnosis* Diagnose(const ZorNamedError& iError, const ZorListPtrZorBody& iPlaces,
                                   const ZorListPtrZorBody& iOthers = {});
};

struct ZorhvoUtilJournal {
  static void Insert(ZorQelJournalList* ioJournal, ZorQelJournalList* iAdded);        // null adds nothing
  static void RemoveItemsOf(ZorQelJournalList* ioJournal, const ZorDomain* iDomain);  // that tell what its cells have become
  // That tell what the cutter's own cells would be if it were cut too.
  static void RemoveItemsOfCutter(ZorQelJournalList* ioJournal, const ZorBody* iCutter, const ZorBody* iResult);
  // What has become of the cell, of its own kind alone: itself when the journal doesn't know it.
  static ZorListPtrZorCell FindLastCells(const ZorQelJournalList* iJournal, ZorCell* iCell);
};

struct ZorhvoUtilOperator {
  // A new body of all of them. What goes wrong is told in the console line and raised on.
  static ZorBody* AssembleBodies(const ZorhvoContext& iContext, const ZorListPtrZorBody& iBodies, double iTolerance,
                                 ZorQelJournalList* ioJournal, const char* iLine = "Assemble Operator Error.");
};
