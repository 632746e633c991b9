/*
 * Builds a skeleton from poly-lines whose points are coupled by hand, without any geometry behind
 * them. Lines are added first, then points are joined, and Build turns the couples into extract
 * couples and these into bones and joints. BuildPolyhedron does all three steps from a list of
 * faces. The vectors own what the builders and the skeleton see only as bare pointers, so they
 * must stay unchanged once Build has run.
 */
#pragma once

#include <map>

#include "AutoBase/ZorAutoBasePolyLineExtractContainer.h"
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"
#include "AutoBase/ZorAutoBaseSkeleton.h"
#include "AutoBase/ZorAutoBaseUnifiedPointCouples.h"
#include "RecognitionFixture.h"

using ExtractCouple = ZorAutoBasePolyLineExtractCouple;
using PointCouple = ZorAutoBasePolyPointCouple;

class Skeletons : public Recognition {
 protected:
  ZorAutoBasePolyLine& AddPolyLine(int iNbPoints, bool iIsClosed) {
    Lines.push_back(MakePolyLine(std::vector<int>(static_cast<std::size_t>(iNbPoints), 0), iIsClosed));
    // Lines and Segmentations are filled in step, so that one index serves for both in Join.
    Segmentations.push_back(Lines.back()->CreateSegmentation());
    return *Lines.back();
  }
  // Lines count from 0, their points from 1.
  void Join(std::size_t iLine, int iPoint, std::size_t iOtherLine, int iOtherPoint) {
    ZorAutoBasePolyPoint *const point = Lines[iLine]->GetPolyPoint(iPoint), *const other =
                                                                                Lines[iOtherLine]->GetPolyPoint(iOtherPoint);
    PointCouples.push_back(std::make_unique<PointCouple>(&Oracle, 1));
    PointCouples.back()->SetPoint(1, point, Segmentations[iLine].get());
    PointCouples.back()->SetPoint(2, other, Segmentations[iOtherLine].get());
    // Both points must know the couple, as it is found from either side.
    point->AddCouple(PointCouples.back().get());
    other->AddCouple(PointCouples.back().get());
  }
  // Virtual, so that a derived fixture can supply couples of its own type.
  virtual std::unique_ptr<ExtractCouple> MakeExtractCouple(int iKind) { return std::make_unique<ExtractCouple>(&Oracle, iKind); }
  void Build() {
    ZorListPtrZorAutoBasePolyPointCouple couples;
    for (const auto& couple : PointCouples) couples.Append(couple.get());
    ZorListPtrZorAutoBasePolyLineSegmentation segmentations;
    for (const auto& segmentation : Segmentations) segmentations.Append(segmentation.get());
    ZorAutoBaseUnifiedPointCouplesBuilder builder(&Oracle, couples, segmentations);
    // The builder asks for each extract couple here and gets a bare pointer. Extracts keeps the
    // object.
    builder.SetExtractCoupleFactory([&](PointCouple* couple) {
      Extracts.push_back(MakeExtractCouple(couple->GetKind()));
      return Extracts.back().get();
    });
    ZorListPtr<ExtractCouple> extracts;
    builder.Run(extracts);
    ZorListPtr<ZorAutoBasePolyLineExtractContainer> containers;
    for (const auto& line : Lines) containers.Append(line->GetExtractContainer());
    ZorAutoBaseSkeletonBuilder(&Oracle).CreateSkeleton(containers, extracts, Skeleton);
  }

  // Faces are rings of vertices, counter-clockwise from outside. Each has a poly-line of its own round it, with PerEdge points
  // along each edge that face those of the face beyond.
  static constexpr int PerEdge = 4;
  void BuildPolyhedron(const std::vector<std::vector<int>>& iFaces) {
    std::map<std::pair<int, int>, std::pair<std::size_t, int>> edges;  // by their vertices: the face and the place there
    for (std::size_t face = 0; face < iFaces.size(); ++face) {
      const std::vector<int>& ring = iFaces[face];
      AddPolyLine(PerEdge * static_cast<int>(ring.size()), true);
      for (std::size_t i = 0; i < ring.size(); ++i)
        edges[{ring[i], ring[(i + 1) % ring.size()]}] = {face, PerEdge * static_cast<int>(i)};
    }
    for (const auto& [vertices, place] : edges) {
      // Each edge is in the map once in each direction, and only the rising one is used, or its
      // points would be joined twice.
      if (vertices.first > vertices.second) continue;
      // Throws if the faces do not close up, as the opposite direction is then absent.
      const auto& [otherFace, otherStart] = edges.at({vertices.second, vertices.first});
      // Neighbouring faces run along their common edge in opposite directions, so the count is
      // reversed. With rings 0 1 2 and 0 3 1, edge 0-1 starts at 0 on the first and at 8 on the
      // second, and points 1 to 4 meet 12 to 9.
      for (int i = 1; i <= PerEdge; ++i) Join(place.first, place.second + i, otherFace, otherStart + PerEdge + 1 - i);
    }
    Build();
  }

  std::vector<std::unique_ptr<ZorAutoBasePolyLine>> Lines;
  std::vector<std::unique_ptr<ZorAutoBasePolyLineSegmentation>> Segmentations;
  std::vector<std::unique_ptr<PointCouple>> PointCouples;
  std::vector<std::unique_ptr<ExtractCouple>> Extracts;
  // Declared last and so destroyed first, before the extracts and lines it refers to.
  ZorAutoBaseSkeleton Skeleton{&Oracle};
};
