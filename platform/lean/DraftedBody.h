#pragma once

#include <TopTools_MapOfShape.hxx>
#include <functional>
#include <utility>

#include "lean/SolidDrafter.h"
#include "offset/Resurfaced.h"

// The walls with the faces that go on smoothly beside them, others than those excepted. Not over their rims, where the
// inclination ends.
std::vector<TopoDS_Face> FindSmoothWalls(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Face>& iWalls,
                                         const TopTools_MapOfShape& iExcepted, const gp_Dir& iPull, double iAngle);

// Takes images of cells one step further. What came with an earlier step gets none of its own.
void FollowImages(TopTools_DataMapOfShapeListOfShape& ioImages, const TopTools_DataMapOfShapeListOfShape& iStep);

// Joins faces that lie on one surface, across some edges alone. The given shape where that fails.
struct JoinedPieces {
  TopoDS_Shape Shape;
  TopTools_DataMapOfShapeListOfShape Images;  // of cells that have changed
};
ZorPlatformAPI JoinedPieces JoinAcross(const TopoDS_Shape& iShape, const TopTools_MapOfShape& iEdges);

// A solid on which one draft follows the other. Faces are always those of the solid as it came. What can't be drafted is thrown
// as a DraftFailure.
class DraftedBody {
 public:
  using Check = std::function<bool(const TopoDS_Shape&)>;  // whether a result can be right
  // Hollows may narrow to a point only when told how far before it they end.
  explicit DraftedBody(const TopoDS_Shape& iSolid, Check iIsSound, std::optional<double> iBeforeTip = {})
      : _Shape(iSolid), _IsSound(std::move(iIsSound)), _BeforeTip(iBeforeTip) {}

  // The walls turn round the lines where the neutral shape meets them: above it they lose matter, below it they get some.
  void DraftFromNeutral(const std::vector<TopoDS_Face>& iWalls, const TopoDS_Shape& iNeutral, const gp_Dir& iPull, double iAngle);
  // Matter is added below the line where the faces lean by the angle, down to the ground, or to a parting if one is given.
  void DraftFromReflectLine(const std::vector<TopoDS_Face>& iFaces, const gp_Dir& iPull, double iAngle,
                            const TopoDS_Shape& iParting);

  const TopoDS_Shape& GetShape() const { return _Shape; }
  const TopTools_DataMapOfShapeListOfShape& GetImages() const { return _Images; }  // of cells as they came
  // The flat faces at which drafts end in the middle of things.
  const TopTools_ListOfShape& GetFlatEnds() const { return _FlatEnds; }
  int GetTwists() const { return _Twists; }  // places where they would have twisted

 private:
  std::vector<TopoDS_Face> PiecesOf(const std::vector<TopoDS_Face>& iFaces) const;
  // 1 for walls above the neutral, -1 below; 0 for those that have nothing to do with it.
  static std::vector<int> FindSides(const std::vector<TopoDS_Face>& iWalls, const TopoDS_Shape& iNeutral, const gp_Dir& iPull,
                                    double iAngle);
  void CutAtNeutral(const std::vector<TopoDS_Face>& iWalls, const TopoDS_Shape& iNeutral);
  // Of walls of the shape as it is now. Answers what became of its cells.
  TopTools_DataMapOfShapeListOfShape Draft(DraftRequest iRequest, const TopoDS_Shape& iNeutral);
  std::optional<TopTools_DataMapOfShapeListOfShape> TurnWalls(const DraftRequest& iRequest, const TopoDS_Shape& iNeutral);
  // The surfaces of the faces beyond the far borders of the walls, or beyond all that don't lie on the neutral.
  std::vector<TopoDS_Shape> WidenNeighbours(const DraftRequest& iRequest, bool iAtAllBorders) const;
  static void JoinPieces(DraftedSolid& ioDrafted);
  static bool FollowPieces(DraftedSolid& ioDrafted);

  TopoDS_Shape _Shape;
  TopTools_DataMapOfShapeListOfShape _Images;
  TopTools_ListOfShape _FlatEnds;
  Check _IsSound;
  std::optional<double> _BeforeTip;
  int _Twists = 0;
};
