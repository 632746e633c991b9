#pragma once

#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <TopoDS_Face.hxx>
#include <gp_Dir.hxx>
#include <vector>

// A solid on which one draft follows the other. Faces are always those of the solid as it came. What can't be drafted is thrown
// as a DraftFailure.
class DraftedBody {
 public:
  explicit DraftedBody(const TopoDS_Shape& iSolid) : _Shape(iSolid) {}

  // The walls turn round their border on the neutral shape: those above it lose matter, those below it get some.
  void DraftFromNeutral(const std::vector<TopoDS_Face>& iWalls, const TopoDS_Shape& iNeutral, const gp_Dir& iPull, double iAngle);
  // Matter is added below the line where the faces lean by the angle.
  void DraftFromReflectLine(const std::vector<TopoDS_Face>& iFaces, const gp_Dir& iPull, double iAngle);

  const TopoDS_Shape& GetShape() const { return _Shape; }
  const TopTools_DataMapOfShapeListOfShape& GetImages() const { return _Images; }  // of cells as they came

 private:
  std::vector<TopoDS_Face> PiecesOf(const std::vector<TopoDS_Face>& iFaces) const;
  void Draft(const std::vector<TopoDS_Face>& iWalls, const gp_Dir& iPull, double iAngle, bool iIsAdding);
  void Follow(const TopTools_DataMapOfShapeListOfShape& iStep);

  TopoDS_Shape _Shape;
  TopTools_DataMapOfShapeListOfShape _Images;
};
