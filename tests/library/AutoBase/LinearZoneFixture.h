/*
 * Builds what a band between two poly-lines needs: the lines, extracts of them, couples of
 * extracts and a plate on which they can lie. Lines and extracts belong to the fixture and live
 * until the end of the test, so tests may pass bare pointers to them around. A couple is not kept
 * here; the tests hand it on to a zone.
 */
#pragma once

#include "AutoBase/ZorAutoBasePolyLineExtractContainer.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "RecognitionFixture.h"
#include "support/Bodies.h"

using Extract = ZorAutoBasePolyLineExtract;

class LinearZones : public Recognition {
 protected:
  // The reference stays good when more lines are made, since the vector moves its pointers and not
  // the lines.
  ZorAutoBasePolyLine& MakeLine(const std::vector<ZorMathPoint>& iPlaces, bool iIsClosed = false,
                                const ZorMathVector& iNormal = {0, 0, 1}) {
    ZorAutoBaseFrontier frontier;
    frontier.IsClosed = iIsClosed;
    for (const ZorMathPoint& place : iPlaces) frontier.Nodes.push_back(std::make_unique<PlainNode>(place, iNormal));
    Lines.push_back(std::make_unique<ZorAutoBasePolyLine>(&Oracle, nullptr));
    Lines.back()->InitFromFrontier(&frontier, nullptr, false, nullptr);
    return *Lines.back();
  }
  // Takes the points from the first to the last index, both included and counted from 1.
  Extract* MakeExtract(const ZorAutoBasePolyLine& iLine, int iFirst, int iLast) {
    Extracts.push_back(std::make_unique<Extract>(&Oracle, iLine.GetExtractContainer()));
    for (int i = iFirst; i <= iLast; i++) Extracts.back()->AddIndex(i, 1);
    return Extracts.back().get();
  }
  Extract* MakeExtract(const ZorAutoBasePolyLine& iLine) {  // of all points
    Extracts.push_back(std::make_unique<Extract>(&Oracle, iLine.GetExtractContainer()));
    Extracts.back()->SetSubInterval(*iLine.GetExtractContainer()->GetSubInterval());
    return Extracts.back().get();
  }

  // Along a straight line on the first support.
  Extract* MakeExtractOn(ZorAutoBaseAtomicOperation& iOperation, const ZorMathPoint& iFrom, const ZorMathPoint& iTo) {
    ZorAutoBaseFrontier frontier;
    frontier.Support = iOperation.GetPolyLineSupport(1);
    // Nine nodes in eight equal steps, so a line from x = 5 to 25 has a point every 2.5.
    for (int i = 0; i <= 8; i++)
      frontier.Nodes.push_back(std::make_unique<PlainNode>(iFrom + (iTo - iFrom) * (i / 8.0), ZorMathVector(0, 0, 1)));
    Lines.push_back(std::make_unique<ZorAutoBasePolyLine>(&Oracle, &iOperation));
    Lines.back()->InitFromFrontier(&frontier, nullptr, false, nullptr);
    return MakeExtract(*Lines.back());
  }
  // Between two lines that run against each other, 10 apart.
  ZorAutoBasePolyLineExtractCouple* MakeCoupleOn(ZorAutoBaseAtomicOperation& iOperation) {
    auto* const couple = new ZorAutoBasePolyLineExtractCouple(&Oracle, 1);
    couple->SetExtract(1, MakeExtractOn(iOperation, {5, 5, 5}, {25, 5, 5}));
    couple->SetExtract(2, MakeExtractOn(iOperation, {25, 15, 5}, {5, 15, 5}));
    return couple;
  }
  // A plate with its top as support, at z = 5.
  std::unique_ptr<ZorAutoBaseAtomicOperation> TreatPlate() {
    auto operation = MakeOperation(MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(30, 20, 5)));
    const ZorBody* const body = operation->GetPersistentSkin()->GetBody(&Context);
    AddSupport(*operation, ZorPersistentFace::GetPersistentFaces(&Cells, body->GetCells<ZorFace>()[6]));
    return operation;
  }

  // Declared before the extracts and so destroyed after them, as each extract was made with a
  // container of its line.
  std::vector<std::unique_ptr<ZorAutoBasePolyLine>> Lines;
  std::vector<std::unique_ptr<Extract>> Extracts;
};
