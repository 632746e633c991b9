/*
 * Gives the tests a short way to wrap kernel bodies, run an operator with a journal and look up
 * what became of their cells. A usual test calls Persist, then Subtract or Round with a fresh
 * journal, then MoveOn with that same journal, and at last PiecesOf. All of them share the one
 * context and the one cell factory below, so cells stay comparable between bodies.
 */
#pragma once

#include "cut/ZorTopologicalOperator.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "round/ZorDynFillet.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "support/Solids.h"

// Bodies whose cells are followed from one operator to the next.
class PersistentBodies : public Operators {
 protected:
  // The three flags choose which kinds of cells are made; a kind left out has no persistent cells
  // until someone adds them.
  ZorPersistentBody* Persist(ZorBody* iBody, int iFaces = 1, int iEdges = 1, int iVertices = 1) {
    ZorPersistentBody* const body = Cells.CreatePersistentBody(&Context, iBody);
    body->CreateCellsFromZorBody(&Context, iFaces, iEdges, iVertices);
    return body;
  }
  // What an operator has made from the first body, with the cells of that one.
  ZorPersistentBody* MoveOn(ZorPersistentBody* iFrom, ZorBody* iResult, ZorQelJournalList* iJournal) {
    // Makes a new persistent body at each call. If two bodies went into one result, only the first
    // may come through here; the second adds its cells to that body directly.
    ZorPersistentBody* const result = Cells.CreatePersistentBody(&Context, iResult);
    iFrom->CreateCellsRepresentationFromJournal(&Context, result, iJournal, &Spy, 0);
    return result;
  }
  ZorBody* MakeBody(const TopoDS_Shape& iShape) { return ZorCreateBodyFromShape(Factory, iShape); }
  ZorBody* Subtract(ZorBody* iBody, ZorBody* iTool, ZorQelJournalList* ioJournal) {
    ZorTopData data(nullptr, ioJournal);
    return ZorTopologicalOperator(Factory, &data).Diff(iBody, iTool);
  }
  // Edges by their numbers in the body.
  ZorBody* Round(ZorBody* iBody, std::initializer_list<int> iEdges, double iRadius, ZorQelJournalList* ioJournal) {
    ZorTopData data(nullptr, ioJournal);
    ZorDynFillet fillet(Factory, &data, new ZorDynSolidFilletQel(Factory, &data, iBody));
    ZorListPtr<ZorEdge> edges;
    for (const int edge : iEdges) edges.Append(iBody->GetCells<ZorEdge>()[edge]);
    // The fillet gets the ribbon, and the ribbon the radius, by address, so both must live until
    // the run is over.
    ZorDynFilletRadius radius(iRadius);
    ZorDynEdgeFilletRibbon ribbon(edges, &radius, 1);
    fillet.Append(&ribbon);
    EXPECT_EQ(fillet.Run(), 0);
    return fillet.GetResult();
  }
  ZorListPtr<ZorCell> PiecesOf(const ZorPersistentCell* iCell, const ZorPersistentBody* iBody, ZorRawCollint* oSides = nullptr) {
    ZorListPtr<ZorCell> pieces;
    // The sides, if asked for, belong to the pieces at the same places.
    iCell->GetRepresentationInContainer(&Context, iBody, pieces, oSides);
    return pieces;
  }

  ZorAutoBaseThreadContext Context{Factory};
  ZorPersistentCellFactory Cells{nullptr};
  ZorTopJournalSpy Spy{nullptr};
};
